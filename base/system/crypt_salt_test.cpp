#include "base/system/crypt_salt.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace zorv {
namespace {

TEST(CryptSalt, TellsItsHash) {
    const struct {
        const char* salt;
        int type;
    } cases[] = {
        {"$1$abcdefgh$", CRYPT_MD5},
        {"$1$a$", CRYPT_MD5},
        {"$1$abcdefghi$", CRYPT_NONE},
        {"$1$$", CRYPT_NONE},
        {"$1$", CRYPT_NONE},
        {"$5$abcdefghijklmnop$", CRYPT_SHA256},
        {"$5$abcdefghijklmnop", CRYPT_NONE},
        {"CORP.EXAMPLEuser", CRYPT_NONE},
        {"", CRYPT_NONE},
    };
    for (const auto& c : cases) EXPECT_EQ(cryptHashType(c.salt), c.type) << c.salt;
}

TEST(CryptSalt, IsMadeForAHash) {
    for (const auto& [type, size] : {std::pair(CRYPT_MD5, 12u), std::pair(CRYPT_SHA256, 20u)}) {
        const std::string salt = makeCryptSalt(type);
        EXPECT_EQ(salt.size(), size);
        EXPECT_EQ(cryptHashType(salt), type);
        EXPECT_EQ(std::ranges::count(salt, '$'), 3);
        EXPECT_NE(makeCryptSalt(type), salt);
    }
    EXPECT_EQ(makeCryptSalt(1), "");
}

}  // namespace
}  // namespace zorv
