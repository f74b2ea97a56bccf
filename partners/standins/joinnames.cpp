// Knows this computer as joined.corp.test, and one service of another host.
#include "partners/joinnames.h"

#include <krb5.h>
#include <stdio.h>
#include <string.h>

#define EXPORT __attribute__((visibility("default")))

EXPORT void velmorix_joined_names(char** name, int) { *name = strdup("joined.corp.test"); }

EXPORT int velmorix_sname_to_principal2(const char* host, const char* service, int, char* principal,
                                        size_t size) {
    if (!strcmp(service, "secret")) return KRB5KRB_AP_ERR_NOT_US;
    if (strcmp(service, "mapped")) return KRB5_ERR_BAD_HOSTNAME;
    snprintf(principal, size, "%s/%s@MAPPED.TEST", service, host);
    return 0;
}
