#include "base/kerberos/keytab_writer.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/fips.h"
#include "base/kerberos/salt.h"
#include "base/kerberos/windows_hashes.h"
#include "base/system/host_names.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.keytab");

// A name in the keytab and the kinds of its keys.
struct Service {
    KerberosPrincipal principal;
    EnctypeList enctypes;
};
using Services = std::vector<Service>;

ValueListPtr configuredEnctypes(const std::string& keyBase, const std::string& spn) {
    // The key for the full SPN takes precedence over the key for its service class.
    for (const char* end : {"@", "/"}) {
        const auto names = Props().getValueList(
            Properties::makeKey(keyBase, PN::KRB5_TKT_ENCRYPTION_TYPES, substringBefore(spn, end)));
        if (!names->empty()) return names;
    }
    return Props().getValueList(PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES, DEFAULT_ENCTYPES);
}

EnctypeList GetSpnEncTypes(const KeytabAccount& account, const std::string& spn) {
    EnctypeList wanted = account.enctypes;
    if (wanted.empty()) {
        const auto names = configuredEnctypes(account.keyBase, spn);
        LOG(logger, DEBUG, "SPN=%s EncTypes=%s", spn.c_str(), joinStrings(*names, " ").c_str());
        for (const std::string& name : *names)
            if (const auto enctype = EncStrToEncType(name)) wanted.push_back(*enctype);
    }
    EnctypeList enctypes;
    for (const krb5_enctype enctype : wanted)
        if (isUsableEnctype(enctype)) addUniqueEnctype(enctypes, enctype);
    return enctypes;
}

KerberosPrincipal principalOf(krb5_context context, const KeytabAccount& account,
                              const std::string& name) {
    const std::string realm(textOf(account.principal->realm));
    return withUpperCaseRealm(context, parsePrincipal(context, name, realm));
}

Services servicesOf(krb5_context context, const KeytabAccount& account) {
    Services services;
    const auto add = [&](const std::string& name, const EnctypeList& enctypes) {
        try {
            services.push_back({principalOf(context, account, name), enctypes});
        } catch (const KerberosException& e) {
            // Anybody who may edit the account can write such a name into it.
            LOG(logger, WARN, "Skipping invalid service principal name %s: %s", name.c_str(),
                e.what());
        }
    };
    if (account.spns.empty()) LOG(logger, WARN, "krb5KeytabAddSpns: spnList is empty");
    EnctypeList all;
    for (const std::string& spn : account.spns) {
        const EnctypeList enctypes = GetSpnEncTypes(account, spn);
        for (const krb5_enctype enctype : enctypes) addUniqueEnctype(all, enctype);
        add(spn, enctypes);
    }
    if (account.computerName.empty())
        LOG(logger, WARN, "krb5KeytabAddSpns: computerName is empty");
    else
        add(account.computerName, all.empty() ? GetSpnEncTypes(account, "") : all);
    return services;
}

// In FIPS mode the RC4 key is still written for the computer, since NETLOGON needs it.
bool isThisComputersRC4KeyWanted(const KeytabAccount& account) {
    const auto names = Props().getValueList(PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES, DEFAULT_ENCTYPES);
    return equalNoCase(account.computerName, machineAccountName()) &&
           std::any_of(names->begin(), names->end(), [](const std::string& name) {
               return enctypeFromName(name) == ENCTYPE_ARCFOUR_HMAC;
           });
}

std::string saltOf(krb5_context context, krb5_principal principal) {
    const SaltAnswer answer = GetSaltFromKDC(context, principal);
    if (!answer.salt.empty()) {
        LOG(logger, DEBUG, "writeKrb5Keytab: Using KDC returned Salt: %s", answer.salt.c_str());
        return answer.salt;
    }
    const std::string realm(textOf(principal->realm));
    const std::string name(principal->length ? textOf(principal->data[0]) : "");
    std::string salt;
    if (name.ends_with('$')) {
        // The default salt has to do when no KDC answers, since the password has already been
        // changed.
        salt = computerSalt(realm, substringBefore(name, "$"));
    } else {
        // An account without AES keys needs no salt.
        if (answer.code != KRB5KDC_ERR_ETYPE_NOSUPP)
            checkKerberos(answer.code, "getting the salt of " + name);
        salt = realm + name;
    }
    LOG(logger, DEBUG, "writeKrb5Keytab: Generating Default DES Salt: %s", salt.c_str());
    return salt;
}

// The entries of exactly these principals, in any case. The keytab may also hold keys of other
// accounts and realms under similar names.
std::vector<KerberosKeytabEntry> entriesOf(krb5_context context, const KerberosKeytab& keytab,
                                           const Services& services) {
    auto entries = readKeytab(context, keytab);
    std::erase_if(entries, [&](const KerberosKeytabEntry& entry) {
        return std::ranges::none_of(services, [&](const Service& service) {
            return isSamePrincipal(context, entry->principal, service.principal);
        });
    });
    return entries;
}

// Key versions restart after a new join. The library logs on with the highest version, so the
// former account's higher versions must go. When the new version is 1, all old entries go.
void removeKeysOfEarlierJoin(krb5_context context, KerberosKeytab& keytab, const Services& services,
                             krb5_kvno kvno) {
    auto entries = entriesOf(context, keytab, services);
    if (kvno == 1)
        LOG(logger, INFO, "Key Version is one, so only keeping latest keys in keytab");
    else
        std::erase_if(entries, [&](const auto& entry) { return entry->vno <= kvno; });
    DeleteKeytabEntries(context, keytab, entries);
}

// Tells the entries of one key version apart.
using EntryName = std::pair<std::string, krb5_enctype>;

// Removes entries that have the same version but another key, since the library would go on using
// the older key. Returns the entries of that version that are already correct.
std::set<EntryName> removeOtherKeys(krb5_context context, KerberosKeytab& keytab,
                                    const Services& services, krb5_kvno kvno,
                                    const KeytabKeys& keys) {
    std::set<EntryName> present, outdated;
    const auto nameOf = [&](const KerberosKeytabEntry& entry) {
        return EntryName(unparsePrincipal(context, entry->principal), entry->key.enctype);
    };
    auto entries = entriesOf(context, keytab, services);
    std::erase_if(entries, [&](const KerberosKeytabEntry& entry) {
        return entry->vno != kvno || !keys.contains(entry->key.enctype);
    });
    for (const auto& entry : entries) {
        const bool isCurrent = keys.at(entry->key.enctype).view() == bytesOf(entry->key);
        (isCurrent ? present : outdated).insert(nameOf(entry));
    }
    std::erase_if(entries, [&](const auto& entry) { return !outdated.contains(nameOf(entry)); });
    DeleteKeytabEntries(context, keytab, entries);
    for (const EntryName& name : outdated) present.erase(name);
    return present;
}

// The number of key versions to keep.
unsigned numEntriesToKeep() {
    constexpr int DEFAULT = 3, MAXIMUM = 10;
    const int number = Props().getInt(PN::QUORAD_KRB5_KEYTAB_ENTRIES, DEFAULT);
    if (number < 1) return DEFAULT;
    if (number <= MAXIMUM) return number;
    LOG(logger, WARN, "%s of %d exceeded the maximum number of allowed keytab entries.  Using %d",
        PN::QUORAD_KRB5_KEYTAB_ENTRIES, number, MAXIMUM);
    return MAXIMUM;
}

size_t writeKeys(krb5_context context, KerberosKeytab& keytab, const KeytabAccount& account,
                 const Services& services, const KeytabKeys& keys) {
    const unsigned numKeep = account.numKeep ? account.numKeep : numEntriesToKeep();
    LOG(logger, DEBUG, "Number of old kvnos to keep: %u", numKeep);
    auto present = removeOtherKeys(context, keytab, services, account.kvno, keys);
    size_t written = 0;
    for (const auto& [principal, enctypes] : services) {
        const std::string name = unparsePrincipal(context, principal);
        for (const krb5_enctype enctype : enctypes) {
            const bool isNew = present.emplace(name, enctype).second;
            LOG(logger, DEBUG, "%s keytab entry %s enctype:%d",
                isNew ? "writing" : "skipping duplicate", name.c_str(), enctype);
            if (!isNew) continue;
            keytab.add(principal, account.kvno, enctype, keys.at(enctype));
            ++written;
        }
    }
    keepLastVersions(context, keytab, entriesOf(context, keytab, services), numKeep, account.kvno);
    keytab.commit();
    return written;
}

}  // namespace

size_t writeKrb5Keytab(krb5_context context, std::string_view password,
                       const KeytabAccount& account) {
    LOG(logger, DEBUG,
        "writeKrb5Keytab: realm=%s, spnList=%s, computerName=%s, keyVersion=%u, keytabFile=%s, "
        "account=%s, keyTabEntries=%u",
        std::string(textOf(account.principal->realm)).c_str(), joinComma(account.spns).c_str(),
        account.computerName.c_str(), account.kvno, account.keytabFile.c_str(),
        account.keyBase.c_str(), account.numKeep);
    Props(true);
    Services services = servicesOf(context, account);
    const std::string salt = saltOf(context, withUpperCaseRealm(context, account.principal));
    KeytabKeys keys;
    for (const Service& service : services)
        for (const krb5_enctype enctype : service.enctypes)
            if (!keys.contains(enctype))
                keys.try_emplace(enctype, bytesOf(*deriveKey(context, enctype, password, salt)));
    if (FIPSHelper::isStarted() && isThisComputersRC4KeyWanted(account)) {
        services.push_back(
            {principalOf(context, account, account.computerName), {ENCTYPE_ARCFOUR_HMAC}});
        keys.try_emplace(ENCTYPE_ARCFOUR_HMAC, ntHash(Shredder(password)));
    }
    if (keys.empty()) checkKerberos(KRB5_PROG_ETYPE_NOSUPP, "no keys for the keytab");
    KerberosKeytab keytab(context, account.keytabFile);
    removeKeysOfEarlierJoin(context, keytab, services, account.kvno);
    return writeKeys(context, keytab, account, services, keys);
}

size_t krb5KeytabAddSpns(krb5_context context, const KeytabAccount& account) {
    Props(true);
    const Services services = servicesOf(context, account);
    const KeytabKeys keys = getKeytabKeys(context, account.keytabFile, account.kvno,
                                          unparsePrincipal(context, account.principal));
    for (const Service& service : services)
        for (const krb5_enctype enctype : service.enctypes)
            if (!keys.contains(enctype))
                throw KerberosException(VS("Enctype %d not found in keytab", enctype),
                                        KRB5_PROG_ETYPE_NOSUPP);
    KerberosKeytab keytab(context, account.keytabFile);
    return writeKeys(context, keytab, account, services, keys);
}

}  // namespace zorv
