#include "base/directory/domain_level.h"

#include "base/directory/bindings.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/logger.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

constexpr int UNKNOWN_LEVEL = -1;
constexpr int WINDOWS_2000 = 0;
constexpr int WINDOWS_2008 = 3;

}  // namespace

int getDomainLevel(std::string_view domain) {
    const BindingPtr binding = findBinding(domain.empty() ? joinedDomainName() : domain);
    return binding && binding->hasConnected() ? binding->getDomainFunctionality() : UNKNOWN_LEVEL;
}

bool DomainLevelIsPreW2K8(std::string_view domain) {
    const int level = getDomainLevel(domain);
    const bool isOlder = level != UNKNOWN_LEVEL && level < WINDOWS_2008;
    LOG(logger, DEBUG, "Domain Level for '%s' is%s PreW2K8", std::string(domain).c_str(),
        isOlder ? "" : " not");
    return isOlder;
}

bool DomainLevelIsW2K(std::string_view domain) { return getDomainLevel(domain) == WINDOWS_2000; }

}  // namespace zorv
