// Messages of the local RPC protocol. A message is a type followed by tagged items. The sender
// writes the items one by one and completes the message; the receiver reads them in the same order.
//
// A string_view whose `data()` is null stands for a null string or blob, which on the wire differs
// from an empty one.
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

// Returns the text of a MsgStatus, or null for a status that has none.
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

// The bytes that a new message reserves at its front: enough for the header of any protocol
// version.
constexpr size_t MSG_HEADER_ROOM = 48;

struct MsgData;
struct MsgFree {
    void operator()(MsgData* message) const;
};
// A message. Only one thread may use it at a time. Its bytes are wiped when it is freed.
using MsgHandle = std::unique_ptr<MsgData, MsgFree>;

// Creates an empty message to write items into. Returns null with MSG_INVALID when `table` does not
// list `type`.
MsgHandle MsgNew(uint16_t type, MsgDefinitionHandle table, MsgStatus& status);
// Creates a readable message from received `bytes`, which begin with the type. Returns null with
// MSG_INVALID unless the bytes are exactly one well-formed message.
MsgHandle MsgNewFromData(ShreddedBytes bytes, MsgDefinitionHandle table, MsgStatus& status);

// Each writer appends one item. After a failure every later writer fails too, as all do on a null
// message, so a caller may write all items and check only the result of MsgComplete.
MsgStatus MsgWriteBool(const MsgHandle& message, bool value);
MsgStatus MsgWriteInt32(const MsgHandle& message, int32_t value);
MsgStatus MsgWriteUInt32(const MsgHandle& message, uint32_t value);
MsgStatus MsgWriteString(const MsgHandle& message, std::string_view text);
// Writes a string that Msg2String does not show.
MsgStatus MsgWritePassword(const MsgHandle& message, std::string_view text);
MsgStatus MsgWriteBlob(const MsgHandle& message, std::string_view bytes);
MsgStatus MsgWriteStringSet(const MsgHandle& message, std::span<const std::string_view> texts);
MsgStatus MsgWriteKeyValueSet(const MsgHandle& message,
                              std::span<const std::pair<std::string_view, std::string_view>> pairs);

// These write a set entry by entry: begin the set, then append its entries. Writing any other item
// ends the set. A null text is appended as an empty entry, and an empty blob as a null entry.
MsgStatus MsgWriteBeginStringSet(const MsgHandle& message);
MsgStatus MsgWriteAppendStringToSet(const MsgHandle& message, std::string_view text);
MsgStatus MsgWriteAppendBlobToSet(const MsgHandle& message, std::string_view bytes);
MsgStatus MsgWriteBeginKeyValueSet(const MsgHandle& message);
MsgStatus MsgWriteAppendKeyValuePair(const MsgHandle& message, std::string_view key,
                                     std::string_view value);

// Appends the end tag. Afterwards the message can be sent and read, but no longer written.
MsgStatus MsgComplete(const MsgHandle& message);

// Each reader takes the next item. It returns MSG_INCORRECT_TYPE when that item has another type
// and MSG_AT_MSG_END when no item is left; in both cases nothing is consumed. The returned views
// point into the message and are valid as long as the message is.
[[nodiscard]] MsgStatus MsgReadBool(const MsgHandle& message, bool& value);
[[nodiscard]] MsgStatus MsgReadInt32(const MsgHandle& message, int32_t& value);
[[nodiscard]] MsgStatus MsgReadUInt32(const MsgHandle& message, uint32_t& value);
[[nodiscard]] MsgStatus MsgReadString(const MsgHandle& message, std::string_view& text);
[[nodiscard]] MsgStatus MsgReadPassword(const MsgHandle& message, std::string_view& text);
[[nodiscard]] MsgStatus MsgReadBlob(const MsgHandle& message, std::string_view& bytes);
// Reads a set of strings or a set of blobs; the two have the same encoding.
[[nodiscard]] MsgStatus MsgReadStringSet(const MsgHandle& message,
                                         std::vector<std::string_view>& entries);
[[nodiscard]] MsgStatus MsgReadKeyValueSet(
    const MsgHandle& message, std::vector<std::pair<std::string_view, std::string_view>>& pairs);
// These read `values.size()` consecutive items.
[[nodiscard]] MsgStatus MsgReadBoolArray(const MsgHandle& message, std::span<bool> values);
[[nodiscard]] MsgStatus MsgReadIntArray(const MsgHandle& message, std::span<int32_t> values);

// Gives the tag of the next item without consuming the item.
[[nodiscard]] MsgStatus MsgPeekData(const MsgHandle& message, MsgTag& tag);
[[nodiscard]] MsgStatus MsgReadMsgType(const MsgHandle& message, uint16_t& type);
// Sets `async` when the message's type is one that gets no reply.
[[nodiscard]] MsgStatus MsgReadDoAsync(const MsgHandle& message, bool& async);

// Returns the message as text, for logs and tests. Passwords are not shown.
std::string Msg2String(const MsgHandle& message);

// Returns the bytes of a completed message, beginning with the MSG_HEADER_ROOM bytes into which the
// session writes its header. Empty for an incomplete message and for a received one.
std::span<char> MsgGetData(const MsgHandle& message);

// These write and read a length-prefixed item under any `tag`; protected_blob.h builds on them.
MsgStatus MsgWriteTagged(const MsgHandle& message, MsgTag tag, std::string_view bytes);
[[nodiscard]] MsgStatus MsgReadTagged(const MsgHandle& message, MsgTag tag,
                                      std::string_view& bytes);
// Marks a message that is being written as failed, so that it can't be completed. Returns `status`.
MsgStatus MsgChangeToErrorState(const MsgHandle& message, MsgStatus status);
