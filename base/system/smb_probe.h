// Whether a host answers on its SMB port.
#pragma once

#include <netinet/in.h>

#include <string>

#include "base/system/netbuf.h"
#include "safe/deadline.h"

namespace zorv {

// Sends a negotiate request to the address and waits for whatever comes back. Returns 0 when
// something did, ETIME when the host stayed silent, else 1; `error` then says why. Each step has
// the configured time-out, all of them together the deadline.
int TrySmbNegotiate(const sockaddr_in& address, std::string& error,
                    Deadline deadline = Deadline::never());

// Writes the dialects that a negotiate request offers, with their byte count before them.
void putSmbDialects(NetBuf& request);

}  // namespace zorv
