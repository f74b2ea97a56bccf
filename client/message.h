// Messages of the local RPC protocol: a type and then items, each with a tag that says what it is.
// They are written one by one, completed, and read back in the same order.
//
// A null text or blob is a view without data; it differs from an empty one on the wire.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/msg_table.h"
#include "client/shredding.h"

enum MsgStatus : int {
    MSG_SUCCESS = 0,
    MSG_OUT_OF_MEMORY = 200,
    MSG_UNEXPECTED_DATA = 201,
    MSG_INCORRECT_TYPE = 202,
    MSG_AT_MSG_END = 203,
    MSG_NOT_COMPLETE = 204,
    MSG_ENC_TYPE_NOSUPP = 205,
    MSG_ENC_ERROR = 206,
    MSG_INVALID = 207,
};

// For messages; null for a status without a text.
const char* MsgErr2Str(int status);

enum MsgTag : uint8_t {
    MSG_TAG_END = 0,
    MSG_TAG_BOOL = 1,
    MSG_TAG_INT32 = 2,
    MSG_TAG_UINT32 = 3,
    MSG_TAG_STRING = 4,
    MSG_TAG_PASSWORD = 5,
    MSG_TAG_BLOB = 6,
    MSG_TAG_SET = 7,
    MSG_TAG_KEY_VALUE_SET = 8,
    MSG_TAG_PROTECTED_BLOB = 9,
};

// Room that a written message keeps free at its front for the header of any protocol version.
constexpr size_t MSG_HEADER_ROOM = 48;

struct MsgData;
struct MsgFree {
    void operator()(MsgData* message) const;
};
// One thread at a time. What a message held is overwritten when it goes.
using MsgHandle = std::unique_ptr<MsgData, MsgFree>;

// Null, with the status, for a type that the table lacks.
MsgHandle MsgNew(uint16_t type, MsgDefinitionHandle table, MsgStatus& status);
// A message to be read, from received bytes that begin with the type. Bytes that are not wholly a
// message give null and MSG_INVALID.
MsgHandle MsgNewFromData(ShreddedBytes bytes, MsgDefinitionHandle table, MsgStatus& status);

// Writers. A failure stays with the message, and a null one fails too, so a caller may write all
// the items and look at the result of MsgComplete only.
MsgStatus MsgWriteBool(const MsgHandle& message, bool value);
MsgStatus MsgWriteInt32(const MsgHandle& message, int32_t value);
MsgStatus MsgWriteUInt32(const MsgHandle& message, uint32_t value);
MsgStatus MsgWriteString(const MsgHandle& message, std::string_view text);
// A string that dumps don't show.
MsgStatus MsgWritePassword(const MsgHandle& message, std::string_view text);
MsgStatus MsgWriteBlob(const MsgHandle& message, std::string_view bytes);
MsgStatus MsgWriteStringSet(const MsgHandle& message, std::span<const std::string_view> texts);
MsgStatus MsgWriteKeyValueSet(const MsgHandle& message,
                              std::span<const std::pair<std::string_view, std::string_view>> pairs);

// Sets that grow: the entries follow their beginning, with no other item in between. A null text
// becomes an empty entry, an empty blob a null one.
MsgStatus MsgWriteBeginStringSet(const MsgHandle& message);
MsgStatus MsgWriteAppendStringToSet(const MsgHandle& message, std::string_view text);
MsgStatus MsgWriteAppendBlobToSet(const MsgHandle& message, std::string_view bytes);
MsgStatus MsgWriteBeginKeyValueSet(const MsgHandle& message);
MsgStatus MsgWriteAppendKeyValuePair(const MsgHandle& message, std::string_view key,
                                     std::string_view value);

// Ends the writing; from now on the message can be sent and read.
MsgStatus MsgComplete(const MsgHandle& message);

// Readers. MSG_INCORRECT_TYPE when another item is next, MSG_AT_MSG_END when there is none; the
// message then stays where it was. Texts and blobs point into the message and live as long as it.
[[nodiscard]] MsgStatus MsgReadBool(const MsgHandle& message, bool& value);
[[nodiscard]] MsgStatus MsgReadInt32(const MsgHandle& message, int32_t& value);
[[nodiscard]] MsgStatus MsgReadUInt32(const MsgHandle& message, uint32_t& value);
[[nodiscard]] MsgStatus MsgReadString(const MsgHandle& message, std::string_view& text);
[[nodiscard]] MsgStatus MsgReadPassword(const MsgHandle& message, std::string_view& text);
[[nodiscard]] MsgStatus MsgReadBlob(const MsgHandle& message, std::string_view& bytes);
// Strings and blobs in a set look the same.
[[nodiscard]] MsgStatus MsgReadStringSet(const MsgHandle& message,
                                         std::vector<std::string_view>& entries);
[[nodiscard]] MsgStatus MsgReadKeyValueSet(
    const MsgHandle& message, std::vector<std::pair<std::string_view, std::string_view>>& pairs);
// As many items as there are places.
[[nodiscard]] MsgStatus MsgReadBoolArray(const MsgHandle& message, std::span<bool> values);
[[nodiscard]] MsgStatus MsgReadIntArray(const MsgHandle& message, std::span<int32_t> values);

// The next item's tag.
[[nodiscard]] MsgStatus MsgPeekData(const MsgHandle& message, MsgTag& tag);
[[nodiscard]] MsgStatus MsgReadMsgType(const MsgHandle& message, uint16_t& type);
// Whether the type has no reply.
[[nodiscard]] MsgStatus MsgReadDoAsync(const MsgHandle& message, bool& async);

// The message in words, for logs and tests. Passwords are left out.
std::string Msg2String(const MsgHandle& message);

// For those who send messages: the complete message behind its header room, which is theirs to
// fill. Empty when there is none.
std::span<char> MsgGetData(const MsgHandle& message);

// For those who add items of their own making: bytes under a tag, and a failure that stays with a
// message that is being written.
MsgStatus MsgWriteTagged(const MsgHandle& message, MsgTag tag, std::string_view bytes);
[[nodiscard]] MsgStatus MsgReadTagged(const MsgHandle& message, MsgTag tag,
                                      std::string_view& bytes);
MsgStatus MsgChangeToErrorState(const MsgHandle& message, MsgStatus status);
