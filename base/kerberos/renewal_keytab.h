// The keytabs from which the agent gets new tickets for users in the infinite-renewal lists, whose
// passwords it doesn't keep. Each user has one file, "/var/velmorix/renewal/keytab_UID".
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// Derives the user's keys from `password` and writes them to the user's renewal keytab. Throws
// BaseException INVALID_USER when there is no such Unix user, and the exceptions of
// `writeKrb5Keytab`.
void WriteInfiniteRenewalUserKeytab(krb5_context context, const std::string& userName,
                                    std::string_view password);

struct RenewalKeytab {
    uid_t uid;
    std::string path;
};
// Lists the renewal keytabs; the list is empty when their directory can't be read.
std::vector<RenewalKeytab> listRenewalKeytabs();

// Removes the keytabs of users who are no longer in the lists or no longer exist. A keytab stays
// when the directory can't be asked about its user.
void CleanUnusedInfiniteRenewalUserKeytab();

}  // namespace zorv
