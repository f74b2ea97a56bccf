// The product's temporary directory, and the identity of a local socket's peer.
#pragma once

#include <sys/types.h>

#include <cstddef>

// Write the path of the temporary directory into `buffer`: /var/velmora/tmp for root, which is
// created or has its owner and mode repaired first, and /tmp for other users. Both return 0, or -1
// with errno; ERANGE means that the buffer is too small.
int GetVelmoraTempDir(uid_t user, char* buffer, size_t size);
int GetVelmoraTempDirForCurrentUser(char* buffer, size_t size);

// Gets the user and group id of the process at the other end of a Unix socket. Returns 0, or -1
// with errno.
int get_peer_credential(int socket, uid_t* user, gid_t* group);
