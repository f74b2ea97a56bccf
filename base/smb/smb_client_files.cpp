// What the client does with files as a whole.

#include <cinttypes>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/smb/smb1_packet.h"
#include "base/smb/smb_client.h"
#include "base/smb/smb_errors.h"

namespace zorv {

using namespace smb;

namespace {

LogCategory logger("com.velmora.smb.smbclient");

// Renaming needs the DELETE right just as deleting does, so renameFile uses this too. Sharing
// everything lets the open succeed beside other handles that permit deletion.
constexpr SmbOpenParams openToDelete(uint32_t createOptions) {
    return {.desiredAccess = DELETE | FILE_READ_ATTRIBUTES,
            .createOptions = createOptions,
            .shareAccess = FILE_SHARE_ALL};
}

// Takes the response by value, so that it outlives `bytes`, a view that unmarshal still reads.
FileInfo readInfo(const SmbPacket& packet, SmbResponse response, InfoLevel level) {
    const std::string_view bytes = packet.processQueryFileInfo(response.message);
    if (bytes.empty())
        throw SMBException(
            "SMBClient::queryFileInfo - server returns no FileInfo.Make sure the request path is a "
            "file.",
            static_cast<int>(ntstatus::INVALID_PARAMETER));
    // SMB1 has a layout of its own for `all`, so the answer is parsed under a different level from
    // the one requested.
    FileInfo info(level == InfoLevel::all && packet.getVersion() == 1 ? InfoLevel::allInSmb1
                                                                      : level);
    info.unmarshal(bytes);
    return info;
}

// Looks at one character at a time and keeps a CR that is already there: "a\nb" becomes "a\r\nb",
// and "\r\n" becomes "\r\r\n". No state is needed between chunks.
std::string withCarriageReturns(std::string_view text) {
    std::string converted;
    for (const char c : text) {
        if (c == '\n') converted += '\r';
        converted += c;
    }
    return converted;
}

}  // namespace

// getTree connects first, because the type of the packet object depends on the dialect agreed with
// the server. The cast is on a pointer, so another dialect gives null and not an exception.
const Smb1Packet* SMBClient::smb1Packet() { return dynamic_cast<Smb1Packet*>(&getTree().packet()); }

const Smb1Packet& SMBClient::requireSmb1Packet() {
    if (const Smb1Packet* packet = smb1Packet()) return *packet;
    throw SMBException("This dialect is currently not implemented in SMB2.", SMB_WRONG_DIALECT);
}

FileInfo SMBClient::queryFileInfo(const SmbFH& file, InfoLevel level) {
    const SmbPacket& packet = m_tree->packet();
    return readInfo(packet, m_tree->pktExchange(packet.buildQueryFileInfo(file.id(), level)),
                    level);
}

void SMBClient::setFileInfo(const SmbFH& file, const FileInfo& info) {
    m_tree->pktExchange(m_tree->packet().buildSetFileInfo(file.id(), info));
}

FileInfo SMBClient::queryPathInfo(const std::string& path, InfoLevel level) {
    if (const Smb1Packet* packet = smb1Packet())
        return readInfo(*packet, m_tree->pktExchange(packet->buildQueryPathInfo(path, level)),
                        level);
    // SMB2 has to open the file to ask about it. The temporary handle lives until the end of the
    // whole expression, and so outlasts the query.
    return queryFileInfo(openFile(path, {.desiredAccess = FILE_READ_DATA | FILE_READ_ATTRIBUTES}),
                         level);
}

void SMBClient::setInfoByHandle(const std::string& path, const SmbOpenParams& params,
                                const FileInfo& info) {
    SmbFH file = openFile(path, params);
    setFileInfo(file, info);
    // A server removes a file marked for deletion when its last handle is closed, so
    // removeDirectory and deleteFile take effect no sooner than this.
    file.close();
}

// SMB1 tries the request by path first. If the server answers INVALID_LEVEL, the same information
// is set through a handle, which is also the way for SMB2.
void SMBClient::setPathInfo(const std::string& path, const FileInfo& info) {
    if (const Smb1Packet* packet = smb1Packet(); packet && !m_setsInfoByHandle) {
        const SmbResponse response =
            m_tree->pktExchange(packet->buildSetPathInfo(path, info), {winerror::INVALID_LEVEL});
        if (response.header.status == ntstatus::SUCCESS) return;
        LOG(logger, DEBUG, "setPathInfo: error=0x%x", response.header.status);
        // Spares later calls on this client a request that the server has already refused.
        m_setsInfoByHandle = true;
    }
    setInfoByHandle(path, {.desiredAccess = FILE_CHANGE_ATTRIBUTES}, info);
}

void SMBClient::makeDirectory(const std::string& path) {
    LOG(logger, DEBUG, "SMB mkdir %s", path.c_str());
    // A directory is made by opening it with FILE_CREATE, which fails if the name exists. The
    // handle has no further use.
    openFile(path, {.disposition = FILE_CREATE,
                    .desiredAccess = FILE_READ_DATA | FILE_READ_ATTRIBUTES,
                    .createOptions = FILE_DIRECTORY_FILE})
        .close();
}

void SMBClient::removeDirectory(const std::string& path) {
    LOG(logger, DEBUG, "SMB rmdir %s", path.c_str());
    // With FILE_DIRECTORY_FILE the open fails if the path names a plain file, so nothing of the
    // wrong kind is marked for deletion. deleteFile uses the opposite option for the same reason.
    setInfoByHandle(path, openToDelete(FILE_DIRECTORY_FILE), FileInfo(InfoLevel::disposition));
}

void SMBClient::deleteFile(const std::string& path) {
    LOG(logger, DEBUG, "SMB delete file %s", path.c_str());
    setInfoByHandle(path, openToDelete(FILE_NON_DIRECTORY_FILE), FileInfo(InfoLevel::disposition));
}

void SMBClient::renameFile(const std::string& from, const std::string& to, uint16_t attributes) {
    LOG(logger, DEBUG, "SMB rename %s to %s attributes=0x%x", from.c_str(), to.c_str(), attributes);
    // SMB1 renames by path in one request. `attributes` matters only there, and the way through a
    // handle below ignores it.
    if (const Smb1Packet* packet = smb1Packet()) {
        m_tree->pktExchange(packet->buildRename(from, to, attributes));
        return;
    }
    FileInfo newName(InfoLevel::rename);
    newName.fileName = to;
    // Assigning fileName doesn't mark it as present, so the bit is set by hand.
    newName.populated = FileInfo::FILE_NAME;
    // Options of 0 ask for neither a file nor a directory, so both can be renamed.
    setInfoByHandle(from, openToDelete(0), newName);
}

std::string SMBClient::readLink(const std::string& path, InfoLevel linkClass) {
    const FileInfo link = queryPathInfo(path, linkClass);
    // linkTarget means something only if the answer has filled it in, so this check comes before
    // the read.
    link.chkPopulated(FileInfo::LINK_TARGET);
    return link.linkTarget;
}

void SMBClient::createLink(const std::string& path, const std::string& target,
                           InfoLevel linkClass) {
    FileInfo link(linkClass);
    link.linkTarget = target;
    const Smb1Packet& packet = requireSmb1Packet();
    // Unlike setPathInfo, this has no second way through a handle: a link yet to be created can't
    // be opened.
    m_tree->pktExchange(packet.buildSetPathInfo(path, link));
}

SecurityDescriptor SMBClient::ntTransGetSecDesc(const SmbFH& file, uint32_t securityInformation) {
    constexpr int ATTEMPTS = 5;
    constexpr uint32_t USUAL_SIZE = 512;
    const Smb1Packet& packet = requireSmb1Packet();
    uint32_t size = USUAL_SIZE;
    // The size needed is known only from a refusal. For a descriptor of 1300 bytes, the first
    // attempt offers 512, the answer names 1300, and the second attempt succeeds. Further attempts
    // allow for a descriptor that grows in between.
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        SmbResponse response =
            m_tree->pktExchange(packet.buildQuerySecurityDesc(file.id(), securityInformation, size),
                                {ntstatus::BUFFER_TOO_SMALL});
        // Parsed before the status is checked, because the BUFFER_TOO_SMALL answer carries the
        // length for the next attempt.
        const auto answer = packet.processQuerySecurityDesc(response.message);
        if (response.header.status == ntstatus::SUCCESS)
            return SecurityDescriptor::parse(answer.descriptor);
        size = answer.lengthNeeded;
    }
    throw SMBException("SMBClient::ntTransGetSecDesc - too many retries",
                       static_cast<int>(ntstatus::BUFFER_TOO_SMALL));
}

void SMBClient::ntTransSetSecDesc(const SmbFH& file, const SecurityDescriptor& descriptor) {
    constexpr uint32_t UNPROTECTED_DACL = 0x20000000;
    const Smb1Packet& packet = requireSmb1Packet();
    // The populated bits tell the server which parts to replace. The added bit lets the DACL
    // inherit entries from the parent directory.
    m_tree->pktExchange(packet.buildSetSecurityDesc(
        file.id(), descriptor.populated() | UNPROTECTED_DACL, descriptor.marshal()));
}

void SMBClient::getRemoteFile(const std::string& remote, FILE* destination, ConvertCRLF convert) {
    LOG(logger, DEBUG, "SMB getRemoteFile - remoteFile=%s convertCRLF=%d", remote.c_str(),
        convert == ConvertCRLF::yes);
    const SmbFH file = openFile(
        remote, {.desiredAccess = FILE_READ_DATA, .createOptions = FILE_NON_DIRECTORY_FILE});
    // The size is fixed at the opening, so bytes appended to the remote file later are not
    // fetched. An empty file skips the loop.
    const uint64_t size = file.openResult().endOfFile;
    for (uint64_t offset = 0; offset < size;) {
        std::string data = read(
            file, offset, std::min<uint64_t>(size - offset, m_tree->packet().getMaxReadSize()));
        if (data.empty())
            throw SMBClientException(VS("%s has ended after %" PRIu64 " of %" PRIu64 " bytes.",
                                        remote.c_str(), offset, size),
                                     SMB_BAD_LENGTH);
        // Has to come before the CRs are dropped, since the offset counts remote bytes: "a\r\n"
        // advances it by 3, though only 2 bytes are written locally.
        offset += data.size();
        if (convert == ConvertCRLF::yes) std::erase(data, '\r');
        if (fwrite(data.data(), 1, data.size(), destination) != data.size())
            throw SMBClientException("Error disk full", 0);
    }
    // stdio buffers its output, so a full disk may show only now. The stream stays open for the
    // caller.
    if (fflush(destination) != 0) throw SMBClientException("Error disk full", 0);
}

void SMBClient::putRemoteFile(const std::string& remote, FILE* source, ConvertCRLF convert) {
    LOG(logger, DEBUG, "SMB putRemoteFile - remoteFile=%s convertCRLF=%d", remote.c_str(),
        convert == ConvertCRLF::yes);
    SmbFH file =
        openFile(remote, {.disposition = FILE_SUPERSEDE, .desiredAccess = FILE_GENERIC_WRITE});
    std::string data;
    // feof becomes true only after a read has met the end. An empty source, or one that is an
    // exact multiple of the chunk size, therefore takes a round with 0 bytes, for which `write`
    // sends nothing. The offset grows by the converted size: 65536 bytes with 100 LFs advance it
    // by 65636.
    for (uint64_t offset = 0; !feof(source); offset += data.size()) {
        data.resize(m_tree->packet().getMaxWriteSize());
        data.resize(fread(data.data(), 1, data.size(), source));
        // Checked before `write`, so that a chunk cut short by a read error isn't sent.
        if (ferror(source))
            throw SMBClientException("Error reading the local file: " + safeStrerror(errno), 0);
        if (convert == ConvertCRLF::yes) data = withCarriageReturns(data);
        // The added CRs can push a chunk over the server's limit, and `write` then splits it.
        write(file, offset, data);
    }
    file.close();
}

}  // namespace zorv
