#include "preflint/settings.h"

namespace preflint {

PrecheckSettings& settings() {
    static PrecheckSettings& record = *new PrecheckSettings;
    return record;
}

DcList& controllersOfDomain() { return settings().domainControllers[settings().domain]; }

}  // namespace preflint
