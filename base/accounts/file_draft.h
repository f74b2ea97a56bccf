// The next content of one account file, and the events that it would make true.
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

    // Each line of the file goes to one of these four.
    void keep(const AccountLine& line) { m_hostLines.push_back(line.text); }
    // Keeps the line, but behind the managed entries.
    void keepBehind(const AccountLine& line) { m_lastLines.push_back(line.text); }
    void drop(const AccountLine& line);
    // Unless the line `differs` from the old one, the file isn't rewritten for its sake.
    void replace(const AccountLine& line, Shredder managedLine, bool differs);
    // After all lines of the file: the entry of an account that it lacked.
    void append(Shredder managedLine);

    // Whether a line of this name was dropped or replaced.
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
