// Collects the new content of one account file, and the audit events to record once it is written.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "base/accounts/account_file.h"
#include "base/accounts/events.h"

namespace zorv {

class FileDraft final {
public:
    struct Event {
        AccountEvent id;
        std::string name;
    };

    explicit FileDraft(const AccountFileText& file) : m_file(file) {}

    // Pass each line of the old file to exactly one of `keep`, `keepBehind`, `drop` and `replace`.
    void keep(const AccountLine& line) { m_hostLines.push_back(line.text); }
    // Keeps the line, but moves it after the managed entries.
    void keepBehind(const AccountLine& line) { m_lastLines.push_back(line.text); }
    void drop(const AccountLine& line);
    // Replaces the line by a managed entry. This causes a rewrite only if `differs` is true.
    void replace(const AccountLine& line, Shredder managedLine, bool differs);
    // Adds the entry of an account that the file lacked. Call it after all old lines are handled.
    void append(Shredder managedLine);

    // Returns whether a line with this name was dropped or replaced.
    bool hasHandled(std::string_view name) const { return m_handled.contains(name); }
    const std::vector<std::string_view>& hostLines() const { return m_hostLines; }

    void note(AccountEvent id, std::string_view name) {
        m_events.push_back({id, std::string(name)});
    }
    const std::vector<Event>& events() const { return m_events; }

    // Writes the file if anything has changed, and then records the events. Returns whether it
    // wrote. Throws SystemException.
    bool commit() const;

private:
    const AccountFileText& m_file;
    std::vector<std::string_view> m_hostLines;
    std::vector<Shredder> m_managedLines;
    std::vector<std::string_view> m_lastLines;
    std::unordered_set<std::string_view> m_handled;
    std::vector<Event> m_events;
    bool m_changed = false;
};

}  // namespace zorv
