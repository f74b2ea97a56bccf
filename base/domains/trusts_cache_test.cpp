/*
 * Checks the trusts cache in both directions: the exact text on disk and its return to equal
 * entries, the skipping of malformed lines, and the handling of names that contain separators.
 */
#include "base/domains/trusts_cache.h"

#include <gtest/gtest.h>

#include "base/foundation/files.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

TEST(TrustsCache, ReadsBackEntriesWithMissingFields) {
    const std::vector<DomainInfo> entries = {
        {"CN=o,DC=c", "O", SID("S-1-5-21-1-2-3"), 4, TrustDirection::twoWay, TrustType::uplevel,
         "OTHER", true, ""},
        {.dn = "DC=c", .name = "C", .site = "Branch"},
    };
    // Expects that no trusts have been saved yet.
    EXPECT_FALSE(ReadTrustsCache().complete);
    WriteTrustsCache(entries);
    EXPECT_EQ(trim(readFile("/var/velmorix/kset.trusts")),
              "CN=o,DC=c|O|S-1-5-21-1-2-3|4|3|2|OTHER|TRUE|\nDC=c|C|<NULL>|0|0|0||FALSE|Branch");
    // Makes the next read use the file, not the value remembered from writing.
    clearSettingCache();
    const CachedTrusts cached = ReadTrustsCache();
    EXPECT_TRUE(cached.complete);
    EXPECT_TRUE(cached.entries == entries);
}

TEST(TrustsCache, SkipsOnlyTheBadLine) {
    // In turn: too few fields, a malformed SID, an empty name and a direction that isn't a number.
    for (const std::string bad : {"DC=b|B|S-1-5-21-1-2-3|0|3|2|B", "DC=b|B|junk|0|3|2|B|TRUE|",
                                  "DC=b||<NULL>|0|3|2|B|TRUE|", "DC=b|B|<NULL>|0|x|2|B|TRUE|"}) {
        // The good line has no site, an empty attributes field and lower-case values, all of which
        // are accepted.
        const CachedTrusts cached = parseTrustsCache(bad + "\nDC=c|c|<NULL>||3|2|C|true\n");
        EXPECT_FALSE(cached.complete) << bad;
        ASSERT_EQ(cached.entries.size(), 1u) << bad;
        EXPECT_EQ(cached.entries[0].name, "C");
        EXPECT_TRUE(cached.entries[0].foreign);
    }
}

TEST(TrustsCache, TakesNoLinesFromOtherForests) {
    const std::string forged = "x\nDC=evil|EVIL|<NULL>|32|3|2|EVIL|FALSE|";
    EXPECT_EQ(formatTrustsCache({{.dn = "DC=a", .name = "A", .ntlmName = forged, .site = forged},
                                 {.dn = forged, .name = "B"}}),
              "DC=a|A|<NULL>|0|0|0||FALSE|\n");
}

}  // namespace
}  // namespace zorv
