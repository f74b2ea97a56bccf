// The entry points of the passwd source "velmorta", which the C library's name-service switch
// calls. They run inside every process that looks users up, on any of its threads.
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

// Reads the configuration that all later look-ups use. Called when the module is loaded.
void initializeLib();
// Frees the configuration and unloads libquern. Does nothing and returns false while a look-up is
// running, as it may be in another thread when the process exits.
bool cleanupLib();
