#include "base/object/dictionary.h"

#include <gtest/gtest.h>
#include <openssl/sha.h>

#include "base/foundation/hex.h"

using namespace zorv;

// Stored files hold these numbers: a change of any entry makes them unreadable.
TEST(Dictionary, NeverChanges) {
    std::string all;
    for (const std::string_view name : getDictionaryNames())
        all.append(name == "_reserved" ? "" : name).append("\n");
    std::string digest(SHA256_DIGEST_LENGTH, '\0');
    SHA256(reinterpret_cast<const unsigned char*>(all.data()), all.size(),
           reinterpret_cast<unsigned char*>(digest.data()));
    EXPECT_EQ(toHex(digest), "3f9c45cc60f96fdcbb08210ef50b43060099dd5a956bd0aa7b197d295eb43898");
}

TEST(Dictionary, FindsTexts) {
    const struct {
        std::string_view text;
        int exact, anyCase;
    } cases[] = {
        {"objectClass", 483, 483},
        {"objectclass", -1, 483},
        {"FALSE", 10, 11},
        {"False", 11, 11},
        {"true", -1, 16},
        {"group", 417, 417},
        {"Group", 12, 417},
        {"PERSON", -1, 490},
        {"_NisDomain", 166, 326},
        {"cn ", -1, -1},
        {"", -1, -1},
        {"whenCreated", 530, 530},
        {std::string_view("cn\0", 3), -1, -1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(getDictionary()[c.text], c.exact) << c.text;
        EXPECT_EQ(getLcDictionary()[c.text], c.anyCase) << c.text;
    }
}

TEST(Dictionary, TellsTextsByPosition) {
    EXPECT_EQ(getDictionary()[0], "$ZorvGroupVersion2");
    EXPECT_EQ(getLcDictionary()[483], "objectClass");
    EXPECT_EQ(getDictionary()[531], "");
    EXPECT_EQ(getDictionary()[-1], "");
}
