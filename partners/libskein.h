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

// The flags of `getUser`. They can be combined.
enum LookupFlag : int {
    UNIX_ONLY = 1,
    CHECK_AD_FIRST = 2,
    GROUP_MEMBERSHIP = 4,
    EXPIRED_GRP_MEMBERS = 8,
};

// The flags of `flushCache`. They can be combined.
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

// A session with the agent daemon. Only one thread may use it at a time. Its functions throw
// IOException when the daemon can't be reached, and IPCException when the exchange fails.
class LocalRpcSession {
public:
    // `socketDirectory` holds the daemon's sockets. The session connects on first use, or at once
    // with `connectNow`.
    LocalRpcSession(const std::string& socketDirectory, bool connectNow, bool authenticate);
    LocalRpcSession(const LocalRpcSession&) = delete;
    LocalRpcSession& operator=(const LocalRpcSession&) = delete;
    ~LocalRpcSession();

    // These look a user up by uid or name. They return null when there is no such user.
    std::shared_ptr<ZorvObj> getUser(uid_t uid, int flags);
    std::shared_ptr<ZorvObj> getUser(const std::string& name, int flags);
    // Returns the user's directory object, which is null when there is no such user.
    ADObject getUserObj(const std::string& name, int flags);
    // Returns the name of the domain controller that the daemon uses.
    std::string getCurrentDC();
    // Proves to the daemon who the caller is.
    void authenticateProcess();
    // Fetches one directory object. `filter` may also be an extended DN. The result has no
    // attributes when nothing was found.
    ADObject ldapFetch(const std::string& base, const std::string& filter,
                       const std::vector<std::string>* attributes, bool);
    // Flushes the caches that the FlushFlag bits name. Returns 0 on success.
    int flushCache(int flags);

private:
    struct Connection;
    std::unique_ptr<Connection> m_connection;
};

}  // namespace zorv

// Tries to take the lock file `path`, which a daemon holds while it runs. `holder` receives 0 when
// the lock was free, and the returned descriptor must then be passed to VxqUnlock. It receives -1,
// and -1 is returned, when the file can't be probed. Any other value means that the lock is held.
int VxqLock(const std::string& path, int& holder);
void VxqUnlock(int descriptor);

#pragma GCC visibility pop
