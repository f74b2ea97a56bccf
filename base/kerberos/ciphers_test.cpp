// The values that the standards publish, and what Windows expects around them.

#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/kerberos/aes.h"
#include "base/kerberos/digests.h"
#include "base/kerberos/kcrypt.h"
#include "base/kerberos/windows_hashes.h"

namespace zorv {
namespace {

using namespace std::string_literals;

TEST(Digests, HavePublishedValues) {
    const std::string hiKey(20, '\x0b'), shortKey(16, '\x0b');
    const std::string text = "what do ya want for nothing?";
    const struct {
        const char* name;
        Shredder digest;
        const char* expected;
    } cases[] = {
        {"RFC 1320, nothing", md4Digest(""), "31d6cfe0d16ae931b73c59d7e0c089c0"},
        {"RFC 1320", md4Digest("abc"), "a448017aaf21d8525fc10ae87aa6729d"},
        {"RFC 1321", md5Digest("abc"), "900150983cd24fb0d6963f7d28e17f72"},
        {"RFC 1321, parts", md5OfParts({"a", "", "bc"}), "900150983cd24fb0d6963f7d28e17f72"},
        {"RFC 3174", SHA1Hash("abc"), "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {"FIPS 180", sha256Hash("abc"),
         "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"RFC 2202", HMacMD5(shortKey).digest("Hi There"), "9294727a3638bb1c13f48ef8158bfc9d"},
        {"RFC 2202, parts", hmacMD5OfParts(HMacMD5("Jefe"), {text.substr(0, 4), text.substr(4)}),
         "750c783e6ab0b503eaa86e310a5db738"},
        {"RFC 2202, SHA-1", hmacSHA1(hiKey, "Hi There"),
         "b617318655057264e28bc0b6fb378c8ef146be00"},
        {"RFC 4231", hmacSHA256(hiKey, "Hi There"),
         "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7"},
    };
    for (const auto& c : cases) EXPECT_EQ(toHex(c.digest), c.expected) << c.name;
    EXPECT_EQ(unixCrypt("b", "a"), "a" + toHex(md4Digest("ba")));
    EXPECT_EQ(unixCrypt("b", "$1$a$"), "$1$a$" + toHex(md5Digest("b$1$a$")));
}

TEST(WindowsHashes, HavePublishedValues) {
    constexpr const char* EMPTY_HALF = "aad3b435b51404ee";
    const Shredder password("Password"), secret("SecREt01");
    EXPECT_EQ(toHex(ntHash(password)), "a4f49c406510bdcab6824ee7c30fd852");
    EXPECT_EQ(toHex(ntHash(secret)), "cd06ca7c7e10c99b1d33b7485a2ed808");
    EXPECT_EQ(toHex(*lmHash(password)), "e52cac67419a9a224a3b108f3fa6cb6d");
    EXPECT_EQ(toHex(*lmHash("")), std::string(EMPTY_HALF) + EMPTY_HALF);
    EXPECT_EQ(toHex(*lmHash("PASSWOR")), "e52cac67419a9a22"s + EMPTY_HALF);
    EXPECT_TRUE(lmHash("fourteen chars"));
    EXPECT_FALSE(lmHash("fifteen chars.."));
    for (const char* user : {"user", "USER"})
        EXPECT_EQ(toHex(ntlmV2Hash(ntHash(secret), user, "Domain")),
                  "04b8e0ba74289cc540826bab1dee63ae");
}

// The values are the keys with which Samba's client answers a challenge.
TEST(WindowsHashes, TakeLettersBeyondAsciiInUpperCaseAsControllersDo) {
    const Shredder hash = ntHash(Shredder("secret"));
    EXPECT_EQ(toHex(ntlmV2Hash(hash, "jörg", "ODD")), "e3080de26df6db0fc368c19193b0d71c");
    EXPECT_EQ(toHex(ntlmV2Hash(hash, "ßÿµıσςя", "ODD")), "f3964109704c8700e1f1c5151bbab048");
}

TEST(Arc4, ContinuesItsKeyStream) {
    Arc4 cipher("\1\2\3\4\5");
    std::string bytes(32, '\0');
    cipher.crypt({bytes.data(), 5});
    cipher.crypt({bytes.data() + 5, 27});
    EXPECT_EQ(toHex(bytes), "b2396305f03dc027ccc3524a0a1118a86982944f18fc82d589c403a47a0d0919");
    cipher.setKey("\1\2\3\4\5");
    cipher.crypt(bytes);
    EXPECT_EQ(bytes, std::string(32, '\0'));
}

TEST(SamPwd, CarriesPasswordsAsControllersReadThem) {
    std::string block = SamPwdBuffer(Shredder("Passw0rd"), "session key");
    ASSERT_EQ(block.size(), 516u);
    Arc4("session key").crypt(block);
    EXPECT_EQ(block.substr(496), "P\0a\0s\0s\0w\0000\0r\0d\0\x10\0\0\0"s);
    EXPECT_NE(block.substr(0, 496), std::string(496, '\0'));
    EXPECT_NO_THROW(SamPwdBuffer(Shredder(256, 'x'), "key"));
    EXPECT_THROW(SamPwdBuffer(Shredder(257, 'x'), "key"), BadDataException);

    // Made in the same way as a LAN Manager hash.
    EXPECT_EQ(toHex(SamPwdVerifier("PASSWORD\0\0\0\0\0\0"s, "KGS!@#$%KGS!@#$%")),
              "e52cac67419a9a224a3b108f3fa6cb6d");
    EXPECT_THROW(SamPwdVerifier("short", "KGS!@#$%KGS!@#$%"), KCryptException);
    EXPECT_EQ(DesEncrypt14("PASSWORD\0\0\0\0\0\0"s, "KGS!@#$%").view(),
              DesEncrypt7("D\0\0\0\0\0\0"s, DesEncrypt7("PASSWOR", "KGS!@#$%")).view());
}

TEST(Aes, HasPublishedSignatures) {
    const std::string key = hexToBytes("2b7e151628aed2a6abf7158809cf4f3c");
    const std::string text = hexToBytes(
        "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e5130c81c46a35ce411");
    EXPECT_EQ(toHex(aes128CmacSign("", key)), "bb1d6929e95937287fa37d129b756746");
    EXPECT_EQ(toHex(aes128CmacSign(text.substr(0, 16), key)), "070a16b46b4d4144f79bdd9dd04a287c");
    EXPECT_EQ(toHex(aes128CmacSign(text, key)), "dfa66747de9ae63030ca32611497c827");
    EXPECT_THROW(aes128CmacSign(text, "short"), KCryptException);
}

TEST(Aes, SealsAndNoticesEveryChange) {
    const std::string key = hexToBytes("c0c1c2c3c4c5c6c7c8c9cacbcccdcecf");
    const std::string nonce = hexToBytes("00000003020100a0a1a2a3a4a5");
    const std::string header = hexToBytes("0001020304050607");
    const std::string clear = hexToBytes("08090a0b0c0d0e0f101112131415161718191a1b1c1d1e");
    constexpr size_t TAG = 8;
    const std::string sealed = aes128CcmEncrypt(clear, key, nonce, TAG, header);
    EXPECT_EQ(toHex(sealed), "588c979a61c663d2f066d0c2c0f989806d5f6b61dac38417e8d12cfdf926e0");

    for (const std::string& text : {clear, ""s}) {
        std::string packet = aes128CcmEncrypt(text, key, nonce, TAG, header);
        EXPECT_EQ(aes128CcmDecrypt(packet, key, nonce, TAG, header), text);
        EXPECT_THROW(aes128CcmDecrypt(packet, key, nonce, TAG, "other"), KCryptException);
        for (char& byte : packet) {
            byte ^= 1;
            EXPECT_THROW(aes128CcmDecrypt(packet, key, nonce, TAG, header), KCryptException);
            byte ^= 1;
        }
    }
    EXPECT_THROW(aes128CcmDecrypt("short", key, nonce, TAG, header), KCryptException);
    EXPECT_THROW(aes128CcmEncrypt(clear, key.substr(1), nonce, TAG, header), KCryptException);
}

TEST(KCrypt, ShapesWhatItEncrypts) {
    using Form = KCrypt::Form;
    const KCrypt crypt("aes256-cts", {}, 7);
    const std::string text = "thirteen char";
    const std::string sealed = crypt.encrypt(text, Form::sized);
    EXPECT_EQ(crypt.decrypt(sealed, Form::sized).view(), text);
    EXPECT_EQ(crypt.decrypt(sealed, Form::padded).view(),
              "\x0d\0\0\0"s + text + std::string(7, '\0'));
    EXPECT_EQ(crypt.decrypt(crypt.encrypt(text, Form::padded), Form::padded).view(),
              text + "\0\0\0"s);
    EXPECT_EQ(crypt.decrypt(crypt.encrypt(text, Form::exact), Form::exact).view(), text);
    EXPECT_EQ(crypt.decrypt(crypt.encrypt("", Form::sized), Form::exact).size(), 8u);

    // 21 bytes can't stand behind the length in 24.
    for (const std::string& wrong : {"\x15"s + std::string(23, '\0'), "\xff\xff\xff\xff"s, ""s})
        EXPECT_THROW(crypt.decrypt(crypt.encrypt(wrong, Form::exact), Form::sized),
                     KCryptException);

    SecureString secret("a secret");
    crypt.encryptString(secret);
    EXPECT_NE(secret.view(), "a secret");
    EXPECT_THROW(SecureString(KCrypt("aes256-cts", {}, 7).decrypt(secret, Form::sized)),
                 KCryptException);
    crypt.decryptString(secret);
    EXPECT_EQ(secret.view(), "a secret");

    EXPECT_EQ(KCrypt(18, std::string(32, 'k'), 7)
                  .decrypt(KCrypt("aes256-cts", std::string(32, 'k'), 7).encrypt(text, Form::exact),
                           Form::exact)
                  .view(),
              text);
    EXPECT_THROW(KCrypt("rot13", {}, 7), KCryptException);
    EXPECT_THROW(KCrypt(18, "short", 7).encrypt(text, Form::exact), KCryptException);
}

TEST(KCrypt, CarriesTheCiphersState) {
    const KCrypt crypt("aes128-cts", std::string(16, 'k'), 7);
    std::string sending(16, '\0'), receiving(16, '\0');
    krb5_data out = dataOf(sending), in = dataOf(receiving);
    const std::string first = crypt.encrypt("first", KCrypt::Form::sized, &out);
    const std::string second = crypt.encrypt("second", KCrypt::Form::sized, &out);
    EXPECT_EQ(crypt.decrypt(first, KCrypt::Form::sized, &in).view(), "first");
    EXPECT_EQ(crypt.decrypt(second, KCrypt::Form::sized, &in).view(), "second");
    EXPECT_EQ(sending, receiving);
    EXPECT_NE(sending, std::string(16, '\0'));
}

}  // namespace
}  // namespace zorv
