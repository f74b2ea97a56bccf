#include "base/audit/audit_library.h"

#include <dlfcn.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <optional>
#include <vector>

#include "base/foundation/logger.h"

namespace zorv {
namespace {

LogCategory logger("audittrail.sxloader");
LogCategory plugin("audittrail.plugin");

constexpr const char* LIBRARY = "/opt/velmora/lib64/libatsx.so";

struct Version {
    uint32_t major, minor, patch;

    // How the library's makers compare versions.
    uint32_t number() const { return major * 100 + minor * 10 + patch; }
};
// The version of the interface in partners/libatsx.h.
constexpr Version OURS{1, 0, 0};

// Null when the library lacks the function.
template <class Function>
Function* find(void* library, const char* name) {
    return reinterpret_cast<Function*>(dlsym(library, name));
}

std::optional<Version> ask(void* library, const char* major, const char* minor, const char* patch) {
    const auto part = [library](const char* name) {
        return find<decltype(AtapiGetVerMajor)>(library, name);
    };
    if (!part(major) || !part(minor) || !part(patch)) return std::nullopt;
    return Version{part(major)(), part(minor)(), part(patch)()};
}

bool speaksOurVersion(void* library) {
    const auto version = ask(library, "AtapiGetVerMajor", "AtapiGetVerMinor", "AtapiGetVerPatch");
    const auto oldest = ask(library, "AtapiGetMinSupportVerMajor", "AtapiGetMinSupportVerMinor",
                            "AtapiGetMinSupportVerPatch");
    if (!version || !oldest) return false;
    if (version->number() < OURS.number()) {
        LOG(logger, INFO,
            "The VXQ min support version %u.%u.%u is newer than SX audit trail library version "
            "%u.%u.%u, the logging to SX is skipped. please update SX audit trail library",
            OURS.major, OURS.minor, OURS.patch, version->major, version->minor, version->patch);
        return false;
    }
    if (version->number() > OURS.number() && oldest->number() > OURS.number()) {
        LOG(logger, INFO,
            "The SX audit trail library min support version %u.%u.%u is newer than VXQ version "
            "%u.%u.%u, the logging to SX is skipped. please update VXQ",
            oldest->major, oldest->minor, oldest->patch, OURS.major, OURS.minor, OURS.patch);
        return false;
    }
    return true;
}

const void* valueOf(const AuditTrailParam& parameter) {
    const auto* text = std::get_if<std::string>(&parameter);
    return text ? text->c_str()
                : std::visit([](const auto& value) -> const void* { return &value; }, parameter);
}

}  // namespace

ATSxLibDynamicLoader& ATSxLibDynamicLoader::getInstance() {
    static ATSxLibDynamicLoader& loader = *new ATSxLibDynamicLoader;
    return loader;
}

bool ATSxLibDynamicLoader::isAvailable() {
    const std::lock_guard hold(m_loading);
    if (m_state == State::untried) m_state = loadLibrary();
    return m_state == State::usable;
}

ATSxLibDynamicLoader::State ATSxLibDynamicLoader::loadLibrary() {
    struct stat status;
    if (stat(LIBRARY, &status) != 0) {
        LOG(logger, DEBUG,
            "Unable to locate SX audit trail library %s (errno=%d). Please make sure you have "
            "Sentrel install or the installed SX does support AuditTrail event logging. Skip "
            "logging AuditTrail event to SX.",
            LIBRARY, errno);
        return State::unusable;
    }
    void* library = dlopen(LIBRARY, RTLD_LAZY);
    if (!library) {
        LOG(logger, INFO, "Fail to load library %s, reason:%s, will try again in next round",
            LIBRARY, dlerror());
        return State::untried;
    }
    m_command = find<decltype(AtapiCommand)>(library, "AtapiCommand");
    m_installationName =
        find<decltype(AtapiGetInstallationName)>(library, "AtapiGetInstallationName");
    if (!m_command || !speaksOurVersion(library)) {
        dlclose(library);
        return State::unusable;
    }
    return State::usable;
}

std::string ATSxLibDynamicLoader::getInstallationName() const {
    char* name = nullptr;
    int32_t status = 0;
    if (m_installationName) m_installationName(&name, &status);
    const std::string copy = name ? name : "";
    free(name);
    return copy;
}

int ATSxLibDynamicLoader::send(AtapiSendArgs& event) {
    const std::lock_guard hold(m_connection);
    int result = m_command("Send", &event);
    // Registered after the first command, so that it runs before the exit handlers that the library
    // has registered.
    [[maybe_unused]] static const int atExit = std::atexit([] { getInstance().disconnect(); });
    if (result == 0) return 0;
    LOG(plugin, DEBUG,
        "Fail to send audit trail events to SXD rc=%d (atapiErrno=%u). Try to connect to SXD again "
        ".... ",
        result, event.error);

    AtapiDisconnectArgs disconnect;
    m_command("Disconnect", &disconnect);
    AtapiConnectArgs connect;
    result = m_command("Connect", &connect);
    if (result != 0) {
        LOG(plugin, DEBUG,
            "Failed to connect to SXD rc=%d (atapiErrno=%u). Skip sending current audit trail "
            "event to SXD. ",
            result, connect.error);
        return result;
    }
    result = m_command("Send", &event);
    if (result != 0)
        LOG(plugin, INFO,
            "Fail to send audit trail events to SXD rc=%d (atapiErrno:%u). Skip sending current "
            "audit trail event to SXD.",
            result, event.error);
    return result;
}

void ATSxLibDynamicLoader::disconnect() {
    // A thread that still waits for the daemon must not keep the process from ending.
    const std::unique_lock hold(m_connection, std::try_to_lock);
    AtapiDisconnectArgs arguments;
    if (hold) m_command("Disconnect", &arguments);
}

int SetAuditTrailEvent_SX(const AuditTrailEvent& event) {
    ATSxLibDynamicLoader& library = ATSxLibDynamicLoader::getInstance();
    if (!library.isAvailable()) {
        LOG(plugin, DEBUG, "SX audit trail library is unavailable");
        return AUDIT_TRAIL_NO_LIBRARY;
    }
    std::vector<AtapiParam> parameters;
    for (const AuditTrailParam& parameter : event.parameters)
        parameters.push_back({typeOf(parameter), valueOf(parameter)});
    AtapiSendArgs record{
        .product = event.product.c_str(),
        .category = event.category.c_str(),
        .event = event.id,
        .time = &event.time,
        .machine = event.machine.c_str(),
        .user = event.user.c_str(),
        .userSid = nullptr,
        .session = event.session.empty() ? nullptr : event.session.c_str(),
        .process = event.process,
        .paramCount = static_cast<uint32_t>(parameters.size()),
        .params = parameters.data(),
        .error = 0,
    };
    return library.send(record);
}

}  // namespace zorv
