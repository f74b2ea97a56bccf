#include "base/system/security_descriptor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/hex.h"
#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"

using namespace std::string_literals;

namespace zorv {

static const SID SYSTEM("S-1-5-18"), EVERYONE("S-1-1-0"), ADMINS("S-1-5-32-544");

static std::string hex(const SecurityDescriptor& descriptor) { return toHex(descriptor.marshal()); }

static ACList listOf(std::initializer_list<ACEntry> entries) {
    ACList list;
    for (const ACEntry& entry : entries) list.addEntry(entry);
    return list;
}

// A descriptor that has nothing but this DACL.
static std::string withDacl(const std::string& aclHex) {
    return hexToBytes("0100048000000000000000000000000014000000" + aclHex);
}

TEST(SecurityDescriptor, WritesTheSelfRelativeForm) {
    EXPECT_EQ(hex(SecurityDescriptor(1, 0x8014)), "01001480" + std::string(32, '0'));

    SecurityDescriptor names(1, 0);
    names.setOwner(SYSTEM);
    names.setGroup(ADMINS);
    EXPECT_EQ(hex(names),
              "01000000"
              "24000000"
              "14000000"
              "0000000000000000"
              "01020000000000052000000020020000"
              "010100000000000512000000");

    SecurityDescriptor dacl(1, 0x8004);
    dacl.setDacl(listOf({{.mask = 0x10000000, .sid = EVERYONE}}));
    EXPECT_EQ(dacl.marshal(), withDacl("02001c0001000000"
                                       "0000140000000010"
                                       "010100000000000100000000"));

    SecurityDescriptor sacl(1, 0x8000);
    sacl.setSacl(listOf({{.type = ACEntry::AUDIT, .mask = 1, .sid = EVERYONE}}));
    EXPECT_EQ(hex(sacl),
              "01001080"
              "000000000000000014000000"
              "00000000"
              "02001c0001000000"
              "0200140001000000"
              "010100000000000100000000");
}

TEST(SecurityDescriptor, TellsNoListFromAnEmptyOne) {
    const std::string emptyList = withDacl("0200080000000000");
    const std::string noList = hexToBytes("01000480" + std::string(32, '0'));

    EXPECT_FALSE(SecurityDescriptor::parse(noList).getDacl());
    ASSERT_TRUE(SecurityDescriptor::parse(emptyList).getDacl());
    EXPECT_TRUE(SecurityDescriptor::parse(emptyList).getDacl()->entries().empty());

    // A list whose entries are all removed must not become none, which lets everybody in.
    SecurityDescriptor descriptor(1, 0x8004);
    ACList list = listOf({{.mask = 1, .sid = EVERYONE}});
    list.removeEntries(EVERYONE);
    descriptor.setDacl(list);
    EXPECT_EQ(descriptor.marshal(), emptyList);
    descriptor.setDacl(listOf({{.mask = 1, .sid = EVERYONE}}));
    descriptor.clearDacl();
    EXPECT_EQ(descriptor.marshal(), emptyList);
}

TEST(SecurityDescriptor, KeepsWhatItDoesNotUnderstand) {
    const std::string everyone = "010100000000000100000000";
    const std::string entries[] = {
        // A condition behind the SID.
        "09001c0001000000" + everyone + "6172747800000000",
        // The same for one property.
        "0b002c0001000000"
        "01000000" +
            std::string(32, 'a') + everyone + "61727478",
        // Types with another layout, or none that is known.
        "0400240001000000"
        "01000000" +
            everyone + "010100000000000512000000",
        "63000a00ffffffffabcd",
    };
    for (const std::string& entry : entries) {
        const size_t size = 8 + entry.size() / 2;
        const std::string bytes = withDacl(
            "0400" + toHex(std::string{static_cast<char>(size), '\0'}) + "01000000" + entry);
        auto descriptor = SecurityDescriptor::parse(bytes);
        EXPECT_EQ(toHex(descriptor.marshal()), toHex(bytes));

        ACList list = descriptor.getDacl().value();
        list.addEntry({.type = ACEntry::DENIED, .sid = SYSTEM});
        descriptor.setDacl(list);
        EXPECT_NE(hex(descriptor).find(entry), std::string::npos) << entry;
    }
}

TEST(SecurityDescriptor, KeepsAnUnusualLayout) {
    // One SID for owner and group, a gap, a longer list than its entry needs, the resource
    // manager's byte, and bytes behind the end.
    const std::string bytes = hexToBytes(
        "01770480"
        "18000000"
        "18000000"
        "00000000"
        "24000000"
        "eeeeeeee"
        "010100000000000512000000"
        "0200200001000000"
        "0000140000000010"
        "010100000000000100000000"
        "dddddddd"
        "cc");
    auto descriptor = SecurityDescriptor::parse(bytes);
    EXPECT_EQ(hex(descriptor), toHex(bytes));
    descriptor.setDacl(descriptor.getDacl().value());
    EXPECT_EQ(hex(descriptor), toHex(bytes));
    EXPECT_EQ(descriptor.populated(), 4u);

    descriptor.setOwner(ADMINS);
    const auto changed = SecurityDescriptor::parse(descriptor.marshal());
    EXPECT_EQ(changed.getOwner(), ADMINS);
    EXPECT_EQ(changed.getGroup(), SYSTEM);
    EXPECT_EQ(changed.getDacl(), descriptor.getDacl());
}

TEST(SecurityDescriptor, RefusesDamagedBytes) {
    const std::string everyone = "010100000000000100000000";
    const std::string cases[] = {
        "0100048000000000000000000000000014",        // ends in the header
        "01000480ff000000000000000000000000000000",  // an owner behind the end
        "0100048014000000000000000000000000000000"
        "01ff",                               // half an owner
        toHex(withDacl("0200070000000000")),  // a list shorter than its header
        toHex(withDacl("0200090000000000")),  // one that is longer than the data
        toHex(withDacl("02001c0002000000"
                       "0000140000000010" +
                       everyone)),  // an entry too many
        toHex(withDacl("02001c00ffff0000"
                       "0000000000000010" +
                       everyone)),  // one without size
        toHex(withDacl("02001c0001000000"
                       "0000180000000010" +
                       everyone)),  // beyond the list
        toHex(withDacl("02001c0001000000"
                       "0000130000000010" +
                       everyone)),  // cut through the SID
    };
    for (const std::string& text : cases)
        EXPECT_THROW(SecurityDescriptor::parse(hexToBytes(text)), NetBufException) << text;
}

TEST(SecurityDescriptor, FindsRightsOnOneProperty) {
    const Guid property("0123456789abcdef0123456789abcdef"), other("ff" + std::string(30, '0'));
    SecurityDescriptor descriptor;
    EXPECT_FALSE(descriptor.isObjectAllowed(SYSTEM, property));
    descriptor.setDacl(listOf({
        {.type = ACEntry::ALLOWED_OBJECT, .sid = SYSTEM, .objectFlags = 1, .objectType = property},
        {.type = ACEntry::DENIED_OBJECT,
         .flags = ACEntry::INHERITED,
         .sid = ADMINS,
         .objectFlags = 2,
         .inheritedObjectType = property},
        {.type = ACEntry::ALLOWED, .sid = EVERYONE},
    }));
    descriptor = SecurityDescriptor::parse(descriptor.marshal());
    EXPECT_TRUE(descriptor.isObjectAllowed(SYSTEM, property));
    EXPECT_FALSE(descriptor.isObjectAllowed(SYSTEM, other));
    EXPECT_FALSE(descriptor.isObjectDenied(SYSTEM, property));
    EXPECT_TRUE(descriptor.isObjectDenied(ADMINS, property));
    EXPECT_FALSE(descriptor.isObjectAllowed(EVERYONE, property));
}

TEST(SecurityDescriptor, IsDumpedToTheLog) {
    Props();
    ReconfigureLevels({{"log", "DEBUG"},
                       {"logger.destination", "/tmp/dump.log"},
                       {"logger.file.flush.frequency", "1"}});
    ACList list;
    list.addEntry({.mask = 0x10, .sid = SID("S-1-1-0")});
    list.addEntry({.type = ACEntry::DENIED_OBJECT,
                   .sid = SID("S-1-5-18"),
                   .objectFlags = ACEntry::OBJECT_TYPE});
    SecurityDescriptor descriptor;
    descriptor.setDacl(list);
    descriptor.dump();
    EXPECT_THAT(readFile("/tmp/dump.log"),
                testing::ContainsRegex("Populated = 0x4.*revision=4 size=68 aceCount=2.*--Denies--"
                                       ".*size=0x28.*S-1-5-18.*--Allows--.*size=20.*S-1-1-0"));
    EXPECT_EQ(list.marshal().size(), 68u);
}

TEST(ACList, SortsAndLimitsItsEntries) {
    constexpr uint8_t inherited = ACEntry::INHERITED;
    ACList list = listOf({
        {.type = ACEntry::ALLOWED, .flags = inherited, .mask = 4, .sid = EVERYONE},
        {.type = ACEntry::DENIED, .flags = inherited, .mask = 3, .sid = EVERYONE},
        {.type = ACEntry::ALLOWED, .mask = 2, .sid = EVERYONE},
        {.type = ACEntry::DENIED_OBJECT, .mask = 1, .sid = EVERYONE},
    });
    std::vector<uint32_t> masks;
    for (const ACEntry& entry : list.entries()) masks.push_back(entry.mask);
    EXPECT_EQ(masks, (std::vector<uint32_t>{1, 2, 3, 4}));
    EXPECT_EQ(toHex(list.marshal()).substr(0, 4), "0400");

    list.removeEntries(EVERYONE);
    EXPECT_EQ(list.entries().size(), 2u);

    EXPECT_THROW(listOf({ACEntry()}).marshal(), BadDataException);
    ACList full;
    while (full.entries().size() < 3276) full.addEntry({.sid = EVERYONE});
    EXPECT_EQ(full.marshal().size(), 65528u);
    full.addEntry({.sid = EVERYONE});
    EXPECT_THROW(full.marshal(), BadDataException);
}

}  // namespace zorv
