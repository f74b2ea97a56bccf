// The keytabs from which the agent gets new tickets for users in the infinite-renewal list: one
// file for each, since their passwords aren't kept.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// Writes the keys that the password gives. Throws BaseException INVALID_USER when there is no such
// Unix user, else as `writeKrb5Keytab` does.
void WriteInfiniteRenewalUserKeytab(krb5_context context, const std::string& userName,
                                    std::string_view password);

struct RenewalKeytab {
    uid_t uid;
    std::string path;
};
// The keytabs that there are; none when their folder can't be read.
std::vector<RenewalKeytab> listRenewalKeytabs();

// Removes the keytabs of users who have left the list or the directory. Keeps those of whom the
// directory could not be asked.
void CleanUnusedInfiniteRenewalUserKeytab();

}  // namespace zorv
