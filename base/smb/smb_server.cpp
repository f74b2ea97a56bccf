#include "base/smb/smb_server.h"

#include <algorithm>
#include <cinttypes>
#include <utility>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/fips.h"
#include "base/locate/dc_info.h"
#include "base/smb/nbt.h"
#include "base/smb/smb1_packet.h"
#include "base/smb/smb3_packet.h"
#include "base/smb/smb_errors.h"

namespace zorv {

namespace {

LogCategory logger("com.velmora.smb.smbserver");

constexpr int INTERIM_TIMEOUT_FACTOR = 4;
// Stands for no time-out, but is small enough to be multiplied without overflow.
constexpr BSDSockets::Timeout LONGEST_TIMEOUT = std::chrono::years(1);

void requireSuccess(const SmbResponse& response, ToleratedStatuses tolerated = {}) {
    const uint32_t status = response.header.status;
    if (status != ntstatus::SUCCESS && std::ranges::count(tolerated, status) == 0)
        throwServerStatus(status);
}

}  // namespace

void SmbServer::connect(const std::string& serverName) {
    if (m_state != State::disconnected) return requireConnected();
    m_serverName = serverName;
    LOG(logger, DEBUG, "SMB Connect to server %s", m_serverName.c_str());
    try {
        negotiate();
    } catch (...) {
        disconnect();
        throw;
    }
    m_state = State::negotiated;
}

void SmbServer::disconnect() {
    if (m_netif) LOG(logger, DEBUG, "SMB disconnect from server %s", m_serverName.c_str());
    m_netif.reset();
    m_unanswered.reset();
    m_keys.reset();
    m_isEncrypting = false;
    if (m_state != State::aborted) m_state = State::disconnected;
}

void SmbServer::abortConnect() {
    LOG(logger, DEBUG, "SMB abort connect with server %s", m_serverName.c_str());
    m_state = State::aborted;
    disconnect();
}

void SmbServer::requireConnected() const {
    if (!isConnected())
        throw SMBClientException(
            VS("pktExchange: Connection to server %s aborted", m_serverName.c_str()),
            static_cast<int>(ntstatus::CONNECTION_ABORTED));
}

SmbPacket& SmbServer::packet() const {
    requireConnected();
    return *m_packet;
}

void SmbServer::openInterface() {
    BSDSockets& socket = m_netif.emplace().socket();
    // The time-out is for a whole answer, however slowly its bytes come.
    m_answerTimeout = std::min(socket.getRecvTimeout(), LONGEST_TIMEOUT);
    socket.setRecvTimeout(LONGEST_TIMEOUT);
    socket.setDeadline(m_deadline);
    socket.resolveName(whereToFind(m_serverName));
    socket.getAddress().setPort(serviceOf(ServiceType::smb).port);
    m_netif->fsm(NetIF::Connect);
    m_requestCount = 0;
}

void SmbServer::negotiate() {
    std::optional<NetBuf> answer;
    if (!FIPSHelper::isStarted()) answer = negotiate1();
    if (!answer) answer = negotiate2();
    m_securityBlob = m_packet->processNegotiate(*answer);
    // Nothing protects this answer, so "no signing" may as well come from an attacker.
    if (!m_packet->isSigningEnabled())
        throw SMBClientException("Server does not support signing, and signing is required.",
                                 SMB_NO_SIGNING);
}

std::optional<NetBuf> SmbServer::negotiate1() {
    openInterface();
    const Smb1Packet packet;
    m_packet = std::make_unique<Smb1Packet>(packet);
    const SmbHeader request = transmit(packet.buildNegotiate(), {});
    const std::string message = receive(m_deadline.within(m_answerTimeout));
    if (Smb2Packet::isSmb2Message(message)) {
        LOG(logger, DEBUG, "Server response with SMB2 response, reprocess.");
        return std::nullopt;
    }
    SmbResponse response = recvCommon(message, request);
    requireSuccess(response);
    return std::move(response.message);
}

NetBuf SmbServer::negotiate2() {
    openInterface();
    m_packet = std::make_unique<Smb3Packet>();
    SmbResponse response = receiveAnswer(transmit(Smb2Packet::buildNegotiate(), {}));
    requireSuccess(response);
    if (Smb2Packet::dialectOf(response.message) == Smb2Packet::DIALECT_2_02)
        m_packet = std::make_unique<Smb2Packet>();
    return std::move(response.message);
}

template <class Step>
auto SmbServer::abortOnFailure(Step step) {
    try {
        return step();
    } catch (const std::exception& e) {
        LOG(logger, WARN, "SMB abort exchange packets with server %s: %s", m_serverName.c_str(),
            e.what());
        abortConnect();
        throw;
    }
}

void SmbServer::send(NetBuf request, uint64_t sessionId, uint32_t treeId) {
    requireConnected();
    m_unanswered = abortOnFailure([&] {
        if (m_unanswered) receiveAnswer(*m_unanswered);
        return transmit(std::move(request), {.sessionId = sessionId, .treeId = treeId});
    });
}

SmbResponse SmbServer::pktExchange(NetBuf request, uint64_t sessionId, uint32_t treeId,
                                   ToleratedStatuses tolerated) {
    send(std::move(request), sessionId, treeId);
    const SmbHeader sent = *std::exchange(m_unanswered, std::nullopt);
    SmbResponse response = abortOnFailure([&] { return receiveAnswer(sent); });
    requireSuccess(response, tolerated);
    return response;
}

SmbHeader SmbServer::transmit(NetBuf request, SmbAddress address) {
    address.messageId = m_requestCount++;
    m_packet->setAddress(request, address);
    const SmbHeader header = m_packet->readHeader(request);
    LOG(logger, TRACE, "SMB client %s %s request",
        m_isEncrypting ? "encrypts"
        : m_keys       ? "signs"
                       : "DOSE NOT sign",
        m_packet->getCommandName(header.command).c_str());
    m_netif->socket().setDeadline(m_deadline);
    if (m_isEncrypting) {
        NBT::send(*m_netif, Smb3Packet::encryptData(m_keys->encryptionKey, request));
    } else {
        if (m_keys) m_packet->signPacket(request, m_keys->signingKey, m_sequenceNumber++);
        NBT::send(*m_netif, request.data());
    }
    return header;
}

std::string SmbServer::receive(Deadline deadline) {
    m_netif->socket().setDeadline(deadline);
    return NBT::recv(*m_netif);
}

SmbResponse SmbServer::receiveAnswer(const SmbHeader& request) {
    SmbResponse response = recvCommon(receive(m_deadline.within(m_answerTimeout)), request);
    if (!response.header.isInterim) return response;

    // Anybody can send interim answers, since they are not signed: only the first one buys time.
    const BSDSockets::Timeout timeout = INTERIM_TIMEOUT_FACTOR * m_answerTimeout;
    LOG(logger, DEBUG,
        "SMB Server is processing our request, so wait for server to send SMB response again "
        "within timeout %" PRId64 " ....",
        std::chrono::duration_cast<std::chrono::seconds>(timeout).count());
    const Deadline deadline = m_deadline.within(timeout);
    do {
        response = recvCommon(receive(deadline), request);
        if (!response.header.isInterim) return response;
    } while (!deadline.hasPassed());
    throw SMBClientException("Timed out waiting for a response from CIFS server.", SMB_TIMED_OUT);
}

SmbResponse SmbServer::recvCommon(std::string message, const SmbHeader& request) {
    const bool isEncrypted =
        m_keys && !m_keys->decryptionKey.empty() && Smb3Packet::isEncrypted(message);
    if (m_isEncrypting && !isEncrypted)
        throw SMBClientException("SMB answer is not encrypted.", SMB_BAD_SIGNATURE);
    SmbResponse response;
    response.message = isEncrypted ? NetBuf(Smb3Packet::decryptData(m_keys->decryptionKey, message))
                                   : NetBuf(message);

    const SmbHeader& header = response.header = m_packet->readHeader(response.message);
    // An attacker can reflect the request itself, and its signature is valid too.
    if (!header.isAnswer || header.command != request.command ||
        header.address.messageId != request.address.messageId)
        throw SMBClientException(
            VS("SMB message (%s, id %" PRIu64 ") is no answer to %s, id %" PRIu64 ".",
               m_packet->getCommandName(header.command).c_str(), header.address.messageId,
               m_packet->getCommandName(request.command).c_str(), request.address.messageId),
            SMB_MALFORMED);
    if (m_keys && !isEncrypted && !header.isInterim) checkSignature(response);
    return response;
}

void SmbServer::checkSignature(SmbResponse& response) {
    if (!response.header.isSigned)
        throw SMBClientException("SMB Signature is missing.", SMB_BAD_SIGNATURE);
    if (!m_packet->checkSignature(response.message, m_keys->signingKey, m_sequenceNumber++))
        throw SMBClientException(
            "SMB Check Signature: Received Signature is different from computed signature.",
            SMB_BAD_SIGNATURE);
}

void SmbServer::startSigning(std::string_view sessionKey, SmbResponse& setupResponse) {
    m_keys = packet().deriveKeys(sessionKey);
    // The last request of the setup counts as message 0.
    m_sequenceNumber = 1;
    try {
        checkSignature(setupResponse);
    } catch (...) {
        abortConnect();
        throw;
    }
}

}  // namespace zorv
