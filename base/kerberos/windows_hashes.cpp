#include "base/kerberos/windows_hashes.h"

#include <krb5.h>
#include <locale.h>
#include <openssl/des.h>
#include <wctype.h>

#include "base/foundation/bytes.h"
#include "base/foundation/encoding.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/kerberos/digests.h"
#include "base/kerberos/fips.h"
#include "base/system/random_util.h"
#include "safe/text.h"

// Windows insists on these ciphers. OpenSSL has them only by their own functions, unless the host
// allows old algorithms.
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

namespace zorv {

namespace {

constexpr size_t DES_KEY_SIZE = 7;
constexpr size_t LM_PASSWORD_SIZE = 2 * DES_KEY_SIZE;

void requireSize(bool isRight, const char* failure) {
    if (!isRight) throw KCryptException(failure, KRB5_BAD_MSIZE);
}

// DES takes 7 bits from each byte.
void spreadKey(std::string_view key, DES_cblock& spread) {
    uint64_t bits = 0;
    for (const char byte : key) bits = bits << 8 | static_cast<uint8_t>(byte);
    for (size_t i = 0; i < sizeof spread; ++i)
        spread[i] = static_cast<uint8_t>(bits >> (DES_KEY_SIZE * (DES_KEY_SIZE - i)) << 1);
}

// Converts a name to upper case as controllers do: letters beyond ASCII too, but none that merely
// share their capital with another letter (the dotless i, the micro sign), except the final sigma.
std::string windowsUpper(std::string_view name) {
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    constexpr char16_t FINAL_SIGMA = u'\u03c2';
    if (!unicode) return upper(name);
    std::u16string units = utf8ToUtf16(name);
    for (char16_t& unit : units) {
        const wint_t capital = towupper_l(unit, unicode);
        if (towlower_l(capital, unicode) == unit || unit == FINAL_SIGMA)
            unit = static_cast<char16_t>(capital);
    }
    return utf16ToUtf8(units);
}

}  // namespace

Shredder DesEncrypt7(std::string_view key, std::string_view data) {
    FIPSHelper::checkNonCompliant("DES");
    requireSize(key.size() == DES_KEY_SIZE && data.size() % sizeof(DES_cblock) == 0,
                "DesEncrypt - wrong size of key or data");
    DES_cblock spread;
    DES_key_schedule schedule;
    spreadKey(key, spread);
    DES_set_key_unchecked(&spread, &schedule);
    DES_cblock start{};
    Shredder result(data.size(), '\0');
    DES_ncbc_encrypt(reinterpret_cast<const unsigned char*>(data.data()),
                     reinterpret_cast<unsigned char*>(result.data()),
                     static_cast<long>(data.size()), &schedule, &start, DES_ENCRYPT);
    explicit_bzero(&spread, sizeof spread);
    explicit_bzero(&schedule, sizeof schedule);
    return result;
}

Shredder DesEncrypt14(std::string_view key, std::string_view data) {
    requireSize(key.size() == 2 * DES_KEY_SIZE, "DesEncrypt14 - wrong size of key");
    return DesEncrypt7(key.substr(DES_KEY_SIZE), DesEncrypt7(key.substr(0, DES_KEY_SIZE), data));
}

Shredder ntHash(const Shredder& password) { return md4Digest(utf8ToUtf16Buffer(password)); }

std::optional<Shredder> lmHash(std::string_view password) {
    if (password.size() > LM_PASSWORD_SIZE) return std::nullopt;
    Shredder key(LM_PASSWORD_SIZE, '\0');
    for (size_t i = 0; i < password.size(); ++i)
        key.data()[i] = static_cast<char>(SafeToUpper(password[i]));
    constexpr std::string_view TEXT = "KGS!@#$%";
    Shredder hash = DesEncrypt7(key.view().substr(0, DES_KEY_SIZE), TEXT);
    hash.append(DesEncrypt7(key.view().substr(DES_KEY_SIZE), TEXT));
    return hash;
}

Shredder ntlmV2Hash(std::string_view ntHash, std::string_view user, std::string_view domain) {
    return hmacMD5OfParts(
        HMacMD5(ntHash), {utf8ToUtf16Buffer(windowsUpper(user)), utf8ToUtf16Buffer(upper(domain))});
}

Arc4::~Arc4() { explicit_bzero(&m_state, sizeof m_state); }

void Arc4::setKey(std::string_view key) {
    FIPSHelper::checkNonCompliant("Arc4");
    requireSize(!key.empty(), "Arc4::setKey - no key");
    RC4_set_key(&m_state, static_cast<int>(key.size()),
                reinterpret_cast<const unsigned char*>(key.data()));
}

void Arc4::crypt(std::span<char> bytes) {
    auto* data = reinterpret_cast<unsigned char*>(bytes.data());
    RC4(&m_state, bytes.size(), data, data);
}

std::string SamPwdBuffer(const Shredder& password, std::string_view key) {
    constexpr size_t SIZE = 512;
    const Shredder text = utf8ToUtf16Buffer(password);
    if (text.size() > SIZE) throw BadDataException("The password is too long", 0);
    // The password stands at the end, behind random bytes.
    Shredder block = Generate(SIZE - text.size());
    block.append(text);
    char size[4];
    writeUint32LE(size, static_cast<uint32_t>(text.size()));
    block.append({size, sizeof size});
    Arc4(key).crypt({block.data(), block.size()});
    return std::string(block.view());
}

std::string SamPwdVerifier(std::string_view key, std::string_view hash) {
    requireSize(key.size() == 2 * DES_KEY_SIZE && hash.size() == 2 * sizeof(DES_cblock),
                "SamPwdVerifier - wrong size of key or hash");
    const Shredder first = DesEncrypt7(key.substr(0, DES_KEY_SIZE), hash.substr(0, 8));
    const Shredder second = DesEncrypt7(key.substr(DES_KEY_SIZE), hash.substr(8));
    return std::string(first.view()).append(second);
}

}  // namespace zorv
