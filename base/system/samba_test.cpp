// Messages and security descriptors against the same values as Samba packs them.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "base/foundation/hex.h"
#include "base/foundation/text.h"
#include "base/system/netbuf.h"
#include "base/system/security_descriptor.h"

using namespace std::string_literals;
using testing::ElementsAreArray;

namespace zorv {

// Runs the script and returns what it prints with `show`, one hex text for each call.
static std::vector<std::string> samba(std::string_view script) {
    std::ofstream("/tmp/script.py") << R"(
from samba.dcerpc import dns, lsa, misc, netlogon, ntlmssp, security
from samba.ndr import ndr_pack, ndr_pack_in, ndr_unpack
def show(data): print(data.hex())
def make(kind, **fields):
    value = kind()
    for name in fields: setattr(value, name, fields[name])
    return value
domain = security.dom_sid("S-1-5-21-1-2-3")
)" << script;
    FILE* output = popen("/usr/bin/python3 /tmp/script.py", "r");
    std::string text;
    char part[4096];
    while (const size_t size = fread(part, 1, sizeof part, output)) text.append(part, size);
    EXPECT_EQ(pclose(output), 0);
    return tokenize(text, "\n");
}

static std::vector<std::string> hexOf(const std::vector<NetBuf>& buffers) {
    std::vector<std::string> texts;
    for (const NetBuf& buffer : buffers) texts.push_back(toHex(buffer.data()));
    return texts;
}

static const std::vector<std::string> NAMES{"ab", "Łódź 🔑", "abc"};

TEST(Samba, WritesTheSameMessages) {
    std::vector<NetBuf> buffers;
    const auto next = [&]() -> NetBuf& { return buffers.emplace_back(); };

    next().putGUID(Guid::fromString("00112233-4455-6677-8899-aabbccddeeff"));
    next().putSID(SID("S-1-5-21-1-2-3-500"));

    NetBuf& question = next();
    question.setByteOrder(NetBuf::ByteOrder::big);
    question.putUint32(0);
    question.putUint32(0x10000);
    question.putUint32(0);
    question.putDNSName("_ldap._tcp.corp.test");
    question.putUint16(33);
    question.putUint16(1);

    // Strings that stand in their place.
    NetBuf& challenge = next();
    challenge.putUint32(0x20000);
    challenge.putNdrUnicodeString("\\\\dc1", true);
    challenge.align(4);
    challenge.putNdrUnicodeString("host1", true);
    challenge.putBytes("12345678");

    // Strings behind their headers.
    NetBuf& lookup = next();
    lookup.fill(0, 20);
    lookup.putUint32(3);
    lookup.putUint32(3);
    for (const std::string& name : NAMES) lookup.putNdrUnicodeHeader(name);
    for (const std::string& name : NAMES) {
        lookup.align(4);
        lookup.putNdrString(name);
    }
    lookup.align(4);
    lookup.putUint64(0);
    lookup.putUint32(1);
    lookup.putUint32(0);

    NetBuf& ascii = next();
    ascii.putNdrUnicodeHeader("abc", NetBuf::NdrText::bytes);
    ascii.putNdrString("abc", NetBuf::NdrText::bytes);

    size_t payload = 32;
    NetBuf& negotiate = next();
    negotiate.putString("NTLMSSP", true);
    negotiate.putUint32(1);
    negotiate.putUint32(0x3000);
    negotiate.putSecBufferHeader(payload, "CORP", false);
    negotiate.putSecBufferHeader(payload, "HOST1", false);
    negotiate.putString("CORP", false);
    negotiate.putString("HOST1", false);

    payload = 64;
    NetBuf& authenticate = next();
    authenticate.putString("NTLMSSP", true);
    authenticate.putUint32(3);
    for (int response = 0; response < 2; ++response)
        authenticate.putSecBufferHeader(payload, "", false);
    // ASCII, since Samba announces too many bytes for other names here.
    const char* const account[] = {"CORP", "alice", "ws1"};
    for (const char* name : account) authenticate.putSecBufferUnicodeHeader(payload, name, false);
    authenticate.putSecBufferHeader(payload, "", false);
    authenticate.putUint32(1);
    for (const char* name : account) authenticate.putUnicode(name, false);

    next().putCountedUnicode(1, "Łódź");

    EXPECT_THAT(hexOf(buffers), ElementsAreArray(samba(R"(
show(ndr_pack(misc.GUID("00112233-4455-6677-8899-aabbccddeeff")))
show(ndr_pack(security.dom_sid("S-1-5-21-1-2-3-500")))
show(ndr_pack(make(dns.name_packet, qdcount=1, questions=[
    make(dns.name_question, name="_ldap._tcp.corp.test", question_type=33, question_class=1)])))
show(ndr_pack_in(make(netlogon.netr_ServerReqChallenge, in_server_name="\\\\dc1",
    in_computer_name="host1", in_credentials=make(netlogon.netr_Credential, data=list(b"12345678")))))
names = ["ab", "Łódź 🔑", "abc"]
show(ndr_pack_in(make(lsa.LookupNames, in_handle=misc.policy_handle(), in_num_names=3,
    in_names=[make(lsa.String, string=n) for n in names], in_sids=lsa.TransSidArray(),
    in_level=1, in_count=0)))
show(ndr_pack(make(lsa.AsciiString, string="abc")))
show(ndr_pack(make(ntlmssp.NEGOTIATE_MESSAGE, Signature="NTLMSSP", MessageType=1,
    NegotiateFlags=0x3000, DomainName="CORP", Workstation="HOST1")))
show(ndr_pack(make(ntlmssp.AUTHENTICATE_MESSAGE, Signature="NTLMSSP", MessageType=3,
    NegotiateFlags=1, DomainName="CORP", UserName="alice", Workstation="ws1")))
show(ndr_pack(make(ntlmssp.AV_PAIR, AvId=1, Value="Łódź")))
)")));
}

TEST(Samba, WritesMessagesThatAreReadBack) {
    const auto messages = samba(R"(
show(ndr_pack_in(make(lsa.LookupNames, in_handle=misc.policy_handle(), in_num_names=3,
    in_names=[make(lsa.String, string=n) for n in ["ab", "Łódź 🔑", "abc"]],
    in_sids=lsa.TransSidArray(), in_level=1, in_count=0)))
show(ndr_pack(make(lsa.SidArray, num_sids=2, sids=[
    make(lsa.SidPtr, sid=security.dom_sid(s)) for s in ["S-1-5-32-544", "S-1-5-18"]])))
show(ndr_pack(make(lsa.StringLarge, string="ab")))
show(ndr_pack(make(ntlmssp.AUTHENTICATE_MESSAGE, Signature="NTLMSSP", MessageType=3,
    NegotiateFlags=1, DomainName="CORP", UserName="alice", Workstation="")))
)");
    ASSERT_EQ(messages.size(), 4u);

    NetBuf names(hexToBytes(messages[0]));
    names.setCursor(28);
    size_t deferred = 0;
    for (const std::string& name : NAMES) {
        names.getUint32();
        EXPECT_EQ(names.getDeferredUnicodeString(52, deferred), name);
    }
    EXPECT_EQ(names.cursor(), 52u);

    NetBuf sids(hexToBytes(messages[1]));
    sids.setCursor(12);
    deferred = 0;
    EXPECT_EQ(sids.getDeferredSID(20, deferred), SID("S-1-5-32-544"));
    EXPECT_EQ(sids.getDeferredSID(20, deferred), SID("S-1-5-18"));
    EXPECT_EQ(20 + deferred, sids.length());

    // There is room for more than is sent.
    NetBuf roomy(hexToBytes(messages[2]));
    roomy.setCursor(4);
    deferred = 0;
    EXPECT_EQ(roomy.getDeferredUnicodeString(8, deferred), "ab");
    EXPECT_EQ(8 + deferred, roomy.length());

    NetBuf authenticate(hexToBytes(messages[3]));
    authenticate.setCursor(28);
    EXPECT_EQ(authenticate.getSecBufferUnicode(0), "CORP");
    EXPECT_EQ(authenticate.getSecBufferUnicode(0), "alice");
    EXPECT_EQ(authenticate.getSecBufferUnicode(0), "");
}

// Each descriptor, and the same with "(A;;RP;;;S-1-5-21-1-2-3-1000)" where Windows puts it.
constexpr const char* DESCRIPTORS[][2] = {
    {"O:SYG:BAD:", "O:SYG:BAD:(A;;RP;;;S-1-5-21-1-2-3-1000)"},
    {"O:SYG:BAD:PAI(D;;GA;;;BG)(A;;GA;;;SY)",
     "O:SYG:BAD:PAI(D;;GA;;;BG)(A;;GA;;;SY)(A;;RP;;;S-1-5-21-1-2-3-1000)"},
    // Inherited from the parent, then from its parent: their order decides.
    {"D:AI(A;;GA;;;SY)(A;ID;GA;;;BA)(D;ID;GA;;;BG)(A;ID;GR;;;WD)S:(AU;SAFA;WD;;;WD)",
     "D:AI(A;;GA;;;SY)(A;;RP;;;S-1-5-21-1-2-3-1000)(A;ID;GA;;;BA)(D;ID;GA;;;BG)(A;ID;GR;;;WD)"
     "S:(AU;SAFA;WD;;;WD)"},
    {"O:DAG:DAD:(OA;CIIO;RPWP;bf967950-0de6-11d0-a285-00aa003049e2;"
     "bf967a86-0de6-11d0-a285-00aa003049e2;WD)(OD;;CR;ab721a53-1e2f-11d0-9819-00aa0040529b;;PS)"
     "S:(OU;CISA;WP;f30e3bbe-9ff0-11d1-b603-0000f80367c1;;WD)",
     "O:DAG:DAD:(OA;CIIO;RPWP;bf967950-0de6-11d0-a285-00aa003049e2;"
     "bf967a86-0de6-11d0-a285-00aa003049e2;WD)(OD;;CR;ab721a53-1e2f-11d0-9819-00aa0040529b;;PS)"
     "(A;;RP;;;S-1-5-21-1-2-3-1000)S:(OU;CISA;WP;f30e3bbe-9ff0-11d1-b603-0000f80367c1;;WD)"},
};

TEST(Samba, WritesTheSameSecurityDescriptors) {
    std::string script;
    for (const auto& pair : DESCRIPTORS)
        for (const char* text : pair)
            script += VS("show(ndr_pack(security.descriptor.from_sddl('%s', domain)))\n", text);
    const auto packed = samba(script);
    ASSERT_EQ(packed.size(), 2 * std::size(DESCRIPTORS));

    for (size_t i = 0; i < packed.size(); i += 2) {
        auto descriptor = SecurityDescriptor::parse(hexToBytes(packed[i]));
        EXPECT_EQ(toHex(descriptor.marshal()), packed[i]) << DESCRIPTORS[i / 2][0];

        ACList dacl = descriptor.getDacl().value();
        dacl.addEntry({.mask = 0x10, .sid = SID("S-1-5-21-1-2-3-1000")});
        descriptor.setDacl(dacl);
        EXPECT_EQ(toHex(descriptor.marshal()), packed[i + 1]) << DESCRIPTORS[i / 2][1];
    }
}

TEST(Samba, ReadsOurSecurityDescriptors) {
    SecurityDescriptor descriptor;
    descriptor.setOwner(SID("S-1-5-18"));
    descriptor.setGroup(SID("S-1-5-32-544"));
    ACList list;
    list.addEntry({.mask = 0x10, .sid = SID("S-1-1-0")});
    list.addEntry(
        {.type = ACEntry::DENIED, .flags = 0x02, .mask = 0x20, .sid = SID("S-1-5-32-546")});
    descriptor.setDacl(list);
    EXPECT_THAT(samba("show(ndr_unpack(security.descriptor, bytes.fromhex('" +
                      toHex(descriptor.marshal()) + "')).as_sddl(domain).encode())"),
                testing::ElementsAre(toHex("O:SYG:BAD:(D;CI;WP;;;BG)(A;;RP;;;WD)")));
}

}  // namespace zorv
