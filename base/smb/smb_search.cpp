#include "base/smb/smb_search.h"

#include "base/smb/nt_status.h"

namespace zorv {

SMBSrchList::SMBSrchList(SMBClient& client, std::string directory, std::string pattern,
                         uint16_t attributes, InfoLevel level)
    : m_client(client),
      m_params{std::move(directory), pattern.empty() ? "*" : std::move(pattern), attributes,
               level} {
    if (client.getTree().packet().getVersion() != 1)
        m_directory.emplace(
            client.openFile(m_params.directory,
                            {.desiredAccess = smb::FILE_READ_DATA | smb::FILE_READ_ATTRIBUTES}));
    searchExchange();
}

void SMBSrchList::searchExchange() {
    SmbTree& tree = m_client.getTree();
    if (m_directory) m_params.dirHandle = m_directory->id();
    SmbResponse response = tree.pktExchange(tree.packet().queryDirectory(m_params),
                                            {ntstatus::NO_MORE_FILES, ntstatus::NO_SUCH_FILE});
    m_batch = response.header.status == ntstatus::SUCCESS
                  ? tree.packet().processQueryDirectory(response.message, m_params)
                  : std::vector<std::string>();
    m_taken = 0;
    if (m_batch.empty()) m_params.endOfSearch = true;
}

std::optional<FileInfo> SMBSrchList::next() {
    if (m_taken == m_batch.size() && !m_params.endOfSearch) searchExchange();
    if (m_taken == m_batch.size()) return std::nullopt;
    FileInfo entry(m_params.infoLevel);
    entry.unmarshal(m_batch[m_taken++]);
    m_params.resumeName = entry.fileName;
    m_params.resumeKey = entry.fileIndex;
    return entry;
}

}  // namespace zorv
