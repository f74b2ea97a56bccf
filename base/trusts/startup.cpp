#include "base/trusts/startup.h"

#include "base/locate/slots.h"
#include "base/trusts/trust_search.h"

namespace zorv {

void startTrusts() {
    domainTrustsSlot().fill([](const std::string& domain, const AttributeList& attributes) {
        const std::optional<FoundTrusts> found =
            getDomainTrusts(domain, "", "(objectCategory=trustedDomain)", attributes);
        return found ? std::optional(found->objects) : std::nullopt;
    });
}

}  // namespace zorv
