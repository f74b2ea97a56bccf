#include "base/rpc/netlogon_stubs.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/encoding.h"
#include "base/foundation/text.h"
#include "base/rpc/ndr.h"

namespace zorv {

namespace {

constexpr uint16_t NETWORK_LOGON = 2, GENERIC_LOGON = 4;

// The workstation gets inbound trusts, and sets its own DNS name and service principal names.
constexpr uint32_t WORKSTATION_FLAGS = 3;
// OSVERSIONINFOEXW, and the text in it with its terminator.
constexpr uint16_t OS_VERSION_SIZE = 284;
constexpr size_t SERVICE_PACK_SIZE = 256;

// In NETLOGON_VALIDATION_SAM_INFO2.
constexpr size_t USER_SESSION_KEY_AT = 120, USER_SESSION_KEY_SIZE = 16;
constexpr size_t CONTROLLER_INFO_SIZE = 48;
constexpr size_t TRUST_SIZE = 44;

// The level, and NETLOGON_LOGON_IDENTITY_INFO at the start of what it points to.
void putIdentity(NetBuf& stub, uint16_t level, const NetworkLogon& logon,
                 std::string_view workstation) {
    stub.putUint16(level);
    stub.putUint16(level);  // the union's discriminant
    ndr::putPointer(stub);
    stub.putNdrUnicodeHeader(logon.domain);
    stub.putUint32(logon.parameterControl);
    stub.fill(level == NETWORK_LOGON ? 0x55 : 0, 8);  // Reserved
    stub.putNdrUnicodeHeader(logon.user);
    stub.putNdrUnicodeHeader(workstation);
}

void putOsVersion(NetBuf& stub, const WorkstationInfo& info) {
    for (const uint32_t word : {OS_VERSION_SIZE / 2, 0, OS_VERSION_SIZE / 2}) stub.putUint32(word);
    stub.putUint32(OS_VERSION_SIZE);
    for (const uint32_t number :
         {info.majorVersion, info.minorVersion, info.buildNumber, info.platformId})
        stub.putUint32(number);
    std::string servicePack = utf8ToUtf16Buffer(info.servicePack).substr(0, SERVICE_PACK_SIZE - 2);
    servicePack.resize(SERVICE_PACK_SIZE);
    stub.putBytes(servicePack);
    stub.putUint16(info.servicePackMajor);
    stub.putUint16(info.servicePackMinor);
    stub.putUint16(info.suiteMask);
    stub.putUint8(info.productType);
    stub.putUint8(info.reserved);
}

void requirePointer(NetBuf& reply) {
    if (reply.getUint32() == 0)
        throwRpcError("The reply reports success and has no result", ntstatus::RPC_BAD_STUB_DATA);
}

uint16_t readValidationLevel(NetBuf& reply) {
    const uint16_t level = reply.getUint16();
    reply.getUint16();  // padding
    return level;
}

ADObject readTrust(NetBuf& reply, size_t& deferred) {
    const ADObject trust;
    const std::string netbiosName = reply.getDeferredUnicodeString(0, deferred);
    const std::string dnsName = reply.getDeferredUnicodeString(0, deferred);
    for (const char* name : {PN::AD_NETBIOSNAME, PN::AD_FLATNAME}) trust[name] = netbiosName;
    for (const char* name : {PN::ZORV_DN, PN::AD_CN}) trust[name] = dnsName;
    for (const char* name : {PN::ZORV_MSRPCTRUSTFLAGS, PN::ZORV_MSRPCPARENTINDEX, PN::AD_TRUSTTYPE,
                             PN::AD_TRUSTATTRIBUTES})
        trust[name] = reply.getUint32();
    if (const SID sid = reply.getDeferredSID(0, deferred); !sid.empty())
        trust.setSID(sid.toMSString());
    trust.setGuid(reply.getGUID());
    return trust;
}

}  // namespace

void putNetworkLogon(NetBuf& stub, const NetworkLogon& logon, std::string_view workstation) {
    putIdentity(stub, NETWORK_LOGON, logon, workstation);
    stub.putBytes(logon.challenge);
    stub.putNdrUnicodeHeader(logon.ntResponse, NetBuf::NdrText::bytes);
    stub.putNdrUnicodeHeader({});  // LmChallengeResponse
    ndr::putCountedBody(stub, logon.domain);
    ndr::putCountedBody(stub, logon.user);
    ndr::putCountedBody(stub, workstation);
    stub.putNdrByteArray(logon.ntResponse);
}

void putGenericLogon(NetBuf& stub, std::string_view package, std::string_view domain,
                     std::string_view logonData) {
    const auto size = static_cast<uint32_t>(logonData.size());
    putIdentity(stub, GENERIC_LOGON, {.domain = std::string(domain)}, {});
    stub.putNdrUnicodeHeader(package);
    stub.putUint32(size);
    ndr::putPointer(stub);
    ndr::putCountedBody(stub, domain);
    ndr::putCountedBody(stub, package);
    stub.putUint32(size);
    stub.putBytes(logonData);
}

void putWorkstationInfo(NetBuf& stub, const WorkstationInfo& info) {
    stub.putUint64(0);      // LsaPolicy
    ndr::putPointer(stub);  // DnsHostName
    ndr::putPointer(stub);  // SiteName
    stub.fill(0, 16);       // Dummy1 to Dummy4
    stub.putUint16(OS_VERSION_SIZE);
    stub.putUint16(OS_VERSION_SIZE);
    ndr::putPointer(stub);
    stub.putNdrUnicodeHeader(info.osName);
    stub.fill(0, 16);  // DummyString3, DummyString4
    stub.putUint32(WORKSTATION_FLAGS);
    stub.fill(0, 12);  // KerberosSupportedEncryptionTypes, DummyLong3, DummyLong4

    ndr::putString(stub, info.dnsHostName);
    ndr::putString(stub, info.siteName);
    stub.align(4);
    putOsVersion(stub, info);
    stub.putNdrString(info.osName);
}

std::string readUserSessionKey(std::string_view bytes) {
    NetBuf reply(bytes);
    if (const uint16_t level = readValidationLevel(reply); level != VALIDATION_SAM_INFO2)
        throwRpcError(VS("NetLogon::samLogonNetworkLogon, invalid validation level %d", level),
                      winerror::INVALID_DATA);
    requirePointer(reply);
    reply.getBytes(USER_SESSION_KEY_AT);
    return reply.getByteString(USER_SESSION_KEY_SIZE);
}

std::string readGenericValidation(std::string_view bytes, LogonCall call,
                                  std::string_view package) {
    NetBuf reply(bytes);
    if (const uint16_t level = readValidationLevel(reply); level != VALIDATION_GENERIC_INFO2)
        throwRpcError(
            VS("NetLogon::samLogonGenericInfo, invalid validation level %d  returned when "
               "validating package  %s",
               level, std::string(package).c_str()),
            winerror::INVALID_DATA);
    std::string validation;
    if (reply.getUint32() != 0) {
        reply.getUint32();  // DataLength, which the array has again
        if (reply.getUint32() != 0) validation = reply.getBytes(reply.getUint32());
    }
    reply.getUint8();  // Authoritative
    reply.getBytes(-reply.cursor() % 4);
    if (call == LogonCall::samLogonEx) reply.getUint32();  // ExtraFlags
    // The length of the padding is not signed, and with it the place where a reply seems to end.
    ndr::requireStatusNext(reply);
    return validation;
}

DomainControllerInfo readDomainControllerInfo(std::string_view bytes) {
    NetBuf reply(bytes);
    requirePointer(reply);
    size_t deferred = reply.cursor() + CONTROLLER_INFO_SIZE;
    const auto text = [&] { return reply.getDeferredUnicodeString(0, deferred); };
    return {.controllerName = text(),
            .controllerAddress = text(),
            .addressType = reply.getUint32(),
            .domainGuid = reply.getGUID(),
            .domainName = text(),
            .forestName = text(),
            .flags = reply.getUint32(),
            .controllerSite = text(),
            .clientSite = text()};
}

ADObjectList readDomainTrusts(std::string_view bytes) {
    NetBuf reply(bytes);
    const size_t count = reply.getUint32();
    ADObjectList trusts;
    if (count == 0) return trusts;
    requirePointer(reply);
    reply.getUint32();  // the count again
    size_t deferred = reply.cursor() + count * TRUST_SIZE;
    while (trusts.size() < count) trusts.push_back(readTrust(reply, deferred));
    return trusts;
}

}  // namespace zorv
