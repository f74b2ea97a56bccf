// Message items that are enciphered on their way, under one of sixteen keys that are the same at
// every end. The installation provides them.
#pragma once

#include "client/message.h"

// The sixteen keys of eight bytes each, one behind the other. Only root may read the file.
constexpr const char* BLOB_KEYS = "/etc/velmorix/rpc.keys";

// At most 65,528 bytes and at least one. A key of the caller's takes the place of the sixteen;
// without any key both fail with MSG_ENC_ERROR.
MsgStatus MsgWriteProtectedBlob(const MsgHandle& message, std::string_view plaintext,
                                std::string_view key = {});
[[nodiscard]] MsgStatus MsgReadProtectedBlob(const MsgHandle& message, ShreddedBytes& plaintext,
                                             std::string_view key = {});
