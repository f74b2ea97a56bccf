// The transactions of SMB1: pipes, file information, searches and security descriptors. Each
// carries parameters and data, and is kept so small that request and answer are one message each.

#include <algorithm>

#include "base/foundation/encoding.h"
#include "base/foundation/text.h"
#include "base/smb/smb1_packet.h"
#include "base/smb/smb1_request.h"
#include "base/smb/smb_errors.h"

namespace zorv {

namespace {

// The first setup word says what a transaction does.
constexpr uint16_t FIND_FIRST2 = 0x01, FIND_NEXT2 = 0x02, QUERY_PATH_INFORMATION = 0x05,
                   SET_PATH_INFORMATION = 0x06, QUERY_FILE_INFORMATION = 0x07,
                   SET_FILE_INFORMATION = 0x08, TRANSACT_NMPIPE = 0x26;
// The functions of NT_TRANSACT.
constexpr uint16_t SET_SECURITY_DESC = 3, QUERY_SECURITY_DESC = 6;

// The answers about files have one parameter, EaErrorOffset.
constexpr uint16_t INFO_PARAMETERS_SIZE = 2;
constexpr uint16_t FIND_FIRST_PARAMETERS_SIZE = 10, FIND_NEXT_PARAMETERS_SIZE = 8;
constexpr size_t MAX_INFO_SIZE = 0x4000;
constexpr uint16_t SEARCH_COUNT = 32;
// Close the search at its end, and return resume keys.
constexpr uint16_t SEARCH_FLAGS = 6;

// SMB1 has numbers of its own for these levels.
constexpr std::pair<InfoLevel, uint16_t> OWN_LEVELS[] = {
    {InfoLevel::bothDirectory, 0x104}, {InfoLevel::basic, 0x101},
    {InfoLevel::standard, 0x102},      {InfoLevel::disposition, 0x102},
    {InfoLevel::alternateName, 0x108}, {InfoLevel::stream, 0x109},
    {InfoLevel::all, 0x107},           {InfoLevel::allInSmb1, 0x107},
};
// Added to any other class of [MS-FSCC], this passes it through to the server's file system.
constexpr uint16_t PASS_THROUGH = 1000;

uint16_t toSmb1InfoLevel(InfoLevel level) {
    for (const auto& [ours, number] : OWN_LEVELS)
        if (ours == level) return number;
    return static_cast<uint16_t>(level) + (isUnixInfoLevel(level) ? 0 : PASS_THROUGH);
}

std::string marshalInfo(const FileInfo& info) {
    if (info.infoLevel != InfoLevel::rename) return info.marshal();
    info.chkPopulated(FileInfo::FILE_NAME);
    const std::string name = utf8ToUtf16Buffer(info.fileName);
    NetBuf data;
    data.putUint32(info.replaceIfExists);
    data.putUint32(0);  // RootDirectory
    data.putUint32(static_cast<uint32_t>(name.size()));
    data.putBytes(name);
    return std::string(data.data());
}

NetBuf fileParameters(const SmbFileId& file, InfoLevel level) {
    NetBuf parameters;
    parameters.putUint16(file.fid);
    parameters.putUint16(toSmb1InfoLevel(level));
    return parameters;
}

NetBuf pathParameters(std::string_view path, InfoLevel level) {
    NetBuf parameters;
    parameters.putUint16(toSmb1InfoLevel(level));
    parameters.putUint32(0);  // Reserved
    parameters.putUnicode(path, true);
    return parameters;
}

NetBuf findFirstParameters(const SmbSearchParams& search) {
    NetBuf parameters;
    parameters.putUint16(search.searchAttributes);
    parameters.putUint16(SEARCH_COUNT);
    parameters.putUint16(SEARCH_FLAGS);
    parameters.putUint16(toSmb1InfoLevel(search.infoLevel));
    parameters.putUint32(0);  // SearchStorageType
    parameters.putUnicode(search.directory + '\\' + search.pattern, true);
    return parameters;
}

NetBuf findNextParameters(const SmbSearchParams& search) {
    NetBuf parameters;
    parameters.putUint16(search.searchId);
    parameters.putUint16(SEARCH_COUNT);
    parameters.putUint16(toSmb1InfoLevel(search.infoLevel));
    parameters.putUint32(search.resumeKey);
    parameters.putUint16(SEARCH_FLAGS);
    parameters.putUnicode(search.resumeName, true);
    return parameters;
}

NetBuf securityParameters(const SmbFileId& file, uint32_t securityInformation) {
    NetBuf parameters;
    parameters.putUint16(file.fid);
    parameters.putUint16(0);  // Reserved
    parameters.putUint32(securityInformation);
    return parameters;
}

void requireWhole(size_t size, size_t totalSize) {
    if (size != totalSize)
        throw SMBClientException("The answer to a transaction does not fit into one SMB message.",
                                 SMB_BAD_LENGTH);
}

}  // namespace

struct Smb1Packet::Transaction {
    std::vector<uint16_t> setup{};
    // Only TRANSACTION has a name.
    std::string_view name{};
    std::string_view parameters{};
    std::string_view data{};
    // The largest sizes that the answer may have.
    uint16_t maxParameters = 0;
    size_t maxData = 0;
};

NetBuf Smb1Packet::buildTransaction(Command command, const Transaction& transaction) const {
    const uint16_t parametersSize = size16(transaction.parameters.size());
    const uint16_t dataSize = size16(transaction.data.size());
    Request request(buildHeader(command));
    request->putUint16(parametersSize);
    request->putUint16(dataSize);
    request->putUint16(transaction.maxParameters);
    request->putUint16(size16(std::min(transaction.maxData, getMaxTransactSize())));
    request->fill(0, 10);  // MaxSetupCount, Reserved1, Flags, Timeout, Reserved2
    request->putUint16(parametersSize);
    const size_t parameterOffsetAt = request->putUint16(0);
    request->putUint16(dataSize);
    const size_t dataOffsetAt = request->putUint16(0);
    request->putUint16(size16(transaction.setup.size()));
    for (const uint16_t word : transaction.setup) request->putUint16(word);
    request.beginBytes();
    request.putText(transaction.name);
    request->putUint16At(size16(request.putPart(transaction.parameters)), parameterOffsetAt);
    request->putUint16At(size16(request.putPart(transaction.data)), dataOffsetAt);
    return request.finish();
}

Smb1Packet::Transaction Smb1Packet::recvTrans2Common(NetBuf& response) {
    constexpr size_t WORD_COUNT = 10;
    if (const size_t count = enterWords(response, 0); count != WORD_COUNT)
        throw SMBClientException(VS("SMBClient::recvTrans2Common - bad word count (%zu).", count),
                                 SMB_MALFORMED);
    const size_t totalParameters = response.getUint16(), totalData = response.getUint16();
    response.getUint16();  // Reserved1
    const auto part = [&](size_t totalSize) {
        const size_t size = response.getUint16(), offset = response.getUint16();
        response.getUint16();  // Displacement
        requireWhole(size, totalSize);
        return bytesAt(response, offset, size);
    };
    return {.parameters = part(totalParameters), .data = part(totalData)};
}

NetBuf Smb1Packet::buildTransact(const SmbFileId& pipe, std::string_view data,
                                 size_t maxResponse) const {
    return buildTransaction(TRANSACTION,
                            {.setup = {TRANSACT_NMPIPE, pipe.fid},
                             .name = "\\PIPE\\",
                             .data = data,
                             .maxData = std::min(maxResponse, getMaxPipeAnswerSize())});
}

std::string_view Smb1Packet::processTransact(NetBuf& response) const {
    return recvTrans2Common(response).data;
}

NetBuf Smb1Packet::buildQueryFileInfo(const SmbFileId& file, InfoLevel level) const {
    return buildTransaction(TRANS2, {.setup = {QUERY_FILE_INFORMATION},
                                     .parameters = fileParameters(file, level).data(),
                                     .maxParameters = INFO_PARAMETERS_SIZE,
                                     .maxData = MAX_INFO_SIZE});
}

NetBuf Smb1Packet::buildQueryPathInfo(std::string_view path, InfoLevel level) const {
    return buildTransaction(TRANS2, {.setup = {QUERY_PATH_INFORMATION},
                                     .parameters = pathParameters(path, level).data(),
                                     .maxParameters = INFO_PARAMETERS_SIZE,
                                     .maxData = MAX_INFO_SIZE});
}

std::string_view Smb1Packet::processQueryFileInfo(NetBuf& response) const {
    return recvTrans2Common(response).data;
}

NetBuf Smb1Packet::buildSetFileInfo(const SmbFileId& file, const FileInfo& info) const {
    NetBuf parameters = fileParameters(file, info.infoLevel);
    parameters.putUint16(0);  // Reserved
    return buildTransaction(TRANS2, {.setup = {SET_FILE_INFORMATION},
                                     .parameters = parameters.data(),
                                     .data = marshalInfo(info),
                                     .maxParameters = INFO_PARAMETERS_SIZE});
}

NetBuf Smb1Packet::buildSetPathInfo(std::string_view path, const FileInfo& info) const {
    return buildTransaction(TRANS2, {.setup = {SET_PATH_INFORMATION},
                                     .parameters = pathParameters(path, info.infoLevel).data(),
                                     .data = marshalInfo(info),
                                     .maxParameters = INFO_PARAMETERS_SIZE});
}

NetBuf Smb1Packet::queryDirectory(const SmbSearchParams& search) const {
    const NetBuf parameters =
        search.first ? findFirstParameters(search) : findNextParameters(search);
    return buildTransaction(TRANS2, {.setup = {search.first ? FIND_FIRST2 : FIND_NEXT2},
                                     .parameters = parameters.data(),
                                     .maxParameters = search.first ? FIND_FIRST_PARAMETERS_SIZE
                                                                   : FIND_NEXT_PARAMETERS_SIZE,
                                     .maxData = MAX_INFO_SIZE});
}

std::vector<std::string> Smb1Packet::processQueryDirectory(NetBuf& response,
                                                           SmbSearchParams& search) const {
    const Transaction answer = recvTrans2Common(response);
    NetBuf parameters(answer.parameters);
    if (std::exchange(search.first, false)) search.searchId = parameters.getUint16();
    const size_t count = parameters.getUint16();
    search.endOfSearch = parameters.getUint16() != 0;
    std::vector<std::string> entries = splitEntries(answer.data, count);
    requireWhole(entries.size(), count);
    return entries;
}

NetBuf Smb1Packet::buildNtTransactRequest(uint16_t function, const Transaction& transaction) const {
    const uint16_t parametersSize = size16(transaction.parameters.size());
    const uint16_t dataSize = size16(transaction.data.size());
    Request request(buildHeader(NT_TRANSACT));
    request->fill(0, 3);  // MaxSetupCount, Reserved1
    request->putUint32(parametersSize);
    request->putUint32(dataSize);
    request->putUint32(transaction.maxParameters);
    request->putUint32(size16(std::min(transaction.maxData, getMaxTransactSize())));
    request->putUint32(parametersSize);
    const size_t parameterOffsetAt = request->putUint32(0);
    request->putUint32(dataSize);
    const size_t dataOffsetAt = request->putUint32(0);
    request->putUint8(0);  // SetupCount
    request->putUint16(function);
    request.beginBytes();
    request->putUint32At(size16(request.putPart(transaction.parameters)), parameterOffsetAt);
    request->putUint32At(size16(request.putPart(transaction.data)), dataOffsetAt);
    return request.finish();
}

Smb1Packet::Transaction Smb1Packet::recvNTTransCommon(NetBuf& response) {
    constexpr size_t FIXED_WORDS = 18;
    if (const size_t count = enterWords(response, 0); count < FIXED_WORDS)
        throw SMBClientException(VS("SMBClient::recvNTTransCommon - bad word count (%zu).", count),
                                 SMB_MALFORMED);
    response.getBytes(3);  // Reserved1
    const size_t totalParameters = response.getUint32(), totalData = response.getUint32();
    const auto part = [&](size_t totalSize) {
        const size_t size = response.getUint32(), offset = response.getUint32();
        response.getUint32();  // Displacement
        requireWhole(size, totalSize);
        return bytesAt(response, offset, size);
    };
    return {.parameters = part(totalParameters), .data = part(totalData)};
}

NetBuf Smb1Packet::buildQuerySecurityDesc(const SmbFileId& file, uint32_t securityInformation,
                                          uint32_t maxData) const {
    return buildNtTransactRequest(
        QUERY_SECURITY_DESC, {.parameters = securityParameters(file, securityInformation).data(),
                              .maxParameters = sizeof(uint32_t),
                              .maxData = maxData});
}

Smb1Packet::SecurityDescAnswer Smb1Packet::processQuerySecurityDesc(NetBuf& response) const {
    const Transaction answer = recvNTTransCommon(response);
    return {NetBuf(answer.parameters).getUint32(), answer.data};
}

NetBuf Smb1Packet::buildSetSecurityDesc(const SmbFileId& file, uint32_t securityInformation,
                                        std::string_view descriptor) const {
    return buildNtTransactRequest(
        SET_SECURITY_DESC,
        {.parameters = securityParameters(file, securityInformation).data(), .data = descriptor});
}

}  // namespace zorv
