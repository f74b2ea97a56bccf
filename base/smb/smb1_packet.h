// The messages of SMB1 in the dialect "NT LM 0.12", with extended security ([MS-CIFS], [MS-SMB]).
#pragma once

#include <unistd.h>

#include "base/smb/smb_packet.h"

namespace zorv {

class Smb1Packet final : public SmbPacket {
public:
    // Builds the NEGOTIATE request, which offers SMB2 as well unless `smb.negotiate.smb2` is false.
    NetBuf buildNegotiate() const;

    int getVersion() const override { return 1; }
    size_t getMaxReadSize() const override;
    size_t getMaxWriteSize() const override;
    size_t getMaxTransactSize() const override;
    size_t getMaxSecurityBlobSize() const override;
    bool isSigningEnabled() const override;
    bool isGuestSession() const override;
    std::string getCommandName(uint16_t command) const override;
    void dump(std::ostream& out) const override;

    SmbHeader readHeader(const NetBuf& message) const override;
    void setAddress(NetBuf& request, const SmbAddress& address) const override;

    std::string_view processNegotiate(NetBuf& response) override;
    NetBuf buildSessionSetup(std::string_view blob) const override;
    std::string_view processSessionSetup(NetBuf& response) override;
    NetBuf buildLogoff() const override;
    NetBuf buildTreeConnect(std::string_view treePath, std::string_view service) const override;
    NetBuf buildTreeDisconnect() const override;

    NetBuf buildCreate(std::string_view name, const SmbOpenParams& params) const override;
    SmbOpenResult processCreate(NetBuf& response) const override;
    NetBuf buildClose(const SmbFileId& file) const override;
    NetBuf buildOpenPrintFile(std::string_view name, const SmbOpenParams& params) const override;
    SmbOpenResult processOpenPrintFile(NetBuf& response) const override;
    NetBuf buildClosePrintFile(const SmbFileId& file) const override;
    NetBuf buildRead(const SmbFileId& file, uint64_t offset, size_t size) const override;
    std::string_view processRead(NetBuf& response) const override;
    NetBuf buildWrite(const SmbFileId& file, uint64_t offset, std::string_view data) const override;
    size_t processWrite(NetBuf& response) const override;
    NetBuf buildTransact(const SmbFileId& pipe, std::string_view data,
                         size_t maxResponse) const override;
    std::string_view processTransact(NetBuf& response) const override;

    NetBuf buildQueryFileInfo(const SmbFileId& file, InfoLevel level) const override;
    std::string_view processQueryFileInfo(NetBuf& response) const override;
    NetBuf buildSetFileInfo(const SmbFileId& file, const FileInfo& info) const override;
    NetBuf queryDirectory(const SmbSearchParams& search) const override;
    std::vector<std::string> processQueryDirectory(NetBuf& response,
                                                   SmbSearchParams& search) const override;

    // Requests that only SMB1 has

    bool supportsUnixExtensions() const;
    // The answer is read by `processQueryFileInfo`.
    NetBuf buildQueryPathInfo(std::string_view path, InfoLevel level) const;
    NetBuf buildSetPathInfo(std::string_view path, const FileInfo& info) const;
    NetBuf buildRename(std::string_view from, std::string_view to, uint16_t attributes) const;

    NetBuf buildQuerySecurityDesc(const SmbFileId& file, uint32_t securityInformation,
                                  uint32_t maxData) const;
    struct SecurityDescAnswer {
        uint32_t lengthNeeded;
        // Empty when `maxData` was too small.
        std::string_view descriptor;
    };
    SecurityDescAnswer processQuerySecurityDesc(NetBuf& response) const;
    NetBuf buildSetSecurityDesc(const SmbFileId& file, uint32_t securityInformation,
                                std::string_view descriptor) const;

private:
    enum Command : uint8_t {
        CLOSE = 0x04,
        RENAME = 0x07,
        TRANSACTION = 0x25,
        READ_ANDX = 0x2E,
        WRITE_ANDX = 0x2F,
        TRANS2 = 0x32,
        TREE_DISCONNECT = 0x71,
        NEGOTIATE = 0x72,
        SESSION_SETUP_ANDX = 0x73,
        LOGOFF_ANDX = 0x74,
        TREE_CONNECT_ANDX = 0x75,
        NT_TRANSACT = 0xA0,
        NT_CREATE_ANDX = 0xA2,
        OPEN_PRINT_FILE = 0xC0,
        CLOSE_PRINT_FILE = 0xC2,
    };
    class Request;
    struct Transaction;

    Field signatureField() const override;
    void prepareSignature(NetBuf& message, uint32_t sequenceNumber) const override;
    Shredder generateSignature(std::string_view key, std::string_view message) const override;

    NetBuf buildHeader(Command command) const;
    // The most data to ask a pipe for, so that the answer is one message. The rest is read later.
    size_t getMaxPipeAnswerSize() const;
    // Moves the cursor to the answer's parameter words, and returns their number.
    static size_t enterWords(NetBuf& response, size_t atLeast);

    NetBuf buildTransaction(Command command, const Transaction& transaction) const;
    static Transaction recvTrans2Common(NetBuf& response);
    NetBuf buildNtTransactRequest(uint16_t function, const Transaction& transaction) const;
    static Transaction recvNTTransCommon(NetBuf& response);

    uint32_t m_pid = static_cast<uint32_t>(getpid());
    // From the server's answer to NEGOTIATE.
    uint8_t m_secMode = 0;
    uint32_t m_capabilities = 0;
    uint32_t m_maxBufferSize = 0;
    uint16_t m_maxMpx = 0;
    // From the server's answer to SESSION_SETUP_ANDX.
    uint16_t m_action = 0;
};

}  // namespace zorv
