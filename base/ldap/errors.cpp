#include "base/ldap/errors.h"

#include <krb5.h>
#include <ldap.h>

#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"

namespace zorv {

bool isConnectionFailure(const std::exception& error) {
    if (dynamic_cast<const DNSUnavailableException*>(&error)) return true;
    if (const auto* kerberos = dynamic_cast<const KerberosException*>(&error))
        return kerberos->rc() == KRB5_KDC_UNREACH || kerberos->rc() == KRB5_REALM_CANT_RESOLVE;
    if (const auto* agent = dynamic_cast<const BaseException*>(&error))
        return agent->rc() == result::NETWORK_ERROR;
    const auto* failure = dynamic_cast<const LDAPException*>(&error);
    if (!failure) return false;
    switch (failure->rc()) {
        case LDAP_SERVER_DOWN:
        case LDAP_TIMEOUT:
        case LDAP_CONNECT_ERROR:
        case LDAP_BUSY:
        case LDAP_UNAVAILABLE:
            return true;
        default:
            return false;
    }
}

bool isLDAPReferralError(const std::exception& error) {
    const auto* failure = dynamic_cast<const LDAPException*>(&error);
    return failure && failure->rc() == LDAP_REFERRAL;
}

}  // namespace zorv
