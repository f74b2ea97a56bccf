// Lists a directory of a share, one batch of entries after the other.
//
//   SMBSrchList search(client, "Policies", "*");
//   while (const auto entry = search.next()) use(entry->fileName);
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/smb/smb_client.h"

namespace zorv {

// Must not outlive its client, and throws what that does.
class SMBSrchList final {
public:
    // Hidden files, system files and directories, which SMB1 lists only when it is asked to.
    static constexpr uint16_t ALL_ATTRIBUTES = 0x16;

    // Fetches the first batch. An empty pattern is "*"; `level` is `bothDirectory` or
    // `unixDirectory`.
    SMBSrchList(SMBClient& client, std::string directory, std::string pattern,
                uint16_t attributes = ALL_ATTRIBUTES, InfoLevel level = InfoLevel::bothDirectory);

    // Returns the next entry, or nothing after the last entry.
    std::optional<FileInfo> next();

private:
    void searchExchange();

    SMBClient& m_client;
    SmbSearchParams m_params;
    std::optional<SmbFH> m_directory;
    std::vector<std::string> m_batch;
    size_t m_taken = 0;
};

}  // namespace zorv
