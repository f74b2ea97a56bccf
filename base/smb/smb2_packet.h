// The messages of SMB 2.0.2 ([MS-SMB2]).
#pragma once

#include "base/smb/smb_packet.h"

namespace zorv {

// The process methods for NEGOTIATE, SESSION_SETUP and TREE_CONNECT are not const, because they
// keep the server's answers in the private fields below. The other methods are const, so they
// can't change what the connection has agreed on.
class Smb2Packet : public SmbPacket {
public:
    static constexpr uint16_t DIALECT_2_02 = 0x0202;
    static constexpr uint16_t DIALECT_3_00 = 0x0300;

    // This and the next two methods are static, since the dialect decides which class of packet
    // object is needed.
    static bool isSmb2Message(std::string_view message);
    // Builds the NEGOTIATE request, which offers both dialects.
    static NetBuf buildNegotiate();
    // Returns the dialect that the server has chosen in its answer to NEGOTIATE.
    static uint16_t dialectOf(NetBuf& response);

    // Smb3Packet doesn't override this, so SMB 3.0 reports 2 as well. It tells SMB1 from the later
    // dialects, and nothing finer.
    int getVersion() const override { return 2; }
    // Must be above 0 by the time SMBClient::read runs, because the loop there advances by at most
    // this much per request.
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
    void processTreeConnect(NetBuf& response) override;
    NetBuf buildTreeDisconnect() const override;

    NetBuf buildCreate(std::string_view name, const SmbOpenParams& params) const override;
    SmbOpenResult processCreate(NetBuf& response) const override;
    NetBuf buildClose(const SmbFileId& file) const override;
    NetBuf buildOpenPrintFile(std::string_view name, const SmbOpenParams& params) const override;
    SmbOpenResult processOpenPrintFile(NetBuf& response) const override;
    NetBuf buildClosePrintFile(const SmbFileId& file) const override;
    NetBuf buildRead(const SmbFileId& file, uint64_t offset, size_t size) const override;
    // The result is a view, so a caller has to use or copy it while `response` is alive.
    // SMBClient::readOnce appends it to its own string at once.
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
    // The method is const, so whatever has to carry over from one answer to the next request
    // belongs in `search`, which it may change.
    std::vector<std::string> processQueryDirectory(NetBuf& response,
                                                   SmbSearchParams& search) const override;

protected:
    // Signing keys have this size; the session key is cut or padded to it.
    static constexpr size_t KEY_SIZE = 16;
    // Smb3Packet::smb3Kdf needs this twice: for the session key that comes in, and for the 32
    // bytes of HMAC-SHA256, of which 16 remain.
    static Shredder toKeySize(std::string_view key);

    // One object takes one dialect: 0x0202 here, and 0x0300 in Smb3Packet, which overrides this.
    virtual bool isDialectSupported(uint16_t dialect) const { return dialect == DIALECT_2_02; }
    Shredder generateSignature(std::string_view key, std::string_view message) const override;

    // The fields are private, and Smb3Packet reads its encryption bits through these two
    // accessors.
    uint16_t sessionFlags() const { return m_sessionFlags; }
    uint32_t shareFlags() const { return m_shareFlags; }

private:
    Field signatureField() const override;
    void prepareSignature(NetBuf& message, uint32_t sequenceNumber) const override;

    // From the server's answers to NEGOTIATE, SESSION_SETUP and TREE_CONNECT.
    uint16_t m_secMode = 0;
    uint32_t m_capabilities = 0;
    // The three limits are 0 until the server's answer has been processed.
    uint32_t m_maxTransactSize = 0;
    uint32_t m_maxReadSize = 0;
    uint32_t m_maxWriteSize = 0;
    // With the initial 0 here and in m_shareFlags, Smb3Packet reports that no encryption is
    // required.
    uint16_t m_sessionFlags = 0;
    uint32_t m_shareFlags = 0;
    bool m_isPipeShare = false;
};

}  // namespace zorv
