// An SMB session: the logon of one account, on a connection of its own.
#pragma once

#include <string>
#include <string_view>

#include "base/smb/smb_params.h"
#include "base/smb/smb_server.h"

namespace zorv {

class SmbUser final {
public:
    explicit SmbUser(SmbParams params) : m_params(std::move(params)) {}
    SmbUser(const SmbUser&) = delete;
    SmbUser& operator=(const SmbUser&) = delete;
    ~SmbUser() { disconnect(); }

    // Connects and logs on with Kerberos, unless that is done. Throws SMBException when the server
    // refuses, and what GSSKerberos and SmbServer throw.
    void connect();
    // Logs off and closes the connection. Never throws.
    void disconnect();
    bool isConnected() const { return m_isEstablished && m_server.isConnected(); }

    SmbParams& params() { return m_params; }
    SmbServer& getServer() { return m_server; }

    SmbResponse pktExchange(NetBuf request, uint32_t treeId, ToleratedStatuses tolerated = {}) {
        return m_server.pktExchange(std::move(request), m_sessionId, treeId, tolerated);
    }
    void send(NetBuf request, uint32_t treeId) {
        m_server.send(std::move(request), m_sessionId, treeId);
    }

    // `ntlmNegotiate` and `ntlmAuthenticate` relay the two exchanges of an NTLM client's logon to
    // the server, to have the logon checked. The session gets no keys, so it can't be used for
    // anything else and the answers are not signed. A refusal is returned as the server's status,
    // and a logon as a guest as LOGON_FAILURE.
    struct NtlmChallengeAnswer {
        // MORE_PROCESSING_REQUIRED when there is a challenge.
        uint32_t status;
        std::string challenge;
    };
    NtlmChallengeAnswer ntlmNegotiate(std::string_view negotiateMessage);
    uint32_t ntlmAuthenticate(std::string_view authenticateMessage);

private:
    void startAfresh();
    void sessSetupAndX();
    SmbResponse sendSecurityBlob(std::string_view blob);

    SmbParams m_params;
    SmbServer m_server;
    uint64_t m_sessionId = 0;
    bool m_isEstablished = false;
};

}  // namespace zorv
