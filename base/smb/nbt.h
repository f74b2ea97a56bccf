// The NetBIOS session framing of SMB on TCP port 445: a zero byte, the message's length in three
// bytes, and the message. Both functions throw NBTException, and what the interface throws.
#pragma once

#include <string>
#include <string_view>

#include "base/smb/net_interface.h"

namespace zorv::NBT {

// The codes of NBTException.
inline constexpr int BAD_HEADER = 1;
inline constexpr int TOO_LARGE = 2;

void send(NetIF& netif, std::string_view message);
std::string recv(NetIF& netif);

}  // namespace zorv::NBT
