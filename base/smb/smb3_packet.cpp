/*
 * Derives the keys of an SMB 3.0 session, signs messages, and wraps them in an encrypted envelope
 * or takes them out of it. deriveKeys turns one session key into three by running smb3Kdf with
 * different labels and contexts. encryptData and decryptData mirror each other and keep no state:
 * the caller passes the key, and both rely on the header layout that the constants define. Whether
 * to encrypt at all is read from flags that the base class has kept from the server's answers.
 */
#include "base/smb/smb3_packet.h"

#include "base/kerberos/aes.h"
#include "base/kerberos/digests.h"
#include "base/smb/smb2_message.h"
#include "base/smb/smb_errors.h"
#include "base/system/random_util.h"

namespace zorv {

namespace {

constexpr uint16_t SESSION_FLAG_ENCRYPT_DATA = 0x0004;
constexpr uint32_t SHARE_FLAG_ENCRYPT_DATA = 0x8000;

// The transform header has the protocol id, the tag, and fields that the tag vouches for too: the
// nonce, the message's size, the cipher and the session id.
constexpr std::string_view TRANSFORM_ID = "\xfdSMB";
constexpr size_t TAG_SIZE = 16;
// 16 bytes of nonce, 4 of size, 2 reserved, 2 of cipher and 8 of session id make 32.
constexpr size_t VOUCHED_FIELDS_SIZE = 32;
// 4 + 16 + 32 = 52 bytes.
constexpr size_t TRANSFORM_HEADER_SIZE = TRANSFORM_ID.size() + TAG_SIZE + VOUCHED_FIELDS_SIZE;
// The cipher uses 11 bytes of nonce, and the other 5 bytes of the field are zero. They are
// authenticated too.
constexpr size_t NONCE_FIELD_SIZE = 16, NONCE_SIZE = 11;
constexpr uint16_t AES_128_CCM = 1;

}  // namespace

// NIST SP 800-108 in counter mode, of which one round is enough.
Shredder Smb3Packet::smb3Kdf(std::string_view key, std::string_view label,
                             std::string_view context) {
    NetBuf input;
    // Has to come before the integers: the counter and the length are hashed as big-endian bytes,
    // and another order would give keys that the server doesn't have.
    input.setByteOrder(std::endian::big);
    input.putUint32(1);
    input.putString(label, true);
    input.putUint8(0);
    input.putString(context, true);
    // The length of the key in bits, 8 * 16 = 128.
    input.putUint32(8 * KEY_SIZE);
    return toKeySize(hmacSHA256(toKeySize(key), input.data()));
}

SmbKeys Smb3Packet::deriveKeys(std::string_view sessionKey) const {
    // The contexts are named from the server's side: what the client encrypts goes in, and what it
    // decrypts comes out. The space that ends "ServerIn " is part of the input, and without it the
    // key would be a different one.
    return {.signingKey = smb3Kdf(sessionKey, "SMB2AESCMAC", "SmbSign"),
            .encryptionKey = smb3Kdf(sessionKey, "SMB2AESCCM", "ServerIn "),
            .decryptionKey = smb3Kdf(sessionKey, "SMB2AESCCM", "ServerOut")};
}

bool Smb3Packet::sessionRequiresEncryption() const {
    return sessionFlags() & SESSION_FLAG_ENCRYPT_DATA;
}

bool Smb3Packet::shareRequiresEncryption() const { return shareFlags() & SHARE_FLAG_ENCRYPT_DATA; }

Shredder Smb3Packet::generateSignature(std::string_view key, std::string_view message) const {
    // The message goes before the key here, the reverse of this method's own parameters. Both are
    // string views, so a swap would still compile.
    return Shredder(aes128CmacSign(message, key));
}

bool Smb3Packet::isEncrypted(std::string_view message) { return message.starts_with(TRANSFORM_ID); }

std::string Smb3Packet::encryptData(std::string_view key, const NetBuf& message) {
    // CCM must not see the same nonce twice under one key, so each call generates a new one.
    const Shredder nonce = Generate(NONCE_SIZE);
    NetBuf fields;
    fields.putBytes(nonce);
    fields.fill(0, NONCE_FIELD_SIZE - NONCE_SIZE);
    fields.putUint32(static_cast<uint32_t>(message.length()));
    fields.putUint16(0);  // Reserved
    fields.putUint16(AES_128_CCM);
    // The session id is copied out of the message, which therefore needs its complete SMB2 header
    // before it comes here.
    fields.putUint64(message.getUint64At(smb2::SESSION_ID_AT));

    const std::string sealed =
        aes128CcmEncrypt(message.data(), key, nonce, TAG_SIZE, fields.data());
    // `sealed` is the ciphertext, as long as the message, and then the tag; the tag has to move to
    // the front. For a message of 100 bytes, the tag is bytes 100 to 115 of `sealed`, and the
    // result has 52 + 100 = 152 bytes.
    return std::string(TRANSFORM_ID)
        .append(sealed, message.length())
        .append(fields.data())
        .append(sealed, 0, message.length());
}

std::string_view Smb3Packet::decryptData(std::string_view key, std::span<char> transformed) {
    NetBuf header(
        std::string_view(transformed.data(), transformed.size()).substr(0, TRANSFORM_HEADER_SIZE));
    header.getBytes(TRANSFORM_ID.size());
    const std::string_view tag = header.getBytes(TAG_SIZE);
    NetBuf fields(header.getBytes(VOUCHED_FIELDS_SIZE));
    const std::string_view nonce = fields.getBytes(NONCE_FIELD_SIZE).substr(0, NONCE_SIZE);
    const std::span<char> text = transformed.subspan(TRANSFORM_HEADER_SIZE);
    // CCM doesn't change the length, so the size in the header must equal what follows it: 100 for
    // an input of 152 bytes. A cut message or extra bytes at the end fail here, before any
    // decryption.
    if (fields.getUint32() != text.size())
        throw SMBClientException("Bad SMB2 TRANSFORM_HEADER original msg size.", SMB_MALFORMED);
    fields.getUint16();  // Reserved
    if (fields.getUint16() != AES_128_CCM)
        throw SMBClientException("Bad SMB2 enc type.", SMB_MALFORMED);

    // The authenticated fields must be the same 32 bytes that the sender used, including the
    // session id, which isn't read here.
    aes128CcmDecryptInPlace(text, std::string(tag), key, nonce, fields.data());
    // The view points into the caller's buffer, and is valid only as long as that is.
    return {text.data(), text.size()};
}

}  // namespace zorv
