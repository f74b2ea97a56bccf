#include "base/system/crypt_salt.h"

#include "base/system/random_util.h"

namespace zorv {
namespace {

constexpr std::string_view ALPHABET =
    "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr std::string_view END = "$";

constexpr struct {
    int type;
    std::string_view prefix;
    size_t length;
} FORMATS[] = {{CRYPT_MD5, "$1$", 8}, {CRYPT_SHA256, "$5$", 16}};

}  // namespace

int cryptHashType(std::string_view salt) {
    for (const auto& format : FORMATS) {
        const size_t frame = format.prefix.size() + END.size();
        if (salt.starts_with(format.prefix) && salt.ends_with(END) && salt.size() > frame &&
            salt.size() <= frame + format.length)
            return format.type;
    }
    return CRYPT_NONE;
}

std::string makeCryptSalt(int type) {
    for (const auto& format : FORMATS) {
        if (format.type != type) continue;
        const Shredder random = Generate(format.length);
        std::string salt(format.prefix);
        for (unsigned char byte : random.view()) salt += ALPHABET[byte % ALPHABET.size()];
        return salt.append(END);
    }
    return {};
}

}  // namespace zorv
