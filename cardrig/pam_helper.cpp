#include "cardrig/pam_helper.h"

#include <algorithm>
#include <cstdio>
#include <span>
#include <utility>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/selinux.h"
#include "base/foundation/text.h"
#include "safe/replace_file.h"

namespace smartcard {
namespace {

using namespace zorv;
using Lines = std::vector<std::string>;

LogCategory logger("redhat.pamhelper");

std::optional<Lines> readLines(const std::string& path) {
    try {
        const std::string content = readFile(path);
        Lines lines;
        for (size_t start = 0; start < content.size(); start += lines.back().size() + 1)
            lines.push_back(content.substr(start, content.find('\n', start) - start));
        return lines;
    } catch (const SystemException&) {
        return std::nullopt;
    }
}

// Walks over the rules of a file. When `copy` is given, the lines that are skipped are appended to
// it.
class RuleCursor final {
public:
    explicit RuleCursor(const Lines& lines, Lines* copy = nullptr) : m_rest(lines), m_copy(copy) {}

    // Takes the next rule that `isWanted`; nothing when the file ends first.
    template <class IsWanted>
    std::optional<PAMLine> find(IsWanted isWanted) {
        while (!m_rest.empty()) {
            const std::string line = trim(m_rest.front());
            m_rest = m_rest.subspan(1);
            if (isRuleLine(line) && isWanted(PAMLine(line))) return PAMLine(line);
            if (m_copy) m_copy->push_back(line);
        }
        return std::nullopt;
    }
    bool find(const PAMLine& rule) {
        return find([&](const PAMLine& line) { return line == rule; }).has_value();
    }
    // Takes the next rule, and tells whether it is `rule`.
    bool nextIs(const PAMLine& rule) {
        return find([](const PAMLine&) { return true; }) == rule;
    }
    std::span<const std::string> rest() const { return m_rest; }

private:
    std::span<const std::string> m_rest;
    Lines* m_copy;
};

// Only the first occurrence of the block's first rule is tried.
bool contains(RuleCursor& cursor, const PAMBlob& blob) {
    const std::vector<PAMLine> rules = blob.rules();
    return cursor.find(rules.front()) &&
           std::all_of(rules.begin() + 1, rules.end(),
                       [&](const PAMLine& rule) { return cursor.nextIs(rule); });
}

void addWithMarkers(Lines& lines, const PAMBlob& blob) {
    for (const PAMLine& rule : blob.rules())
        lines.push_back(rule.print() + "\t" + std::string(PAM_MARKER));
}

bool isMarkedRule(const std::string& line) {
    return isRuleLine(line) && line.find(PAM_MARKER) != std::string::npos;
}

// Takes the block out, and adds `stockLine` to `output` in its anchor's place. Returns false when
// only a part of the block is there.
bool revert(RuleCursor& cursor, const PAMBlob& blob, const std::string* stockLine, Lines& output) {
    const std::vector<PAMLine> rules = blob.rules();
    const std::span<const std::string> ahead = cursor.rest();
    if (!cursor.find(rules.front())) return std::ranges::none_of(ahead, isMarkedRule);
    for (size_t i = 0; i < rules.size(); ++i) {
        if (i > 0 && !cursor.nextIs(rules[i])) return false;
        if (i == blob.before.size() && stockLine) output.push_back(*stockLine);
    }
    return true;
}

}  // namespace

std::vector<PAMLine> PAMBlob::rules() const {
    std::vector<PAMLine> all = before;
    all.push_back(anchor);
    all.insert(all.end(), after.begin(), after.end());
    return all;
}

bool StockLine::matches(PAMLine candidate) const {
    if (anyControl) candidate.control = rule.control;
    return candidate == rule;
}

PAMHelper::PAMHelper(std::string path, std::vector<StockLine> stockLines,
                     std::vector<PAMBlob> blobs)
    : m_path(std::move(path)), m_stockLines(std::move(stockLines)), m_blobs(std::move(blobs)) {}

PamStatus PAMHelper::statusOf(const Lines& lines) const {
    RuleCursor blocks(lines), stock(lines);
    if (std::ranges::all_of(m_blobs, [&](const PAMBlob& blob) { return contains(blocks, blob); }))
        return PamStatus::enabled;
    if (m_stockLines.empty()) return PamStatus::disabled;
    const bool isStock = stock.find([&](const PAMLine& line) {
        return m_stockLines.front().matches(line);
    }) && std::all_of(m_stockLines.begin() + 1, m_stockLines.end(),
                      [&](const StockLine& line) { return stock.nextIs(line.rule); });
    return isStock ? PamStatus::disabled : PamStatus::inconsistent;
}

PamStatus PAMHelper::doStatus() const {
    const std::optional<Lines> lines = readLines(m_path);
    return lines ? statusOf(*lines) : PamStatus::unreadable;
}

PamStatus PAMHelper::doTempStatus() const {
    return m_staged ? statusOf(*m_staged) : PamStatus::unreadable;
}

Lines PAMHelper::withBlocksAtStockLines(const Lines& lines) const {
    Lines output;
    RuleCursor cursor(lines, &output);
    for (size_t i = 0; i < m_blobs.size(); ++i) {
        auto found =
            cursor.find([&](const PAMLine& line) { return m_stockLines[i].matches(line); });
        if (!found) break;
        found->apply(m_blobs[i].anchor);
        addWithMarkers(output, {m_blobs[i].before, *found, m_blobs[i].after});
    }
    output.insert(output.end(), cursor.rest().begin(), cursor.rest().end());
    return output;
}

Lines PAMHelper::withBlocksAtTop(const Lines& lines) const {
    const auto afterComments = std::ranges::find_if_not(lines, isCommentLine);
    Lines output(lines.begin(), afterComments);
    for (const PAMBlob& blob : m_blobs) addWithMarkers(output, blob);
    output.insert(output.end(), afterComments, lines.end());
    return output;
}

// Returns the stock lines as the file had them, with their own controls and comments. A line that
// the backup doesn't have is taken from the table.
Lines PAMHelper::replacedLines() const {
    const Lines backup = readLines(backupPath()).value_or(Lines());
    Lines replaced;
    auto next = backup.begin();
    for (const StockLine& stock : m_stockLines) {
        next = std::find_if(next, backup.end(), [&](const std::string& line) {
            return isRuleLine(line) && !isMarkedRule(line) && stock.matches(PAMLine(line));
        });
        replaced.push_back(next == backup.end() ? stock.rule.print() : *next++);
    }
    return replaced;
}

std::optional<Lines> PAMHelper::withoutBlocks(const Lines& lines) const {
    const Lines replaced = replacedLines();
    Lines output;
    RuleCursor cursor(lines, &output);
    for (size_t i = 0; i < m_blobs.size(); ++i) {
        if (revert(cursor, m_blobs[i], replaced.empty() ? nullptr : &replaced[i], output)) continue;
        fprintf(stderr, "%s holds only a part of the smart card rules, and is left as it is\n",
                m_path.c_str());
        return std::nullopt;
    }
    for (const std::string& line : cursor.rest())
        if (line.find(PAM_MARKER) == std::string::npos) output.push_back(line);
    return output;
}

bool PAMHelper::changeStatus(bool enable) {
    discardTempChanges();
    const std::optional<Lines> lines = readLines(m_path);
    if (!lines) return false;
    if (!enable)
        m_staged = withoutBlocks(*lines);
    else
        m_staged = m_stockLines.empty() ? withBlocksAtTop(*lines) : withBlocksAtStockLines(*lines);
    return m_staged.has_value();
}

bool PAMHelper::writeChanges(bool enable) {
    const std::optional<Lines> staged = std::exchange(m_staged, std::nullopt);
    if (!staged) return false;
    try {
        if (enable) writeFile(backupPath(), readFile(m_path), 0644);
    } catch (const SystemException&) {
        fputs("Error - could not create backup PAM configuration file\n", stderr);
    }
    try {
        writeFile(m_path, staged->empty() ? "" : joinStrings(*staged, "\n") + "\n");
    } catch (const SystemException& e) {
        fprintf(stderr, "%s\n", e.what());
        return false;
    }
    RestoreFileSELinuxLabel(m_path);
    if (!enable) removeFile(backupPath());
    return true;
}

void dumpPamConf(const std::string& path, const char* title) {
    const std::optional<Lines> lines = readLines(path);
    if (!lines) return;
    LOG(logger, DEBUG, "%s", title);
    LOG(logger, DEBUG, "======= Begin =======");
    for (const std::string& line : *lines) LOG(logger, DEBUG, "%s", line.c_str());
    LOG(logger, DEBUG, "======= End =======");
}

}  // namespace smartcard
