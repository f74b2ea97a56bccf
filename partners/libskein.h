// The class library for talking to the agent daemon. Programs link it as
// /opt/velmora/lib64/libskein.so.
#pragma once

#include <sys/types.h>

#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#pragma GCC visibility push(default)

namespace zorv {

class ADObject;

// The daemon was reached, but the exchange with it failed.
class IPCException : public std::runtime_error {
public:
    using runtime_error::runtime_error;
};

// What is looked up, and how. The bits may be combined.
enum LookupFlag : int {
    UNIX_ONLY = 1,
    CHECK_AD_FIRST = 2,
    GROUP_MEMBERSHIP = 4,
    EXPIRED_GRP_MEMBERS = 8,
};

enum FlushFlag : int {
    FLUSH_OBJ_CACHE = 1,
    FLUSH_DNS_CACHE = 2,
    FLUSH_AUTH_STORE = 4,
    FLUSH_EXPIRE_OBJ_CACHE = 8,
    FLUSH_TRUSTS_CACHE = 16,
    FLUSH_REFRESH_BINDING = 32,
    FLUSH_REFRESH_CONNECTORS = 64,
    FLUSH_XRCACHE_IF_DISCONNECTED = 128,
    FLUSH_FORCE = 256,
};

// A user or a group.
class ZorvObj {
public:
    virtual ~ZorvObj() = default;
    virtual ADObject getObject() const = 0;
};

// One thread at a time. Functions throw IOException when the daemon can't be reached, IPCException
// when it doesn't answer as it should.
class LocalRpcSession {
public:
    // The daemon's sockets are in `socketDirectory`. Connects on first use, or at once.
    LocalRpcSession(const std::string& socketDirectory, bool connectNow, bool authenticate);
    LocalRpcSession(const LocalRpcSession&) = delete;
    LocalRpcSession& operator=(const LocalRpcSession&) = delete;
    ~LocalRpcSession();

    // Null when there is no such user.
    std::shared_ptr<ZorvObj> getUser(uid_t uid, int flags);
    std::shared_ptr<ZorvObj> getUser(const std::string& name, int flags);
    // The same as a directory object, which is null when there is no such user.
    ADObject getUserObj(const std::string& name, int flags);
    // The domain controller that the daemon uses.
    std::string getCurrentDC();
    // Proves to the daemon who the caller is.
    void authenticateProcess();
    // `filter` may also be an extended DN. The result has no attributes when nothing was found.
    ADObject ldapFetch(const std::string& base, const std::string& filter,
                       const std::vector<std::string>* attributes, bool);
    // 0 when it worked.
    int flushCache(int flags);

private:
    struct Connection;
    std::unique_ptr<Connection> m_connection;
};

}  // namespace zorv

// Takes the lock that a daemon holds while it runs. `holder` gets 0 when it was free; the result is
// then to be unlocked. It gets -1 when nobody can tell, with a result of -1, and another number
// when the daemon has it.
int VxqLock(const std::string& path, int& holder);
void VxqUnlock(int descriptor);

#pragma GCC visibility pop
