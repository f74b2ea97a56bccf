#include "base/ldap/site_info.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/ldap/test_directory.h"
#include "base/system/netbuf.h"

namespace zorv {

namespace {

const std::string GUID_BYTES = "0123456789abcdef";

constexpr uint32_t USUAL = NT_VERSION_5 | NT_VERSION_5EX | NT_VERSION_WITH_CLOSEST_SITE;

// An answer whose last names are pointers to the first one, as controllers write them.
NetBuf answer(uint32_t flags, const std::string& site) {
    NetBuf bytes;
    bytes.putUint16(23);
    bytes.putUint16(0);
    bytes.putUint32(flags);
    bytes.putBytes(GUID_BYTES);
    const size_t forest = bytes.putUint8(4);
    bytes.putBytes("Corp");
    bytes.putUint8(4);
    bytes.putBytes("test");
    bytes.putUint8(0);
    const std::string pointer = {'\xC0', static_cast<char>(forest)};
    bytes.putBytes(pointer);
    bytes.putBytes("\3dc1" + pointer);
    for (const char* name : {"CORP", "DC1", ""}) bytes.putDNSName(name);
    for (const std::string& name : {site, std::string("My Site")}) {
        bytes.putUint8(static_cast<uint8_t>(name.size()));
        bytes.putBytes(name);
        bytes.putUint8(0);
    }
    return bytes;
}

void putTail(NetBuf& bytes) {
    bytes.putUint32(5);
    bytes.putUint32(0xffffffff);
}

}  // namespace

TEST(SiteInfo, ReadsAnswers) {
    NetBuf bytes = answer(0x80, "Site-A");
    bytes.putDNSName("Site-B");
    putTail(bytes);
    const SiteInfo info = decodeNetLogon(bytes.data(), USUAL);
    EXPECT_EQ(info.forest, "Corp.test");
    EXPECT_EQ(info.domain, "Corp.test");
    EXPECT_EQ(info.hostName, "dc1.Corp.test");
    EXPECT_EQ(info.nbHostName, "DC1");
    EXPECT_EQ(info.userName, "");
    EXPECT_EQ(info.siteName1, "Site-A");
    EXPECT_EQ(info.siteName2, "My Site");
    EXPECT_EQ(info.nextClosestSite, "Site-B");
    EXPECT_EQ(info.version, 5);
    EXPECT_EQ(info.uuid.bytes(), GUID_BYTES);

    NetBuf shorter = answer(0, "Site-A");
    putTail(shorter);
    EXPECT_EQ(decodeNetLogon(shorter.data(), USUAL).nextClosestSite, "");
    EXPECT_EQ(decodeNetLogon(shorter.data(), USUAL).version, 5);

    // A socket address stands between when it was asked for.
    NetBuf withAddress = answer(0, "Site-A");
    withAddress.putUint8(16);
    withAddress.fill(0xff, 16);
    putTail(withAddress);
    EXPECT_EQ(decodeNetLogon(withAddress.data(), NT_VERSION_5EX_WITH_IP).version, 5);
}

TEST(SiteInfo, ReadsAnswersOfOldControllers) {
    NetBuf bytes;
    bytes.putUint16(19);
    for (const char* name : {"DC1", "Jürgen", "CORP"}) bytes.putUnicode(name, true);
    bytes.putBytes(GUID_BYTES);
    bytes.fill(0, 16);
    for (const char* name : {"corp.test", "corp.test", "dc1.corp.test"}) bytes.putDNSName(name);
    bytes.fill(1, 4);
    bytes.putUint32(0x1);
    putTail(bytes);
    const SiteInfo info = decodeNetLogon(bytes.data(), USUAL);
    EXPECT_EQ(info.nbHostName, "DC1");
    EXPECT_EQ(info.userName, "Jürgen");
    EXPECT_EQ(info.hostName, "dc1.corp.test");
    EXPECT_TRUE(info.isPDC());
    EXPECT_EQ(info.lmTokens, 0xffffffff);

    std::string forged(bytes.data());
    forged[2] = '\n';
    EXPECT_THROW(decodeNetLogon(forged, USUAL), BadDataException);
}

TEST(SiteInfo, RefusesWhatIsNoAnswer) {
    NetBuf whole = answer(0, "Site-A");
    putTail(whole);
    for (size_t size = 0; size < whole.length(); ++size)
        EXPECT_THROW(decodeNetLogon(whole.data().substr(0, size), USUAL), Base_Exception) << size;
    for (const char* site : {"a\nb", "a|b", "../a", "a=b", "a\"b", "a'b"}) {
        NetBuf forged = answer(0, site);
        putTail(forged);
        EXPECT_THROW(decodeNetLogon(forged.data(), USUAL), BadDataException) << site;
    }
    try {
        decodeNetLogon("\x19" + std::string(100, '\0'), USUAL);
        FAIL();
    } catch (const BadDataException& e) {
        EXPECT_STREQ(e.what(), "Do not know how to parse this opcode 19 structure");
    }
}

TEST(SiteInfo, PrefersTheConfiguredSite) {
    const struct {
        const char *key, *site;
        uint32_t sent;
        bool closest;
    } cases[] = {
        {"quorad.preferred.site", "Site-A", 0, true},
        {"quorad.preferred.site", "site-a", 0x80, false},
        {"quorad.preferred.site.corp.test", "Site-A", 0, true},
        {"quorad.preferred.site.other.test", "Site-B", 0x80, true},
        {"quorad.preferred.site.other.test", "Site-B", 0, false},
    };
    for (const auto& c : cases) {
        Props().setProperty(c.key, c.site);
        NetBuf bytes = answer(c.sent, "Site-A");
        putTail(bytes);
        EXPECT_EQ(decodeNetLogon(bytes.data(), USUAL).isClosestSite(), c.closest) << c.key;
        Props().deleteProperty(c.key);
    }
    EXPECT_EQ(getSiteOverride(""), "");
}

TEST(SiteInfo, AsksWithWhatIsKnown) {
    EXPECT_EQ(SiteInfoQuery().buildFilter(USUAL), "(&(NtVer=\\16\\00\\00\\00))");
    const SiteInfoQuery query{.dnsDomain = "corp.test",
                              .host = "host*",
                              .user = "ann",
                              .aac = 0x210,
                              .domainSid = SID("S-1-5-18"),
                              .domainGuid = Guid::fromRawString(GUID_BYTES)};
    EXPECT_EQ(query.buildFilter(USUAL | NT_VERSION_AVOID_NT4EMUL),
              "(&(DnsDomain=corp.test.)(Host=HOST\\*)(User=ANN)(AAC=\\10\\02\\00\\00)"
              "(DomainSid=\\01\\01\\00\\00\\00\\00\\00\\05\\12\\00\\00\\00)"
              "(DomainGuid=\\30\\31\\32\\33\\34\\35\\36\\37\\38\\39\\61\\62\\63\\64\\65\\66)"
              "(NtVer=\\16\\00\\00\\01))");
}

TEST(SiteInfo, AsksAgainForOldEmulation) {
    NetBuf bytes = answer(0x1, "Site-A");
    putTail(bytes);
    ScriptedDirectory controller([&](std::string_view request, char id) {
        ScriptedDirectory::Reply reply{{ber::searchDone(id)}};
        if (request.find({"\x16\0\0\1", 4}) != request.npos)
            reply.pieces.insert(reply.pieces.begin(),
                                ber::entry(id, "", {{"netlogon", {std::string(bytes.data())}}}));
        return reply;
    });
    const auto info = loadSiteInfoForDC("", "127.0.0.1", Deadline::after(std::chrono::seconds(5)));
    ASSERT_TRUE(info);
    EXPECT_TRUE(info->isPDC());
    // A version that the caller chose is the only one.
    const SiteInfoQuery query{.server = "127.0.0.1", .ntVer = USUAL};
    EXPECT_FALSE(query.loadSiteInfo(Deadline::after(std::chrono::seconds(5))));
    EXPECT_FALSE(loadSiteInfoForDC("", "127.0.0.9", Deadline::after(std::chrono::seconds(5))));
}

}  // namespace zorv
