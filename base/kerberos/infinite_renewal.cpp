#include "base/kerberos/infinite_renewal.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/user_names.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5cache");

// Whether the entry of a list means the user: "ann", "ann@corp.test" or "CORP\ann".
bool isNameOf(const ADObject& user, const std::string& entry) {
    if (equalNoCase(entry, user.getString("_UnixName"))) return true;
    const SplitName name = parseNameSlot()(entry);
    if (!name.domain.empty() && !equalNoCase(name.domain, DN::domainFromDN(user.dn())))
        return false;
    return equalNoCase(name.name, user.getString("sAMAccountName")) ||
           equalNoCase(entry, user.getString("userPrincipalName"));
}

bool isInUserList(const ADObject& user, const ValueList& entries) {
    std::exception_ptr failure;
    for (const std::string& entry : entries) {
        try {
            if (isNameOf(user, entry)) return true;
        } catch (const BadDataException& e) {
            LOG(logger, DEBUG, "Name '%s' makes no sense, skipping: %s", entry.c_str(), e.what());
        } catch (const ZORVException&) {
            failure = std::current_exception();
        }
    }
    // The entry that could not be resolved may be this user's.
    if (failure) std::rethrow_exception(failure);
    return false;
}

bool isInGroup(const std::string& userName, const std::string& group) {
    if (group.find('@') == std::string::npos) {
        LOG(logger, DEBUG,
            "The krb5 cache infinite renewal batch group (%s) name format is not "
            "sAMAccountName@domain, skip it",
            group.c_str());
        return false;
    }
    const auto isMember = isUserInGroupSlot()(userName, group);
    if (!isMember)
        throw BaseException(VS("The groups of %s cannot be looked up", userName.c_str()),
                            result::NETWORK_ERROR);
    return *isMember;
}

}  // namespace

bool IsInInfiniteRenewalList(const std::string& userName) {
    const auto users = Props().getTrustedValueList(PN::KRB5_CACHE_INFINITE_RENEWAL_BATCH_USERS);
    if (!users->empty()) {
        const ADObject user = lookUpUser(userName);
        if (user.isNull()) {
            LOG(logger, DEBUG, "No such unix user '%s'", userName.c_str());
            return false;
        }
        if (isInUserList(user, *users)) {
            LOG(logger, DEBUG, "User %s is in krb5 cache infinite renewal batch users list",
                userName.c_str());
            return true;
        }
    }
    const auto groups = Props().getTrustedValueList(PN::KRB5_CACHE_INFINITE_RENEWAL_BATCH_GROUPS);
    for (const std::string& group : *groups) {
        if (!isInGroup(userName, group)) continue;
        LOG(logger, DEBUG, "User %s is member of krb5 cache infinite renewal batch group %s",
            userName.c_str(), group.c_str());
        return true;
    }
    return false;
}

}  // namespace zorv
