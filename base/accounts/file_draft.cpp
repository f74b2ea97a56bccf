/*
 * Sorts old lines and managed entries into three groups, and `commit` writes them as host lines,
 * managed lines and last lines.
 */
#include "base/accounts/file_draft.h"

namespace zorv {

void FileDraft::drop(const AccountLine& line) {
    m_handled.insert(line.name());
    m_changed = true;
}

// The line is stored even if it doesn't differ, because any other change rewrites the whole file.
void FileDraft::replace(const AccountLine& line, Shredder managedLine, bool differs) {
    m_handled.insert(line.name());
    m_managedLines.push_back(std::move(managedLine));
    m_changed |= differs;
}

void FileDraft::append(Shredder managedLine) {
    m_managedLines.push_back(std::move(managedLine));
    m_changed = true;
}

bool FileDraft::commit() const {
    if (!m_changed) return false;
    std::vector<std::string_view> lines = m_hostLines;
    lines.insert(lines.end(), m_managedLines.begin(), m_managedLines.end());
    lines.insert(lines.end(), m_lastLines.begin(), m_lastLines.end());
    m_file.replaceBy(lines);
    // `replaceBy` throws on failure, so no event is recorded for an unwritten change.
    for (const Event& event : m_events) recordAccountEvent(event.id, event.name);
    return true;
}

}  // namespace zorv
