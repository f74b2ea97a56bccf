// A client of one share of an SMB server, in SMB1, SMB 2.0.2 or SMB 3.0. It connects when it is
// first used, and belongs to one thread at a time.
//
//   SMBClient client({.server = "dc1.corp.test", .share = "IPC$"});
//   const SmbFH pipe = client.openPipe("\\NetLogon");
//   const std::string answer = client.transaction(pipe, request);
//
// SMBException says that the server has refused one request. After a failure of the network, or an
// answer that can't be trusted, all further calls throw: the owner makes a new client then.
// Paths are UTF-8, relative to the share, with backslashes.
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "base/smb/smb_file.h"
#include "base/system/security_descriptor.h"

namespace zorv {

class Smb1Packet;

// Whether a transfer drops every CR on the way here, and puts one before every LF on the way there.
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
    // The end of all waits for the server from now on, whatever the time-outs still allow.
    void setDeadline(Deadline deadline) { m_tree->getServer().setDeadline(deadline); }
    // The connected tree.
    SmbTree& getTree();

    // Files and pipes by their handles

    SmbFH openFile(std::string name, const SmbOpenParams& params);
    SmbFH openPipe(std::string name);
    SmbFH openPrintFile(std::string name);

    // Returns less than `size` bytes at the end of a file, or of a message in a pipe.
    std::string read(const SmbFH& file, uint64_t offset, size_t size);
    void write(const SmbFH& file, uint64_t offset, std::string_view data);
    // The next message in a pipe, however many reads that takes.
    std::string readMessage(const SmbFH& pipe);
    // Writes a message into a pipe and returns the whole answer. `maxResponse` is how much of that
    // the first exchange may bring; 0 is as much as it can.
    std::string transaction(const SmbFH& pipe, std::string_view request, size_t maxResponse = 0);

    FileInfo queryFileInfo(const SmbFH& file, InfoLevel level);
    void setFileInfo(const SmbFH& file, const FileInfo& info);

    // Only in SMB1. `securityInformation` has the bits of `SecurityDescriptor::populated`, and the
    // parts that are populated are the ones that are set.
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

    // Only in SMB1, with a server that has the UNIX extensions.
    std::string readLink(const std::string& path, InfoLevel linkClass = InfoLevel::unixLink);
    void createLink(const std::string& path, const std::string& target,
                    InfoLevel linkClass = InfoLevel::unixLink);

    // Copy a whole file; an upload replaces the remote one. They throw SMBClientException when the
    // local file can't be written or read, or when the remote one shrinks meanwhile.
    void getRemoteFile(const std::string& remote, FILE* destination,
                       ConvertCRLF convert = ConvertCRLF::no);
    void putRemoteFile(const std::string& remote, FILE* source,
                       ConvertCRLF convert = ConvertCRLF::no);

private:
    // Appends what one request brings to `data`. True when the pipe has more of the same message.
    bool readOnce(const SmbFH& file, uint64_t offset, size_t size, std::string& data);
    void readRestOfMessage(const SmbFH& pipe, std::string& message);

    // Null in SMB2, which has no requests that name a path.
    const Smb1Packet* smb1Packet();
    const Smb1Packet& requireSmb1Packet();
    // Opens the file, sets the information and closes it.
    void setInfoByHandle(const std::string& path, const SmbOpenParams& params,
                         const FileInfo& info);

    const std::shared_ptr<SmbTree> m_tree;
    // The server has refused to set information by path.
    bool m_setsInfoByHandle = false;
};

}  // namespace zorv
