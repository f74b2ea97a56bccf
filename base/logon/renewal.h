// Keeps the TGTs in users' credential caches fresh without asking for a password: a new TGT comes
// from a kept key or a keytab, or else the old one is renewed. A TGT is due when it ends within
// three times `krb5.cache.renew.interval`.
//
// Only caches of the holder's own principal are touched. A cache in which a user keeps the tickets
// of another principal stays as it is.
#pragma once

#include <set>
#include <string>

#include "base/kerberos/context.h"
#include "base/object/object.h"

namespace zorv {

// Runs one renewal pass; the daemon calls this on a timer. The pass serves the users who have
// processes on this host, then the configured service accounts, then the users with a keytab for
// infinite renewal. When `userName` is given, that Unix user is served in place of the users with
// processes, and all of that user's TGTs are due. Returns the number of TGTs that were stored. A
// failure is logged and ends the work on one cache or one user only.
int renewKrb5Credentials(KerberosContext& context, const std::string& userName = {});

// Like `renewKrb5Credentials`, but serves only the configured service accounts.
int renewServiceAccountCredentials(KerberosContext& context);

enum class Reissue { allowed, never };

// Refreshes one cache of the user, due or not. Throws BaseException PERMISSION_ERROR when the cache
// has another owner or principal, and KerberosException when the KDC gives no TGT.
void renewKrb5CredentialsByCCName(KerberosContext& context, ADObject user,
                                  const std::string& cacheName, Reissue reissue);

// Returns the Unix names of the directory users who own processes now, without the users who can't
// be looked up. Throws SystemException when the processes can't be listed.
std::set<std::string> getLoggedInUserNames();

}  // namespace zorv
