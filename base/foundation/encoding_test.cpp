#include "base/foundation/encoding.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include <map>
#include <optional>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"

using namespace zorv;

namespace {

// What the C library makes of the bytes; nothing when it refuses them.
std::optional<std::string> iconvOf(const char* from, const char* to, std::string bytes) {
    static auto& converters = *new std::map<std::string, iconv_t>;
    iconv_t& converter = converters[std::string(from) + to];
    if (!converter) converter = iconv_open(to, from);
    iconv(converter, nullptr, nullptr, nullptr, nullptr);
    char* in = bytes.data();
    size_t inLeft = bytes.size();
    std::string result(4 * bytes.size() + 4, '\0');
    char* out = result.data();
    size_t outLeft = result.size();
    const bool converted = iconv(converter, &in, &inLeft, &out, &outLeft) != size_t(-1);
    if (!converted) return std::nullopt;
    result.resize(result.size() - outLeft);
    return result;
}

template <class Function>
std::optional<std::string> unlessMalformed(Function convert) {
    try {
        return convert();
    } catch (const BadDataException&) {
        return std::nullopt;
    }
}

void expectAsIconv(const std::string& utf8) {
    for (const auto& [order, name] :
         {std::pair(std::endian::little, "UTF-16LE"), std::pair(std::endian::big, "UTF-16BE")}) {
        const auto utf16 = unlessMalformed([&] { return utf8ToUtf16Buffer(utf8, order); });
        ASSERT_EQ(utf16, iconvOf("UTF-8", name, utf8)) << toHex(utf8);
        if (utf16) {
            ASSERT_EQ(utf16BufferToUtf8(*utf16, order), utf8) << toHex(utf8);
        }
    }
}

}  // namespace

TEST(Encoding, AgreesWithIconvOnUtf8) {
    expectAsIconv("aé€😀" + std::string(1, '\0') + "ł");
    // All first bytes, and at the other places of a sequence those where its meaning changes.
    const std::string edges = "\x7F\x80\x8F\x90\x9F\xA0\xBF\xC0";
    for (int lead = 0; lead < 256; ++lead) {
        const std::string one(1, static_cast<char>(lead));
        expectAsIconv(one);
        for (const char second : edges) {
            expectAsIconv(one + second);
            if (lead < 0xE0) continue;
            for (const char third : edges) {
                expectAsIconv(one + second + third);
                if (lead >= 0xF0) expectAsIconv(one + second + third + '\xBF');
            }
        }
    }
}

TEST(Encoding, KeepsSecretsSecret) {
    const Shredder secret = utf8ToUtf16Buffer(Shredder("pä"));
    EXPECT_EQ(secret.view(), std::string_view("p\0\xE4\0", 4));
}

TEST(Encoding, AgreesWithIconvOnUtf16) {
    const char16_t units[] = {0,      0x7F,   0x80,   0x7FF,  0x800,  0xD7FF,
                              0xD800, 0xDBFF, 0xDC00, 0xDFFF, 0xE000, 0xFFFF};
    for (const char16_t first : units) {
        for (const char16_t second : units) {
            const std::string bytes{static_cast<char>(first), static_cast<char>(first >> 8),
                                    static_cast<char>(second), static_cast<char>(second >> 8)};
            EXPECT_EQ(unlessMalformed([&] { return utf16BufferToUtf8(bytes); }),
                      iconvOf("UTF-16LE", "UTF-8", bytes))
                << toHex(bytes);
        }
    }
    EXPECT_THROW(utf16BufferToUtf8(std::string("a\0b", 3)), BadDataException);
}

TEST(Encoding, WritesBase64) {
    const struct {
        std::string bytes, text;
    } cases[] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foobar", "Zm9vYmFy"}, {"\xfb\xff", "+/8="}};
    for (const auto& c : cases) EXPECT_EQ(Base64Encode(c.bytes), c.text);
    EXPECT_EQ(Base64Encode(std::string(300, 'x')).find('\n'), std::string::npos);
}
