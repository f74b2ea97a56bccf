#include "base/autozone/unix_names.h"

#include "base/autozone/settings.h"
#include "base/cache/attribute_lists.h"
#include "base/cache/object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/kerberos/user_names.h"

namespace zorv::autozone {

namespace {

LogCategory logger(AUTO_ZONE_LOG);

constexpr char DEFAULT_DISALLOWED[] = "\t\n /\\><?|\"'`[]{},:;~!@#$%^&*()=";
constexpr char DEFAULT_SUBSTITUTE[] = "_";
constexpr int64_t DEFAULT_MAX_LENGTH = 33;

enum class NameFormat { sam, ntlm, kerberos };

NameFormat nameFormat() {
    const std::string format = upper(Props().getProperty(PN::AUTO_SCHEMA_NAME_FORMAT, "SAM"));
    return format == "SAM"    ? NameFormat::sam
           : format == "NTLM" ? NameFormat::ntlm
                              : NameFormat::kerberos;
}

std::string directoryName(const ADObject& account, NameFormat format) {
    if (format == NameFormat::kerberos) return getWinKerberosName(account);
    const std::string name = account.getString(PN::AD_SAMACCOUNTNAME);
    if (format == NameFormat::sam) return name;
    return ntlmDomainMap().getNtlmDomain(DN::domainFromDN(account.dn())) + getNtlmSeparator() +
           name;
}

std::string getDisallowedNameChars() {
    for (const char* key :
         {PN::AUTO_SCHEMA_UNIX_NAME_DISALLOW_CHARS, PN::AUTO_SCHEMA_HOMEDIR_ILLEGAL_CHARS})
        if (std::string characters = Props().getProperty(key); !characters.empty())
            return characters;
    return DEFAULT_DISALLOWED;
}

// Empty when neither the configured substitute nor the default one is allowed.
std::string substituteFor(const std::string& disallowed) {
    const std::string substitute =
        Props().getProperty(PN::AUTO_SCHEMA_SUBSTITUTE_CHARS, DEFAULT_SUBSTITUTE);
    if (substitute.find_first_of(disallowed) == substitute.npos) return substitute;
    LOG(logger, WARN,
        "The substitute_chars: %s should not contain any character at unix_name_disallow_chars: %s",
        substitute.c_str(), disallowed.c_str());
    return disallowed.find(DEFAULT_SUBSTITUTE) == disallowed.npos ? DEFAULT_SUBSTITUTE : "";
}

std::string replaceDisallowed(const std::string& name) {
    const std::string disallowed = getDisallowedNameChars();
    return joinStrings(splitAny(name, disallowed), substituteFor(disallowed));
}

std::string nameInFormat(const ADObject& account, NameFormat format) {
    std::string name = directoryName(account, format);
    if (Props().getBool(PN::AUTO_SCHEMA_NAME_LOWER, true)) name = lower(name);
    name = replaceDisallowed(name);
    const int64_t longest =
        decimalSetting(PN::AUTO_SCHEMA_MAX_UNIX_NAME_LENGTH, DEFAULT_MAX_LENGTH);
    if (longest >= 0 && std::ssize(name) > longest) {
        LOG(logger, DEBUG,
            "Length of unixname \"%s\" is longer than allowable size, trimming unixname.",
            name.c_str());
        name.resize(longest);
    }
    return name;
}

// The cached account that has this Unix name; null when there is none.
ADObject holderOf(const std::string& name, const std::string& category) {
    const ADObject holder =
        dcCache().fetch(helperForCategory(category)->getIDLookUp()->indexOf(name));
    return isUsable(holder) && holder.getString(PN::ZORV_UNIXNAME) == name ? holder : nullptr;
}

// Matches the accounts that get a Unix identity: enabled users and security groups. A disabled user
// who has had one is in the cache.
const char* identityFilter(const std::string& category) {
    return category == AD_GROUP_CATEGORY ? "(groupType:1.2.840.113556.1.4.803:=2147483648)"
                                         : "(!(userAccountControl:1.2.840.113556.1.4.803:=2))";
}

// Whether `account` is of a trusted domain, and its bare name belongs to an account of the joined
// domain or to a cached account of a third one.
bool isTakenInAnotherDomain(const ADObject& account, const std::string& name) {
    const std::string domain = DN::domainFromDN(account.dn()), category = account.category();
    if (!joinedDomain() || equalNoCase(domain, joinedDomainName())) return false;
    if (const ADObject holder = holderOf(name, category);
        !holder.isNull() && !equalNoCase(DN::domainFromDN(holder.dn()), domain))
        return true;
    return hasNamesakeInJoinedDomain(account, identityFilter(category));
}

std::string uniqueName(const ADObject& account) {
    const NameFormat format = nameFormat();
    const std::string name = nameInFormat(account, format);
    if (format != NameFormat::sam || !isTakenInAnotherDomain(account, name)) return name;
    LOG(logger, INFO, "The Unix name of %s includes its domain, since '%s' is taken",
        account.dn().c_str(), name.c_str());
    return nameInFormat(account, NameFormat::ntlm);
}

// Two names of one domain can become one when characters are replaced or cut off. An account that
// was renamed or made anew has left its own name in the cache, which is no reason to warn.
void warnIfShared(const std::string& name, const ADObject& account) {
    const ADObject holder = holderOf(name, account.category());
    if (holder.isNull() || holder.guid() == account.guid() ||
        equalNoCase(holder.getString(PN::AD_SAMACCOUNTNAME),
                    account.getString(PN::AD_SAMACCOUNTNAME)))
        return;
    LOG(logger, WARN, "%s and %s have the same Unix name '%s'; it leads to only one of them",
        account.dn().c_str(), holder.dn().c_str(), name.c_str());
}

}  // namespace

bool hasNamesakeInJoinedDomain(const ADObject& account, std::string_view filter) {
    if (!joinedDomain() || equalNoCase(DN::domainFromDN(account.dn()), joinedDomainName()))
        return false;
    const std::string namesakes =
        VS("(&(objectCategory=%s)(sAMAccountName=%s)%s)", account.category().c_str(),
           DN::escapeLDAPString(account.getString(PN::AD_SAMACCOUNTNAME)).c_str(),
           std::string(filter).c_str());
    // Preparing the namesake might come back to this account.
    return !dcBinding()
                ->search({.filter = namesakes, .attributes = *getMinimalAttrs()},
                         CacheOps::unprepared)
                .empty();
}

std::string genUnixName(const ADObject& account) {
    std::string name = uniqueName(account);
    warnIfShared(name, account);
    return name;
}

std::string accountNameIn(const std::string& unixName) {
    const NameFormat format = nameFormat();
    if (format == NameFormat::sam) return unixName;
    const bool isNtlm = format == NameFormat::ntlm;
    const size_t separator = unixName.find_first_of(isNtlm ? getNtlmSeparators() : "@");
    if (separator == unixName.npos) return unixName;

    const std::string front = unixName.substr(0, separator), back = unixName.substr(separator + 1);
    const bool isOurs = isNtlm
                            ? equalNoCase(front, ntlmDomainMap().getNtlmDomain(joinedDomainName()))
                            : equalNoCase(back, joinedDomainName());
    const std::string& account = isNtlm ? back : front;
    return isOurs && !account.empty() ? account : unixName;
}

}  // namespace zorv::autozone
