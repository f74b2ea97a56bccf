#include "base/kerberos/user_names.h"

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/slots.h"

namespace zorv {

namespace {

LogCategory logger("base.aduser");

// The principal in another realm that the user is known as there; empty when there is none.
std::string alternateIdentity(const ADObject& user) {
    constexpr std::string_view PREFIX = "kerberos:";
    if (!Props().getBool(PN::KRB5_SUPPORT_ALT_IDENTITIES, defaults::KRB5_SUPPORT_ALT_IDENTITIES) ||
        !user.attributeExists("altSecurityIdentities"))
        return {};
    for (const std::string& identity : user["altSecurityIdentities"])
        if (identity.size() > PREFIX.size() && startsWith(identity, PREFIX, Case::ignored))
            return identity.substr(PREFIX.size());
    return {};
}

// The result is empty when the name is malformed.
SplitName splitName(const std::string& name) {
    try {
        return parseNameSlot()(name);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "uname %s could be bogus(%s)", name.c_str(), e.what());
        return {};
    }
}

ADObject findUser(const std::string& name) {
    if (name.empty()) throw BaseException("No username nor object is provided.", result::NOT_FOUND);
    const ADObject user = lookUpUser(name);
    if (user.isNull()) throw BaseException("User not found", result::NOT_FOUND);
    return user;
}

ADObject checkAnswer(const std::optional<ADObject>& answer, const std::string& user) {
    if (!answer)
        throw BaseException(VS("User %s cannot be looked up", user.c_str()), result::NETWORK_ERROR);
    return answer->isNull() || answer->isNegative() ? ADObject(nullptr) : *answer;
}

}  // namespace

ADObject lookUpUser(const std::string& name) { return checkAnswer(findUserSlot()(name), name); }
ADObject lookUpUser(uid_t uid) {
    return checkAnswer(findUserByUidSlot()(uid), std::to_string(uid));
}

std::string escapePrincipalComponent(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        if (c == '@' || c == '/' || c == '\\') escaped += '\\';
        escaped += c;
    }
    return escaped;
}

std::string getPrincipalRealm(const std::string& name, std::string_view defaultRealm) {
    std::string realm = splitUpnSlot()(name).domain;
    if (realm.empty()) realm = defaultRealm;
    if (realm.empty()) realm = upper(loadSetting("domain"));
    return escapePrincipalComponent(realm);
}

std::string getKerberosNameByNameType(const std::string& name, ADObject& user, bool useSAM) {
    if (user.isNull()) user = findUser(name);
    const std::string upn = user.getString("userPrincipalName");
    const std::string domain = DN::domainFromDN(user.dn());

    SplitName principal;
    const std::string alternate = alternateIdentity(user);
    if (!alternate.empty()) {
        LOG(logger, DEBUG, "%s is a MIT Kerberos user: %s", name.c_str(), alternate.c_str());
        principal = splitName(alternate);
    } else if (!useSAM) {
        principal = splitName(upn);
        // A suffix that is no domain means nothing to the controllers.
        if (upper(principal.domain) == domain)
            principal.domain = domain;
        else
            principal = {};
    }
    if (principal.domain.empty()) principal = {user.getString("sAMAccountName"), domain};

    if (Props().getBool(PN::QUORAD_KRB5_PRINCIPAL_LOWER, false))
        principal.name = lower(principal.name);
    const std::string text =
        escapePrincipalComponent(principal.name) + "@" + escapePrincipalComponent(principal.domain);
    LOG(logger, DEBUG, "User %s (AD_UPN: %s) new KERBEROS_NAME: %s", name.c_str(), upn.c_str(),
        text.c_str());
    return text;
}

std::string getKerberosName(const std::string& name, ADObject& user) {
    const bool useSAM = !equalNoCase(Props().getProperty(PN::QUORAD_KRB5_PRINCIPAL), "upn");
    const std::string principal = getKerberosNameByNameType(name, user, useSAM);
    user["_KerberosName"] = principal;
    return principal;
}

std::string getWinKerberosName(const ADObject& user) {
    std::string name = user.getString("sAMAccountName");
    if (name.empty()) {
        LOG(logger, DEBUG, "No sAMAccountName for %s", user.dn().c_str());
        name = user.getString("cn", user.sid().toMSString());
    }
    return name + "@" + DN::domainFromDN(user.dn());
}

}  // namespace zorv
