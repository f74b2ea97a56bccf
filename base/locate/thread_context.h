// Per-thread state: the KDCs that a thread is pinned to, and flags that higher layers set while
// they work.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <utility>

namespace zorv {

struct NetThreadContext {
    // The KDC that this thread is pinned to for each domain, by the domain's name in upper case.
    std::map<std::string, std::string> forcedKdcs;
    // Whether no other KDC is asked when the pinned one is down.
    bool forcedKdcOnly = false;
    // Whether tickets must come from a writable controller.
    bool locatorMode = false;

    // The rest belongs to higher layers. Set the flags with ScopedThreadFlag.

    // The thread fetches many objects for the cache, and skips the costly work on each user.
    bool bulkFillInProgress = false;
    // The thread is deciding a user's shell, so the look-ups on the way must not start that again.
    bool setShellInProgress = false;
    // The thread reads the users of a listing or a group. It doesn't wait for a Kerberos exchange
    // for each of them where cached lists can answer.
    bool readsManyUsers = false;
    // The thread runs a queued refresh, so it does the work itself instead of queueing it again.
    bool backgroundRefresh = false;
    // For the daemon's own threads: they don't wait for work that another thread is doing.
    bool isBackgroundThread = false;
    // How often this thread has found a domain disconnected.
    int disconnectCount = 0;
};

// Despite its name: the calling thread's context.
NetThreadContext& getCacheAccess();

// Sets one of the calling thread's flags until the end of the scope, then restores its earlier
// value.
//
//   const ScopedThreadFlag bulk(&NetThreadContext::bulkFillInProgress);
class ScopedThreadFlag final {
public:
    explicit ScopedThreadFlag(bool NetThreadContext::*flag, bool value = true)
        : m_flag(getCacheAccess().*flag), m_before(std::exchange(m_flag, value)) {}
    ~ScopedThreadFlag() { m_flag = m_before; }
    ScopedThreadFlag(const ScopedThreadFlag&) = delete;
    ScopedThreadFlag& operator=(const ScopedThreadFlag&) = delete;

private:
    bool& m_flag;
    const bool m_before;
};

// Pins the calling thread to `kdc` for `domain`. Unless `forcedKdcOnly` is set, another KDC answers
// when that one is down.
void setForcedKdc(std::string_view domain, std::string_view kdc);
// The KDC that the calling thread is pinned to for `domain`; empty when there is none.
std::string getForcedKdc(std::string_view domain);
void clearForcedKdc(std::string_view domain);

// Pins the calling thread to one KDC of `domain` until the end of the scope, then restores the
// earlier pin.
class ScopedForcedKdc final {
public:
    ScopedForcedKdc(std::string_view domain, std::string_view kdc);
    ~ScopedForcedKdc();
    ScopedForcedKdc(const ScopedForcedKdc&) = delete;
    ScopedForcedKdc& operator=(const ScopedForcedKdc&) = delete;

private:
    const std::string m_domain;
    const std::string m_before;
};

}  // namespace zorv
