// Writing an account's keys into a keytab after its password has changed: one entry for each of its
// names and each enctype.
#pragma once

#include <krb5.h>

#include <string>
#include <string_view>

#include "base/kerberos/enctypes.h"
#include "base/kerberos/keytab_cleanup.h"

namespace zorv {

struct KeytabAccount {
    // Tells the salt of the keys, and the realm of names without one.
    krb5_principal principal;
    // The services that run under the account. A name that makes no sense is left out.
    SpnList spns{};
    // The account's own name, "host1$". It gets every enctype that a service has.
    std::string computerName{};
    krb5_kvno kvno;
    // Those of all names; when empty, the configuration has them for each.
    EnctypeList enctypes{};
    // Empty is the host's keytab.
    std::string keytabFile{};
    // How the configuration keys begin that name the enctypes; "quorad" when empty.
    std::string keyBase{};
    // How many key versions stay, the new one included; 0 as configured.
    unsigned numKeep = 0;
};

// Removes the higher key versions of the same names, which an earlier join has left.
// Returns the number of new entries. Throws KerberosException, and SystemException when the file
// can't be read or written; it is then as it was.
size_t writeKrb5Keytab(krb5_context context, std::string_view password,
                       const KeytabAccount& account);

// The same with the keys of that version that the keytab has for the principal already, for new
// services.
size_t krb5KeytabAddSpns(krb5_context context, const KeytabAccount& account);

}  // namespace zorv
