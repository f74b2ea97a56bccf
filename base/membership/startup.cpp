#include "base/membership/startup.h"

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/kerberos/slots.h"
#include "base/membership/validate.h"

namespace zorv {

static LogCategory logger("base.aduser");

void startMembership() {
    isUserInGroupSlot().fill(
        [](const std::string& userName, const std::string& group) -> std::optional<bool> {
            try {
                return isUserInGroups(userName, {group}, GroupKind::windowsName, defaultOps);
            } catch (const ZORVException& e) {
                LOG(logger, DEBUG, "Cannot tell whether %s is in %s: %s", userName.c_str(),
                    group.c_str(), e.what());
                return std::nullopt;
            }
        });
}

}  // namespace zorv
