#include "nss/quern_library.h"

#include <dlfcn.h>

#include <atomic>

#include "partners/libquern.h"

namespace {

constexpr const char* UNIT = "../../lib/vsxfw//sx_auditlevel";
constexpr const char* PATH = "/opt/velmora/lib/libquern.so";

// The library stays loaded: `dlopen` takes longer than the query itself, and blocks every other
// thread that loads or unloads a library.
std::atomic<void*> library;

void* loadQuernLibrary(const AuditContext& context) {
    if (void* loaded = library) return loaded;
    void* loaded = dlopen(PATH, RTLD_LAZY);
    if (!loaded) SX_DEBUG("Can't open %s (%s).", PATH, dlerror());
    void* others = nullptr;
    if (!loaded || library.compare_exchange_strong(others, loaded)) return loaded;
    dlclose(loaded);
    return others;
}

}  // namespace

int VSXGetAuditLevelFromQuorad(const AuditContext& context, const std::string& user) {
    void* quern = loadQuernLibrary(context);
    if (!quern) return use_sysrights;
    const auto getAuditLevel =
        reinterpret_cast<decltype(&vxqGetAuditLevel)>(dlsym(quern, "vxqGetAuditLevel"));
    const auto sessionOpen =
        reinterpret_cast<decltype(&vxqSessionOpen)>(dlsym(quern, "vxqSessionOpen"));
    const auto sessionClose =
        reinterpret_cast<decltype(&vxqSessionClose)>(dlsym(quern, "vxqSessionClose"));
    if (!getAuditLevel || !sessionOpen || !sessionClose) {
        SX_DEBUG(
            "Failed to obtain the neccessary symbols which can get audit level for user in QUERN "
            "library.");
        return use_sysrights;
    }

    VxqSession* session = nullptr;
    int level = use_sysrights;
    if (sessionOpen(1, 21, &session) != 0) {
        SX_DEBUG("QUERN failed in session open.");
    } else if (getAuditLevel(session, user.c_str(), &level) != 0) {
        SX_DEBUG("QUERN failed to lookup audit level for user %s.", user.c_str());
        level = use_sysrights;
    } else {
        SX_DEBUG("Get audit level for user %s from quorad successfully: %s", user.c_str(),
                 VSXAuditLevelToString(level));
    }
    if (session) sessionClose(session);
    return level;
}

void unloadQuernLibrary() {
    if (void* loaded = library.exchange(nullptr)) dlclose(loaded);
}
