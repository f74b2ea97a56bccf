// A client of one share of an SMB server, in SMB1, SMB 2.0.2 or SMB 3.0. It connects when it is
// first used, and belongs to one thread at a time.
//
//   SMBClient client({.server = "dc1.corp.test", .share = "IPC$"});
//   const SmbFH pipe = client.openPipe("\\NetLogon");
//   const std::string answer = client.transaction(pipe, request);
//
// SMBException means that the server has refused one request. After a network failure or an answer
// that can't be trusted, all further calls throw, and the caller must create a new client. Paths
// are UTF-8, relative to the share, with backslashes.
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "base/smb/smb_file.h"
#include "base/system/security_descriptor.h"

namespace zorv {

class Smb1Packet;

// Whether a transfer converts line ends: a download drops every CR, and an upload puts a CR before
// every LF.
enum class ConvertCRLF : bool { no, yes };

class SMBClient final {
public:
    explicit SMBClient(SmbParams params) : m_tree(std::make_shared<SmbTree>(std::move(params))) {}
    SMBClient(const SMBClient&) = delete;
    SMBClient& operator=(const SMBClient&) = delete;
    ~SMBClient() { disconnect(); }

    void connect() { m_tree->connect(); }
    // Leaves the share, which closes all its files. Never throws.
    void disconnect() { m_tree->disconnect(); }
    bool isConnected() const { return m_tree->isConnected(); }
    // Sets a deadline for all later waits for the server. It applies in addition to the time-outs.
    void setDeadline(Deadline deadline) { m_tree->getServer().setDeadline(deadline); }
    // Connects if need be, and returns the tree.
    SmbTree& getTree();

    // Files and pipes by their handles

    SmbFH openFile(std::string name, const SmbOpenParams& params);
    SmbFH openPipe(std::string name);
    SmbFH openPrintFile(std::string name);

    // Reads `size` bytes at `offset`. Returns fewer at the end of a file or of a message in a pipe.
    std::string read(const SmbFH& file, uint64_t offset, size_t size);
    void write(const SmbFH& file, uint64_t offset, std::string_view data);
    // Reads the next whole message from a pipe, however many requests that takes.
    std::string readMessage(const SmbFH& pipe);
    // Writes `request` into a pipe and returns the whole answer. `maxResponse` limits how many
    // bytes of the answer the first exchange brings; 0 is as many as the connection allows.
    std::string transaction(const SmbFH& pipe, std::string_view request, size_t maxResponse = 0);

    FileInfo queryFileInfo(const SmbFH& file, InfoLevel level);
    void setFileInfo(const SmbFH& file, const FileInfo& info);

    // Read and write a file's security descriptor, in SMB1 only. `securityInformation` selects the
    // parts to read, with the bits of `SecurityDescriptor::populated`. Writing sets the populated
    // parts of `descriptor`.
    SecurityDescriptor ntTransGetSecDesc(const SmbFH& file, uint32_t securityInformation);
    void ntTransSetSecDesc(const SmbFH& file, const SecurityDescriptor& descriptor);

    // Files by their paths

    FileInfo queryPathInfo(const std::string& path, InfoLevel level);
    void setPathInfo(const std::string& path, const FileInfo& info);
    void makeDirectory(const std::string& path);
    void removeDirectory(const std::string& path);
    void deleteFile(const std::string& path);
    // Fails when `to` exists. SMB1 renames hidden and system files only with these `attributes`.
    void renameFile(const std::string& from, const std::string& to, uint16_t attributes = 0);

    // Read and create links. Both need SMB1 and a server with the UNIX extensions.
    std::string readLink(const std::string& path, InfoLevel linkClass = InfoLevel::unixLink);
    void createLink(const std::string& path, const std::string& target,
                    InfoLevel linkClass = InfoLevel::unixLink);

    // Download and upload a whole file; an upload replaces the remote file. Both throw
    // SMBClientException when the local file can't be written or read, or when the remote file
    // shrinks meanwhile.
    void getRemoteFile(const std::string& remote, FILE* destination,
                       ConvertCRLF convert = ConvertCRLF::no);
    void putRemoteFile(const std::string& remote, FILE* source,
                       ConvertCRLF convert = ConvertCRLF::no);

private:
    // Sends one read request and appends the bytes to `data`. Returns true when the pipe has more
    // of the same message.
    bool readOnce(const SmbFH& file, uint64_t offset, size_t size, std::string& data);
    void readRestOfMessage(const SmbFH& pipe, std::string& message);

    // Returns the packet object in SMB1, and null in SMB2, which has no requests that name a path.
    const Smb1Packet* smb1Packet();
    const Smb1Packet& requireSmb1Packet();
    // Opens the file, sets the information and closes it.
    void setInfoByHandle(const std::string& path, const SmbOpenParams& params,
                         const FileInfo& info);

    const std::shared_ptr<SmbTree> m_tree;
    // Set once the server has refused to set information by path.
    bool m_setsInfoByHandle = false;
};

}  // namespace zorv
