// The product's temporary directory, and who is at the other end of a socket.
#pragma once

#include <sys/types.h>

#include <cstddef>

// Both return 0, or -1 with errno; ERANGE when the buffer is too small. For root the directory is
// made, or put right, first.
int GetVelmoraTempDir(uid_t user, char* buffer, size_t size);
int GetVelmoraTempDirForCurrentUser(char* buffer, size_t size);

// 0, or -1 with errno.
int get_peer_credential(int socket, uid_t* user, gid_t* group);
