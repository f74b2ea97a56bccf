#include "base/gss/spnego.h"

#include <gmock/gmock.h>

#include "base/foundation/hex.h"
#include "base/foundation/result_codes.h"
#include "base/kerberos/der.h"

namespace zorv {
namespace {

using der::element;
using der::field;

const std::string SPNEGO = hexToBytes("06062b0601050502");
const std::string KRB5 = hexToBytes("06092a864886f712010202");
const std::string MS_KRB5 = hexToBytes("06092a864882f712010202");
const std::string NTLMSSP = hexToBytes("060a2b06010401823702020a");
const std::string NEGOEX = hexToBytes("060a2b06010401823702021e");
const std::string AP_REQ = "\x6e request";
const std::string NTLM_MESSAGE("NTLMSSP\0\2", 9);

std::string frame(const std::string& content) { return element(0x60, content); }
std::string framedRequest(const std::string& oid) { return frame(oid + '\1' + '\0' + AP_REQ); }
std::string mechTypes(const std::string& oids) { return element(0xa0, element(0x30, oids)); }
std::string octets(int number, const std::string& bytes) {
    return element(field(static_cast<uint8_t>(number)), element(4, bytes));
}
std::string init(const std::string& fields) {
    return frame(SPNEGO + element(0xa0, element(0x30, fields)));
}
std::string state(char value) { return element(0xa0, element(0x0a, std::string(1, value))); }
std::string resp(const std::string& fields) { return element(0xa1, element(0x30, fields)); }

TEST(Spnego, WritesTokens) {
    EXPECT_EQ(toHex(spnegoWrapNegTokenInit("", MECHS_ALL)),
              "603606062b0601050502a02c302aa0243022060a2b06010401823702020a06092a864882f712010202"
              "06092a864886f712010202a2020400");
    const std::string large = spnegoWrapNegTokenInit(std::string(300, 'x'), MECHS_KERBEROS);
    EXPECT_EQ(toHex(large.substr(0, 4)), "6082015e");
    EXPECT_EQ(large.size(), 354u);
    EXPECT_EQ(toHex(spnegoWrapNegTokenResp("NNNNN")), "a10b3009a20704054e4e4e4e4e");
    EXPECT_EQ(
        spnegoWrapKrb5NegTokenInit(AP_REQ, RequestFlags::present),
        init(mechTypes(MS_KRB5) + hexToBytes("a104030201c0") + octets(2, framedRequest(KRB5))));
}

TEST(Spnego, FindsTheInnerToken) {
    const std::string mic = octets(3, "mic");
    const struct {
        std::string token;
        MechMask accepted;
        std::string inner;
    } cases[] = {
        {AP_REQ, MECHS_NTLMSSP, AP_REQ},
        {framedRequest(KRB5), MECHS_KERBEROS, AP_REQ},
        {init(mechTypes(MS_KRB5 + NTLMSSP) + octets(2, framedRequest(KRB5)) + mic), MECHS_KERBEROS,
         AP_REQ},
        {init(mechTypes(NTLMSSP) + octets(2, NTLM_MESSAGE)), MECHS_NTLMSSP, NTLM_MESSAGE},
        {resp(state(0)), MECHS_KERBEROS, ""},
        {resp(state(0) + mic), MECHS_NTLMSSP, ""},
        {resp(state(0) + element(0xa1, MS_KRB5) + octets(2, "reply") + mic), MECHS_KERBEROS,
         "reply"},
        // Without supportedMech the proof of the service must not get lost.
        {resp(state(0) + octets(2, "reply")), MECHS_KERBEROS, "reply"},
        {resp(octets(2, NTLM_MESSAGE)), MECHS_NTLMSSP, NTLM_MESSAGE},
    };
    for (const auto& c : cases)
        EXPECT_EQ(spnegoUnWrap(c.token, c.accepted), c.inner) << toHex(c.token);
}

TEST(Spnego, SaysWhatIsWrong) {
    const struct {
        std::string token, text;
        int code = result::BAD_PACKET;
    } cases[] = {
        {"", "first byte check"},
        {"\x30", "Unknown SPNEGO Token"},
        {element(0xa0, ""), "failed in scanning for SPNEGO OID"},
        {init(mechTypes(NTLMSSP) + octets(2, "x")), "unexpected MechType[4] returned"},
        {resp(octets(2, NTLM_MESSAGE)), "unexpected MechType[4] returned"},
        {init(mechTypes(NEGOEX) + octets(2, "x")), "Unsupported authentication method[NegoEx]"},
        {init(mechTypes("\6\3\x2a\x86\x48") + octets(2, "x")), "unknown OID found"},
        {init(mechTypes(KRB5)), "missing mechToken"},
        {init(mechTypes("") + octets(2, "x")), "missing mechTypes"},
        {init(mechTypes(KRB5) + octets(5, "x")), "unknown tag"},
        {framedRequest(MS_KRB5), "failed to unwrap kerberos credential"},
        {framedRequest(KRB5) + "x", "header contains invalid packet length"},
        {frame(KRB5 + "\2"), "failed to match byte"},
        {"\x60\x85xxxxx", "invalid length specified"},
        {"\x60\x84\xff\xff\xff\xff", "invalid length specified (2)"},
        {"\x60\x82\x01", "read beyond end of buffer (2)"},
        {resp(state(1)), "bad SPNEGO response"},
        {resp(state(2)), "None of the OIDs", result::BAD_DATA},
    };
    for (const auto& c : cases) {
        try {
            spnegoUnWrap(c.token, MECHS_KERBEROS);
            ADD_FAILURE() << c.text;
        } catch (const BaseException& e) {
            EXPECT_THAT(e.what(), testing::HasSubstr(c.text));
            EXPECT_EQ(e.rc(), c.code) << c.text;
        }
    }
}

TEST(Spnego, ReadsTheOfferOfAnSmbServer) {
    const std::string hints = element(0xa3, element(0x30, element(0xa0, element(0x1b, "dc1$"))));
    const SpnegoOffer offer =
        spnegoUnwrapSMBNegotiateResponse(init(mechTypes(KRB5 + NTLMSSP) + hints));
    EXPECT_THAT(offer.mechanisms,
                testing::ElementsAre(Oid(KRB5.substr(2)), Oid(NTLMSSP.substr(2))));
    EXPECT_EQ(offer.hintName, "dc1$");
    for (const std::string& other : {std::string(), octets(3, "mic")})
        EXPECT_EQ(spnegoUnwrapSMBNegotiateResponse(init(mechTypes(KRB5) + other)).hintName, "");
    EXPECT_THROW(spnegoUnwrapSMBNegotiateResponse(init(mechTypes(""))), BaseException);
}

}  // namespace
}  // namespace zorv
