// Taking keys out of keytabs: those of some names, or their old versions.
//
// A list of names holds services ("host/web.corp.test"), accounts ("host1$") and classes of
// services ("host" for all of "host/..."). Case and realm don't matter.
#pragma once

#include <krb5.h>

#include <optional>
#include <string>
#include <vector>

#include "base/kerberos/keytab.h"

namespace zorv {

using SpnList = std::vector<std::string>;

// The entries for those names. Throws KerberosException.
std::vector<KerberosKeytabEntry> entriesOfSpns(krb5_context context, const KerberosKeytab& keytab,
                                               const SpnList& spns);

// These change the keytab, which the caller commits. They throw KerberosException.
void DeleteKeytabEntries(krb5_context context, KerberosKeytab& keytab,
                         const std::vector<KerberosKeytabEntry>& entries);
// Leaves the `numKeep` key versions that were written last. `newest` counts as such even if the
// clock was wrong when another one was written.
void cleanKrb5Keytab(krb5_context context, KerberosKeytab& keytab, const SpnList& spns,
                     unsigned numKeep, std::optional<krb5_kvno> newest = std::nullopt);
// The same among these entries of the keytab.
void keepLastVersions(krb5_context context, KerberosKeytab& keytab,
                      std::vector<KerberosKeytabEntry> entries, unsigned numKeep,
                      std::optional<krb5_kvno> newest);

// Takes all entries for the names out of a keytab file. Returns their number. Also throws
// SystemException when the file can't be read or written.
size_t krb5KeytabRemoveSpns(krb5_context context, const SpnList& spns,
                            const std::string& path = {});

}  // namespace zorv
