// The KCM daemon keeps credential caches for all users. The Kerberos library reads and writes them
// ("KCM:1000"); this asks for what it doesn't know: whose they are.
//
// Names are without the prefix. All of this throws KerberosException with the daemon's code for a
// refusal, and SystemException or NetBufException when there is no sensible answer.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>
#include <vector>

namespace zorv {

// All caches that there are; none without a daemon.
std::vector<std::string> listKcmCaches(krb5_context context);
uid_t kcmCacheOwner(krb5_context context, const std::string& name);
void changeKcmCacheOwner(krb5_context context, const std::string& name, uid_t user, gid_t group);

}  // namespace zorv
