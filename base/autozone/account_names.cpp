#include "base/autozone/account_names.h"

#include <algorithm>

#include "base/autozone/settings.h"
#include "base/autozone/unix_names.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/domains/ad_names.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/users/find.h"

namespace zorv::autozone {

namespace {

LogCategory logger(AUTO_ZONE_LOG);

bool formMatches(const ADNameForm& form, const ADObject& account) {
    const std::string dn = account.dn(), domain = DN::domainFromDN(dn);
    const std::string accountName = account.getString(PN::AD_SAMACCOUNTNAME);
    const auto is = [&](std::string_view name) { return equalNoCase(form.name, name); };
    switch (form.type) {
        case NameType::sam:
            // Otherwise the administrators of a trusted domain could let in a user whom they have
            // named like one of ours.
            return is(accountName) &&
                   !(account.category() == AD_USER_CATEGORY && hasNamesakeInJoinedDomain(account));
        case NameType::ntlm:
        case NameType::samDom:
            return equalNoCase(form.domain, domain) && is(accountName);
        case NameType::upn:
        case NameType::altUpn:
            return equalNoCase(form.domain, domain) &&
                   (is(account.getString(PN::AD_USERPRINCIPALNAME)) ||
                    is(accountName + "@" + domain));
        case NameType::canonical:
            return is(DN::canonicalFromDN(dn));
        case NameType::fqdn:
        case NameType::guid:
        case NameType::sid:
            if (form.name.starts_with("<SID=")) return SID(form.name) == account.sid();
            if (form.name.starts_with("<GUID="))
                return containsNoCase(form.name, account.guid().toDN());
            return is(dn);
        default:
            return false;
    }
}

bool entryMatches(const std::string& entry, const ADObject& account) {
    const ADNames names(entry);
    if (!names.isBlocked())
        return std::ranges::any_of(names.forms(),
                                   [&](const auto& form) { return formMatches(form, account); });
    LOG(logger, DEBUG, "Name '%s' is from NTLM domain being blocked, skipping.", entry.c_str());
    return false;
}

}  // namespace

bool isObjectInList(const ADObject& account, const ValueList& names) {
    const bool isListed =
        std::ranges::any_of(names, [&](const auto& name) { return entryMatches(name, account); });
    LOG(logger, DEBUG, "isObjectInList: %s returns %s", account.dn().c_str(),
        boolToString(isListed).c_str());
    return isListed;
}

ADObject findUserGroupObject(const std::string& name, std::string_view category, CacheOps ops) {
    const ADNames names(name);
    if (names.isBlocked()) {
        LOG(logger, DEBUG,
            "Name '%s' from category '%s' is from NTLM domain being blocked, skipping.",
            name.c_str(), std::string(category).c_str());
        return nullptr;
    }
    if (names.forms().empty()) return nullptr;
    ADObject found = findObject(names, category, UnixOnly::no, ops);
    if (const ADNameForm* canonical = names.findType(NameType::canonical);
        canonical && !isUsable(found))
        found = findByCanonicalName(canonical->name, category, defaultOps);
    return isUsable(found) ? found : nullptr;
}

ADObject ensureRequiredAttributes(const ADObject& account, CacheOps ops) {
    if (!isUsable(account)) return nullptr;
    ADObjectHelper& helper = ADObjectHelper::instance();
    if (helper.hasRequiredAttrs(account) || isCacheOnly(ops) || !isConnected()) return account;
    LOG(logger, DEBUG,
        "Object(%s) does not have required attributes extended, extend the object now.",
        account.dn().c_str());
    ADObject prepared = account.clone();
    const ADObject former = dcCache().fetch(account.guid());
    helper.prepare(prepared, former, ops);
    if (has(ops, CacheOps::store) && helper.hasRequiredAttrs(prepared))
        storePrepared(dcCache(), prepared, former);
    return prepared;
}

}  // namespace zorv::autozone
