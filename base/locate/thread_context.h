// The KDCs that a thread is pinned to. What else steers a thread is in directory/thread_work.h.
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
};

// Despite its name: the calling thread's context.
NetThreadContext& getCacheAccess();

// Sets one of the calling thread's flags until the end of the scope, then restores its earlier
// value.
//
//   const ScopedThreadFlag only(getCacheAccess().forcedKdcOnly);
class ScopedThreadFlag final {
public:
    explicit ScopedThreadFlag(bool& flag, bool value = true)
        : m_flag(flag), m_before(std::exchange(m_flag, value)) {}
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
