// Builds the requests of one SMB dialect and reads its answers. A packet object belongs to one
// connection and knows what was negotiated there; it has no socket and no keys.
//
// A message begins with its SMB header. The `process` functions and `readHeader` take untrusted
// input, and throw SMBClientException or NetBufException for a malformed answer. The views that
// they return point into the answer.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/shredder.h"
#include "base/smb/smb_types.h"
#include "base/system/netbuf.h"

namespace zorv {

// The ids in a request's header.
struct SmbAddress {
    uint64_t messageId = 0;
    uint64_t sessionId = 0;
    uint32_t treeId = 0;
};

struct SmbHeader {
    uint16_t command = 0;
    uint32_t status = 0;
    SmbAddress address{};
    bool isAnswer = false;
    bool isSigned = false;
    // Whether the server is still working on the request, so that another answer will follow.
    bool isInterim = false;
};

struct SmbKeys {
    Shredder signingKey{};
    // Empty in dialects without encryption.
    Shredder encryptionKey{};
    Shredder decryptionKey{};
};

class SmbPacket {
public:
    virtual ~SmbPacket() = default;

    // Returns 1 for SMB1, and 2 for SMB2 and SMB3.
    virtual int getVersion() const = 0;
    // How much data one request can ask for or carry.
    virtual size_t getMaxReadSize() const = 0;
    virtual size_t getMaxWriteSize() const = 0;
    virtual size_t getMaxTransactSize() const = 0;
    virtual size_t getMaxSecurityBlobSize() const = 0;
    virtual bool isSigningEnabled() const = 0;
    virtual std::string getCommandName(uint16_t command) const = 0;
    // Prints the negotiated values, for debugging.
    virtual void dump(std::ostream& out) const = 0;

    // Headers

    virtual SmbHeader readHeader(const NetBuf& message) const = 0;
    virtual void setAddress(NetBuf& request, const SmbAddress& address) const = 0;

    // Signing and encryption. Only SMB1 signs the sequence number.

    void signPacket(NetBuf& request, std::string_view key, uint32_t sequenceNumber) const;
    // Returns whether the signature of `response` is right. Overwrites its signature field.
    [[nodiscard]] bool checkSignature(NetBuf& response, std::string_view key,
                                      uint32_t sequenceNumber) const;
    virtual SmbKeys deriveKeys(std::string_view sessionKey) const { return {Shredder(sessionKey)}; }
    // Whether the last answers to session setup and tree connect have demanded encryption.
    virtual bool sessionRequiresEncryption() const { return false; }
    virtual bool shareRequiresEncryption() const { return false; }
    // Whether the last answer to session setup has admitted a guest in place of the account.
    virtual bool isGuestSession() const = 0;

    // Connection, session and tree

    // Returns the server's security blob.
    virtual std::string_view processNegotiate(NetBuf& response) = 0;
    virtual NetBuf buildSessionSetup(std::string_view blob) const = 0;
    virtual std::string_view processSessionSetup(NetBuf& response) = 0;
    virtual NetBuf buildLogoff() const = 0;
    virtual NetBuf buildTreeConnect(std::string_view treePath, std::string_view service) const = 0;
    virtual void processTreeConnect(NetBuf& /*response*/) {}
    virtual NetBuf buildTreeDisconnect() const = 0;

    // Files and pipes

    virtual NetBuf buildCreate(std::string_view name, const SmbOpenParams& params) const = 0;
    virtual SmbOpenResult processCreate(NetBuf& response) const = 0;
    virtual NetBuf buildClose(const SmbFileId& file) const = 0;
    virtual NetBuf buildOpenPrintFile(std::string_view name, const SmbOpenParams& params) const = 0;
    virtual SmbOpenResult processOpenPrintFile(NetBuf& response) const = 0;
    virtual NetBuf buildClosePrintFile(const SmbFileId& file) const = 0;

    virtual NetBuf buildRead(const SmbFileId& file, uint64_t offset, size_t size) const = 0;
    virtual std::string_view processRead(NetBuf& response) const = 0;
    virtual NetBuf buildWrite(const SmbFileId& file, uint64_t offset,
                              std::string_view data) const = 0;
    // Returns how many bytes the server has written.
    virtual size_t processWrite(NetBuf& response) const = 0;
    // Builds the request that writes a message into a pipe and reads the answer.
    virtual NetBuf buildTransact(const SmbFileId& pipe, std::string_view data,
                                 size_t maxResponse) const = 0;
    virtual std::string_view processTransact(NetBuf& response) const = 0;

    virtual NetBuf buildQueryFileInfo(const SmbFileId& file, InfoLevel level) const = 0;
    // Returns the bytes for `FileInfo::unmarshal`.
    virtual std::string_view processQueryFileInfo(NetBuf& response) const = 0;
    virtual NetBuf buildSetFileInfo(const SmbFileId& file, const FileInfo& info) const = 0;

    // `queryDirectory` builds the request for the next batch of entries. `processQueryDirectory`
    // returns each entry as bytes for `FileInfo::unmarshal`.
    virtual NetBuf queryDirectory(const SmbSearchParams& search) const = 0;
    virtual std::vector<std::string> processQueryDirectory(NetBuf& response,
                                                           SmbSearchParams& search) const = 0;

protected:
    struct Field {
        size_t offset;
        size_t size;
    };
    virtual Field signatureField() const = 0;
    // Puts `message` into the form over which its signature is computed.
    virtual void prepareSignature(NetBuf& message, uint32_t sequenceNumber) const = 0;
    // Computes the signature, which may be longer than the signature field.
    virtual Shredder generateSignature(std::string_view key, std::string_view message) const = 0;

    // The bytes that an offset and a size in an answer point to.
    static std::string_view bytesAt(const NetBuf& response, size_t offset, size_t size);
    // Splits `list` into at most `count` entries. Each entry begins with the offset of the next.
    static std::vector<std::string> splitEntries(std::string_view list, size_t count);
    static void readTimes(NetBuf& response, SmbOpenResult& result);
    // Narrows `size` for a field of 16 bits. Throws when it doesn't fit.
    static uint16_t size16(size_t size);
    // Throws when a size limit of the server is too small for any request to make progress.
    static void requireUsableLimit(size_t limit);
};

}  // namespace zorv
