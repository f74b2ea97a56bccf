// What SMB 3.0 adds to SMB 2.0.2: derived keys, signatures by AES-CMAC, and encryption by AES-CCM
// ([MS-SMB2] 2.2.41, 3.1.4).
#pragma once

#include <span>

#include "base/smb/smb2_packet.h"

namespace zorv {

class Smb3Packet final : public Smb2Packet {
public:
    SmbKeys deriveKeys(std::string_view sessionKey) const override;
    bool sessionRequiresEncryption() const override;
    bool shareRequiresEncryption() const override;

    // Whether the message begins with a transform header.
    static bool isEncrypted(std::string_view message);
    // Encrypts `message`, and returns the transform header followed by the ciphertext.
    static std::string encryptData(std::string_view key, const NetBuf& message);
    // Decrypts the output of `encryptData` in place, and returns the message without the transform
    // header. Throws SMBClientException for a malformed header, and KCryptException when the
    // message was tampered with.
    static std::string_view decryptData(std::string_view key, std::span<char> transformed);

private:
    bool isDialectSupported(uint16_t dialect) const override { return dialect == DIALECT_3_00; }
    Shredder generateSignature(std::string_view key, std::string_view message) const override;

    static Shredder smb3Kdf(std::string_view key, std::string_view label, std::string_view context);
};

}  // namespace zorv
