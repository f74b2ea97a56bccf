// The header of SMB1, and the commands that are no transactions.

#include "base/smb/smb1_packet.h"

#include <algorithm>
#include <ostream>

#include "base/foundation/encoding.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/digests.h"
#include "base/smb/smb1_request.h"
#include "base/smb/smb_errors.h"
#include "base/system/smb_probe.h"

namespace zorv {

namespace {

LogCategory logger("com.velmora.smb.smbpacket");

constexpr std::string_view PROTOCOL_ID = "\xffSMB";

// Where the fields of the header stand.
constexpr size_t COMMAND_AT = 4, STATUS_AT = 5, FLAGS_AT = 9, FLAGS2_AT = 10, SIGNATURE_AT = 14,
                 TID_AT = 24, PID_AT = 26, UID_AT = 28, MID_AT = 30;
constexpr size_t SIGNATURE_SIZE = 8;

constexpr uint8_t FLAGS_CASELESS_CANONICAL_PATHS = 0x18;
constexpr uint8_t FLAGS_REPLY = 0x80;
// Unicode, NT status codes, extended security, signatures, extended attributes, long names.
constexpr uint16_t FLAGS2_ALWAYS = 0xC807;
constexpr uint16_t FLAGS2_SIGNATURE = 0x0004;
constexpr uint16_t FLAGS2_SIGNATURE_REQUIRED = 0x0010;
constexpr uint16_t NEGOTIATE_PID = 0xFEFF;
// The server's own messages have this multiplex id, so ours stay below it.
constexpr uint16_t UNSOLICITED_MID = 0xFFFF;

constexpr uint8_t SECURITY_SIGNATURES_ENABLED = 0x04;
constexpr uint16_t ACTION_GUEST = 0x0001;
constexpr uint32_t CAP_UNIX = 0x00800000;
constexpr uint32_t CAP_EXTENDED_SECURITY = 0x80000000;
// Extended security, level II oplocks, NT status codes, NT commands, Unicode.
constexpr uint32_t OWN_CAPABILITIES = 0x800000D4;
// With 0 the server would end all other connections of this host.
constexpr uint16_t VC_NUMBER = 1;

// What a message needs beside the data that it carries, at most.
constexpr size_t READ_WRITE_OVERHEAD = 64;
constexpr size_t TRANSACTION_OVERHEAD = 88;
// Samba leaves about 370 bytes of a message unused when it answers for a pipe, and sends a longer
// answer in two messages.
constexpr size_t PIPE_ANSWER_OVERHEAD = 512;
constexpr size_t SESSION_SETUP_OVERHEAD = 227;

constexpr uint8_t FORMAT_TEXT = 0x04;

constexpr std::pair<uint8_t, const char*> COMMAND_NAMES[] = {
    {0x00, "MKDIR"},
    {0x01, "RMDIR"},
    {0x04, "CLOSE"},
    {0x06, "DELETE"},
    {0x07, "RENAME"},
    {0x25, "TRANSACTION"},
    {0x26, "TRANS_SECONDARY"},
    {0x2D, "OPEN_ANDX"},
    {0x2E, "READ_ANDX"},
    {0x2F, "WRITE_ANDX"},
    {0x32, "TRANS2"},
    {0x70, "TREE_CONNECT"},
    {0x71, "TREE_DISCONNECT"},
    {0x72, "NEGOTIATE"},
    {0x73, "SESSION_SETUP_ANDX"},
    {0x74, "LOGOFF_ANDX"},
    {0x75, "TREE_CONNECT_ANDX"},
    {0xA0, "NT_TRANSACT"},
    {0xA1, "NT_TRANSACT_2"},
    {0xA2, "NT_CREATE_ANDX"},
    {0xA4, "CANCEL"},
    {0xC0, "OPEN_PRINT_FILE"},
    {0xC2, "CLOSE_PRINT_FILE"},
    {0xFF, "NO_ANDX"},
};

void skipAndX(NetBuf& response) { response.getUint32(); }

uint32_t lowHalf(uint64_t offset) { return static_cast<uint32_t>(offset); }
uint32_t highHalf(uint64_t offset) { return static_cast<uint32_t>(offset >> 32); }

}  // namespace

size_t Smb1Packet::getMaxReadSize() const { return m_maxBufferSize - READ_WRITE_OVERHEAD; }
size_t Smb1Packet::getMaxWriteSize() const { return m_maxBufferSize - READ_WRITE_OVERHEAD; }
size_t Smb1Packet::getMaxTransactSize() const { return m_maxBufferSize - TRANSACTION_OVERHEAD; }
size_t Smb1Packet::getMaxPipeAnswerSize() const {
    return m_maxBufferSize - std::min<size_t>(PIPE_ANSWER_OVERHEAD, m_maxBufferSize / 2);
}
size_t Smb1Packet::getMaxSecurityBlobSize() const {
    return m_maxBufferSize - SESSION_SETUP_OVERHEAD;
}
bool Smb1Packet::isSigningEnabled() const { return m_secMode & SECURITY_SIGNATURES_ENABLED; }
bool Smb1Packet::isGuestSession() const { return m_action & ACTION_GUEST; }
bool Smb1Packet::supportsUnixExtensions() const { return m_capabilities & CAP_UNIX; }

std::string Smb1Packet::getCommandName(uint16_t command) const {
    for (const auto& [code, name] : COMMAND_NAMES)
        if (code == command) return std::string("SMB ") + name;
    return VS("Unknown SMB cmd 0x%x", command);
}

void Smb1Packet::dump(std::ostream& out) const {
    out << VS("m_pid:%x\nm_secMode:%x\nm_capabilities:%x\nm_maxBufferSize:%u\nm_maxMpx:%u\n", m_pid,
              m_secMode, m_capabilities, m_maxBufferSize, m_maxMpx);
}

NetBuf Smb1Packet::buildHeader(Command command) const {
    const uint32_t pid = command == NEGOTIATE ? NEGOTIATE_PID : m_pid;
    NetBuf header;
    header.putBytes(PROTOCOL_ID);
    header.putUint8(command);
    header.putUint32(0);  // Status
    header.putUint8(FLAGS_CASELESS_CANONICAL_PATHS);
    header.putUint16(FLAGS2_ALWAYS |
                     (m_capabilities & CAP_EXTENDED_SECURITY ? FLAGS2_SIGNATURE_REQUIRED : 0));
    header.putUint16(static_cast<uint16_t>(pid >> 16));
    header.fill(0, SMB1_HEADER_SIZE - header.length());
    header.putUint16At(static_cast<uint16_t>(pid), PID_AT);
    return header;
}

SmbHeader Smb1Packet::readHeader(const NetBuf& message) const {
    if (!message.data().starts_with(PROTOCOL_ID))
        throw SMBClientException("Bad NBT message type or SMB signature.", SMB_BAD_SIGNATURE);
    const uint16_t pid = message.getUint16At(PID_AT);
    if (pid != NEGOTIATE_PID && pid != static_cast<uint16_t>(m_pid))
        throw SMBClientException(VS("Bad Process ID (received=%d)(expected %u)", pid, m_pid),
                                 SMB_WRONG_PROCESS);
    return {.command = message.getUint8At(COMMAND_AT),
            .status = message.getUint32At(STATUS_AT),
            .address = {message.getUint16At(MID_AT), message.getUint16At(UID_AT),
                        message.getUint16At(TID_AT)},
            .isAnswer = (message.getUint8At(FLAGS_AT) & FLAGS_REPLY) != 0,
            .isSigned = (message.getUint16At(FLAGS2_AT) & FLAGS2_SIGNATURE) != 0};
}

void Smb1Packet::setAddress(NetBuf& request, const SmbAddress& address) const {
    request.putUint16At(static_cast<uint16_t>(address.messageId % UNSOLICITED_MID), MID_AT);
    request.putUint16At(static_cast<uint16_t>(address.sessionId), UID_AT);
    request.putUint16At(static_cast<uint16_t>(address.treeId), TID_AT);
}

size_t Smb1Packet::enterWords(NetBuf& response, size_t atLeast) {
    const size_t count = response.getUint8At(SMB1_HEADER_SIZE);
    if (count < atLeast)
        throw SMBClientException(VS("SMB answer has a bad word count (%zu).", count),
                                 SMB_MALFORMED);
    response.setCursor(SMB1_HEADER_SIZE + 1);
    return count;
}

SmbPacket::Field Smb1Packet::signatureField() const { return {SIGNATURE_AT, SIGNATURE_SIZE}; }

void Smb1Packet::prepareSignature(NetBuf& message, uint32_t sequenceNumber) const {
    message.putUint64At(sequenceNumber, SIGNATURE_AT);
}

Shredder Smb1Packet::generateSignature(std::string_view key, std::string_view message) const {
    return md5OfParts({key, message});
}

NetBuf Smb1Packet::buildNegotiate() const {
    NetBuf request = buildHeader(NEGOTIATE);
    request.putUint8(0);  // WordCount
    putSmbDialects(request);
    return request;
}

std::string_view Smb1Packet::processNegotiate(NetBuf& response) {
    enterWords(response, 1);
    // "NT LM 0.12" is the first dialect of the offer.
    if (response.getUint16() != 0)
        throw SMBClientException("SMB Negotiate: no common dialect", SMB_WRONG_DIALECT);
    m_secMode = response.getUint8();
    m_maxMpx = response.getUint16();
    response.getUint16();  // MaxNumberVcs
    const uint32_t maxBufferSize = response.getUint32();
    if (maxBufferSize > UINT16_MAX)
        throw SMBClientException(
            VS("SMB Negotiate: Maximum negotiated buffer size %u greater than 16-bit!!",
               maxBufferSize),
            static_cast<int>(ntstatus::BUFFER_TOO_SMALL));
    requireUsableLimit(maxBufferSize);
    m_maxBufferSize = maxBufferSize;
    response.getUint64();  // MaxRawSize, SessionKey
    m_capabilities = response.getUint32();
    response.getUint64();  // SystemTime
    response.getUint16();  // ServerTimeZone
    const uint8_t challengeSize = response.getUint8();
    const uint16_t byteCount = response.getUint16();
    response.getGUID();

    const long expected = (challengeSize ? challengeSize : byteCount) - long{Guid::SIZE};
    const auto actual = static_cast<long>(response.remainingLength());
    if (actual != expected)
        throw SMBClientException(
            VS("SMB Negotiate: Bad bloblen (expected=%ld) (actual=%ld)", expected, actual),
            SMB_BAD_LENGTH);
    LOG(logger, DEBUG, "Negotiated SMB dialect: NT LM 0.12");
    return response.data().substr(response.cursor());
}

NetBuf Smb1Packet::buildSessionSetup(std::string_view blob) const {
    Request request(buildHeader(SESSION_SETUP_ANDX));
    request.putAndX();
    request->putUint16(size16(m_maxBufferSize));
    request->putUint16(m_maxMpx);
    request->putUint16(VC_NUMBER);
    request->putUint32(0);  // SessionKey
    request->putUint16(size16(blob.size()));
    request->putUint32(0);  // Reserved
    request->putUint32(OWN_CAPABILITIES);
    request.beginBytes();
    request->putBytes(blob);
    request.putText("Unix");
    request.putText("VXQ SMB Client");
    request.putText("");  // PrimaryDomain
    return request.finish();
}

std::string_view Smb1Packet::processSessionSetup(NetBuf& response) {
    enterWords(response, 4);
    skipAndX(response);
    m_action = response.getUint16();
    const size_t size = response.getUint16();
    response.getUint16();  // ByteCount
    return bytesAt(response, response.cursor(), size);
}

NetBuf Smb1Packet::buildLogoff() const {
    Request request(buildHeader(LOGOFF_ANDX));
    request.putAndX();
    return request.finish();
}

NetBuf Smb1Packet::buildTreeConnect(std::string_view treePath, std::string_view service) const {
    Request request(buildHeader(TREE_CONNECT_ANDX));
    request.putAndX();
    request->putUint16(0);  // Flags
    request->putUint16(1);  // PasswordLength
    request.beginBytes();
    request->putUint8(0);  // Password
    request.putText(treePath);
    request->putString(service, true);
    return request.finish();
}

NetBuf Smb1Packet::buildTreeDisconnect() const {
    return Request(buildHeader(TREE_DISCONNECT)).finish();
}

NetBuf Smb1Packet::buildCreate(std::string_view name, const SmbOpenParams& params) const {
    Request request(buildHeader(NT_CREATE_ANDX));
    request.putAndX();
    request->putUint8(0);  // Reserved
    request->putUint16(size16(utf8ToUtf16Buffer(name).size()));
    request->putUint32(params.createFlags);
    request->putUint32(params.rootFID);
    request->putUint32(params.desiredAccess);
    request->putUint64(0);  // AllocationSize
    request->putUint32(params.fileAttrs);
    request->putUint32(params.shareAccess);
    request->putUint32(params.disposition);
    request->putUint32(params.createOptions);
    request->putUint32(params.impersonation);
    request->putUint8(0);  // SecurityFlags
    request.beginBytes();
    request.putText(name);
    return request.finish();
}

SmbOpenResult Smb1Packet::processCreate(NetBuf& response) const {
    enterWords(response, 34);
    skipAndX(response);
    SmbOpenResult result;
    result.oplockLevel = response.getUint8();
    result.handle = {SmbFileId::Kind::smb1, response.getUint16()};
    result.createAction = response.getUint32();
    readTimes(response, result);
    result.fileAttributes = response.getUint32();
    result.allocationSize = response.getUint64();
    result.endOfFile = response.getUint64();
    result.fileType = response.getUint16();
    result.deviceState = response.getUint16();
    result.isDirectory = response.getUint8();
    return result;
}

NetBuf Smb1Packet::buildClose(const SmbFileId& file) const {
    constexpr uint32_t KEEP_MODIFICATION_TIME = 0xFFFFFFFF;
    Request request(buildHeader(CLOSE));
    request->putUint16(file.fid);
    request->putUint32(KEEP_MODIFICATION_TIME);
    return request.finish();
}

NetBuf Smb1Packet::buildOpenPrintFile(std::string_view name, const SmbOpenParams&) const {
    constexpr uint16_t GRAPHICS_MODE = 1;
    Request request(buildHeader(OPEN_PRINT_FILE));
    request->putUint16(0);  // SetupLength
    request->putUint16(GRAPHICS_MODE);
    request.beginBytes();
    request->putUint8(FORMAT_TEXT);
    request.putText(name);
    return request.finish();
}

SmbOpenResult Smb1Packet::processOpenPrintFile(NetBuf& response) const {
    enterWords(response, 1);
    return {.handle = {SmbFileId::Kind::smb1, response.getUint16()}};
}

NetBuf Smb1Packet::buildClosePrintFile(const SmbFileId& file) const {
    Request request(buildHeader(CLOSE_PRINT_FILE));
    request->putUint16(file.fid);
    return request.finish();
}

NetBuf Smb1Packet::buildRead(const SmbFileId& file, uint64_t offset, size_t size) const {
    Request request(buildHeader(READ_ANDX));
    request.putAndX();
    request->putUint16(file.fid);
    request->putUint32(lowHalf(offset));
    request->putUint16(size16(size));  // MaxCount
    request->putUint16(size16(size));  // MinCount
    request->putUint32(0);             // Timeout
    request->putUint16(size16(size));  // Remaining
    request->putUint32(highHalf(offset));
    return request.finish();
}

std::string_view Smb1Packet::processRead(NetBuf& response) const {
    enterWords(response, 12);
    skipAndX(response);
    response.getBytes(6);  // Available, DataCompactionMode, Reserved
    const size_t size = response.getUint16();
    return bytesAt(response, response.getUint16(), size);
}

NetBuf Smb1Packet::buildWrite(const SmbFileId& file, uint64_t offset, std::string_view data) const {
    constexpr uint16_t MESSAGE_START = 0x0008;
    Request request(buildHeader(WRITE_ANDX));
    request.putAndX();
    request->putUint16(file.fid);
    request->putUint32(lowHalf(offset));
    request->putUint32(0);  // Timeout
    request->putUint16(MESSAGE_START);
    request->putUint16(size16(data.size()));  // Remaining
    request->putUint16(0);                    // Reserved
    request->putUint16(size16(data.size()));
    const size_t dataOffsetAt = request->putUint16(0);
    request->putUint32(highHalf(offset));
    request.beginBytes();
    request->align(2);
    request->putUint16At(size16(request->length()), dataOffsetAt);
    request->putBytes(data);
    return request.finish();
}

size_t Smb1Packet::processWrite(NetBuf& response) const {
    enterWords(response, 6);
    skipAndX(response);
    return response.getUint16();
}

NetBuf Smb1Packet::buildRename(std::string_view from, std::string_view to,
                               uint16_t attributes) const {
    Request request(buildHeader(RENAME));
    request->putUint16(attributes);
    request.beginBytes();
    for (const std::string_view name : {from, to}) {
        request->putUint8(FORMAT_TEXT);
        request.putText(name);
    }
    return request.finish();
}

}  // namespace zorv
