#include "base/kerberos/salt.h"

#include <algorithm>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/handles.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/slots.h"

namespace zorv {

namespace {

LogCategory logger("base.aduser");
LogCategory keytabLogger("base.kerberos.keytab");

}  // namespace

SaltAnswer GetSaltFromKDC(krb5_context context, krb5_principal principal) {
    const std::string name = unparsePrincipal(context, principal);
    LOG(keytabLogger, DEBUG, "GetSaltFromKDC for %s", name.c_str());

    // The other kinds of keys are made without salt.
    EnctypeList enctypes = readKrb5EncListFromConf();
    std::erase_if(enctypes, [](krb5_enctype enctype) { return !isAES(enctype); });
    if (enctypes.empty()) return {};

    krb5_get_init_creds_opt options{};
    krb5_get_init_creds_opt_set_etype_list(&options, enctypes.data(),
                                           static_cast<int>(enctypes.size()));
    krb5_get_init_creds_opt_set_canonicalize(&options, false);
    SaltAnswer answer;
    KerberosData salt(context), parameters(context);
    answer.code = withKdcFailover([&] {
        return krb5_get_etype_info(context, principal, &options, &answer.enctype, salt.out(),
                                   parameters.out());
    });
    if (answer.code) {
        LOG(keytabLogger, DEBUG, "getUserSalt failed: %s",
            KerbMessage(answer.code, "get creds").c_str());
        return answer;
    }
    answer.salt = textOf(*salt);
    LOG(keytabLogger, DEBUG, "GetSaltFromKDC returns: %s", answer.salt.c_str());
    return answer;
}

std::string getSalt(krb5_context context, krb5_principal principal) {
    if (!Props().getBool(PN::QUORAD_FORCE_SALT_LOOKUP, defaults::QUORAD_FORCE_SALT_LOOKUP))
        return {};
    const SaltAnswer answer = GetSaltFromKDC(context, principal);
    if (!answer.code) return answer.salt;

    const std::string name = unparsePrincipal(context, principal);
    LOG(logger, DEBUG, "Cannot get salt from KDC for %s. Calculating it...", name.c_str());
    try {
        return calculateSaltForPrincipal(name);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Cannot calculate salt for %s: %s", name.c_str(), e.what());
        return {};
    }
}

std::string computerSalt(const std::string& realm, const std::string& name) {
    return realm + "host" + lower(name) + "." + lower(realm);
}

std::string calculateSalt(const ADObject& object) {
    const std::string realm = DN::domainFromDN(object.dn());
    const std::string upn =
        object.getString("userPrincipalName", object.getString("_userPrincipalName"));
    const std::string category = object.category();
    if (category == "Computer" && !upn.empty() && domainLevelIsW2KSlot()(realm)) return {};

    std::string salt = realm;
    if (category == "Person" && !upn.empty())
        salt += parseNameSlot()(upn).name;
    else if (category == "Computer")
        salt = computerSalt(realm, object.getString("name"));
    LOG(logger, DEBUG, "(upn:'%s') calculated salt: %s", upn.c_str(), salt.c_str());
    return salt;
}

std::string calculateSaltForPrincipal(const std::string& principal) {
    const auto user = findUserSlot()(principal);
    if (!user) return {};
    if (user->isNull() || user->isNegative())
        throw BaseException(
            VS("Calculate Salt: Security Principal not found: %s", principal.c_str()),
            result::NOT_FOUND);
    return calculateSalt(*user);
}

}  // namespace zorv
