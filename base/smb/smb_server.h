// One TCP connection to an SMB server: negotiates the dialect, exchanges one request at a time, and
// signs or encrypts once its session has keys.
//
// A transport failure or a doubtful answer aborts the connection for good: a time-out, an answer to
// another request, a wrong or missing signature. The owner must then create a new SmbServer.
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <string>

#include "base/smb/net_interface.h"
#include "base/smb/smb_packet.h"
#include "safe/deadline.h"

namespace zorv {

struct SmbResponse {
    SmbHeader header;
    NetBuf message;
};

// The failure statuses that a caller handles itself, so that `pktExchange` doesn't throw for them.
using ToleratedStatuses = std::initializer_list<uint32_t>;

class SmbServer final {
public:
    // Connects to the server and negotiates the dialect, unless already connected. After an abort,
    // this and all requests throw SMBClientException CONNECTION_ABORTED.
    void connect(const std::string& serverName);
    // Closes the connection and forgets its keys.
    void disconnect();
    void abortConnect();
    bool isConnected() const { return m_state == State::negotiated; }
    void requireConnected() const;

    // Sets a deadline for all waits. In addition, each answer must come within `ldap.recv.timeout`,
    // or within four times that after an interim answer.
    void setDeadline(Deadline deadline) { m_deadline = deadline; }

    // The negotiated dialect and the server's security blob. Both are valid only while connected.
    SmbPacket& packet() const;
    const std::string& securityBlob() const { return m_securityBlob; }

    // Sends the request and returns its final answer. Throws SMBException when that has a status
    // which is not tolerated.
    SmbResponse pktExchange(NetBuf request, uint64_t sessionId, uint32_t treeId,
                            ToleratedStatuses tolerated = {});
    // Sends the request and returns at once. Its answer is received, verified and dropped before
    // the next request goes out, whatever its status.
    void send(NetBuf request, uint64_t sessionId, uint32_t treeId);

    // Signs and verifies all further messages with keys derived from `sessionKey`. The first
    // message to be verified is `setupResponse`, the answer that has completed the session's setup.
    void startSigning(std::string_view sessionKey, SmbResponse& setupResponse);
    // Encrypts all further messages instead of signing them.
    void startEncrypting() { m_isEncrypting = true; }
    bool isEncrypting() const { return m_isEncrypting; }

private:
    enum class State { disconnected, negotiated, aborted };

    void openInterface();
    void negotiate();
    // Each opens a connection, sends the NEGOTIATE of SMB1 or SMB2, and returns the server's
    // answer. `negotiate1` returns nothing when the server prefers SMB2.
    std::optional<NetBuf> negotiate1();
    NetBuf negotiate2();

    // Returns the header with which the request went out.
    SmbHeader transmit(NetBuf request, SmbAddress address);
    // Runs one step of an exchange, and aborts the connection when that throws.
    template <class Step>
    auto abortOnFailure(Step step);
    SmbResponse receiveAnswer(const SmbHeader& request);
    // Decrypts or verifies a message, and makes sure that it answers the request.
    SmbResponse recvCommon(std::string message, const SmbHeader& request);
    std::string receive(Deadline deadline);
    void checkSignature(SmbResponse& response);

    std::string m_serverName;
    State m_state = State::disconnected;
    std::optional<NetIF> m_netif;
    BSDSockets::Timeout m_answerTimeout{};
    Deadline m_deadline = Deadline::never();

    std::unique_ptr<SmbPacket> m_packet;
    std::string m_securityBlob;
    uint64_t m_requestCount = 0;
    // The request of the last `send`, until its answer has been received.
    std::optional<SmbHeader> m_unanswered;
    std::optional<SmbKeys> m_keys;
    bool m_isEncrypting = false;
    // Counts the signed messages of both directions.
    uint32_t m_sequenceNumber = 0;
};

}  // namespace zorv
