#include "base/gss/spnego.h"

#include <algorithm>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "base/gss/ntlm_message.h"
#include "base/kerberos/der.h"

using namespace std::string_view_literals;

namespace zorv {

namespace {

using der::element;
using der::field;
using der::throwBadPacket;

LogCategory logger("kel.base.spnego");

constexpr struct Mechanism {
    MechType type;
    std::string_view oid;
} MECHANISMS[] = {
    {MECH_SPNEGO, "\x2b\x06\x01\x05\x05\x02"},
    {MECH_KRB5, "\x2a\x86\x48\x86\xf7\x12\x01\x02\x02"},
    {MECH_MS_KRB5, "\x2a\x86\x48\x82\xf7\x12\x01\x02\x02"},
    {MECH_NTLMSSP, "\x2b\x06\x01\x04\x01\x82\x37\x02\x02\x0a"},
    {MECH_NEGOEX, "\x2b\x06\x01\x04\x01\x82\x37\x02\x02\x1e"},
};

// The tags that a token can begin with.
constexpr uint8_t GSS_FRAME = der::application(0);
constexpr uint8_t AP_REQ = der::application(14);
constexpr uint8_t NEG_TOKEN_INIT = field(0);
constexpr uint8_t NEG_TOKEN_RESP = field(1);

// The fields of NegTokenInit, and those of NegTokenResp.
constexpr uint8_t MECH_TYPES = field(0), REQ_FLAGS = field(1), MECH_TOKEN = field(2);
constexpr uint8_t NEG_STATE = field(0), SUPPORTED_MECH = field(1), RESPONSE_TOKEN = field(2);
constexpr uint8_t MECH_LIST_MIC = field(3);
// What SMB servers send in the place of mechListMIC.
constexpr uint8_t NEG_HINTS = field(3), HINT_NAME = field(0);

constexpr std::string_view ACCEPT_COMPLETED = "\0"sv, REJECT = "\2";
constexpr std::string_view DELEGATE_AND_MUTUAL = "\x01\xc0";
// RFC 4121, section 4.1
constexpr std::string_view AP_REQ_ID = "\1\0"sv, AP_REP_ID = "\2\0"sv;

// Shows the framing only. What follows may be an NTLM response, which can be attacked offline.
void spnegoHexDump(const char* message, std::string_view token) {
    constexpr size_t FRAMING_SIZE = 64;
    logger.logger().hexData(Logger::DEBUG, message, token.data(),
                            std::min(token.size(), FRAMING_SIZE));
}

bool isKerberos(MechType type) { return type == MECH_KRB5 || type == MECH_MS_KRB5; }

std::string oidElement(MechType type) {
    return element(der::OID, std::ranges::find(MECHANISMS, type, &Mechanism::type)->oid);
}

std::string gssFrame(MechType type, std::string_view body) {
    return element(GSS_FRAME, oidElement(type).append(body));
}

std::string krb5Frame(std::string_view tokenId, std::string_view message) {
    return gssFrame(MECH_KRB5, std::string(tokenId).append(message));
}

std::string octetsField(uint8_t tag, std::string_view bytes) {
    return element(tag, element(der::OCTET_STRING, bytes));
}

std::string negTokenInit(std::string_view mechList, std::string_view flags,
                         std::string_view token) {
    const std::string fields =
        element(MECH_TYPES, mechList).append(flags) + octetsField(MECH_TOKEN, token);
    return gssFrame(MECH_SPNEGO, element(NEG_TOKEN_INIT, element(der::SEQUENCE, fields)));
}

std::string negTokenResp(std::string_view fields) {
    return element(NEG_TOKEN_RESP, element(der::SEQUENCE, fields));
}

std::string_view unWrapKrb5Token(std::string_view token) {
    const char* const mismatch = "failed to match byte";
    der::Reader whole(token);
    der::Reader frame = whole.enter(GSS_FRAME, mismatch);
    if (!whole.atEnd()) throwBadPacket("header contains invalid packet length");
    const auto oid = frame.take(der::OID);
    if (!oid || mapOID2OID_type(*oid) != MECH_KRB5)
        throwBadPacket("Bad SPNEGO token: failed to unwrap kerberos credential.");
    if (!frame.rest().starts_with(AP_REQ_ID)) throwBadPacket(mismatch);
    return frame.rest().substr(AP_REQ_ID.size());
}

// The mechToken belongs to the first mechanism of the list.
InnerToken readNegTokenInit(der::Reader fields) {
    const char* const badTypes = "Bad SPNEGO data: failed in scanning for mechTypesList.";
    const char* const badToken = "Bad SPNEGO data: failed in scanning for mechToken(krb5_blob).";
    std::optional<std::string_view> mechanism, token;
    while (!fields.atEnd()) {
        if (const auto types = fields.take(MECH_TYPES))
            mechanism = der::Reader(*types).enter(der::SEQUENCE, badTypes).take(der::OID);
        else if (const auto octets = fields.take(MECH_TOKEN))
            token = der::Reader(*octets).require(der::OCTET_STRING, badToken);
        else if (!fields.take(REQ_FLAGS) && !fields.take(MECH_LIST_MIC))
            throwBadPacket("Bad SPNEGO data: unknown tag in NegTokenInit structure.");
    }
    if (!token) throwBadPacket("Bad SPNEGO data: missing mechToken(krb5_blob).");
    if (!mechanism) throwBadPacket("Bad SPNEGO data: missing mechTypes.");
    return {mapOID2OID_type(*mechanism), *token};
}

InnerToken readFirstToken(std::string_view token) {
    const char* const failure = "Bad SPNEGO init token: failed in scanning for SPNEGO OID.";
    if (token.empty()) throwBadPacket("Bad SPNEGO token: empty packet is not allowed here.");
    der::Reader frame = der::Reader(token).enter(GSS_FRAME, failure);
    InnerToken inner{mapOID2OID_type(frame.require(der::OID, failure)), token};
    if (inner.type == MECH_SPNEGO)
        inner =
            readNegTokenInit(frame.enter(NEG_TOKEN_INIT, failure).enter(der::SEQUENCE, failure));
    else if (inner.type == MECH_NTLMSSP)
        inner.token = frame.rest();

    if (isKerberos(inner.type))
        inner.token = unWrapKrb5Token(inner.token);
    else if (inner.type != MECH_NTLMSSP && inner.type != MECH_NEGOEX)
        throwBadPacket("Bad SPNEGO token: unknown OID found.");
    return inner;
}

constexpr char BAD_RESPONSE[] = "unWrapNegTokenTarg: bad SPNEGO response.";

struct NegTokenResp {
    std::optional<std::string_view> state, mechanism, response, mechListMIC;
};

NegTokenResp readNegTokenResp(std::string_view token) {
    der::Reader fields =
        der::Reader(token).enter(NEG_TOKEN_RESP, BAD_RESPONSE).enter(der::SEQUENCE, BAD_RESPONSE);
    const auto next = [&](uint8_t tag, uint8_t type) -> std::optional<std::string_view> {
        const auto content = fields.take(tag);
        if (!content) return std::nullopt;
        return der::Reader(*content).require(type, BAD_RESPONSE);
    };
    return {next(NEG_STATE, der::ENUMERATED), next(SUPPORTED_MECH, der::OID),
            next(RESPONSE_TOKEN, der::OCTET_STRING), next(MECH_LIST_MIC, der::OCTET_STRING)};
}

InnerToken unWrapNegTokenTarg(std::string_view token) {
    const auto [state, mechanism, response, mechListMIC] = readNegTokenResp(token);
    if (state == REJECT)
        throw BaseException(
            "unWrapNegTokenTarg: None of the OIDs specified in mechTypes are supported by server.",
            result::BAD_DATA);
    if (!response) {
        if (state != ACCEPT_COMPLETED) throwBadPacket(BAD_RESPONSE);
        return {MECH_NONE, {}};
    }
    if (mechanism) return {mapOID2OID_type(*mechanism), *response};
    // Only the first answer names the mechanism.
    return {response->starts_with(NTLMSSP_SIGNATURE) ? MECH_NTLMSSP : MECH_KRB5, *response};
}

std::string readHintName(der::Reader fields) {
    try {
        const char* const failure = "no hint name";
        const auto hints = fields.take(NEG_HINTS);
        if (!hints) return {};
        return std::string(der::Reader(*hints)
                               .enter(der::SEQUENCE, failure)
                               .enter(HINT_NAME, failure)
                               .require(der::GENERAL_STRING, failure));
    } catch (const BaseException&) {
        // Nothing depends on the hint, and servers fill it in many ways.
        return {};
    }
}

}  // namespace

MechType mapOID2OID_type(std::string_view oid) {
    const auto known = std::ranges::find(MECHANISMS, oid, &Mechanism::oid);
    if (known != std::end(MECHANISMS)) return known->type;
    LOG(logger, DEBUG, "mapOID2OID_type: unknown OID found: %s", toHex(oid).c_str());
    return MECH_UNKNOWN;
}

InnerToken UnWrap(std::string_view token) {
    try {
        const InnerToken inner = readFirstToken(token);
        if (inner.type != MECH_NEGOEX) return inner;
    } catch (const BaseException&) {
        spnegoHexDump("UnWrap: Unable to unwrap this payload", token);
        throw;
    }
    throwBadPacket("Unsupported authentication method[NegoEx]. Ignore it.");
}

std::string_view spnegoUnWrap(std::string_view token, MechMask accepted) {
    if (token.empty()) throwBadPacket("first byte check: read beyond end of buffer.");
    const uint8_t tag = token.front();
    if (tag == AP_REQ) return token;

    std::string failure = "spnegoUnWrap: Unknown SPNEGO Token.";
    if (tag == GSS_FRAME || tag == NEG_TOKEN_INIT || tag == NEG_TOKEN_RESP) {
        const InnerToken inner = tag == NEG_TOKEN_RESP ? unWrapNegTokenTarg(token) : UnWrap(token);
        if (inner.type == MECH_NONE || (isKerberos(inner.type) && (accepted & MECHS_KERBEROS)) ||
            (inner.type == MECH_NTLMSSP && (accepted & MECHS_NTLMSSP)))
            return inner.token;
        failure = VS("spnegoUnWrap: unexpected MechType[%d] returned", inner.type);
    }
    spnegoHexDump("spnegoUnWrap: Unable to unwrap this payload", token);
    throwBadPacket(failure);
}

SpnegoOffer spnegoUnwrapSMBNegotiateResponse(std::string_view blob) {
    const char* const failure = "spnegoUnwrapSMBNegotiateResponse: bad data";
    der::Reader frame = der::Reader(blob).enter(GSS_FRAME, failure);
    const MechType type = mapOID2OID_type(frame.require(der::OID, failure));
    der::Reader fields = frame.enter(NEG_TOKEN_INIT, failure).enter(der::SEQUENCE, failure);
    der::Reader oids = fields.enter(MECH_TYPES, failure).enter(der::SEQUENCE, failure);
    if (type != MECH_SPNEGO || oids.atEnd())
        throwBadPacket("spnegoUnwrapNegotiateResponse: bad SPNEGO response");

    SpnegoOffer offer{{}, readHintName(fields)};
    while (!oids.atEnd()) {
        const std::string_view oid = oids.require(der::OID, failure);
        if (oid.size() > Oid::MAX_SIZE) throwBadPacket(failure);
        offer.mechanisms.emplace_back(oid);
    }
    return offer;
}

std::string_view spnegoUnwrapMechListMIC(std::string_view token) {
    return readNegTokenResp(token).mechListMIC.value_or("");
}

std::string spnegoMechList(MechMask offered) {
    std::string mechanisms;
    if (offered & MECHS_NTLMSSP) mechanisms += oidElement(MECH_NTLMSSP);
    if (offered & MECHS_KERBEROS) mechanisms += oidElement(MECH_MS_KRB5) + oidElement(MECH_KRB5);
    return element(der::SEQUENCE, mechanisms);
}

std::string spnegoWrapNegTokenInit(std::string_view payload, MechMask offered) {
    return negTokenInit(spnegoMechList(offered), {}, payload);
}

std::string spnegoWrapNegTokenResp(std::string_view payload, std::string_view mechListMIC) {
    return negTokenResp(octetsField(RESPONSE_TOKEN, payload) +
                        (mechListMIC.empty() ? "" : octetsField(MECH_LIST_MIC, mechListMIC)));
}

std::string spnegoWrapKrb5NegTokenInit(std::string_view apReq, RequestFlags flags) {
    const std::string requested =
        flags == RequestFlags::present
            ? element(REQ_FLAGS, element(der::BIT_STRING, DELEGATE_AND_MUTUAL))
            : "";
    return negTokenInit(element(der::SEQUENCE, oidElement(MECH_MS_KRB5)), requested,
                        krb5Frame(AP_REQ_ID, apReq));
}

std::string spnegoWrapKrb5ApReply(std::string_view apRep) {
    return negTokenResp(element(NEG_STATE, element(der::ENUMERATED, ACCEPT_COMPLETED)) +
                        element(SUPPORTED_MECH, oidElement(MECH_MS_KRB5)) +
                        octetsField(RESPONSE_TOKEN, krb5Frame(AP_REP_ID, apRep)));
}

}  // namespace zorv
