// The interface of /opt/velmora/lib64/libjoinnames.so, which gives the names that this computer and
// its services have in the domain. The library is optional and is loaded at run time.
#pragma once

#include <stddef.h>

extern "C" {

// Stores in `*name` the name under which the computer joined, or leaves it unchanged when there is
// none. The caller frees the name. The second argument is always 0.
void velmorix_joined_names(char** name, int);

// Writes the principal name of `service` on `host` into the buffer `principal`. Returns 0 or a
// Kerberos error code. After KRB5_ERR_BAD_HOSTNAME or KRB5_ERR_NO_SERVICE the caller asks the
// Kerberos library instead.
int velmorix_sname_to_principal2(const char* host, const char* service, int nameType,
                                 char* principal, size_t size);
}
