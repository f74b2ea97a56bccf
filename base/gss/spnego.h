// SPNEGO (RFC 4178): the envelope in which Windows protocols carry Kerberos and NTLMSSP tokens.
//
// The functions that unwrap take untrusted input. They throw BaseException BAD_PACKET for a
// malformed token. The views that they return point into the token that they were given.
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

// Returns the mechanism with this OID. `oid` is the DER content, without tag and length.
MechType mapOID2OID_type(std::string_view oid);

// Returns the mechanism's own token inside a peer's `token`. Of a first token, that is the AP-REQ
// or NTLMSSP message. Of a later token, it is the responseToken, which is empty when the exchange
// is complete without one. A bare AP-REQ is returned as it is. Also throws when the mechanism is
// not in `accepted`, and throws BaseException BAD_DATA when the peer has rejected all mechanisms.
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
    // The server's name in the negotiation hints; empty when the server sent no name.
    std::string hintName;
};
SpnegoOffer spnegoUnwrapSMBNegotiateResponse(std::string_view blob);

// Wrap the mechanism's token `payload` as a client's first token (NegTokenInit) and as a later
// token (NegTokenResp).
std::string spnegoWrapNegTokenInit(std::string_view payload, MechMask offered);
std::string spnegoWrapNegTokenResp(std::string_view payload, std::string_view mechListMIC = {});

// Returns the bytes that a mechListMIC signs: the list of mechanisms as `spnegoWrapNegTokenInit`
// encodes it.
std::string spnegoMechList(MechMask offered);
// The mechListMIC in a later token; empty when it has none.
std::string_view spnegoUnwrapMechListMIC(std::string_view token);

// Wraps a bare AP-REQ as a client's first token. The request flags, when present, ask for
// delegation and mutual authentication.
enum class RequestFlags : bool { omitted, present };
std::string spnegoWrapKrb5NegTokenInit(std::string_view apReq, RequestFlags flags);
// Wraps a bare AP-REP as a service's last token.
std::string spnegoWrapKrb5ApReply(std::string_view apRep);

}  // namespace zorv
