#include "client/message.h"

#include <cstring>
#include <new>
#include <stdexcept>

struct MsgData {
    enum class State { writing, reading, failed };

    MsgDefinitionHandle table;
    ShreddedBytes bytes;
    size_t typeAt = 0;
    State state = State::writing;
    // While writing: the tag of the open set (MSG_TAG_END when none is open), and the offset of its
    // count.
    MsgTag openSet = MSG_TAG_END;
    size_t countAt = 0;
    // While reading: the offset of the next item.
    size_t cursor = 0;
};

namespace {

constexpr uint32_t NULL_LENGTH = 0xFFFFFFFF;
constexpr size_t TYPE_SIZE = sizeof(uint16_t);

template <class Number>
void appendNumber(ShreddedBytes& bytes, Number number) {
    bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}

void appendBlob(ShreddedBytes& bytes, std::string_view blob) {
    if (!blob.data()) return appendNumber(bytes, NULL_LENGTH);
    if (blob.size() >= NULL_LENGTH) throw std::length_error("blob");
    appendNumber(bytes, static_cast<uint32_t>(blob.size()));
    bytes.append(blob);
}

// Takes items from the front of a message's bytes. Whatever would run past their end fails.
class Cursor final {
public:
    explicit Cursor(std::string_view bytes) : m_rest(bytes) {}

    size_t left() const { return m_rest.size(); }

    bool take(size_t size, std::string_view& bytes) {
        if (size > m_rest.size()) return false;
        bytes = m_rest.substr(0, size);
        m_rest.remove_prefix(size);
        return true;
    }

    template <class Number>
    bool takeNumber(Number& number) {
        std::string_view bytes;
        if (!take(sizeof number, bytes)) return false;
        memcpy(&number, bytes.data(), sizeof number);
        return true;
    }

    bool takeBlob(std::string_view& blob) {
        uint32_t length;
        if (!takeNumber(length)) return false;
        if (length != NULL_LENGTH) return take(length, blob);
        blob = {};
        return true;
    }

    // Calls `entry` for each of the entries that a set's count announces.
    template <class Entry>
    bool takeSet(Entry entry) {
        uint32_t count;
        if (!takeNumber(count)) return false;
        for (uint32_t i = 0; i < count; ++i)
            if (!entry()) return false;
        return true;
    }

private:
    std::string_view m_rest;
};

bool skipItem(Cursor& cursor, uint8_t tag) {
    std::string_view ignored;
    const auto skipBlob = [&] { return cursor.takeBlob(ignored); };
    switch (tag) {
        case MSG_TAG_BOOL:
            return cursor.take(1, ignored);
        case MSG_TAG_INT32:
        case MSG_TAG_UINT32:
            return cursor.take(4, ignored);
        case MSG_TAG_STRING:
        case MSG_TAG_PASSWORD:
        case MSG_TAG_BLOB:
        case MSG_TAG_PROTECTED_BLOB:
            return skipBlob();
        case MSG_TAG_SET:
            return cursor.takeSet(skipBlob);
        case MSG_TAG_KEY_VALUE_SET:
            return cursor.takeSet([&] { return skipBlob() && skipBlob(); });
        default:
            return false;
    }
}

// Whether the bytes are a type and whole items, and the end tag is the last byte.
bool isValid(std::string_view bytes) {
    Cursor cursor(bytes);
    uint16_t type;
    uint8_t tag;
    if (!cursor.takeNumber(type)) return false;
    while (cursor.takeNumber(tag)) {
        if (tag == MSG_TAG_END) return cursor.left() == 0;
        if (!skipItem(cursor, tag)) return false;
    }
    return false;
}

// Runs `append` on a message that can still be written. A failure is final.
template <class Append>
MsgStatus write(const MsgHandle& message, Append append) {
    if (!message || message->state == MsgData::State::failed) return MSG_INVALID;
    if (message->state != MsgData::State::writing) return MSG_AT_MSG_END;
    MsgStatus status;
    try {
        status = append(*message);
    } catch (const std::exception&) {
        status = MSG_OUT_OF_MEMORY;
    }
    if (status != MSG_SUCCESS) message->state = MsgData::State::failed;
    return status;
}

// Writes one item, which also ends the set that is open.
template <class Append>
MsgStatus writeItem(const MsgHandle& message, MsgTag tag, Append append) {
    return write(message, [&](MsgData& data) {
        data.openSet = MSG_TAG_END;
        data.bytes.push_back(static_cast<char>(tag));
        append(data.bytes);
        return MSG_SUCCESS;
    });
}

MsgStatus beginSet(const MsgHandle& message, MsgTag tag) {
    const MsgStatus status =
        writeItem(message, tag, [](ShreddedBytes& bytes) { appendNumber(bytes, uint32_t{0}); });
    if (status != MSG_SUCCESS) return status;
    message->openSet = tag;
    message->countAt = message->bytes.size() - sizeof(uint32_t);
    return status;
}

template <class Append>
MsgStatus appendToSet(const MsgHandle& message, MsgTag tag, Append append) {
    return write(message, [&](MsgData& data) {
        if (data.openSet != tag) return MSG_UNEXPECTED_DATA;
        if (const MsgStatus status = append(data.bytes); status != MSG_SUCCESS) return status;
        uint32_t count;
        memcpy(&count, &data.bytes[data.countAt], sizeof count);
        ++count;
        memcpy(&data.bytes[data.countAt], &count, sizeof count);
        return MSG_SUCCESS;
    });
}

bool isReadable(const MsgHandle& message) {
    return message && message->state == MsgData::State::reading;
}

// Reads the next item with `take` if it has the tag `tag`. On any failure the item is not consumed.
template <class Take>
MsgStatus readItem(const MsgHandle& message, MsgTag tag, Take take) {
    MsgTag next;
    if (const MsgStatus status = MsgPeekData(message, next); status != MSG_SUCCESS) return status;
    if (next == MSG_TAG_END) return MSG_AT_MSG_END;
    if (next != tag) return MSG_INCORRECT_TYPE;
    Cursor cursor(std::string_view(message->bytes).substr(message->cursor + 1));
    try {
        if (!take(cursor)) return MSG_AT_MSG_END;
    } catch (const std::exception&) {
        return MSG_OUT_OF_MEMORY;
    }
    message->cursor = message->bytes.size() - cursor.left();
    return MSG_SUCCESS;
}

void describeText(std::string& text, std::string_view value) {
    if (value.data())
        text.append("\"").append(value).append("\"");
    else
        text += "STRING:0";
}

void describeBytes(std::string& text, const char* name, std::string_view value) {
    text.append(name).append(":");
    if (!value.data()) {
        text += "0";
        return;
    }
    text.append("[").append(std::to_string(value.size())).append("](");
    for (size_t i = 0; i < value.size(); ++i) {
        constexpr char DIGITS[] = "0123456789abcdef";
        const auto byte = static_cast<uint8_t>(value[i]);
        if (i > 0) text += ' ';
        text += DIGITS[byte >> 4];
        text += DIGITS[byte & 15];
    }
    text += ")";
}

bool describeSet(std::string& text, Cursor& cursor, bool pairs) {
    text += pairs ? "kv(" : "ss(";
    const char* separator = "";
    std::string_view value;
    const auto entry = [&] {
        if (!cursor.takeBlob(value)) return false;
        describeText(text, value);
        return true;
    };
    const bool complete = cursor.takeSet([&] {
        text += separator;
        separator = ",";
        if (!pairs) return entry();
        text += "(";
        if (!entry()) return false;
        text += ",";
        if (!entry()) return false;
        text += ")";
        return true;
    });
    if (complete) text += ")";
    return complete;
}

// Returns false when the bytes end inside the item.
bool describeItem(std::string& text, Cursor& cursor, uint8_t tag) {
    uint8_t flag;
    int32_t number;
    uint32_t unsignedNumber;
    std::string_view value;
    switch (tag) {
        case MSG_TAG_BOOL:
            if (!cursor.takeNumber(flag)) return false;
            text += flag ? "True" : "False";
            return true;
        case MSG_TAG_INT32:
            if (!cursor.takeNumber(number)) return false;
            text += std::to_string(number);
            return true;
        case MSG_TAG_UINT32:
            if (!cursor.takeNumber(unsignedNumber)) return false;
            text.append("u").append(std::to_string(unsignedNumber));
            return true;
        case MSG_TAG_SET:
            return describeSet(text, cursor, false);
        case MSG_TAG_KEY_VALUE_SET:
            return describeSet(text, cursor, true);
        default:
            break;
    }
    if (!cursor.takeBlob(value)) return false;
    if (tag == MSG_TAG_STRING)
        describeText(text, value);
    else if (tag == MSG_TAG_PASSWORD)
        text += value.data() ? "(password)" : "PASSWORD:0";
    else
        describeBytes(text, tag == MSG_TAG_BLOB ? "BLOB" : "PROTECTED_BLOB", value);
    return true;
}

std::string describe(std::string_view bytes, MsgDefinitionHandle table) {
    Cursor cursor(bytes);
    uint16_t type;
    if (!cursor.takeNumber(type)) return "<msg-type-missing>";
    const char* name = MsgTableGetMsgTypeName(table, type);
    std::string text = name ? name : std::to_string(type);
    text += "[";
    const char* separator = "";
    uint8_t tag;
    while (cursor.takeNumber(tag)) {
        if (tag == MSG_TAG_END) return text + "]";
        text += separator;
        separator = ",";
        if (tag > MSG_TAG_PROTECTED_BLOB) return text + "<unknown MsgType>";
        if (!describeItem(text, cursor, tag)) break;
    }
    return text + "<incomplete>";
}

}  // namespace

const char* MsgErr2Str(int status) {
    switch (status) {
        case MSG_OUT_OF_MEMORY:
            return "Out of memory";
        case MSG_UNEXPECTED_DATA:
            return "Unexpected data";
        case MSG_INCORRECT_TYPE:
            return "Incorrect data type";
        case MSG_AT_MSG_END:
            return "At end of message";
        case MSG_NOT_COMPLETE:
            return "Message not completed";
        case MSG_ENC_TYPE_NOSUPP:
            return "Encryption type not supported";
        case MSG_ENC_ERROR:
            return "Encryption or decryption error";
        case MSG_INVALID:
            return "Message invalid";
        default:
            return nullptr;
    }
}

void MsgFree::operator()(MsgData* message) const { delete message; }

MsgHandle MsgNew(uint16_t type, MsgDefinitionHandle table, MsgStatus& status) {
    status = MSG_INVALID;
    if (!MsgTableGetMsgTypeName(table, type)) return nullptr;
    status = MSG_OUT_OF_MEMORY;
    MsgHandle message(new (std::nothrow) MsgData);
    if (!message) return nullptr;
    message->table = table;
    message->typeAt = MSG_HEADER_ROOM;
    status = write(message, [&](MsgData& data) {
        data.bytes.reserve(4 * MSG_HEADER_ROOM);
        data.bytes.assign(MSG_HEADER_ROOM, '\0');
        appendNumber(data.bytes, type);
        return MSG_SUCCESS;
    });
    return status == MSG_SUCCESS ? std::move(message) : nullptr;
}

MsgHandle MsgNewFromData(ShreddedBytes bytes, MsgDefinitionHandle table, MsgStatus& status) {
    status = MSG_INVALID;
    if (!isValid(bytes)) return nullptr;
    status = MSG_OUT_OF_MEMORY;
    MsgHandle message(new (std::nothrow) MsgData);
    if (!message) return nullptr;
    message->table = table;
    message->bytes = std::move(bytes);
    message->state = MsgData::State::reading;
    message->cursor = TYPE_SIZE;
    status = MSG_SUCCESS;
    return message;
}

MsgStatus MsgWriteBool(const MsgHandle& message, bool value) {
    return writeItem(message, MSG_TAG_BOOL,
                     [&](ShreddedBytes& bytes) { bytes.push_back(value ? 1 : 0); });
}

MsgStatus MsgWriteInt32(const MsgHandle& message, int32_t value) {
    return writeItem(message, MSG_TAG_INT32,
                     [&](ShreddedBytes& bytes) { appendNumber(bytes, value); });
}

MsgStatus MsgWriteUInt32(const MsgHandle& message, uint32_t value) {
    return writeItem(message, MSG_TAG_UINT32,
                     [&](ShreddedBytes& bytes) { appendNumber(bytes, value); });
}

MsgStatus MsgWriteString(const MsgHandle& message, std::string_view text) {
    return MsgWriteTagged(message, MSG_TAG_STRING, text);
}

MsgStatus MsgWritePassword(const MsgHandle& message, std::string_view text) {
    return MsgWriteTagged(message, MSG_TAG_PASSWORD, text);
}

MsgStatus MsgWriteBlob(const MsgHandle& message, std::string_view bytes) {
    return MsgWriteTagged(message, MSG_TAG_BLOB, bytes);
}

MsgStatus MsgWriteStringSet(const MsgHandle& message, std::span<const std::string_view> texts) {
    return writeItem(message, MSG_TAG_SET, [&](ShreddedBytes& bytes) {
        appendNumber(bytes, static_cast<uint32_t>(texts.size()));
        for (const std::string_view text : texts) appendBlob(bytes, text);
    });
}

MsgStatus MsgWriteKeyValueSet(
    const MsgHandle& message,
    std::span<const std::pair<std::string_view, std::string_view>> pairs) {
    return writeItem(message, MSG_TAG_KEY_VALUE_SET, [&](ShreddedBytes& bytes) {
        appendNumber(bytes, static_cast<uint32_t>(pairs.size()));
        for (const auto& [key, value] : pairs) {
            appendBlob(bytes, key);
            appendBlob(bytes, value);
        }
    });
}

MsgStatus MsgWriteBeginStringSet(const MsgHandle& message) {
    return beginSet(message, MSG_TAG_SET);
}

MsgStatus MsgWriteAppendStringToSet(const MsgHandle& message, std::string_view text) {
    return appendToSet(message, MSG_TAG_SET, [&](ShreddedBytes& bytes) {
        appendBlob(bytes, text.data() ? text : "");
        return MSG_SUCCESS;
    });
}

MsgStatus MsgWriteAppendBlobToSet(const MsgHandle& message, std::string_view blob) {
    return appendToSet(message, MSG_TAG_SET, [&](ShreddedBytes& bytes) {
        appendBlob(bytes, blob.empty() ? std::string_view() : blob);
        return MSG_SUCCESS;
    });
}

MsgStatus MsgWriteBeginKeyValueSet(const MsgHandle& message) {
    return beginSet(message, MSG_TAG_KEY_VALUE_SET);
}

MsgStatus MsgWriteAppendKeyValuePair(const MsgHandle& message, std::string_view key,
                                     std::string_view value) {
    return appendToSet(message, MSG_TAG_KEY_VALUE_SET, [&](ShreddedBytes& bytes) {
        if (!key.data() && !value.data()) return MSG_INCORRECT_TYPE;
        appendBlob(bytes, key);
        appendBlob(bytes, value);
        return MSG_SUCCESS;
    });
}

MsgStatus MsgComplete(const MsgHandle& message) {
    const MsgStatus status = writeItem(message, MSG_TAG_END, [](ShreddedBytes&) {});
    if (status != MSG_SUCCESS) return status;
    message->state = MsgData::State::reading;
    message->cursor = message->typeAt + TYPE_SIZE;
    return status;
}

MsgStatus MsgPeekData(const MsgHandle& message, MsgTag& tag) {
    if (!isReadable(message)) return MSG_INVALID;
    tag = static_cast<MsgTag>(message->bytes[message->cursor]);
    return MSG_SUCCESS;
}

MsgStatus MsgReadBool(const MsgHandle& message, bool& value) {
    uint8_t byte = 0;
    const MsgStatus status =
        readItem(message, MSG_TAG_BOOL, [&](Cursor& cursor) { return cursor.takeNumber(byte); });
    if (status == MSG_SUCCESS) value = byte != 0;
    return status;
}

MsgStatus MsgReadInt32(const MsgHandle& message, int32_t& value) {
    return readItem(message, MSG_TAG_INT32,
                    [&](Cursor& cursor) { return cursor.takeNumber(value); });
}

MsgStatus MsgReadUInt32(const MsgHandle& message, uint32_t& value) {
    return readItem(message, MSG_TAG_UINT32,
                    [&](Cursor& cursor) { return cursor.takeNumber(value); });
}

MsgStatus MsgReadString(const MsgHandle& message, std::string_view& text) {
    return MsgReadTagged(message, MSG_TAG_STRING, text);
}

MsgStatus MsgReadPassword(const MsgHandle& message, std::string_view& text) {
    return MsgReadTagged(message, MSG_TAG_PASSWORD, text);
}

MsgStatus MsgReadBlob(const MsgHandle& message, std::string_view& bytes) {
    return MsgReadTagged(message, MSG_TAG_BLOB, bytes);
}

MsgStatus MsgReadStringSet(const MsgHandle& message, std::vector<std::string_view>& entries) {
    entries.clear();
    return readItem(message, MSG_TAG_SET, [&](Cursor& cursor) {
        return cursor.takeSet([&] { return cursor.takeBlob(entries.emplace_back()); });
    });
}

MsgStatus MsgReadKeyValueSet(const MsgHandle& message,
                             std::vector<std::pair<std::string_view, std::string_view>>& pairs) {
    pairs.clear();
    return readItem(message, MSG_TAG_KEY_VALUE_SET, [&](Cursor& cursor) {
        return cursor.takeSet([&] {
            auto& [key, value] = pairs.emplace_back();
            return cursor.takeBlob(key) && cursor.takeBlob(value);
        });
    });
}

MsgStatus MsgReadBoolArray(const MsgHandle& message, std::span<bool> values) {
    MsgStatus status = MSG_SUCCESS;
    for (size_t i = 0; i < values.size() && status == MSG_SUCCESS; ++i)
        status = MsgReadBool(message, values[i]);
    return status;
}

MsgStatus MsgReadIntArray(const MsgHandle& message, std::span<int32_t> values) {
    MsgStatus status = MSG_SUCCESS;
    for (size_t i = 0; i < values.size() && status == MSG_SUCCESS; ++i)
        status = MsgReadInt32(message, values[i]);
    return status;
}

MsgStatus MsgReadMsgType(const MsgHandle& message, uint16_t& type) {
    if (!isReadable(message)) return MSG_INVALID;
    memcpy(&type, &message->bytes[message->typeAt], sizeof type);
    return MSG_SUCCESS;
}

MsgStatus MsgReadDoAsync(const MsgHandle& message, bool& async) {
    uint16_t type;
    const MsgStatus status = MsgReadMsgType(message, type);
    if (status == MSG_SUCCESS) async = MsgTableGetDoAsync(message->table, type);
    return status;
}

std::string Msg2String(const MsgHandle& message) {
    if (!message) return "Msg=0";
    try {
        return describe(std::string_view(message->bytes).substr(message->typeAt), message->table);
    } catch (const std::exception&) {
        return {};
    }
}

std::span<char> MsgGetData(const MsgHandle& message) {
    // A received message has no room for a header, so it can't be sent on.
    if (!isReadable(message) || message->typeAt != MSG_HEADER_ROOM) return {};
    return message->bytes;
}

MsgStatus MsgWriteTagged(const MsgHandle& message, MsgTag tag, std::string_view value) {
    return writeItem(message, tag, [&](ShreddedBytes& bytes) { appendBlob(bytes, value); });
}

MsgStatus MsgReadTagged(const MsgHandle& message, MsgTag tag, std::string_view& value) {
    return readItem(message, tag, [&](Cursor& cursor) { return cursor.takeBlob(value); });
}

MsgStatus MsgChangeToErrorState(const MsgHandle& message, MsgStatus status) {
    return write(message, [&](MsgData&) { return status; });
}
