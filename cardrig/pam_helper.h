// Edits one PAM service file. Enabling smart-card logon replaces some of the file's stock rules by
// blocks of rules, and disabling restores the stock rules.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cardrig/pam_line.h"

namespace smartcard {

// The state of a PAM file. The first three values are also exit statuses.
enum class PamStatus : int {
    enabled = 0,         // every block is there
    disabled = 112,      // a block is missing, and the stock rules are as expected
    inconsistent = 113,  // a block is missing, and they are not
    unreadable = -6,
};

// A block of consecutive rules, as it stands in an enabled file.
struct PAMBlob {
    std::vector<PAMLine> before;
    // The rule that takes the place of the stock rule.
    PAMLine anchor;
    std::vector<PAMLine> after{};

    std::vector<PAMLine> rules() const;
};

struct StockLine {
    PAMLine rule;
    // Whether the rule matches whatever its control field is in the file.
    bool anyControl = false;

    bool matches(PAMLine candidate) const;
};

class PAMHelper final {
public:
    // `blobs[i]` replaces `stockLines[i]`. When `stockLines` is empty, the blocks go to the top of
    // the file.
    PAMHelper(std::string path, std::vector<StockLine> stockLines, std::vector<PAMBlob> blobs);

    const std::string& path() const { return m_path; }
    PamStatus doStatus() const;

    // Prepares the changed content in memory. Returns false when the file can't be read or, when
    // disabling, holds only a part of a block.
    bool changeStatus(bool enable);
    // The status of the prepared content; `unreadable` when no content is prepared.
    PamStatus doTempStatus() const;
    // Replaces the file by the prepared content in one step. Enabling leaves the old content in a
    // backup beside it, which disabling removes. Returns false, with the file as it was, on
    // failure.
    bool writeChanges(bool enable);
    void discardTempChanges() { m_staged.reset(); }

private:
    using Lines = std::vector<std::string>;

    std::string backupPath() const { return m_path + ".cardrig-bak"; }
    Lines replacedLines() const;
    PamStatus statusOf(const Lines& lines) const;
    Lines withBlocksAtStockLines(const Lines& lines) const;
    Lines withBlocksAtTop(const Lines& lines) const;
    std::optional<Lines> withoutBlocks(const Lines& lines) const;

    std::string m_path;
    std::vector<StockLine> m_stockLines;
    std::vector<PAMBlob> m_blobs;
    std::optional<Lines> m_staged;
};

// Logs the file's lines at DEBUG, below `title`.
void dumpPamConf(const std::string& path, const char* title);

}  // namespace smartcard
