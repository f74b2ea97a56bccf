#include "base/smb/smb_tree.h"

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"

namespace zorv {

namespace {

LogCategory logger("com.velmora.smb.smbtree");

}  // namespace

void SmbTree::connect() {
    if (isConnected()) return;
    const std::string path = m_user.params().getTreePath();
    const std::string& service = m_user.params().service;
    m_isConnected = false;
    m_treeId = 0;
    m_user.connect();

    LOG(logger, DEBUG, "SMB treeConnect to %s using service %s.", path.c_str(), service.c_str());
    SmbResponse response = pktExchange(packet().buildTreeConnect(path, service));
    packet().processTreeConnect(response.message);
    const bool requiresEncryption = packet().shareRequiresEncryption();
    LOG(logger, DEBUG, "SMB treeConnect %s data encryption",
        requiresEncryption ? "requires" : "DOES NOT require");
    if (requiresEncryption) getServer().startEncrypting();
    m_treeId = response.header.address.treeId;
    m_isConnected = true;
    ++m_generation;
}

void SmbTree::disconnect() {
    if (!isConnected()) return;
    m_isConnected = false;
    try {
        LOG(logger, DEBUG, "SMB treeDisconnect from tree %s using service %s.",
            m_user.params().getTreePath().c_str(), m_user.params().service.c_str());
        pktExchange(packet().buildTreeDisconnect());
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "SMB tree disconnect failure: %s rc=%d (0x%x)", e.what(), e.rc(),
            e.rc());
    }
}

}  // namespace zorv
