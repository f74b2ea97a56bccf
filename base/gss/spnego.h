// SPNEGO (RFC 4178): the envelope in which Windows protocols carry Kerberos and NTLMSSP tokens.
//
// The readers take untrusted input. They throw BaseException BAD_PACKET for a token that is
// malformed, and what they return points into the token that they were given.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/oid.h"

namespace zorv {

enum MechType : int {
    MECH_SPNEGO = 1,
    MECH_KRB5 = 2,
    // Kerberos under the OID that Windows gives it.
    MECH_MS_KRB5 = 3,
    MECH_NTLMSSP = 4,
    MECH_NEGOEX = 5,
    MECH_UNKNOWN = 6,
    // An answer that completes the exchange without a token.
    MECH_NONE = 7,
};

// The mechanisms that a caller offers or accepts.
enum MechMask : int { MECHS_KERBEROS = 1, MECHS_NTLMSSP = 2, MECHS_ALL = 3 };

// The mechanism that has this OID, given without tag and length.
MechType mapOID2OID_type(std::string_view oid);

// The mechanism's own token in whatever a peer has sent: the AP-REQ or NTLMSSP message of a first
// token, or the responseToken of a later one, which is empty when the exchange is complete without
// one. A bare AP-REQ is returned as it is. Throws also when the mechanism is not `accepted`, and
// BaseException BAD_DATA when the peer has rejected all mechanisms.
std::string_view spnegoUnWrap(std::string_view token, MechMask accepted);

// The AP-REQ or NTLMSSP message in the first token of a client, with or without SPNEGO around it.
struct InnerToken {
    MechType type;
    std::string_view token;
};
InnerToken UnWrap(std::string_view token);

// What an SMB server offers in its answer to NEGOTIATE.
struct SpnegoOffer {
    std::vector<Oid> mechanisms;
    // Empty when the server gave none.
    std::string hintName;
};
SpnegoOffer spnegoUnwrapSMBNegotiateResponse(std::string_view blob);

// The first and the later tokens of a client, around what the mechanism has made.
std::string spnegoWrapNegTokenInit(std::string_view payload, MechMask offered);
std::string spnegoWrapNegTokenResp(std::string_view payload, std::string_view mechListMIC = {});

// What a mechListMIC signs: the list of mechanisms as `spnegoWrapNegTokenInit` has sent it.
std::string spnegoMechList(MechMask offered);
// The mechListMIC in a later token; empty when it has none.
std::string_view spnegoUnwrapMechListMIC(std::string_view token);

// The first token of a client around a bare AP-REQ. The request flags ask for delegation and mutual
// authentication.
enum class RequestFlags : bool { omitted, present };
std::string spnegoWrapKrb5NegTokenInit(std::string_view apReq, RequestFlags flags);
// The last token of a service around a bare AP-REP.
std::string spnegoWrapKrb5ApReply(std::string_view apRep);

}  // namespace zorv
