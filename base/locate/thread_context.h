// What holds for the calling thread alone.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <utility>

namespace zorv {

struct NetThreadContext {
    // The controller that gives this thread its tickets, by the domain's name in upper case.
    std::map<std::string, std::string> forcedKdcs;
    // No other controller is asked when that one is down.
    bool forcedKdcOnly = false;
    // Tickets come from writable controllers only.
    bool locatorMode = false;

    // Marks that the directory's code sets and reads.
    bool bulkFillInProgress = false;
    bool setShellInProgress = false;
    bool backgroundRefresh = false;
    bool isBackgroundThread = false;
    int disconnectCount = 0;
};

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

void setForcedKdc(std::string_view domain, std::string_view kdc);
// Empty when there is none.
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
