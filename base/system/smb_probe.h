// Tests whether a host answers on its SMB port.
#pragma once

#include <netinet/in.h>

#include <string>

#include "base/system/netbuf.h"
#include "safe/deadline.h"

namespace zorv {

// Sends an SMB negotiate request and waits for any reply. Returns 0 when a reply came, ETIME after
// a time-out, and 1 for any other failure; `error` receives the reason for a failure.
// `quorad.tcp.connect.timeout` limits each step, and `deadline` the whole probe.
int TrySmbNegotiate(const sockaddr_in& address, std::string& error,
                    Deadline deadline = Deadline::never());

// Writes the byte count and the dialect list of a negotiate request. The list offers SMB 2 unless
// `smb.negotiate.smb2` is off.
void putSmbDialects(NetBuf& request);

}  // namespace zorv
