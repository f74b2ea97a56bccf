// /opt/velmora/lib64/libjoinnames.so: the names that this computer's services have in its domain.
// It is loaded at run time, when it is there.
#pragma once

#include <stddef.h>

extern "C" {

// Stores the name under which the computer joined, to be freed by the caller, or nothing. The
// second argument is 0.
void velmorix_joined_names(char** name, int);

// Writes the principal's name. Returns 0 or a code of the Kerberos library; KRB5_ERR_BAD_HOSTNAME
// and KRB5_ERR_NO_SERVICE leave the answer to that library.
int velmorix_sname_to_principal2(const char* host, const char* service, int nameType,
                                 char* principal, size_t size);
}
