// Protected blobs: message items that are encrypted with DES-CBC, under one of sixteen keys that
// all clients and daemons of an installation share.
#pragma once

#include "client/message.h"

// The file of the sixteen keys, eight bytes each. It is refused unless only its owner can read it.
constexpr const char* BLOB_KEYS = "/etc/velmorix/rpc.keys";

// These write and read a protected blob of 1 to 65,528 bytes. A `key` of eight bytes is used in
// place of the keys in BLOB_KEYS. Both return MSG_ENC_ERROR when no key is available.
MsgStatus MsgWriteProtectedBlob(const MsgHandle& message, std::string_view plaintext,
                                std::string_view key = {});
[[nodiscard]] MsgStatus MsgReadProtectedBlob(const MsgHandle& message, ShreddedBytes& plaintext,
                                             std::string_view key = {});
