#include "base/users/startup.h"

#include "base/domains/domain_queries.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/kerberos/slots.h"
#include "base/users/attribute_lists.h"
#include "base/users/computer_helper.h"
#include "base/users/find.h"
#include "base/users/group_helper.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.user");

// The Kerberos layer takes "could not ask" as no answer. A blocked name is an answer of its own.
std::optional<ADObject> answerOf(const std::function<ADObject()>& find) {
    try {
        return find();
    } catch (const ZORVException& error) {
        if (isBlockedName(error)) throw;
        LOG(logger, DEBUG, "A user cannot be looked up: %s", error.what());
        return std::nullopt;
    }
}

}  // namespace

void startUsers() {
    registerObjectHelper(AD_USER_CATEGORY, &UserObjectHelper::instance());
    registerObjectHelper(AD_GROUP_CATEGORY, &GroupObjectHelper::instance());
    registerObjectHelper(AD_COMPUTER_CATEGORY, &ComputerObjectHelper::instance());
    registerUserAttributeLists();
    findUserSlot().fill(
        [](const std::string& name) { return answerOf([&] { return findUserByName(name); }); });
    findUserByUidSlot().fill(
        [](uid_t uid) { return answerOf([&] { return findUserByUID(uid); }); });
}

}  // namespace zorv
