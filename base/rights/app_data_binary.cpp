/*
 * Converts rights records between structs and big-endian binary records written as hexadecimal
 * text. Readers wrap the text in a cursor that moves forward with each take and throws when a
 * field would pass the end, so their calls have to follow the field order of the record. Writers
 * join encoded pieces in that same order, behind a 39-byte header. Roles and assignments live
 * wholly in that header, while the other records have a body after it. Bytes left over after the
 * last field are ignored.
 */
#include <algorithm>
#include <limits>

#include "base/foundation/config_keys.h"
#include "base/foundation/hex.h"
#include "base/foundation/properties.h"
#include "base/rights/answers.h"
#include "base/rights/app_data.h"
#include "base/rights/time_box.h"

namespace zorv::sam {
namespace {

// The header: its own size, a time box, start and end, and a reserved byte.
constexpr size_t HEADER_SIZE = 39;

// The sizes of numbers, which are big-endian.
constexpr size_t BYTE = 1;
constexpr size_t WORD = 2;
constexpr size_t LONG = 4;
constexpr size_t TIME = 8;

// The command flag that is also set when there is an environment to add.
constexpr int FLAG_ADDS_ENVIRONMENT = 0x10;

// Reads the bytes of a record, which is hexadecimal text, and can't run past them.
class AppDataCursor final {
public:
    explicit AppDataCursor(std::string_view hex) : m_bytes(hexToBytes(hex)) {
        // Two digits make a byte, so an odd count means a byte was cut in half.
        if (hex.size() % 2 != 0) throwBadAppData();
    }

    bool atEnd() const { return m_position == m_bytes.size(); }

    std::string take(size_t size) {
        need(size);
        m_position += size;
        return m_bytes.substr(m_position - size, size);
    }

    uint64_t takeNumber(size_t size) {
        uint64_t number = 0;
        // The cast matters where char is signed: without it, 0xFF would widen to all ones and
        // overwrite the higher bytes.
        for (const char byte : take(size)) number = number << 8 | static_cast<uint8_t>(byte);
        return number;
    }

    int64_t takeTime() {
        // A value above the signed maximum is held at that maximum, as a plain cast would turn it
        // into a negative time.
        return static_cast<int64_t>(
            std::min<uint64_t>(takeNumber(TIME), std::numeric_limits<int64_t>::max()));
    }

    std::string takeString() { return take(takeNumber(WORD)); }
    // `flag` when the next byte is set, else 0.
    int takeFlag(int flag) { return takeNumber(BYTE) != 0 ? flag : 0; }

    // The first byte of a record tells where its body begins.
    void skipHeader() {
        const size_t size = takeNumber(BYTE);
        // The size counts its own byte, so the skip starts again at 0. With the header 02 FF, the
        // body begins at byte 2.
        m_position = 0;
        take(size);
    }

private:
    void need(size_t size) const {
        // This subtraction can't wrap, since m_position never exceeds the size, whereas m_position
        // + size could.
        if (size > m_bytes.size() - m_position) throwBadAppData();
    }

    const std::string m_bytes;
    size_t m_position = 0;
};

std::string encodeAppDataInt(uint64_t number, size_t size) {
    std::string bytes(size, '\0');
    // Fills from the last byte back, so 258 in two bytes gives 0102. Higher bits that don't fit
    // are dropped.
    for (size_t i = size; i-- > 0; number >>= 8) bytes[i] = static_cast<char>(number);
    return bytesToHex(bytes);
}

std::string encodeAppDataString(std::string_view text) {
    if (text.size() > std::numeric_limits<uint16_t>::max()) throwBadAppData();
    return encodeAppDataInt(text.size(), WORD) + bytesToHex(text);
}

// Of the times, the low 32 bits are written.
std::string encodeAppDataHeader(std::string_view timeBox = {}, int64_t start = 0, int64_t end = 0) {
    if (!timeBox.empty() && timeBox.size() != TIME_BOX_SIZE) throwBadAppData();
    return encodeAppDataInt(HEADER_SIZE, BYTE) +
           bytesToHex(timeBox.empty() ? allHours() : timeBox) +
           encodeAppDataInt(static_cast<uint32_t>(start), TIME) +
           encodeAppDataInt(static_cast<uint32_t>(end), TIME) + encodeAppDataInt(0, BYTE);
}

uint32_t configuredAuditRights() {
    constexpr int NO_AUDIT = 0;
    constexpr int AUDIT_REQUIRED = 2;
    const std::string level = Props().getProperty(PN::QUORAD_CLASSICZONE_AUDITLEVEL);
    // An unset level gives no right at all, unlike level 0, which gives RIGHT_NO_AUDIT.
    if (level.empty()) return 0;
    const int64_t number = stringToInt64(level);
    return number == NO_AUDIT         ? RIGHT_NO_AUDIT
           : number == AUDIT_REQUIRED ? RIGHT_AUDIT_REQUIRED
                                      : 0;
}

}  // namespace

bool readStoreFlag(std::string_view data) {
    AppDataCursor cursor(data);
    cursor.skipHeader();
    return cursor.takeNumber(BYTE) != 0;
}

std::string writeStoreFlag(bool enabled) {
    return encodeAppDataHeader() + encodeAppDataInt(enabled, BYTE);
}

// Takes the time box from right behind the size byte, whose value isn't used, and needs nothing
// after it. The audit rights come from the configuration at the time of the call, not from the
// record.
RoleRecord readRoleBinary(std::string_view data) {
    AppDataCursor cursor(data);
    cursor.take(BYTE);
    return {.timeBox = cursor.take(TIME_BOX_SIZE), .sysRights = configuredAuditRights()};
}

std::string writeRoleBinary(const RoleRecord& role) { return encodeAppDataHeader(role.timeBox); }

std::string readPamRightBinary(std::string_view data) {
    AppDataCursor cursor(data);
    cursor.skipHeader();
    return cursor.takeString();
}

std::string writePamRightBinary(std::string_view application) {
    return encodeAppDataHeader() + encodeAppDataString(application);
}

CommandRecord readCommandRightBinary(std::string_view data) {
    AppDataCursor cursor(data);
    cursor.skipHeader();
    CommandRecord command;
    command.command = cursor.takeString();
    command.form = static_cast<int>(cursor.takeNumber(BYTE));
    command.runAs = cursor.takeString();
    // Each flag has a byte of its own, so 01 00 01 gives 0x05 here. The bytes for 0x08 and 0x10
    // come later, between other fields.
    for (const int flag : {0x01, 0x02, 0x04}) command.flags |= cursor.takeFlag(flag);
    command.priority = static_cast<int>(cursor.takeNumber(WORD));
    command.flags |= cursor.takeFlag(0x08);
    command.umask = static_cast<uint32_t>(cursor.takeNumber(LONG));
    command.flags |= cursor.takeFlag(FLAG_ADDS_ENVIRONMENT);
    command.keepEnv = cursor.takeString();
    command.deleteEnv = cursor.takeString();
    command.path = cursor.takeString();
    // Older records end here.
    if (cursor.atEnd()) return command;
    // Either of the two bytes is enough to set this flag.
    command.flags |= cursor.takeFlag(FLAG_ADDS_ENVIRONMENT);
    command.addEnv = cursor.takeString();
    return command;
}

// Writes the tail even when addEnv is empty, as 00 and a zero length. The tail's flag depends on
// addEnv alone, so a command with addEnv but without 0x10 reads back with 0x10 set.
std::string writeCommandRightBinary(const CommandRecord& command) {
    const auto flag = [&](int bit) { return encodeAppDataInt((command.flags & bit) != 0, BYTE); };
    return encodeAppDataHeader() + encodeAppDataString(command.command) +
           encodeAppDataInt(command.form, BYTE) + encodeAppDataString(command.runAs) + flag(0x01) +
           flag(0x02) + flag(0x04) + encodeAppDataInt(command.priority, WORD) + flag(0x08) +
           encodeAppDataInt(command.umask, LONG) + flag(FLAG_ADDS_ENVIRONMENT) +
           encodeAppDataString(command.keepEnv) + encodeAppDataString(command.deleteEnv) +
           encodeAppDataString(command.path) + encodeAppDataInt(!command.addEnv.empty(), BYTE) +
           encodeAppDataString(command.addEnv);
}

AssignmentRecord readAssignmentBinary(std::string_view data) {
    AppDataCursor cursor(data);
    cursor.take(BYTE + TIME_BOX_SIZE);
    // Braced initialisers run from left to right, so start is taken before end, as the record has
    // them.
    return {.start = cursor.takeTime(), .end = cursor.takeTime()};
}

std::string writeAssignmentBinary(const AssignmentRecord& assignment) {
    return encodeAppDataHeader({}, assignment.start, assignment.end);
}

}  // namespace zorv::sam
