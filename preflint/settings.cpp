#include "preflint/settings.h"

namespace preflint {

PrecheckSettings& settings() {
    static PrecheckSettings& record = *new PrecheckSettings;
    return record;
}

}  // namespace preflint
