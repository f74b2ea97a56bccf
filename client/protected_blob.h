// Message items that are enciphered on their way. The keys are the same sixteen at every end.
#pragma once

#include "client/message.h"

// Both fail with MSG_ENC_ERROR until the key file holds the keys. At most 65,528 bytes.
MsgStatus MsgWriteProtectedBlob(const MsgHandle& message, std::string_view plaintext);
[[nodiscard]] MsgStatus MsgReadProtectedBlob(const MsgHandle& message, ShreddedBytes& plaintext);
