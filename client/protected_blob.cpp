// Single DES is what the other ends of the protocol understand.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "client/protected_blob.h"

#include <openssl/des.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <stdexcept>

#include "safe/secure_open.h"

namespace {

constexpr uint8_t DES_CBC = 1;
constexpr size_t BLOCK = sizeof(DES_cblock);
constexpr uint16_t KEY_COUNT = 16;
constexpr size_t MAX_PLAINTEXT = 65528;

// The header of a protected blob as it is on the wire. The ciphertext follows it.
struct __attribute__((packed)) Record {
    uint16_t ivLength = BLOCK;
    DES_cblock iv;
    uint8_t encryptionType = DES_CBC;
    uint8_t filler;
    uint16_t keyIndex;
    uint16_t padCount;
    uint16_t length;
};

bool readSharedKey(uint16_t index, DES_cblock& key) {
    int result;
    const int file = SecureOpenForReading(BLOB_KEYS, &result);
    if (file < 0) return false;
    struct stat status;
    const bool isSecret = fstat(file, &status) == 0 && (status.st_mode & 077) == 0;
    const bool isRead = isSecret && pread(file, key, BLOCK, index * BLOCK) == BLOCK;
    close(file);
    return isRead;
}

// Runs the cipher over whole blocks.
bool runCipher(const ShreddedBytes& input, ShreddedBytes& output, std::string_view ownKey,
               const Record& record, int direction) {
    DES_cblock key, iv;
    DES_key_schedule schedule;
    if (ownKey.size() == BLOCK)
        memcpy(key, ownKey.data(), BLOCK);
    else if (!ownKey.empty() || record.keyIndex >= KEY_COUNT ||
             !readSharedKey(record.keyIndex, key))
        return false;
    DES_set_odd_parity(&key);
    const bool isUsable = DES_set_key_checked(&key, &schedule) == 0;
    if (isUsable) {
        memcpy(iv, record.iv, BLOCK);
        output.resize(input.size());
        DES_ncbc_encrypt(reinterpret_cast<const uint8_t*>(input.data()),
                         reinterpret_cast<uint8_t*>(output.data()), static_cast<long>(input.size()),
                         &schedule, &iv, direction);
    }
    explicit_bzero(key, sizeof key);
    explicit_bzero(&schedule, sizeof schedule);
    return isUsable;
}

MsgStatus encipher(std::string_view plaintext, std::string_view key, ShreddedBytes& item) {
    Record record;
    if (getrandom(&record, sizeof record, 0) != sizeof record) return MSG_ENC_ERROR;
    record.ivLength = BLOCK;
    record.encryptionType = DES_CBC;
    record.keyIndex = key.empty() ? record.keyIndex % KEY_COUNT : 0;
    ShreddedBytes padded(plaintext), ciphertext;
    record.padCount = (BLOCK - plaintext.size() % BLOCK) % BLOCK;
    padded.resize(plaintext.size() + record.padCount);
    record.length = static_cast<uint16_t>(padded.size());
    if (!runCipher(padded, ciphertext, key, record, DES_ENCRYPT)) return MSG_ENC_ERROR;
    item.assign(reinterpret_cast<const char*>(&record), sizeof record);
    item += ciphertext;
    return MSG_SUCCESS;
}

MsgStatus decipher(std::string_view item, std::string_view key, ShreddedBytes& plaintext) {
    Record record;
    if (item.size() < sizeof record) return MSG_AT_MSG_END;
    memcpy(&record, item.data(), sizeof record);
    if (record.ivLength != BLOCK || item.size() != sizeof record + record.length)
        return MSG_AT_MSG_END;
    if (record.encryptionType != DES_CBC) return MSG_ENC_TYPE_NOSUPP;
    if (record.length % BLOCK != 0) return MSG_ENC_ERROR;
    if (record.padCount >= record.length) return MSG_INVALID;
    const ShreddedBytes ciphertext(item.substr(sizeof record));
    if (!runCipher(ciphertext, plaintext, key, record, DES_DECRYPT)) return MSG_ENC_ERROR;
    plaintext.resize(record.length - record.padCount);
    return MSG_SUCCESS;
}

}  // namespace

MsgStatus MsgWriteProtectedBlob(const MsgHandle& message, std::string_view plaintext,
                                std::string_view key) {
    if (plaintext.empty() || plaintext.size() > MAX_PLAINTEXT) return MSG_INVALID;
    ShreddedBytes item;
    MsgStatus status;
    try {
        status = encipher(plaintext, key, item);
    } catch (const std::exception&) {
        status = MSG_OUT_OF_MEMORY;
    }
    return status == MSG_SUCCESS ? MsgWriteTagged(message, MSG_TAG_PROTECTED_BLOB, item)
                                 : MsgChangeToErrorState(message, status);
}

MsgStatus MsgReadProtectedBlob(const MsgHandle& message, ShreddedBytes& plaintext,
                               std::string_view key) {
    std::string_view item;
    const MsgStatus status = MsgReadTagged(message, MSG_TAG_PROTECTED_BLOB, item);
    if (status != MSG_SUCCESS) return status;
    try {
        return decipher(item, key, plaintext);
    } catch (const std::exception&) {
        return MSG_OUT_OF_MEMORY;
    }
}
