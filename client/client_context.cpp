/*
 * Fills a ClientContext with settings, opens its log and connects its session to the daemon. The
 * longer InitClientContext() sets built-in defaults, lets the configuration override them and then
 * creates the log from the result; the shorter one creates the log from what the caller has
 * already put in the context. Initialization must come before OpenSKEIN2Session(), which uses the
 * socket path, message table, timeout and signing setting. The LOG macro writes to context.log, so
 * a function that uses it needs a variable named `context`. The remaining functions look at the
 * process and its surroundings.
 */
#include "client/client_context.h"

#include <sys/stat.h>

#include <cstdlib>
#include <cstring>
#include <stdexcept>

#include "client/config_file.h"
#include "safe/secure_open.h"

// Logs a record together with its source file, line and function.
#define LOG(level, ...) \
    LogBufferWrite2(context.log, level, "client_context", __LINE__, __func__, __VA_ARGS__)

namespace {

constexpr std::chrono::seconds DEFAULT_CONNECT_TIMEOUT{5};
constexpr std::chrono::seconds DEFAULT_COMM_TIMEOUT{300};

// Returns the value of `key`, or else of its nearest parent key: "a.b", then "a", for "a.b.c".
std::string inheritedProperty(CProperties& props, std::string_view key,
                              std::string_view otherwise) {
    for (;;) {
        CPropsStatus status;
        if (auto value = props.GetProperty(key, status)) return *std::move(value);
        const size_t dot = key.rfind('.');
        // A key without a dot has no parent left to ask.
        if (dot == std::string_view::npos) return std::string(otherwise);
        key = key.substr(0, dot);
    }
}

// Replaces negative timeouts before the log is created, since the log gets them too, but reports
// them only afterwards, when there is a log to write to. With "skein.timeout" at -5, commTimeout
// becomes 300 and the message still shows -5. Zero is accepted.
void createLog(ClientContext& context, std::string_view logDestination, CLogLevel level) {
    struct {
        const char* key;
        // A reference, so that the correction below reaches the context itself.
        std::chrono::seconds& value;
        std::chrono::seconds standard;
        std::chrono::seconds given;
    } timeouts[] = {{"skein.timeout", context.commTimeout, DEFAULT_COMM_TIMEOUT, {}},
                    {"skein.connect.timeout", context.connectTimeout, DEFAULT_CONNECT_TIMEOUT, {}}};
    for (auto& timeout : timeouts) {
        timeout.given = timeout.value;
        if (timeout.value.count() < 0) timeout.value = timeout.standard;
    }
    context.log =
        LogBufferNew({context.programName, std::string(logDestination), level, context.daemonName,
                      context.socketPath, context.msgDefs, context.signSetting,
                      context.connectTimeout, context.commTimeout, context.deadline});
    LOG(CLOG_LEVEL_TRACE, "ctxt->isDockerContainer: %d", context.isDockerContainer);
    for (const auto& timeout : timeouts)
        if (timeout.given.count() < 0)
            LOG(CLOG_LEVEL_DEBUG,
                "Illegal value for property %s: %d -- value must be non-negative. Using %d",
                timeout.key, static_cast<int>(timeout.given.count()),
                static_cast<int>(timeout.standard.count()));
}

// `logDestination` and `logLevel` come in holding the defaults and are replaced only by configured
// values. The level is inherited from parent keys, the destination is not. Timeouts may still be
// negative here; createLog() corrects them.
void readConfiguration(ClientContext& context, std::string& logDestination,
                       std::string_view logDestinationKey, std::string& logLevel,
                       std::string_view logLevelKey) {
    CProperties& props = *context.props;
    CPropsStatus status;
    logDestination = props.GetProperty(logDestinationKey, status).value_or(logDestination);
    logLevel = inheritedProperty(props, logLevelKey, logLevel);
    // Falls back to the path that is already in the context, so the caller must set the default
    // first.
    context.socketPath =
        props.GetProperty("quorad.clients.socket2", status).value_or(context.socketPath);
    context.commTimeout = std::chrono::seconds(
        props.GetPropertyTime("skein.timeout", 's', DEFAULT_COMM_TIMEOUT.count(), status));
    context.connectTimeout = std::chrono::seconds(props.GetPropertyTime(
        "skein.connect.timeout", 's', DEFAULT_CONNECT_TIMEOUT.count(), status));
    context.signSetting = SignStringToSignSetting(
        props.GetProperty("skein2.message.signing", status).value_or("disabled"));
}

}  // namespace

// Reads no configuration: names, socket path and timeouts must be in the context already.
void InitClientContext(ClientContext& context, std::string_view logDestination, CLogLevel level) {
    try {
        createLog(context, logDestination, level);
    } catch (const std::exception&) {
        // Without memory there is no log.
    }
}

// Uses `props` when it is given and otherwise loads the agent's own configuration. Exceptions
// derived from std::exception don't leave this function, so the caller gets no sign of a failure.
void InitClientContext(ClientContext& context, CPropertiesHandle props,
                       std::string_view logDestinationKey, std::string_view defaultLogDestination,
                       std::string_view logLevelKey, std::string_view defaultLogLevel) {
    try {
        CPropsStatus status;
        context.daemonName = "quorad";
        context.socketPath = "/var/velmorix/daemon2";
        context.msgDefs = GetMsgTable();
        context.programName = GetProgramName();
        context.isDockerContainer = IsDockerContainer();
        context.props = props ? std::move(props) : LoadProperties(AGENT_CONFIGURATION, status);
        // An empty set of properties lets readConfiguration() run as usual and arrive at the
        // defaults.
        if (!context.props) context.props = std::make_shared<CProperties>();
        std::string logDestination(defaultLogDestination);
        std::string logLevel(defaultLogLevel);
        readConfiguration(context, logDestination, logDestinationKey, logLevel, logLevelKey);
        createLog(context, logDestination, CLogLevelFromName(logLevel));
    } catch (const std::exception&) {
        // Out of memory: there is no log, and the members that were not set keep their defaults.
    }
}

bool OpenSKEIN2Session(ClientContext& context) {
    SessionStatus status;
    // The wait is governed by both the context's deadline and connectTimeout. On failure the
    // session is left null.
    context.session = SessionConnect(context.socketPath, context.msgDefs,
                                     withinTimeout(context.deadline, context.connectTimeout),
                                     context.signSetting, status);
    if (!context.session)
        LOG(CLOG_LEVEL_DEBUG, "Failed to open connection to %s through '%s' %s (%m)",
            context.daemonName.c_str(), context.socketPath.c_str(), SessionErr2Str(status));
    return context.session != nullptr;
}

bool IsSKEIN2SessionClosed(const ClientContext& context) {
    // Any result other than success counts as closed, not just a lost connection.
    return SessionIsConnected(context.session) != SESSION_SUCCESS;
}

void StartSkein2Logging(ClientContext& context) { LogBufferStartLogging(context.log); }

bool IsOverrideEnabled(const ClientContext& context) {
    constexpr const char* VARIABLE = "VXQ_OVERRIDE_MODE";
    // secure_getenv() returns null in a set-user-ID program, so its caller can't switch the mode
    // on there. Only the exact value "1" does so.
    const char* value = secure_getenv(VARIABLE);
    if (!value || strcmp(value, "1") != 0) return false;
    LOG(CLOG_LEVEL_TRACE, "%s=1, assuming override mode", VARIABLE);
    return true;
}

// The kernel cuts this name to 15 characters, so a longer program name comes back shortened.
std::string GetProgramName() {
    std::string name;
    // The test for an empty name also protects pop_back(), which is undefined on an empty string.
    if (readFile("/proc/self/comm", ALLOW_ANY, name) != SECURE_OPEN_OK || name.empty())
        return "unknown";
    name.pop_back();  // the line end
    return name;
}

bool IsDockerContainer() {
    struct stat ignored;
    if (stat("/.dockerenv", &ignored) == 0) return true;
    // The names of the control groups show a container, unless a cgroup namespace hides them.
    std::string groups;
    // The result needs no check: if nothing was read, both searches below fail and the answer is
    // false.
    readFile("/proc/self/cgroup", ALLOW_ANY, groups);
    // The first form is like "/docker/ID", the second like "/system.slice/docker-ID.scope", where
    // systemd manages the groups.
    return groups.find("/docker/") != std::string::npos ||
           groups.find("/system.slice/docker-") != std::string::npos;
}
