// Removing entries from keytabs: all entries of some names, or only their old key versions.
//
// An `SpnList` may hold service principal names ("host/web.corp.test"), account names ("host1$")
// and service classes ("host", which matches all of "host/..."). Letter case and realm are ignored.
#pragma once

#include <krb5.h>

#include <optional>
#include <string>
#include <vector>

#include "base/kerberos/keytab.h"

namespace zorv {

using SpnList = std::vector<std::string>;

// Returns the entries that match `spns`. Throws KerberosException.
std::vector<KerberosKeytabEntry> entriesOfSpns(krb5_context context, const KerberosKeytab& keytab,
                                               const SpnList& spns);

// Removes `entries`. This and the next two functions leave the commit to the caller, and throw
// KerberosException.
void DeleteKeytabEntries(krb5_context context, KerberosKeytab& keytab,
                         const std::vector<KerberosKeytabEntry>& entries);
// Removes the entries of `spns` except for the `numKeep` key versions that were written last. The
// version `newest` counts as the last one whatever the timestamps say, since the clock may have
// been wrong.
void cleanKrb5Keytab(krb5_context context, KerberosKeytab& keytab, const SpnList& spns,
                     unsigned numKeep, std::optional<krb5_kvno> newest = std::nullopt);
// Like `cleanKrb5Keytab`, for the given `entries` of the keytab.
void keepLastVersions(krb5_context context, KerberosKeytab& keytab,
                      std::vector<KerberosKeytabEntry> entries, unsigned numKeep,
                      std::optional<krb5_kvno> newest);

// Removes all entries of `spns` from a keytab file, commits, and returns their number. Throws
// KerberosException, or SystemException when the file can't be read or written.
size_t krb5KeytabRemoveSpns(krb5_context context, const SpnList& spns,
                            const std::string& path = {});

}  // namespace zorv
