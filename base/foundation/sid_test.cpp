#include "base/foundation/sid.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"

using namespace zorv;

namespace {

std::string messageFor(std::string_view text) {
    try {
        return SID::fromMSString(text).toMSString();
    } catch (const BaseException& exception) {
        EXPECT_EQ(exception.rc(), 1004);
        return exception.what();
    }
}

}  // namespace

// The bytes as Samba packs them.
TEST(SID, ReadsAndWritesText) {
    const struct {
        std::string text, bytes;
    } cases[] = {
        {"S-1-5-21-1-2-3-500", "010500000000000515000000010000000200000003000000f4010000"},
        {"S-1-5-32-544", "01020000000000052000000020020000"},
        {"S-1-5-18", "010100000000000512000000"},
        {"S-1-4294967295-7", "01010000ffffffff07000000"},
        {"S-99-5-21-1-2-3", "63040000000000051500000001000000020000000300000000"},
    };
    for (const auto& c : cases) {
        const SID sid = SID::fromMSString(c.text);
        EXPECT_TRUE(c.bytes.starts_with(toHex(sid.binary()))) << c.text;
        EXPECT_EQ(sid.toMSString(), c.text);
    }
    EXPECT_EQ(SID::fromMSString("S-1-5").toMSString(), "S-1-5-0");
    EXPECT_EQ(SID::fromMSString("").toMSString(), "<NULL>");
}

TEST(SID, RefusesBadText) {
    const std::string fifteen = "S-1-5-1-2-3-4-5-6-7-8-9-10-11-12-13-14-15";
    EXPECT_EQ(messageFor(fifteen), fifteen);

    const struct {
        std::string text, message;
    } cases[] = {
        {"S-1", "Sid too short: (3) S-1"},
        {"X-1-5-1", "Bad SID prefix: X-1-5-1"},
        {"S-2-5-1", "Unknown SID revision: S-2-5-1"},
        {"S-257-5-1", "Unknown SID revision: S-257-5-1"},
        {fifteen + "-16", "Too many SID sub-authorities: " + fifteen + "-16"},
        // A number that is cut would be another account's.
        {"S-1-5-21-1-2-3-4294967796", "Bad number in SID: S-1-5-21-1-2-3-4294967796"},
        {"S-1-5-21-1-2-3-x", "Bad number in SID: S-1-5-21-1-2-3-x"},
        {"S-1-5-21--2-3", "Bad number in SID: S-1-5-21--2-3"},
        {"S-1-281474976710656-1", "Bad number in SID: S-1-281474976710656-1"},
    };
    for (const auto& c : cases) EXPECT_EQ(messageFor(c.text), c.message);
}

TEST(SID, ReadsAnyForm) {
    const std::string text = "S-1-5-21-1-2-3-500";
    const SID sid = SID::fromMSString(text);
    for (const std::string& form : {text, sid.toDN(), "<GUID=00>;" + sid.toDN() + ";CN=x",
                                    sid.toEscapedString(), sid.binary(), sid.binary() + "more",
                                    std::string("AQUAAAAAAAUVAAAA AQAAAAIAAAADAAAA9AEAAA==")})
        EXPECT_EQ(SID(form).toMSString(), text) << form;

    for (const std::string& bad :
         {std::string(), std::string("hello"), std::string("Administrators"), std::string("S-1-x"),
          std::string("<GUID=00>;CN=x"), std::string("<SID=0105>"),
          std::string("<SID=01010000000000051200000x>"), std::string("<SID="),
          std::string("\\01\\05"), std::string("\\01\\0"), std::string("\\0105"),
          std::string("\1\5"), std::string("\1\377") + std::string(2000, '\0'), std::string("A==="),
          std::string("AQUAAA==AAUVAAAAAQAAAAIAAAADAAAA9AEAAA==")})
        EXPECT_TRUE(SID(bad).empty()) << bad;
}

TEST(SID, GivesAndSetsItsParts) {
    SID sid("S-1-5-21-1-2-3-500");
    EXPECT_EQ(sid.rid(), 500u);
    EXPECT_EQ(sid.subAuthority(5), 0u);
    EXPECT_EQ(sid.domainSID().toMSString(), "S-1-5-21-1-2-3");
    EXPECT_TRUE(SID("S-1-5-32-544").domainSID().empty());

    sid.setRid(1000);
    sid.setSubAuthority(6, 9);
    EXPECT_EQ(sid.toMSString(), "S-1-5-21-1-2-3-1000-0-9");
    EXPECT_THROW(sid.setSubAuthority(15, 1), BaseException);

    EXPECT_THROW(SID().rid(), BadDataException);
    EXPECT_THROW(SID().toEscapedString(), BadDataException);
}

TEST(SID, KnowsTheWellKnown) {
    for (const char* text : {"S-1-5-32-544", "S-1-5-5-0-1234", "S-1-1-0", "S-1-15-2-1"})
        EXPECT_TRUE(SID(text).isWellKnown()) << text;
    for (const char* text : {"S-1-5-21-1-2-3-500", "S-1-5-90-0"})
        EXPECT_FALSE(SID(text).isWellKnown()) << text;
    EXPECT_FALSE(SID().isWellKnown());
}

TEST(SID, RefusesBase64WithUnusedBitsSet) {
    EXPECT_EQ(SID("AQIAAAAAAAUgAAAAIAIAAA==").toMSString(), "S-1-5-32-544");
    EXPECT_TRUE(SID("AQIAAAAAAAUgAAAAIAIAAB==").empty());
}

TEST(SID, TellsThoseOfDomains) {
    EXPECT_TRUE(SID(WELL_KNOWN_SID::FAKE_DOMAIN).hasDomainPrefix());
    for (const char* other : {"", "S-1-5-32-544", "S-1-5-210-1", "S-99-5-21-1-2-3"})
        EXPECT_FALSE(SID(other).hasDomainPrefix()) << other;
}
