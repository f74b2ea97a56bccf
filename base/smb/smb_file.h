// An open file, directory, named pipe or print job on a share. It is closed at the end of its
// scope, and may outlive the client that opened it.
#pragma once

#include <iosfwd>
#include <memory>
#include <string>

#include "base/smb/smb_tree.h"
#include "base/smb/smb_types.h"

namespace zorv {

class SmbFH final {
public:
    // Opens the file on the tree, which is connected first if need be. Throws SMBException when the
    // server refuses.
    SmbFH(std::shared_ptr<SmbTree> tree, std::string filename, const SmbOpenParams& params);
    SmbFH(SmbFH&&) = default;
    ~SmbFH();

    // Whether the handle is usable: it was not closed, and its tree is still connected.
    bool isOpen() const;
    // Closes the file. Throws when the server reports an error, such as a failure of the last
    // writes; the handle is closed all the same.
    void close();
    // Closes the file if it is open, and opens it again in the same way.
    void reopen();

    // The file's id, to put into a request. Throws SMBClientException when the file is not open.
    const SmbFileId& id() const;
    // What the server said about the file when it opened it.
    const SmbOpenResult& openResult() const { return m_result; }

    void dump(std::ostream& out) const;

private:
    std::shared_ptr<SmbTree> m_tree;
    std::string m_filename;
    SmbOpenParams m_params;
    SmbOpenResult m_result;
    // The tree's `generation` at the time when the file was opened.
    unsigned m_generation = 0;
};

// Formats a file id for the log: "4001" for SMB1, "12:ab" for SMB2, and "0" for no file.
std::string handleToString(const SmbFileId& id);

}  // namespace zorv
