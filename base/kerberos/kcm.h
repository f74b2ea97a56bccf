// Requests to the KCM daemon, which keeps the credential caches of all users. The Kerberos library
// reads and writes such caches ("KCM:1000"); these functions add what it lacks: listing all caches,
// and their owners.
//
// Cache names are given without "KCM:". All functions throw KerberosException with the daemon's
// code when it refuses a request, and SystemException or NetBufException when its answer is missing
// or malformed.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>
#include <vector>

namespace zorv {

// Returns the names of all caches; the list is empty when no daemon is running.
std::vector<std::string> listKcmCaches(krb5_context context);
uid_t kcmCacheOwner(krb5_context context, const std::string& name);
void changeKcmCacheOwner(krb5_context context, const std::string& name, uid_t user, gid_t group);

}  // namespace zorv
