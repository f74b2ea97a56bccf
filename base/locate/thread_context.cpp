#include "base/locate/thread_context.h"

#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace zorv {

static LogCategory logger("network.state");

NetThreadContext& getCacheAccess() {
    thread_local NetThreadContext context;
    return context;
}

void setForcedKdc(std::string_view domain, std::string_view kdc) {
    LOG(logger, DEBUG, "setForcedKDC %s->%s", std::string(domain).c_str(),
        std::string(kdc).c_str());
    getCacheAccess().forcedKdcs[upper(domain)] = kdc;
}

std::string getForcedKdc(std::string_view domain) {
    const auto& forced = getCacheAccess().forcedKdcs;
    const auto found = forced.find(upper(domain));
    return found == forced.end() ? "" : found->second;
}

void clearForcedKdc(std::string_view domain) { getCacheAccess().forcedKdcs.erase(upper(domain)); }

ScopedForcedKdc::ScopedForcedKdc(std::string_view domain, std::string_view kdc)
    : m_domain(domain), m_before(getForcedKdc(domain)) {
    setForcedKdc(domain, kdc);
}

ScopedForcedKdc::~ScopedForcedKdc() {
    if (m_before.empty()) {
        clearForcedKdc(m_domain);
    } else {
        setForcedKdc(m_domain, m_before);
    }
}

}  // namespace zorv
