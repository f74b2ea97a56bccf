#include "base/accounts/startup.h"

#include "base/accounts/always_permitted.h"
#include "base/accounts/handler.h"
#include "base/accounts/profile_helper.h"
#include "base/rights/slots.h"

namespace zorv {

void startAccounts() {
    registerObjectHelper(AD_LOCAL_USER_CATEGORY, &LocalAccountObjectHelper::forUsers());
    registerObjectHelper(AD_LOCAL_GROUP_CATEGORY, &LocalAccountObjectHelper::forGroups());

    sam::localGroupsOfSlot().fill([](std::string_view user, std::string_view gid) {
        return LocalAccountHandler::instance().getLocalAccounts()->getLocalUserGroups(
            std::string(user), std::string(gid));
    });
    sam::rightsLoadedSlot().fill([](sam::LoadCause cause) {
        if (cause != sam::LoadCause::missingCache)
            LocalAccountHandler::instance().reload(cause == sam::LoadCause::reloadFromAD);
        UpdateAlwaysPermitLoginUsersFile();
    });
}

}  // namespace zorv
