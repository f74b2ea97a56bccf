#include "base/rpc/sam.h"

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/rpc/ndr.h"

namespace zorv {

namespace {

LogCategory logger("smb.rpc.sam");

enum Opnum : uint16_t {
    CLOSE_HANDLE = 1,
    OPEN_DOMAIN = 7,
    LOOKUP_NAMES_IN_DOMAIN = 17,
    OPEN_USER = 34,
    QUERY_INFORMATION_USER = 36,
    SET_INFORMATION_USER = 37,
    CREATE_USER2_IN_DOMAIN = 50,
    UNICODE_CHANGE_PASSWORD_USER2 = 55,
    CONNECT2 = 57,
};

constexpr uint16_t USER_CONTROL_INFORMATION = 16;
// The size that the interface declares for the array of names.
constexpr uint32_t MAX_NAMES = 1000;

// A handle that is not open is sent as zeros, for the server to refuse.
NetBuf requestFor(const std::optional<PolicyHandle>& handle) {
    const PolicyHandle bytes = handle.value_or(PolicyHandle{});
    NetBuf request;
    request.putBytes({bytes.data(), bytes.size()});
    return request;
}

void putName(NetBuf& request, std::string_view name) {
    request.putNdrUnicodeHeader(name);
    ndr::putCountedBody(request, name);
}

void putBlockPointer(NetBuf& request, std::string_view block) {
    ndr::putPointer(request);
    request.putBytes(block);
}

}  // namespace

uint32_t SAM::changePasswordUser(std::string_view server, const SamChgPwdUserParams& change) {
    change.checkSizes();
    if (change.user.empty())
        throwRpcError("RPCParams: Missing required parameter: user", ntstatus::INVALID_PARAMETER);
    const std::string serverName = "\\\\" + std::string(server);
    NetBuf request;
    ndr::putPointer(request);
    putName(request, serverName);
    putName(request, change.user);
    putBlockPointer(request, change.ntNewPassword);
    putBlockPointer(request, change.ntVerifier);
    const bool isLmPresent = !change.lmNewPassword.empty();
    request.putUint32(isLmPresent);
    if (isLmPresent) {
        putBlockPointer(request, change.lmNewPassword);
        putBlockPointer(request, change.lmVerifier);
    } else {
        request.putUint64(0);
    }
    LOG_DIAG(logger, "Sending SamrChangePasswordUser2 to server %s for user %s", serverName.c_str(),
             change.user.c_str());
    return ndr::replyStatus(transaction(UNICODE_CHANGE_PASSWORD_USER2, request.data()));
}

NetBuf SAM::call(const char* operation, uint16_t opnum, const NetBuf& request) {
    const std::string reply = transaction(opnum, request.data());
    if (const uint32_t status = ndr::replyStatus(reply))
        throwRpcError(VS("SAM::%s error response code=0x%x", operation, status), status);
    return NetBuf(reply);
}

void SAM::connect(std::string_view server, uint32_t desiredAccess) {
    NetBuf request;
    ndr::putStringPointer(request, server);
    request.putUint32(desiredAccess);
    openPolicyHandle(CONNECT2, CLOSE_HANDLE, request.data());
}

void SAM::openDomain(uint32_t desiredAccess, const SID& domain) {
    closeDomain();
    NetBuf request = requestFor(policyHandle());
    request.putUint32(desiredAccess);
    // The number of sub-authorities, which is the second byte of the SID, goes before it.
    const size_t countAt = request.putUint32(0);
    const size_t sidAt = request.putSID(domain);
    request.putUint32At(request.getUint8At(sidAt + 1), countAt);
    NetBuf reply = call("openDomain", OPEN_DOMAIN, request);
    m_domain = ndr::getHandle(reply);
}

void SAM::closeDomain() {
    if (const auto handle = std::exchange(m_domain, std::nullopt))
        closeHandle(CLOSE_HANDLE, *handle);
}

uint32_t SAM::lookupNamesInDomain(std::string_view name) {
    NetBuf request = requestFor(m_domain);
    // The count; then the array's size, its offset and its length.
    for (const uint32_t word : {1U, MAX_NAMES, 0U, 1U}) request.putUint32(word);
    putName(request, name);
    NetBuf reply = call("lookupNamesInDomain", LOOKUP_NAMES_IN_DOMAIN, request);
    if (reply.getUint32() != 1 || reply.getUint32() == 0)
        throwRpcError("SAM::lookupNamesInDomain - no relative id", ntstatus::RPC_BAD_STUB_DATA);
    reply.getUint32();  // the count again
    return reply.getUint32();
}

SAM::NewUser SAM::createUser2(std::string_view name, uint32_t accountType, uint32_t desiredAccess) {
    NetBuf request = requestFor(m_domain);
    putName(request, name);
    request.putUint32(accountType);
    request.putUint32(desiredAccess);
    NetBuf reply = call("createUser2", CREATE_USER2_IN_DOMAIN, request);
    closeUser(ndr::getHandle(reply));
    return {reply.getUint32(), reply.getUint32()};
}

PolicyHandle SAM::openUser(uint32_t relativeId, uint32_t desiredAccess) {
    NetBuf request = requestFor(m_domain);
    request.putUint32(desiredAccess);
    request.putUint32(relativeId);
    NetBuf reply = call("openUser", OPEN_USER, request);
    return ndr::getHandle(reply);
}

void SAM::closeUser(const PolicyHandle& user) { closeHandle(CLOSE_HANDLE, user); }

uint32_t SAM::queryInformationUser(const PolicyHandle& user) {
    NetBuf request = requestFor(user);
    request.putUint16(USER_CONTROL_INFORMATION);
    NetBuf reply = call("queryInformationUser", QUERY_INFORMATION_USER, request);
    reply.getUint64();  // the pointer, and the level with its padding
    const uint32_t accountControl = reply.getUint32();
    ndr::requireStatusNext(reply);
    return accountControl;
}

void SAM::setUserInformation(const PolicyHandle& user, uint32_t accountControl) {
    NetBuf request = requestFor(user);
    request.putUint16(USER_CONTROL_INFORMATION);
    request.putUint16(USER_CONTROL_INFORMATION);  // the union's discriminant
    request.putUint32(accountControl);
    call("setUserInformation", SET_INFORMATION_USER, request);
}

}  // namespace zorv
