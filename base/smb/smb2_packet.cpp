// The header of SMB2, and the commands about the connection, the session and the tree.

#include "base/smb/smb2_packet.h"

#include <algorithm>
#include <ostream>

#include "base/foundation/encoding.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/digests.h"
#include "base/smb/smb2_message.h"
#include "base/smb/smb_errors.h"

namespace zorv {

using namespace smb2;

namespace {

LogCategory logger("com.velmora.smb.smb2packet");

constexpr uint32_t FLAGS_SERVER_TO_REDIR = 0x1;
constexpr uint32_t FLAGS_ASYNC_COMMAND = 0x2;
constexpr uint32_t FLAGS_SIGNED = 0x8;
constexpr size_t SIGNATURE_SIZE = 16;

constexpr uint8_t SIGNING_ENABLED = 0x1;
constexpr uint8_t SIGNING_REQUIRED = 0x2;
constexpr uint16_t SESSION_IS_GUEST_OR_NULL = 0x0003;
constexpr uint32_t CAP_ENCRYPTION = 0x40;
constexpr uint8_t SHARE_TYPE_PIPE = 2;

// A larger request would cost more than one credit, and this client never holds more than one.
constexpr uint32_t ONE_CREDIT_SIZE = 65536;
constexpr size_t MAX_SECURITY_BLOB_SIZE = 65352;

constexpr const char* COMMAND_NAMES[] = {
    "NEGOTIATE",     "SESSION_SETUP", "LOGOFF",   "TREE_CONNECT", "TREE_DISCONNECT",
    "CREATE",        "CLOSE",         "FLUSH",    "READ",         "WRITE",
    "LOCK",          "IOCTL",         "CANCEL",   "ECHO",         "QUERY_DIRECTORY",
    "CHANGE_NOTIFY", "QUERY_INFO",    "SET_INFO", "OPLOCK_BREAK"};

NetBuf requestWithoutArguments(Command command) {
    NetBuf request = startRequest(command, 4);
    request.putUint16(0);  // Reserved
    return request;
}

}  // namespace

size_t Smb2Packet::getMaxReadSize() const { return m_maxReadSize; }
size_t Smb2Packet::getMaxWriteSize() const { return m_maxWriteSize; }
size_t Smb2Packet::getMaxTransactSize() const { return m_maxTransactSize; }
size_t Smb2Packet::getMaxSecurityBlobSize() const { return MAX_SECURITY_BLOB_SIZE; }
bool Smb2Packet::isSigningEnabled() const { return m_secMode & SIGNING_ENABLED; }
bool Smb2Packet::isGuestSession() const { return m_sessionFlags & SESSION_IS_GUEST_OR_NULL; }

std::string Smb2Packet::getCommandName(uint16_t command) const {
    if (command >= std::size(COMMAND_NAMES)) return VS("Unknown SMB2 cmd 0x%x", command);
    return std::string("SMB2 ") + COMMAND_NAMES[command];
}

void Smb2Packet::dump(std::ostream& out) const {
    out << VS(
        "m_secMode:%x\nm_capabilities:%x\nm_maxTransactSize:%u\nm_maxReadSize:%u\n"
        "m_maxWriteSize:%u\n",
        m_secMode, m_capabilities, m_maxTransactSize, m_maxReadSize, m_maxWriteSize);
}

bool Smb2Packet::isSmb2Message(std::string_view message) {
    return message.starts_with(PROTOCOL_ID);
}

SmbHeader Smb2Packet::readHeader(const NetBuf& message) const {
    if (!isSmb2Message(message.data()))
        throw SMBClientException("Bad SMB2 ProtocolId.", SMB_BAD_SIGNATURE);
    const uint16_t size = NetBuf(bytesAt(message, 0, HEADER_SIZE)).getUint16At(STRUCTURE_SIZE_AT);
    if (size != HEADER_SIZE)
        throw SMBClientException(
            VS("Bad SMB2 Header size: Expected=%dReceived=%d", HEADER_SIZE, size), SMB_BAD_LENGTH);
    const uint32_t status = message.getUint32At(STATUS_AT), flags = message.getUint32At(FLAGS_AT);
    const bool isAsync = flags & FLAGS_ASYNC_COMMAND;
    return {.command = message.getUint16At(COMMAND_AT),
            .status = status,
            .address = {message.getUint64At(MESSAGE_ID_AT), message.getUint64At(SESSION_ID_AT),
                        isAsync ? 0 : message.getUint32At(TREE_ID_AT)},
            .isAnswer = (flags & FLAGS_SERVER_TO_REDIR) != 0,
            .isSigned = (flags & FLAGS_SIGNED) != 0,
            .isInterim = isAsync && status == ntstatus::PENDING};
}

void Smb2Packet::setAddress(NetBuf& request, const SmbAddress& address) const {
    request.putUint64At(address.messageId, MESSAGE_ID_AT);
    request.putUint64At(address.sessionId, SESSION_ID_AT);
    request.putUint32At(address.treeId, TREE_ID_AT);
}

SmbPacket::Field Smb2Packet::signatureField() const { return {SIGNATURE_AT, SIGNATURE_SIZE}; }

void Smb2Packet::prepareSignature(NetBuf& message, uint32_t) const {
    message.putUint32At(message.getUint32At(FLAGS_AT) | FLAGS_SIGNED, FLAGS_AT);
    message.putBytesAt(std::string(SIGNATURE_SIZE, '\0'), SIGNATURE_AT);
}

Shredder Smb2Packet::toKeySize(std::string_view key) {
    Shredder sized(KEY_SIZE, '\0');
    key.copy(sized.data(), KEY_SIZE);
    return sized;
}

Shredder Smb2Packet::generateSignature(std::string_view key, std::string_view message) const {
    return hmacSHA256(toKeySize(key), message);
}

NetBuf Smb2Packet::buildNegotiate() {
    constexpr uint16_t DIALECTS[] = {DIALECT_2_02, DIALECT_3_00};
    NetBuf request = startRequest(NEGOTIATE, 36);
    request.putUint16(std::size(DIALECTS));
    request.putUint16(SIGNING_ENABLED | SIGNING_REQUIRED);
    request.putUint16(0);  // Reserved
    request.putUint32(CAP_ENCRYPTION);
    request.putGUID(Guid::generate());
    request.putUint64(0);  // ClientStartTime
    for (const uint16_t dialect : DIALECTS) request.putUint16(dialect);
    return request;
}

uint16_t Smb2Packet::dialectOf(NetBuf& response) {
    enterBody(response, 65);
    response.getUint16();  // SecurityMode
    return response.getUint16();
}

std::string_view Smb2Packet::processNegotiate(NetBuf& response) {
    enterBody(response, 65);
    m_secMode = response.getUint16();
    const uint16_t dialect = response.getUint16();
    if (!isDialectSupported(dialect))
        throw SMBClientException(VS("Unsupportd SMB2 dialect is used: %x", dialect),
                                 SMB_WRONG_DIALECT);
    LOG(logger, DEBUG, "Negotiated SMB dialect: 0x%x", dialect);
    response.getUint16();  // Reserved
    response.getGUID();
    m_capabilities = response.getUint32();
    for (uint32_t* limit : {&m_maxTransactSize, &m_maxReadSize, &m_maxWriteSize}) {
        *limit = std::min(response.getUint32(), ONE_CREDIT_SIZE);
        requireUsableLimit(*limit);
    }
    response.getBytes(16);  // SystemTime, ServerStartTime
    const size_t offset = response.getUint16();
    return bytesAt(response, offset, response.getUint16());
}

NetBuf Smb2Packet::buildSessionSetup(std::string_view blob) const {
    constexpr uint16_t SIZE = 25;
    NetBuf request = startRequest(SESSION_SETUP, SIZE);
    request.putUint8(0);  // Flags
    request.putUint8(SIGNING_REQUIRED);
    request.putUint64(0);  // Capabilities, Channel
    request.putUint16(bufferOffset(SIZE));
    request.putUint16(size16(blob.size()));
    request.putUint64(0);  // PreviousSessionId
    request.putBytes(blob);
    return request;
}

std::string_view Smb2Packet::processSessionSetup(NetBuf& response) {
    enterBody(response, 9);
    m_sessionFlags = response.getUint16();
    LOG(logger, DEBUG, "Session flags received: %x", m_sessionFlags);
    const size_t offset = response.getUint16();
    return bytesAt(response, offset, response.getUint16());
}

NetBuf Smb2Packet::buildLogoff() const { return requestWithoutArguments(LOGOFF); }

NetBuf Smb2Packet::buildTreeConnect(std::string_view treePath, std::string_view) const {
    constexpr uint16_t SIZE = 9;
    const std::string path = utf8ToUtf16Buffer(treePath);
    NetBuf request = startRequest(TREE_CONNECT, SIZE);
    request.putUint16(0);  // Reserved
    request.putUint16(bufferOffset(SIZE));
    request.putUint16(size16(path.size()));
    request.putBytes(path);
    return request;
}

void Smb2Packet::processTreeConnect(NetBuf& response) {
    enterBody(response, 16);
    m_isPipeShare = response.getUint8() == SHARE_TYPE_PIPE;
    response.getUint8();  // Reserved
    m_shareFlags = response.getUint32();
    LOG(logger, DEBUG, "shareFlags: %x", m_shareFlags);
}

NetBuf Smb2Packet::buildTreeDisconnect() const { return requestWithoutArguments(TREE_DISCONNECT); }

}  // namespace zorv
