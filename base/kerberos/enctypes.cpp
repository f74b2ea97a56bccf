/*
 * Translates between names and numbers of enctypes, and works out which of them a request may ask
 * for. The configured names are turned into numbers, then single DES and whatever FIPS mode
 * forbids are dropped, and for old domains AES as well. Nothing is cached: each call reads the
 * configuration again, so a changed property takes effect at the next call. `deriveKey` stands
 * apart from the lists and checks only the enctype it is given.
 */
#include "base/kerberos/enctypes.h"

#include <algorithm>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/fips.h"
#include "base/kerberos/slots.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5conf");
// Used by `EncStrToEncType` alone; everything else here logs under the krb5.conf category.
LogCategory keytabLogger("base.kerberos.keytab");

// The Kerberos library no longer knows these names, but configurations still list them.
constexpr struct {
    const char* name;
    krb5_enctype enctype;
} SINGLE_DES[] = {
    {"des-cbc-crc", 1},
    {"des-cbc-md4", 2},
    {"des-cbc-md5", 3},
    {"des", 3},
};

// Whether `domain` or the joined domain is too old for AES.
bool lacksAES(const std::string& domain) {
    // The target is asked about first. The joined domain matters only if it is known and is
    // another domain, as otherwise the question is already answered. With an old joined domain,
    // AES is ruled out even for a newer target.
    if (domainLevelIsPreW2K8Slot()(domain)) return true;
    const std::string local = loadSettingWithDefault("domain", "");
    if (local.empty() || equalNoCase(local, domain) || !domainLevelIsPreW2K8Slot()(local))
        return false;
    LOG(logger, DEBUG,
        "No AES encryption: Target domain '%s' is W2K8 domain functional level but local domain "
        "%s is not.",
        domain.c_str(), local.c_str());
    return true;
}

}  // namespace

std::optional<krb5_enctype> enctypeFromName(const std::string& name) {
    // Our own table comes first because the library would reject these names. Case doesn't matter,
    // so "DES" gives 3.
    for (const auto& known : SINGLE_DES)
        if (equalNoCase(known.name, name)) return known.enctype;
    krb5_enctype enctype = 0;
    std::string text = name;  // the library doesn't promise to leave it alone
    if (krb5_string_to_enctype(text.data(), &enctype)) return std::nullopt;
    return enctype;
}

std::optional<krb5_enctype> EncStrToEncType(const std::string& name) {
    const auto enctype = enctypeFromName(name);
    if (!enctype) LOG(keytabLogger, WARN, "Skipping invalid enctype: %s", name.c_str());
    return enctype;
}

std::string enctypeName(krb5_enctype enctype) {
    // The first match wins. Enctype 3 therefore gets the name "des-cbc-md5", which stands before
    // its alias "des".
    for (const auto& known : SINGLE_DES)
        if (known.enctype == enctype) return known.name;
    char name[100];
    // The `false` asks for the full name instead of the shortest alias.
    return krb5_enctype_to_name(enctype, false, name, sizeof name) ? "" : name;
}

bool isSingleDes(krb5_enctype enctype) { return enctype >= 1 && enctype <= 3; }

bool isAES(krb5_enctype enctype) {
    // AES with SHA-2 doesn't count, so `getKrb5EncList` leaves such types in the list even for old
    // domains.
    return enctype == ENCTYPE_AES128_CTS_HMAC_SHA1_96 || enctype == ENCTYPE_AES256_CTS_HMAC_SHA1_96;
}

bool isUsableEnctype(krb5_enctype enctype) {
    // Single DES is tested first, so that the log gives this reason for it in FIPS mode too.
    if (isSingleDes(enctype))
        LOG(logger, DEBUG, "Enctype '%s' is no longer supported - ignored.",
            enctypeName(enctype).c_str());
    else if (!FIPSHelper::isEnctypeAllowed(enctype))
        LOG(logger, DEBUG, "Enctype '%s' is not allowed in FIPS mode - ignored.",
            enctypeName(enctype).c_str());
    else
        return true;
    return false;
}

void requireAllowedEnctype(krb5_enctype enctype) {
    if (!FIPSHelper::isEnctypeAllowed(enctype))
        throw FipsNonCompliantException(
            VS("encryption type %d is not allowed in FIPS mode", enctype), 1);
}

void addUniqueEnctype(EnctypeList& enctypes, krb5_enctype enctype) {
    if (std::find(enctypes.begin(), enctypes.end(), enctype) == enctypes.end())
        enctypes.push_back(enctype);
}

// Unknown and unusable names are skipped, not treated as errors, so "aes256-cts des-cbc-md5
// rc4-hmac" gives 18, 23. Names repeated in the configuration stay repeated. The list can be
// empty, and callers have to deal with that.
EnctypeList readKrb5EncListFromConf() {
    const ValueListPtr names =
        Props().getValueList(PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES, DEFAULT_ENCTYPES);
    EnctypeList enctypes;
    for (const std::string& name : *names) {
        const auto enctype = enctypeFromName(name);
        if (!enctype)
            LOG(logger, WARN, "Cannot map string '%s' to an enctype.Please check the spelling.",
                name.c_str());
        else if (isUsableEnctype(*enctype))
            enctypes.push_back(*enctype);
    }
    return enctypes;
}

EnctypeList getKrb5EncList(const std::string& domain) {
    EnctypeList enctypes = readKrb5EncListFromConf();
    if (lacksAES(domain)) {
        // The remaining enctypes keep their order: 18, 17, 23 becomes 23.
        const size_t removed = std::erase_if(enctypes, isAES);
        LOG(logger, TRACE, "Skipping %zu AES enctypes -> target or local domain is pre-W2K8",
            removed);
    }
    if (!enctypes.empty()) return enctypes;

    // In FIPS mode an empty list has its own exception type, so callers that catch only
    // `ConfFileException` must be ready for both.
    if (FIPSHelper::isStarted()) {
        LOG(logger, WARN,
            "FIPS mode enabled, No valid encryption types found.Only domains that support AES is "
            "allowed.");
        throw FipsNonCompliantException(
            VS("FIPS mode enabled, no valid enctypes found for domain %s. Only domains that "
               "support AES is allowed",
               domain.c_str()),
            2);
    }
    LOG(logger, ERROR,
        "No valid encryption types found in velmorix.conf.Please check the '%s' setting. ",
        PN::QUORAD_KRB5_TKT_ENCRYPTION_TYPES);
    throw ConfFileException("No valid encryption types found in velmorix.conf", 0);
}

bool machineSupportAESOnly() {
    const EnctypeList enctypes = readKrb5EncListFromConf();
    // Also true for an empty list, that is, when no configured name is usable.
    return std::all_of(enctypes.begin(), enctypes.end(), isAES);
}

bool useWin7OSVersionPrefix() {
    const std::string choice = Props().getProperty(PN::QUORAD_OS_VERSION_USE_WIN7PREFIX);
    if (choice.empty()) return true;
    const auto number = stringToInt64(choice);
    // Without a setting the answer is yes, and so it is for 2. A 1 means yes only in FIPS mode.
    // Whatever the number, a configuration with nothing but AES gives yes, even for 0.
    return number == 2 || (number == 1 && FIPSHelper::isStarted()) || machineSupportAESOnly();
}

KerberosKeyblock deriveKey(krb5_context context, krb5_enctype enctype, std::string_view password,
                           std::string_view salt) {
    // Comes before the library is called, so a forbidden enctype is reported as a FIPS error and
    // no key is derived.
    requireAllowedEnctype(enctype);
    const krb5_data secret = dataOf(password);
    const krb5_data saltData = dataOf(salt);
    KerberosKeyblock key(context);
    if (const auto code = krb5_c_string_to_key(context, enctype, &secret, &saltData, key.out()))
        throw KerberosException(KerbMessage(code, "initializing keyblock"), code);
    return key;
}

}  // namespace zorv
