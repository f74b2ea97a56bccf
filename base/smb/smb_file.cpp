/*
 * Opens and closes one file on an SMB tree and decides whether its handle still counts. The handle
 * remembers the tree's generation at opening. After a reconnect isOpen() is therefore false, id()
 * throws and close() sends nothing, since the server may have given the same id to another file.
 */
#include "base/smb/smb_file.h"

#include <cinttypes>
#include <ostream>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/smb/smb_errors.h"

namespace zorv {

namespace {

LogCategory logger("com.velmora.smb.smbfh");

}  // namespace

std::string handleToString(const SmbFileId& id) {
    if (id.kind == SmbFileId::Kind::smb2)
        return VS("%" PRIx64 ":%" PRIx64, id.persistentId, id.volatileId);
    return VS("%x", id.fid);
}

SmbFH::SmbFH(std::shared_ptr<SmbTree> tree, std::string filename, const SmbOpenParams& params)
    : m_tree(std::move(tree)), m_filename(std::move(filename)), m_params(params) {
    // If this throws, the destructor does not run, and no open handle is left behind in the
    // object.
    reopen();
}

SmbFH::~SmbFH() {
    try {
        // An exception that left the destructor would end the program, so a failed close is only
        // logged.
        close();
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Closing %s has failed: %s", m_filename.c_str(), e.what());
    }
}

bool SmbFH::isOpen() const {
    // The tree is null in an object that was moved from, which thus counts as closed.
    return m_tree && m_result.handle.kind != SmbFileId::Kind::none && m_tree->isConnected() &&
           m_tree->generation() == m_generation;
}

const SmbFileId& SmbFH::id() const {
    if (isOpen()) return m_result.handle;
    // Comes first so that a lost connection is reported as such and not as an invalid handle.
    if (m_tree) m_tree->getServer().requireConnected();
    throw SMBClientException("The file " + m_filename + " is not open.",
                             static_cast<int>(ntstatus::INVALID_HANDLE));
}

void SmbFH::reopen() {
    close();
    LOG(logger, TRACE, "I:SMBFH::ntCreateAndX: %s. ", m_filename.c_str());
    m_tree->connect();
    const SmbPacket& packet = m_tree->packet();
    const bool doPrint = m_params.doPrint;
    SmbResponse response =
        m_tree->pktExchange(doPrint ? packet.buildOpenPrintFile(m_filename, m_params)
                                    : packet.buildCreate(m_filename, m_params));
    m_result = doPrint ? packet.processOpenPrintFile(response.message)
                       : packet.processCreate(response.message);
    m_generation = m_tree->generation();
}

void SmbFH::close() {
    if (!isOpen()) return;
    // The handle is cleared before the request goes out, so that a close that throws is not tried
    // again by the destructor.
    const SmbFileId file = std::exchange(m_result.handle, {});
    LOG(logger, TRACE, "SMBClient::closeFile - Closing file handle - %s.",
        handleToString(file).c_str());
    const SmbPacket& packet = m_tree->packet();
    m_tree->pktExchange(m_params.doPrint ? packet.buildClosePrintFile(file)
                                         : packet.buildClose(file));
}

void SmbFH::dump(std::ostream& out) const {
    const std::pair<const char*, uint32_t> fields[] = {
        {"disposition", m_params.disposition},
        {"desiredAccess", m_params.desiredAccess},
        {"rootFID", m_params.rootFID},
        {"createFlags", m_params.createFlags},
        {"createOptions", m_params.createOptions},
        {"shareAccess", m_params.shareAccess},
        {"fileAttrs", m_params.fileAttrs},
        {"impersonation", m_params.impersonation},
        {"doPrint", m_params.doPrint},
    };
    out << "SmbFH\nfilename: " << m_filename << "\nhandle:" << handleToString(m_result.handle)
        << '\n';
    for (const auto& [name, value] : fields) out << name << ": " << value << '\n';
}

}  // namespace zorv
