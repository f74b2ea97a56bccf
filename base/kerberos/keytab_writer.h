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
    // The account's principal. It determines the salt, and the realm of names that have none.
    krb5_principal principal;
    // The account's service principal names. A malformed name is skipped with a warning.
    SpnList spns{};
    // The account's own name, such as "host1$". It gets keys of every enctype that one of the SPNs
    // has.
    std::string computerName{};
    krb5_kvno kvno;
    // The enctypes for all names. When empty, each name gets the enctypes that are configured for
    // it.
    EnctypeList enctypes{};
    // The keytab to write; empty means the host's keytab.
    std::string keytabFile{};
    // The BASE in the configuration keys "BASE.krb5.tkt.encryption.types.SPN"; empty means
    // "quorad".
    std::string keyBase{};
    // How many key versions to keep, including the new one; 0 means `quorad.krb5.keytab.entries`.
    unsigned numKeep = 0;
};

// Derives the account's keys from `password` and writes them to the keytab. Key versions beyond
// `numKeep` are removed, and so are versions above `kvno`, which an earlier join has left. Returns
// the number of new entries. Throws KerberosException, or SystemException when the file can't be
// read or written; the file is then unchanged.
size_t writeKrb5Keytab(krb5_context context, std::string_view password,
                       const KeytabAccount& account);

// Adds entries for new SPNs without the password, by copying the keys of version `kvno` that the
// keytab already has for the account. Returns and throws like `writeKrb5Keytab`.
size_t krb5KeytabAddSpns(krb5_context context, const KeytabAccount& account);

}  // namespace zorv
