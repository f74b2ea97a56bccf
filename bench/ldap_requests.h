// Counts the LDAP searches of a program, by taking the place of the library's function. Only one
// source of the program includes this.
#pragma once

#include <dlfcn.h>
#include <ldap.h>

#include <atomic>

inline std::atomic<int> ldapRequests;
// The searches of this thread alone.
inline thread_local int ownLdapRequests;

extern "C" int ldap_search_ext(LDAP* handle, const char* base, int scope, const char* filter,
                               char** attributes, int typesOnly, LDAPControl** serverControls,
                               LDAPControl** clientControls, timeval* timeout, int limit, int* id) {
    static const auto real =
        reinterpret_cast<decltype(&ldap_search_ext)>(dlsym(RTLD_NEXT, "ldap_search_ext"));
    ++ldapRequests;
    ++ownLdapRequests;
    return real(handle, base, scope, filter, attributes, typesOnly, serverControls, clientControls,
                timeout, limit, id);
}
