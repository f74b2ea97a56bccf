// For tests: logons as the daemon makes them. They return 0, or the code of the failure.
#pragma once

#include "base/domains/agent_context.h"
#include "base/foundation/result_codes.h"
#include "base/logon/password_logon.h"
#include "base/tickets/saved_ticket.h"
#include "base/tickets/user_keys.h"
#include "base/users/find.h"
#include "tests/directory/sample_accounts.h"

namespace zorv {

inline int logOn(const std::string& name, const std::string& password = SAMPLE_PASSWORD) {
    ADObject user = findUserByName(name, defaultOps, ForeignUser::create);
    if (!isUsable(user)) return result::NOT_FOUND;
    return errorCodeOf([&] { getPlainTextUser(name, password, user); });
}

inline int logOnOffline(const std::string& name, const std::string& password = SAMPLE_PASSWORD) {
    return errorCodeOf([&] {
        validateUserServiceTicket(cloneAgentContext(), name, password, findUserByName(name));
    });
}

inline bool keepsKeyOf(const std::string& name) {
    const KerberosContext context;
    return getUserAuthInfo(context, name + "@CORP.TEST", ENCTYPE_AES256_CTS_HMAC_SHA1_96)
        .has_value();
}

}  // namespace zorv
