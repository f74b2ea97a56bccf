/*
 * Builds the request stubs of the NETLOGON calls, sends them with `transaction`, and turns each
 * reply into a status and decoded results. `logon` must succeed first for the SAM logons,
 * `confirmChannel` and `getDomainInfo`: it sets the names that their requests carry and the
 * credentials that make and check authenticators and handle keys. `getDcNameEx2` and
 * `getDomainTrusts` use none of that state. Both kinds of SAM logon go through `samLogon`, which
 * gives the replies of its two operations one layout, so that their readers need not know which
 * was used.
 */
#include "base/rpc/netlogon.h"

#include "base/foundation/bytes.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/gss/ntlm_message.h"
#include "base/kerberos/digests.h"
#include "base/kerberos/fips.h"
#include "base/rpc/ndr.h"
#include "base/system/random_util.h"

namespace zorv {

namespace {

LogCategory logger("smb.rpc.netlogon");

// The operations' numbers, which `transaction` sends. Those for authentication are the values of
// `NetLogon::Authenticate` instead.
enum Opnum : uint16_t {
    LOGON_SAM_LOGON = 2,
    SERVER_REQ_CHALLENGE = 4,
    LOGON_GET_CAPABILITIES = 21,
    LOGON_GET_DOMAIN_INFO = 29,
    DSR_GET_DC_NAME_EX2 = 34,
    ENUMERATE_TRUSTED_DOMAINS_EX = 36,
    LOGON_SAM_LOGON_EX = 39,
};

constexpr uint32_t NEGOTIATE_RC4 = 0x00000004;
constexpr uint32_t NEGOTIATE_AES = 0x01000000;
constexpr uint16_t WORKSTATION_CHANNEL = 2;
constexpr uint32_t CAPABILITIES_LEVEL = 1, DOMAIN_INFO_LEVEL = 1;

constexpr size_t AUTHENTICATOR_SIZE = 12;
constexpr size_t POINTER_SIZE = 4;
// Where NETLOGON_VALIDATION stands in the reply of NetrLogonSamLogon.
constexpr size_t VALIDATION_AT = POINTER_SIZE + AUTHENTICATOR_SIZE;
// The size of an NTLMv1 response; an NTLMv2 response is longer, so this is only a lower limit.
constexpr size_t SHORTEST_NT_RESPONSE = 24;

}  // namespace

// Dropping the old credentials first means that a failed `logon` leaves none behind, and later
// calls can't use a channel that the controller may have replaced.
void NetLogon::logon(std::string_view server, std::string_view computer,
                     std::string_view machineKey, uint32_t negotiateFlags, Authenticate version) {
    m_credentials.reset();
    m_primaryName = "\\\\" + std::string(server);
    m_computerName = computer;
    LOG_DIAG(logger, "login server %s, computer %s", std::string(server).c_str(),
             m_computerName.c_str());
    // With FIPS, flags of 0x00000004 lose the RC4 bit here and go out as 0x01000000; without it
    // they go out as 0x01000004. The AES bit is added below in both cases.
    if (FIPSHelper::isStarted()) negotiateFlags &= ~NEGOTIATE_RC4;

    const Shredder clientChallenge = Generate(NetLogonCredentials::SIZE);
    const std::string serverChallenge = requestChallenge(clientChallenge);
    const NetLogonCredentials credentials(machineKey, clientChallenge, serverChallenge);
    authenticate(credentials, clientChallenge, serverChallenge, negotiateFlags | NEGOTIATE_AES,
                 version);
    // Stored only now, since `authenticate` throws unless the controller has proved that it knows
    // the key too.
    m_credentials.emplace(credentials);
}

std::string NetLogon::requestChallenge(std::string_view clientChallenge) {
    NetBuf request;
    ndr::putStringPointer(request, m_primaryName);
    ndr::putString(request, m_computerName);
    request.putBytes(clientChallenge);
    uint32_t status;
    try {
        const std::string reply = transaction(SERVER_REQ_CHALLENGE, request.data());
        status = ndr::replyStatus(reply);
        if (status == ntstatus::SUCCESS)
            return NetBuf(reply).getByteString(NetLogonCredentials::SIZE);
    } catch (const RPCException& e) {
        status = winStatusOf(e);
    }
    // Both kinds of failure end here: a status in the reply, and an exception from the transport
    // or from a reply too short for a status. Only the Win32 code ACCESS_DENIED is translated;
    // other codes are passed on as they are.
    throwRpcError("NetLogon::requestChallenge failed", status == winerror::ACCESS_DENIED
                                                           ? ntstatus::TRUSTED_RELATIONSHIP_FAILURE
                                                           : status);
}

// Sends the credential computed from our challenge, and accepts the controller only if it returns
// the one computed from its own challenge. The reply is read in order, credential before flags,
// while the status is taken from its end.
void NetLogon::authenticate(const NetLogonCredentials& credentials,
                            std::string_view clientChallenge, std::string_view serverChallenge,
                            uint32_t negotiateFlags, Authenticate version) {
    NetBuf request;
    ndr::putStringPointer(request, m_primaryName);
    // The account's name is the computer's name with a dollar sign; the plain computer name
    // follows as a separate field.
    ndr::putString(request, m_computerName + "$");
    request.putUint16(WORKSTATION_CHANNEL);
    ndr::putString(request, m_computerName);
    request.putBytes(credentials.computeCredential(clientChallenge));
    // The strings before this vary in length and raw bytes are not aligned, so the flags need
    // explicit padding.
    request.align(4);
    request.putUint32(negotiateFlags);

    NetBuf reply(transaction(static_cast<uint16_t>(version), request.data()));
    const uint32_t status = ndr::replyStatus(reply.data());
    const std::string_view serverCredential = reply.getBytes(NetLogonCredentials::SIZE);
    const char* const failure = "NetLogon::authenticate failed";
    if (status == ntstatus::ACCESS_DENIED) {
        // Nothing protects this reply, so there is no second try with a weaker key.
        const uint32_t serverFlags = reply.getUint32();
        // Flags of 0 tell nothing about AES, so they count as a wrong key, as do flags with the
        // AES bit. Flags of 0x00000004 give NOT_SUPPORTED, on which `getOpenChannel` in
        // netlogon_cache.cpp stops trying instead of turning to another controller.
        if (serverFlags != 0 && !(serverFlags & NEGOTIATE_AES))
            throwRpcError(
                "NetLogon::authenticate - failed due to DC does not support AES session key",
                ntstatus::NOT_SUPPORTED);
        throwRpcError(failure, ntstatus::TRUSTED_RELATIONSHIP_FAILURE);
    }
    if (status != ntstatus::SUCCESS) throwRpcError(failure, status);
    // A server without the key could send our own challenge, and then our own credential.
    if (serverChallenge == clientChallenge ||
        !isSameDigest(serverCredential, credentials.computeCredential(serverChallenge)))
        throwRpcError(failure, ntstatus::ACCESS_DENIED);
}

// `credentialAt` is 0 where the reply starts with the authenticator, and POINTER_SIZE where a
// pointer precedes it. A failing status is returned without looking at the authenticator.
// `replyStatus` has made sure of four bytes, so `substr` can't throw for either offset. Needs the
// credentials of a successful `logon`.
uint32_t NetLogon::checkedStatus(std::string_view reply, size_t credentialAt) const {
    const uint32_t status = ndr::replyStatus(reply);
    if (status != ntstatus::SUCCESS) return status;
    return m_credentials->isReturnCredential(reply.substr(credentialAt, NetLogonCredentials::SIZE))
               ? ntstatus::SUCCESS
               : ntstatus::ACCESS_DENIED;
}

// Sends `logonInformation` by the operation that `logonCall` chooses. In both cases the returned
// stub has at least VALIDATION_AT bytes, so callers can cut it there without a check of their own.
NetLogon::LogonReply NetLogon::samLogon(const NetBuf& logonInformation, uint16_t validationLevel) {
    const bool isEx = logonCall() == LogonCall::samLogonEx;
    NetBuf request;
    ndr::putStringPointer(request, m_primaryName);
    ndr::putStringPointer(request, m_computerName);
    if (!isEx) {
        // Here the authenticators are behind pointers, while `startAuthenticatedRequest` writes
        // them in place. Pointers and authenticators take 32 bytes, so the logon information
        // starts at a multiple of four with or without them.
        ndr::putPointer(request);
        request.putBytes(m_credentials.value().nextAuthenticator());
        ndr::putPointer(request);
        request.fill(0, AUTHENTICATOR_SIZE);  // ReturnAuthenticator
    }
    request.putBytes(logonInformation.data());
    // The logon information can end at any offset. The level needs an even one, and the flags
    // after it a multiple of four.
    request.align(2);
    request.putUint16(validationLevel);
    if (isEx) {
        request.align(4);
        request.putUint32(0);  // ExtraFlags
        const std::string reply = transaction(LOGON_SAM_LOGON_EX, request.data());
        // The 16 zeros stand for the pointer and authenticator that this reply lacks: what is at
        // offset 0 of the reply moves to VALIDATION_AT.
        return {ndr::replyStatus(reply), std::string(VALIDATION_AT, '\0') + reply};
    }
    const std::string reply = transaction(LOGON_SAM_LOGON, request.data());
    // Must come before `checkedStatus`: a reply of 4 to 15 bytes would pass for one with a status,
    // yet be too short for the callers' `substr`.
    if (reply.size() < VALIDATION_AT)
        throwRpcError("The reply has no authenticator", ntstatus::RPC_BAD_STUB_DATA);
    return {checkedStatus(reply, POINTER_SIZE), reply};
}

// Checks the sizes before anything is sent, so that bad arguments use up no authenticator. Every
// result but SUCCESS carries a status alone.
LogonResult NetLogon::samLogonNetworkLogon(const NetworkLogon& logon) {
    if (logon.challenge.size() != NTLM_CHALLENGE_SIZE ||
        logon.ntResponse.size() < SHORTEST_NT_RESPONSE) {
        const std::string text =
            VS("NetLogon::samLogonNetworkLogon - wrong challenge (%zu) or response (%zu) size",
               logon.challenge.size(), logon.ntResponse.size());
        LOG(logger, ERROR, "'%s' %s", logon.user.c_str(), text.c_str());
        throwRpcError(text, ntstatus::INVALID_PARAMETER);
    }
    LOG_DIAG(logger, "samLogonNetworkLogon - user=%s domain=%s paramControl=0x%x",
             logon.user.c_str(), logon.domain.c_str(), logon.parameterControl);
    NetBuf information;
    putNetworkLogon(information, logon, "\\\\" + m_computerName);
    LogonReply reply = samLogon(information, VALIDATION_SAM_INFO2);
    if (reply.status != ntstatus::SUCCESS) return {reply.status};

    // A controller that has no key sends zeros, which it may have encrypted or not.
    const std::string encryptedKey =
        readUserSessionKey(std::string_view(reply.stub).substr(VALIDATION_AT));
    Shredder key = m_credentials.value().decryptUserSessionKey(encryptedKey);
    // Zeros sent in the clear show up in `encryptedKey`, and zeros sent encrypted only in `key`,
    // hence two tests. The controller has accepted the user by then, but the caller gets a failure
    // without the stub.
    if (isAllZero(encryptedKey) || isAllZero(key)) return {ntstatus::NO_USER_SESSION_KEY};
    // Cuts off the status at the end, so a stub of 300 bytes is returned with 296. The 16 bytes in
    // front of the validation stay.
    reply.stub.resize(reply.stub.size() - sizeof reply.status);
    return {ntstatus::SUCCESS, std::move(reply.stub), std::move(key)};
}

// Kerberos data is encrypted with the channel's credentials before it is encoded, and WDigest data
// is encoded as given. Other packages are refused before anything is sent.
LogonResult NetLogon::samLogonGenericInfo(std::string_view package, std::string_view domain,
                                          std::string_view logonData) {
    const bool isKerberos = package == "Kerberos";
    if (!isKerberos && package != "WDigest")
        throwRpcError(
            "NetLogon::samLogonGenericInfo, invalid package name: " + std::string(package),
            ntstatus::INVALID_PARAMETER);
    LOG_DIAG(logger, "samLogonGenericInfo - packageName=%s domain=%s ",
             std::string(package).c_str(), std::string(domain).c_str());
    NetBuf information;
    putGenericLogon(
        information, package, domain,
        isKerberos ? m_credentials.value().encryptLogonData(logonData) : std::string(logonData));
    const LogonReply reply = samLogon(information, VALIDATION_GENERIC_INFO2);
    if (reply.status != ntstatus::SUCCESS) return {reply.status};
    return {ntstatus::SUCCESS,
            readGenericValidation(std::string_view(reply.stub).substr(VALIDATION_AT), logonCall(),
                                  package)};
}

// Both authenticators are written in place and take 24 bytes after an aligned string, so callers
// can append a 32-bit number without padding.
NetBuf NetLogon::startAuthenticatedRequest() {
    NetBuf request;
    ndr::putString(request, m_primaryName);
    ndr::putStringPointer(request, m_computerName);
    request.putBytes(m_credentials.value().nextAuthenticator());
    request.fill(0, AUTHENTICATOR_SIZE);  // ReturnAuthenticator
    return request;
}

// NetrLogonGetCapabilities is the one call with authenticators that has no effect.
void NetLogon::confirmChannel() {
    // The authenticator in the reply is the proof, and a wrong one arrives here as ACCESS_DENIED.
    // `NetLogonLease::confirm` depends on the exception, because it records the channel as
    // confirmed whenever this returns.
    NetBuf request = startAuthenticatedRequest();
    request.putUint32(CAPABILITIES_LEVEL);
    const std::string reply = transaction(LOGON_GET_CAPABILITIES, request.data());
    if (const uint32_t status = checkedStatus(reply, 0))
        throwRpcError("The controller does not know this secure channel any more", status);
}

// The workstation data is encoded in its own buffer, where alignment counts from that buffer's
// start. The pointer written just before it ends at a multiple of four, which keeps 32-bit fields
// aligned in the request. Only the status of the reply is used.
uint32_t NetLogon::getDomainInfo(const WorkstationInfo& workstation) {
    LOG_DIAG(logger, "I:getDomainInfo");
    NetBuf information;
    putWorkstationInfo(information, workstation);
    NetBuf request = startAuthenticatedRequest();
    request.putUint32(DOMAIN_INFO_LEVEL);
    request.putUint32(DOMAIN_INFO_LEVEL);  // the union's discriminant
    ndr::putPointer(request);
    request.putBytes(information.data());
    return checkedStatus(transaction(LOGON_GET_DOMAIN_INFO, request.data()), 0);
}

NetLogon::DcNameResult NetLogon::getDcNameEx2(std::string_view server, std::string_view domain,
                                              std::string_view site, uint32_t flags) {
    LOG_DIAG(logger, "I:dsrGetDcName: server=%s domain=%s site=%s flags=0x%x",
             std::string(server).c_str(), std::string(domain).c_str(),
             site.empty() ? "NULL" : std::string(site).c_str(), flags);
    NetBuf request;
    // `server` goes out as given; unlike `m_primaryName`, it gets no backslashes here.
    ndr::putStringPointer(request, server);
    // One 64-bit zero fills two fields of four bytes: a null pointer and an empty set of bits.
    request.putUint64(0);  // AccountName, AllowableAccountControlBits
    ndr::putStringPointer(request, domain);
    request.putUint32(0);  // DomainGuid
    // An empty site is sent as a null pointer, not as a pointer to an empty string.
    if (site.empty())
        request.putUint32(0);
    else
        ndr::putStringPointer(request, site);
    request.putUint32(flags);

    const std::string reply = transaction(DSR_GET_DC_NAME_EX2, request.data());
    const uint32_t status = ndr::replyStatus(reply);
    LOG_DIAG(logger, "dsrGetDcName returns 0x%x: %s", status,
             winErrorToString(static_cast<int32_t>(status)));
    // After a failure the rest of the reply is not decoded, and `controller` keeps its default
    // values.
    if (status != ntstatus::SUCCESS) return {status};
    DomainControllerInfo dc = readDomainControllerInfo(reply);
    LOG_DIAG(logger,
             "dsrGetDcName: server=%s addr=%s addrType=%u guid=%s domain=%s forest=%s dcSite=%s "
             "clientSite=%s flags=0x%x",
             dc.controllerName.c_str(), dc.controllerAddress.c_str(), dc.addressType,
             dc.domainGuid.toRealMSString().c_str(), dc.domainName.c_str(), dc.forestName.c_str(),
             dc.controllerSite.c_str(), dc.clientSite.c_str(), dc.flags);
    return {status, std::move(dc)};
}

// The request is just the server's name, without an authenticator, so this works before `logon`.
// The trusts are decoded only after a success.
NetLogon::TrustsResult NetLogon::getDomainTrusts(std::string_view server) {
    LOG_DIAG(logger, "I:getDomainTrusts");
    NetBuf request;
    ndr::putStringPointer(request, server);
    const std::string reply = transaction(ENUMERATE_TRUSTED_DOMAINS_EX, request.data());
    const uint32_t status = ndr::replyStatus(reply);
    if (status != ntstatus::SUCCESS) return {status};
    return {status, readDomainTrusts(reply)};
}

}  // namespace zorv
