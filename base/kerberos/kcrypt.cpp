#include "base/kerberos/kcrypt.h"

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/enctypes.h"

namespace zorv {

namespace {

LogCategory logger("com.velmora.util.kcrypt");

// The library's cipher functions don't use their context.
constexpr krb5_context NO_CONTEXT = nullptr;

constexpr size_t LENGTH_SIZE = 4;

krb5_enctype enctypeOf(const std::string& name) {
    LOG(logger, DEBUG, "KCrypt::setEncType Encryption type = %s\n", name.c_str());
    const auto enctype = enctypeFromName(name);
    if (!enctype)
        throw KCryptException(
            VS("KCrypt::setEncType - krb5_string_to_enctype failed (encType=%s)", name.c_str()),
            EINVAL);
    return *enctype;
}

Shredder shape(std::string_view clear, KCrypt::Form form) {
    if (form == KCrypt::Form::exact) return Shredder(clear);
    Shredder shaped;
    if (form == KCrypt::Form::sized) {
        char length[LENGTH_SIZE];
        writeUint32LE(length, static_cast<uint32_t>(clear.size()));
        shaped.append({length, sizeof length});
    }
    shaped.append(clear);
    shaped.append(std::string(-shaped.size() % 8, '\0'));
    return shaped;
}

}  // namespace

KCrypt::KCrypt(krb5_enctype enctype, std::string_view key, krb5_keyusage usage)
    : m_key(NO_CONTEXT), m_usage(usage) {
    requireAllowedEnctype(enctype);
    krb5_error_code code;
    const char* call;
    if (key.empty()) {
        call = "krb5_c_make_random_key";
        code = krb5_c_make_random_key(NO_CONTEXT, enctype, m_key.out());
    } else {
        call = "krb5_init_keyblock";
        const krb5_keyblock given = keyblockOf(enctype, key);
        code = krb5_copy_keyblock_contents(NO_CONTEXT, &given, m_key.out());
    }
    if (code)
        throw KCryptException(VS("KCrypt::setEncType - %s failed (encType=%d)", call, enctype),
                              code);
}

KCrypt::KCrypt(const std::string& enctype, std::string_view key, krb5_keyusage usage)
    : KCrypt(enctypeOf(enctype), key, usage) {}

std::string KCrypt::encrypt(std::string_view clear, Form form, krb5_data* state) const {
    const Shredder shaped = shape(clear, form);
    size_t size = 0;
    if (const auto code = krb5_c_encrypt_length(NO_CONTEXT, m_key->enctype, shaped.size(), &size))
        throw KCryptException(
            VS("KCrypt::encrypt - krb5_c_encrypt_length (size=%zu)", shaped.size()), code);
    std::string sealed(size, '\0');
    const krb5_data input = dataOf(shaped);
    krb5_enc_data output{};
    output.ciphertext = dataOf(sealed);
    if (const auto code = krb5_c_encrypt(NO_CONTEXT, m_key.get(), m_usage, state, &input, &output))
        throw KCryptException("KCrypt::encrypt - krb5_c_encrypt failed", code);
    sealed.resize(output.ciphertext.length);
    return sealed;
}

Shredder KCrypt::decrypt(std::string_view sealed, Form form, krb5_data* state) const {
    krb5_enc_data input{};
    input.enctype = m_key->enctype;
    input.ciphertext = dataOf(sealed);
    Shredder clear(sealed.size(), '\0');
    krb5_data output = dataOf(clear);
    if (const auto code = krb5_c_decrypt(NO_CONTEXT, m_key.get(), m_usage, state, &input, &output))
        throw KCryptException("KCrypt::decrypt - krb5_c_decrypt failed", code);
    const std::string_view bytes = clear.view().substr(0, output.length);
    if (form != Form::sized) return Shredder(bytes);

    const uint32_t size = bytes.size() < LENGTH_SIZE ? 0 : readUint32LE(bytes.data());
    if (bytes.size() < LENGTH_SIZE || size > bytes.size() - LENGTH_SIZE)
        throw KCryptException(
            VS("KCrypt::decrypt - recovered size is wrong (realsize=%u out.length=%zu)", size,
               bytes.size()),
            0);
    return Shredder(bytes.substr(LENGTH_SIZE, size));
}

void KCrypt::encryptString(SecureString& text) const {
    text = SecureString(encrypt(text, Form::sized));
}

void KCrypt::decryptString(SecureString& text) const { text = decrypt(text, Form::sized); }

}  // namespace zorv
