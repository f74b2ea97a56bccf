// The module as the C library's name-service switch knows it: the source "velmorta" for passwd. It
// is a guest in every process that looks users up, on whatever threads these have.
#pragma once

#include <nss.h>
#include <pwd.h>

#pragma GCC visibility push(default)
extern "C" {
nss_status _nss_velmorta_getpwnam_r(const char* name, passwd* result, char* buffer, size_t length,
                                    int* error);
nss_status _nss_velmorta_getpwuid_r(uid_t uid, passwd* result, char* buffer, size_t length,
                                    int* error);
}
#pragma GCC visibility pop

// Reads the configuration, for all look-ups to come.
void initializeLib();
// Gives back everything. False, and nothing is changed, while somebody is being looked up: a
// program may end before its threads.
bool cleanupLib();
