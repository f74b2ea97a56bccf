#include "base/tickets/pac.h"

#include <krb5.h>

#include <cinttypes>

#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/system/netbuf.h"
#include "base/tickets/pac_buffer.h"

namespace zorv {

SID PacInfo::accountSid() const {
    if (!UserID) return UserSID;
    SID sid = LogonDomainSid;
    if (!sid.empty()) sid.setRid(UserID);
    return sid;
}

std::string PacInfo::getVerifyPacRequest() const {
    constexpr uint32_t KERB_VERIFY_PAC_MESSAGE = 3;
    NetBuf request;
    request.putUint32(KERB_VERIFY_PAC_MESSAGE);
    request.putUint32(static_cast<uint32_t>(ServerSignature.Signature.size()));
    request.putUint32(static_cast<uint32_t>(KdcSignature.SignatureType));
    request.putUint32(static_cast<uint32_t>(KdcSignature.Signature.size()));
    request.putBytes(ServerSignature.Signature);
    request.putBytes(KdcSignature.Signature);
    return std::string(request.data());
}

namespace PacParser {

namespace {

enum DerTag : uint8_t {
    INTEGER = 0x02,
    OCTET_STRING = 0x04,
    SEQUENCE = 0x30,
    FIELD_0 = 0xA0,
    FIELD_1 = 0xA1,
};

// Reads a tag and returns the length behind it. `name` stands for the tag in the error.
uint64_t expectTag(Buffer& in, DerTag tag, const char* name) {
    const uint8_t found = in.getByte();
    if (found != tag) throw BadDataException(VS("PAC format error: %s != %d", name, found), found);
    return in.getBerLength();
}

void expectPacType(Buffer& in) {
    if (in.getByte() != INTEGER) throw BadDataException("PAC asn1 format error", 0);
    const auto type = static_cast<uint8_t>(in.getBigEndian(in.getBerLength()));
    if (type != KRB5_AUTHDATA_WIN2K_PAC)
        throw BadDataException(VS("PAC format error: MS_PAC_AUTHTYPE != %d", type), FIELD_0);
}

// Returns as much of the signature as could be read.
PacSignature parsePacSignature(std::string_view bytes) {
    Buffer in(bytes, Buffer::Alignment::ndr);
    PacSignature signature;
    try {
        signature.SignatureType = static_cast<int32_t>(in.getUint32());
        size_t length = 0;
        if (const auto code = krb5_c_checksum_length(nullptr, signature.SignatureType, &length))
            throw BadDataException(
                VS("Server Signature Type %d is unknown", signature.SignatureType), code);
        signature.Signature = in.getBytes(length);
        if (!in.rest().empty()) signature.RODCIdentifier = in.getUint16();
    } catch (const BadDataException& e) {
        if (signature.Signature.empty())
            LOG(logger, INFO, "Failed to parse signature in PAC: %s (rc=%d)", e.what(), e.rc());
        else
            LOG(logger, DEBUG,
                "Signature is available but failed to read RODC ID/kvno in PAC: %s (rc=%d)",
                e.what(), e.rc());
    }
    return signature;
}

// Buffers of other types are passed over. They are never logged: one kind holds credentials.
void parseBuffer(uint32_t type, std::string_view bytes, PacInfo& info) {
    switch (type) {
        case KRB5_PAC_LOGON_INFO:
            DoLogonInfo(bytes, LogonInfoForm::pac, info);
            break;
        case KRB5_PAC_SERVER_CHECKSUM:
            traceBytes("### PAC parsing: Server signature portion buffer ...", bytes);
            info.ServerSignature = parsePacSignature(bytes);
            break;
        case KRB5_PAC_PRIVSVR_CHECKSUM:
            traceBytes("### PAC parsing: KDC signature portion buffer ...", bytes);
            info.KdcSignature = parsePacSignature(bytes);
            break;
    }
}

}  // namespace

std::string_view findPac(std::string_view element) {
    Buffer in(element, Buffer::Alignment::none);
    expectTag(in, SEQUENCE, "ASN_SEQUENCE 1");
    expectTag(in, SEQUENCE, "ASN_SEQUENCE 2");
    expectTag(in, FIELD_0, "ASN_APP_DEFINED");
    expectPacType(in);
    expectTag(in, FIELD_1, "ASN_APP_DEFINED | 1");
    const uint64_t length = expectTag(in, OCTET_STRING, "ASN_OCTETSTRING");
    // The signatures cover the PAC alone, not what may follow it in the element.
    return length ? in.rest().substr(0, length) : in.rest();
}

PacInfo parsePac(std::string_view pac) {
    Buffer in(pac, Buffer::Alignment::none);
    const uint32_t count = in.getUint32();
    if (const uint32_t version = in.getUint32())
        throw BadDataException("PAC format error", static_cast<int>(version));
    LOG(logger, TRACE, "PAC version 0, cBuffers %u, payloadOffset: 0", count);

    PacInfo info;
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t type = in.getUint32();
        const uint32_t size = in.getUint32();
        const uint64_t offset = in.getUint64();
        LOG(logger, TRACE, "cBuffer %u: type: %u, cbBufferSize: %u, offset: %" PRIu64, i, type,
            size, offset);
        if (offset > pac.size() || size > pac.size() - offset)
            throw BadDataException(VS("PAC format error: buffer %u lies outside the PAC", i), 0);
        parseBuffer(type, pac.substr(offset, size), info);
    }
    return info;
}

PacInfo parseValidationInfo(std::string_view validation) {
    PacInfo info;
    DoLogonInfo(validation, LogonInfoForm::ntlm, info);
    return info;
}

}  // namespace PacParser

}  // namespace zorv
