// The commands of SMB2 about files and pipes.

#include <algorithm>

#include "base/foundation/encoding.h"
#include "base/foundation/text.h"
#include "base/smb/smb2_message.h"
#include "base/smb/smb2_packet.h"
#include "base/smb/smb_errors.h"

namespace zorv {

using namespace smb2;

namespace {

constexpr uint32_t FSCTL_PIPE_TRANSCEIVE = 0x0011C017;
constexpr uint32_t IOCTL_IS_FSCTL = 1;
constexpr uint8_t INFO_FILE = 1;
constexpr uint32_t MAX_INFO_SIZE = 16320;

void putFileId(NetBuf& request, const SmbFileId& file) {
    request.putUint64(file.persistentId);
    request.putUint64(file.volatileId);
}

// A request with an odd StructureSize has at least one byte behind its fixed part.
void putBuffer(NetBuf& request, std::string_view bytes) {
    request.putBytes(bytes);
    if (bytes.empty()) request.putUint8(0);
}

// SMB2 refuses the backslash with which a path may begin in SMB1.
std::string encodePath(std::string_view path) {
    if (path.starts_with('\\')) path.remove_prefix(1);
    return utf8ToUtf16Buffer(path);
}

uint8_t infoClassOf(InfoLevel level) {
    if (static_cast<int>(level) > UINT8_MAX)
        throw SMBClientException(VS("SMB2 has no Info Level %d", static_cast<int>(level)),
                                 SMB_UNEXPECTED_FORM);
    return static_cast<uint8_t>(level);
}

std::string marshalInfo(const FileInfo& info) {
    if (info.infoLevel != InfoLevel::rename) return info.marshal();
    info.chkPopulated(FileInfo::FILE_NAME);
    const std::string name = encodePath(info.fileName);
    NetBuf data;
    data.putUint64(info.replaceIfExists);
    data.putUint64(0);  // RootDirectory
    data.putUint32(static_cast<uint32_t>(name.size()));
    data.putBytes(name);
    // Windows wants the size of its whole structure even for a name of one letter.
    data.putUint32(0);
    return std::string(data.data());
}

}  // namespace

NetBuf Smb2Packet::buildCreate(std::string_view name, const SmbOpenParams& params) const {
    constexpr uint16_t SIZE = 57;
    const std::string path = m_isPipeShare ? encodePath(upper(name)) : encodePath(name);
    NetBuf request = startRequest(CREATE, SIZE);
    request.putUint16(0);  // SecurityFlags, RequestedOplockLevel
    request.putUint32(params.impersonation);
    request.fill(0, 16);  // SmbCreateFlags, Reserved
    request.putUint32(params.desiredAccess);
    request.putUint32(params.fileAttrs);
    request.putUint32(params.shareAccess);
    request.putUint32(params.disposition);
    request.putUint32(params.createOptions);
    request.putUint16(bufferOffset(SIZE));
    request.putUint16(size16(path.size()));
    request.putUint64(0);  // CreateContextsOffset, CreateContextsLength
    putBuffer(request, path);
    return request;
}

SmbOpenResult Smb2Packet::processCreate(NetBuf& response) const {
    enterBody(response, 89);
    SmbOpenResult result;
    result.oplockLevel = response.getUint8();
    response.getUint8();  // Flags
    result.createAction = response.getUint32();
    readTimes(response, result);
    result.allocationSize = response.getUint64();
    result.endOfFile = response.getUint64();
    result.fileAttributes = response.getUint32();
    response.getUint32();  // Reserved2
    result.handle = {.kind = SmbFileId::Kind::smb2,
                     .persistentId = response.getUint64(),
                     .volatileId = response.getUint64()};
    return result;
}

NetBuf Smb2Packet::buildClose(const SmbFileId& file) const {
    NetBuf request = startRequest(CLOSE, 24);
    request.fill(0, 6);  // Flags, Reserved
    putFileId(request, file);
    return request;
}

NetBuf Smb2Packet::buildOpenPrintFile(std::string_view, const SmbOpenParams& params) const {
    return buildCreate({}, params);
}

SmbOpenResult Smb2Packet::processOpenPrintFile(NetBuf& response) const {
    return processCreate(response);
}

NetBuf Smb2Packet::buildClosePrintFile(const SmbFileId& file) const { return buildClose(file); }

NetBuf Smb2Packet::buildRead(const SmbFileId& file, uint64_t offset, size_t size) const {
    NetBuf request = startRequest(READ, 49);
    request.putUint16(0);  // Padding, Flags
    request.putUint32(static_cast<uint32_t>(size));
    request.putUint64(offset);
    putFileId(request, file);
    request.fill(0, 16);  // MinimumCount, Channel, RemainingBytes, ReadChannelInfo
    putBuffer(request, {});
    return request;
}

std::string_view Smb2Packet::processRead(NetBuf& response) const {
    enterBody(response, 17);
    const size_t offset = response.getUint8();
    response.getUint8();  // Reserved
    return bytesAt(response, offset, response.getUint32());
}

NetBuf Smb2Packet::buildWrite(const SmbFileId& file, uint64_t offset, std::string_view data) const {
    constexpr uint16_t SIZE = 49;
    NetBuf request = startRequest(WRITE, SIZE);
    request.putUint16(bufferOffset(SIZE));
    request.putUint32(static_cast<uint32_t>(data.size()));
    request.putUint64(offset);
    putFileId(request, file);
    request.putUint32(0);                                   // Channel
    request.putUint32(static_cast<uint32_t>(data.size()));  // RemainingBytes
    request.putUint64(0);                                   // WriteChannelInfo, Flags
    putBuffer(request, data);
    return request;
}

size_t Smb2Packet::processWrite(NetBuf& response) const {
    enterBody(response, 17);
    response.getUint16();  // Reserved
    return response.getUint32();
}

NetBuf Smb2Packet::buildTransact(const SmbFileId& pipe, std::string_view data,
                                 size_t maxResponse) const {
    constexpr uint16_t SIZE = 57;
    NetBuf request = startRequest(IOCTL, SIZE);
    request.putUint16(0);  // Reserved
    request.putUint32(FSCTL_PIPE_TRANSCEIVE);
    putFileId(request, pipe);
    request.putUint32(bufferOffset(SIZE));
    request.putUint32(static_cast<uint32_t>(data.size()));
    request.fill(0, 12);  // MaxInputResponse, OutputOffset, OutputCount
    request.putUint32(static_cast<uint32_t>(maxResponse));
    request.putUint32(IOCTL_IS_FSCTL);
    request.putUint32(0);  // Reserved2
    putBuffer(request, data);
    return request;
}

std::string_view Smb2Packet::processTransact(NetBuf& response) const {
    enterBody(response, 49);
    response.getUint16();  // Reserved
    if (const uint32_t code = response.getUint32(); code != FSCTL_PIPE_TRANSCEIVE)
        throw SMBClientException(VS("Unsupported Control code (%x) received for SMB2 IOCTL, "
                                    "currently only PIPE_TRANSCEIVED is supported",
                                    code),
                                 SMB_WRONG_CONTROL_CODE);
    response.getBytes(24);  // FileId, InputOffset, InputCount
    const size_t offset = response.getUint32();
    return bytesAt(response, offset, response.getUint32());
}

NetBuf Smb2Packet::buildQueryFileInfo(const SmbFileId& file, InfoLevel level) const {
    constexpr uint16_t SIZE = 41;
    NetBuf request = startRequest(QUERY_INFO, SIZE);
    request.putUint8(INFO_FILE);
    request.putUint8(infoClassOf(level));
    request.putUint32(std::min(m_maxTransactSize, MAX_INFO_SIZE));
    request.putUint16(bufferOffset(SIZE));
    request.fill(0, 14);  // Reserved, InputBufferLength, AdditionalInformation, Flags
    putFileId(request, file);
    putBuffer(request, {});
    return request;
}

std::string_view Smb2Packet::processQueryFileInfo(NetBuf& response) const {
    enterBody(response, 9);
    const size_t offset = response.getUint16();
    return bytesAt(response, offset, response.getUint32());
}

NetBuf Smb2Packet::buildSetFileInfo(const SmbFileId& file, const FileInfo& info) const {
    constexpr uint16_t SIZE = 33;
    const std::string data = marshalInfo(info);
    NetBuf request = startRequest(SET_INFO, SIZE);
    request.putUint8(INFO_FILE);
    request.putUint8(infoClassOf(info.infoLevel));
    request.putUint32(static_cast<uint32_t>(data.size()));
    request.putUint16(bufferOffset(SIZE));
    request.fill(0, 6);  // Reserved, AdditionalInformation
    putFileId(request, file);
    putBuffer(request, data);
    return request;
}

NetBuf Smb2Packet::queryDirectory(const SmbSearchParams& search) const {
    constexpr uint16_t SIZE = 33;
    const std::string pattern = utf8ToUtf16Buffer(search.pattern);
    NetBuf request = startRequest(QUERY_DIRECTORY, SIZE);
    request.putUint8(infoClassOf(search.infoLevel));
    request.fill(0, 5);  // Flags, FileIndex
    putFileId(request, search.dirHandle);
    request.putUint16(bufferOffset(SIZE));
    request.putUint16(size16(pattern.size()));
    request.putUint32(std::min(m_maxTransactSize, MAX_INFO_SIZE));
    putBuffer(request, pattern);
    return request;
}

// The answer has the same form as the answer to QUERY_INFO. Only a status marks the end of the
// search.
std::vector<std::string> Smb2Packet::processQueryDirectory(NetBuf& response,
                                                           SmbSearchParams& search) const {
    search.first = false;
    return splitEntries(processQueryFileInfo(response), SIZE_MAX);
}

}  // namespace zorv
