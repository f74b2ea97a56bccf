#include "base/tickets/pac.h"

#include <gmock/gmock.h>

#include <sstream>

#include "base/dns/test_daemon.h"
#include "base/foundation/bytes.h"
#include "base/foundation/file_time.h"
#include "base/foundation/hex.h"
#include "base/kerberos/test_keytab.h"
#include "base/tickets/pac_buffer.h"
#include "base/tickets/ticket_pac.h"

namespace zorv {
namespace {

using namespace PacParser;
using Texts = std::vector<std::string>;

std::string packed(const std::string& arguments) {
    return outputOf("$SOURCE/base/tickets/test_pacs.py " + arguments);
}

// Without the "S-1-5-21-" of each.
std::string groupsOf(const PacInfo& info) {
    Texts sids;
    for (const SID& sid : info.GroupSids) sids.push_back(sid.toMSString().substr(9));
    return joinStrings(sids, " ");
}

template <class Read>
std::string errorOf(Read read, const std::string& input) {
    try {
        read(input);
        return "no error";
    } catch (const BadDataException& e) {
        return VS("%s (%d)", e.what(), e.rc());
    }
}

TEST(Pac, BufferIsDumpedWhole) {
    const std::string text(40, 'a'), bytes = text + "\1\2";
    Buffer buffer(bytes, Buffer::Alignment::none);
    buffer.getUint32();
    std::ostringstream out;
    buffer.dump(out);
    EXPECT_EQ(out.str(), text + "\n" + printableOrHex("\1\2") + "\n");
}

TEST(Pac, DecodesWhatSambaPacks) {
    for (const PacInfo& info : {parsePac(packed("pac")), parseAuthorizationData(packed("element")),
                                parseValidationInfo(packed("ntlm"))}) {
        EXPECT_EQ(std::tuple(info.LogonTime, info.LogoffTime, info.KickoffTime),
                  std::tuple(1, 2, 3));
        EXPECT_EQ(std::tuple(info.PasswordLastSet, info.PasswordCanChange, info.PasswordMustChange),
                  std::tuple(133000000000000000, 5, FILE_TIME_NEVER));
        EXPECT_EQ((Texts{info.EffectiveName, info.FullName, info.LogonScript, info.ProfilePath,
                         info.HomeDirectoryDrive, info.LogonServer, info.LogonDomainName}),
                  (Texts{"ann", "Ann Ärcher 🏹", "", "", "H:", "DC1", "CORP"}));
        EXPECT_EQ(std::tuple(info.LogonCount, info.BadPasswordCount), std::tuple(7, 8));
        EXPECT_EQ(std::tuple(info.PrimaryGroupId, info.UserAccountControl),
                  std::tuple(513u, 0x210u));
        EXPECT_EQ(info.accountSid().toMSString(), "S-1-5-21-1-2-3-1104");
    }
}

TEST(Pac, ListsTheGroupsThatTheFlagsAnnounce) {
    const struct {
        std::string arguments, groups;
    } cases[] = {
        {"pac", "1-2-3-513 1-2-3-512 1-2-3-1105 9-9-9-1000 9-9-9-2000 4-5-6-70 4-5-6-71"},
        {"ntlm", "1-2-3-513 1-2-3-512 1-2-3-1105 9-9-9-1000 9-9-9-2000"},
        {"pac groups=0 flags=0x20", "9-9-9-1000 9-9-9-2000"},
        {"pac groups=0 flags=0x200", "4-5-6-70 4-5-6-71"},
        {"pac groups=0 flags=0x20 rid=0", "9-9-9-2000"},
    };
    for (const auto& c : cases) {
        const auto read = c.arguments == "ntlm" ? parseValidationInfo : parsePac;
        EXPECT_EQ(groupsOf(read(packed(c.arguments))), c.groups) << c.arguments;
    }
    EXPECT_EQ(parsePac(packed("pac rid=0")).accountSid().toMSString(), "S-1-5-21-9-9-9-1000");
    EXPECT_THAT(errorOf(parsePac, packed("pac domain=0")), testing::HasSubstr("SID is Null"));
}

TEST(Pac, RefusesWhatIsCutShort) {
    const std::string pac = packed("pac");
    // The last signature is followed by four bytes of padding.
    for (size_t size = 0; size < pac.size() - 4; ++size)
        EXPECT_THROW(parsePac(pac.substr(0, size)), BadDataException) << size;

    // The same inside the logon information, whose size stands in the first entry.
    constexpr size_t LOGON_INFO_SIZE = 12, MAX_PADDING = 7;
    std::string shortened = pac;
    for (uint32_t size = 0; size < readUint32LE(&pac[LOGON_INFO_SIZE]) - MAX_PADDING; ++size) {
        writeUint32LE(&shortened[LOGON_INFO_SIZE], size);
        EXPECT_THROW(parsePac(shortened), BadDataException) << size;
    }
}

TEST(Pac, SaysWhatIsWrongWithTheHead) {
    const struct {
        std::string hex, error;
    } cases[] = {
        {"3100", "PAC format error: ASN_SEQUENCE 1 != 49 (49)"},
        {"3089", "PAC length too long (0)"},
        {"30803000a00003", "PAC asn1 format error (0)"},
        {"30003000a00002020081", "PAC format error: MS_PAC_AUTHTYPE != 129 (160)"},
        {"30003000a00002020080a10005", "PAC format error: ASN_OCTETSTRING != 5 (5)"},
        {"30003000a00002020080a10004000000000001000000", "PAC format error (1)"},
        {"30003000a00002020080a10004000000000000000000", "no error"},
        {"30003000a00002020080a100040001000000000000000100000010000000f8ffffffffffffff",
         "PAC format error: buffer 0 lies outside the PAC (0)"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(errorOf(parseAuthorizationData, hexToBytes(c.hex)), c.error) << c.hex;
}

TEST(Pac, ReadsAsMuchOfASignatureAsThereIs) {
    const auto signatureIn = [](const std::string& bytes) {
        std::string pac = hexToBytes("010000000000000006000000000000001800000000000000") + bytes;
        writeUint32LE(&pac[12], static_cast<uint32_t>(bytes.size()));
        const PacSignature signature = parsePac(pac).ServerSignature;
        return VS("%d %zu %u", signature.SignatureType, signature.Signature.size(),
                  signature.RODCIdentifier);
    };
    const std::string md5 = hexToBytes("76ffffff") + std::string(16, 's');
    EXPECT_EQ(signatureIn(md5 + hexToBytes("0500")), "-138 16 5");
    EXPECT_EQ(signatureIn(md5 + "x"), "-138 16 0");
    EXPECT_EQ(signatureIn(md5.substr(0, 19)), "-138 0 0");
    EXPECT_EQ(signatureIn(hexToBytes("63000000") + std::string(16, 's')), "99 0 0");

    const PacInfo info = parsePac(packed("pac"));
    EXPECT_EQ(info.getVerifyPacRequest(), hexToBytes("030000001000000076ffffff10000000") +
                                              info.ServerSignature.Signature +
                                              std::string(16, 'K'));
}

class TicketPac : public testing::Test {
protected:
    static constexpr krb5_timestamp LOGON_TIME = 1'700'000'000;

    TicketPac() {
        KerberosKeytab keytab(context);
        // The ticket was made before the last change of the machine's password.
        addKey(context, keytab, "host1$", 1, 1, ENCTYPE_ARCFOUR_HMAC, std::string(16, 'k'));
        addKey(context, keytab, "host1$", 2, 2, ENCTYPE_ARCFOUR_HMAC, std::string(16, 'n'));
        keytab.commit();
    }

    // The RID in the PAC that is accepted; 0 when none is.
    uint32_t acceptedRid(Texts elements, const std::string& client = "ann@CORP.TEST",
                         krb5_timestamp authtime = LOGON_TIME) {
        std::vector<krb5_authdata> data;
        for (std::string& element : elements)
            data.push_back({0, KRB5_AUTHDATA_IF_RELEVANT, static_cast<unsigned>(element.size()),
                            reinterpret_cast<krb5_octet*>(element.data())});
        std::vector<krb5_authdata*> list;
        for (krb5_authdata& item : data) list.push_back(&item);
        list.push_back(nullptr);

        const KerberosPrincipal principal = parsePrincipal(context, client);
        krb5_enc_tkt_part part{};
        part.client = principal;
        part.times.authtime = authtime;
        part.authorization_data = list.data();
        krb5_ticket ticket{};
        ticket.enc_part.enctype = ENCTYPE_ARCFOUR_HMAC;
        ticket.enc_part2 = &part;
        return verifiedPac(context, ticket).value_or(PacInfo()).UserID;
    }

    KerberosContext context;
    const std::string genuine = packed("element");
};

TEST_F(TicketPac, CountsOnlyWhenItIsSignedForThisTicket) {
    EXPECT_EQ(acceptedRid({genuine}), 1104u);
    EXPECT_EQ(acceptedRid({genuine}, "bob@CORP.TEST"), 0u);
    EXPECT_EQ(acceptedRid({genuine}, "ann@CORP.TEST", LOGON_TIME + 1), 0u);

    std::string badSignature = genuine;
    badSignature[genuine.find(parseAuthorizationData(genuine).ServerSignature.Signature)] ^= 1;
    EXPECT_EQ(acceptedRid({badSignature}), 0u);

    std::string otherRid = genuine;
    otherRid[genuine.find(hexToBytes("5004000001020000"))] ^= 1;
    ASSERT_EQ(parseAuthorizationData(otherRid).UserID, 1105u);
    EXPECT_EQ(acceptedRid({otherRid}), 0u);
    EXPECT_EQ(acceptedRid({otherRid, "rubbish", genuine}), 1104u);
}

TEST_F(TicketPac, IsLookedForInTenElements) {
    Texts elements(9, "rubbish");
    elements.push_back(genuine);
    EXPECT_EQ(acceptedRid(elements), 1104u);
    elements.insert(elements.begin(), "rubbish");
    EXPECT_EQ(acceptedRid(elements), 0u);
}

}  // namespace
}  // namespace zorv
