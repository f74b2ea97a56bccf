// The connection of a session to one share.
#pragma once

#include <cstdint>

#include "base/smb/smb_user.h"

namespace zorv {

class SmbTree final {
public:
    explicit SmbTree(SmbParams params) : m_user(std::move(params)) {}
    ~SmbTree() { disconnect(); }

    // Connects to the server, logs on and connects to the share, as far as that is not done yet.
    void connect();
    // Leaves the share, which closes all files there. The session stays. Never throws.
    void disconnect();
    bool isConnected() const { return m_isConnected && m_user.isConnected(); }
    // Counts the tree connects. A file id is valid only in the generation in which it was opened.
    unsigned generation() const { return m_generation; }

    SmbServer& getServer() { return m_user.getServer(); }
    SmbPacket& packet() { return getServer().packet(); }

    SmbResponse pktExchange(NetBuf request, ToleratedStatuses tolerated = {}) {
        return m_user.pktExchange(std::move(request), m_treeId, tolerated);
    }
    void send(NetBuf request) { m_user.send(std::move(request), m_treeId); }

private:
    SmbUser m_user;
    uint32_t m_treeId = 0;
    bool m_isConnected = false;
    unsigned m_generation = 0;
};

}  // namespace zorv
