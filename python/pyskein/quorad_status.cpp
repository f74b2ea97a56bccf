#include "python/pyskein/quorad_status.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/setting.h"
#include "base/foundation/sid.h"
#include "base/object/object.h"

using namespace zorv;

namespace {

// Tells from the daemon's lock file whether a daemon that can't be reached is running.
QuoradStatus probeLock() {
    int holder = -1;
    const int lock = VxqLock("/var/run/quorad.lock", holder);
    if (holder == -1) return QUORAD_UNKNOWN;
    if (holder != 0) return QUORAD_NOT_LISTENING;
    VxqUnlock(lock);
    return QUORAD_NOT_RUNNING;
}

}  // namespace

QuoradStatus GetQuoradStatus(LocalRpcSession& session) {
    try {
        session.authenticateProcess();
    } catch (const IOException&) {
        return probeLock();
    } catch (const std::exception&) {
        return QUORAD_ERROR;
    }

    constexpr int ACCOUNT_DISABLED = 2;
    const std::string computer = SID(loadSetting("hostsid")).toDN();
    try {
        const ADObject object = session.ldapFetch("", computer, nullptr, false);
        if (object.isNull()) return QUORAD_COMPOBJ_DELETED;
        const int control = object.getInt(PN::AD_USERACCOUNTCONTROL, 0);
        return control & ACCOUNT_DISABLED ? QUORAD_COMPOBJ_DISABLED : QUORAD_CONNECTED;
    } catch (const IPCException&) {
        return QUORAD_DISCONNECTED;
    }
}

const char* QuoradStatusToString(QuoradStatus status) {
    switch (status) {
        case QUORAD_CONNECTED:
            return "connected";
        case QUORAD_DISCONNECTED:
        case QUORAD_COMPOBJ_DELETED:
        case QUORAD_COMPOBJ_DISABLED:
            return "disconnected";
        case QUORAD_NOT_LISTENING:
            return "starting";
        case QUORAD_NOT_RUNNING:
            return "down";
        default:
            return "<unavailable>";
    }
}
