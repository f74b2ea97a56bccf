// The text of krb5.conf, taken apart as the Kerberos library reads it. What isn't changed is put
// together again as it was.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// A line, or a section or block with all that is in it.
struct ConfEntry {
    // Empty for comments, blank lines, directives, and whatever the library doesn't understand.
    std::string name{};
    // What a relation sets, quotes included.
    std::string value{};
    // The line, or what opens the section or block.
    std::string text{};
    std::vector<ConfEntry> entries{};
    // What closes a block.
    std::string end{};

    static ConfEntry section(const std::string& name);
    static ConfEntry relation(const std::string& name, const std::string& value);
    static ConfEntry block(const std::string& name, std::vector<ConfEntry> entries);

    bool isBlock() const { return !end.empty(); }
    // A comment or a blank line.
    bool isComment() const;
    bool isRelation(std::string_view wanted) const { return name == wanted && !isBlock(); }
    // Leaves the rest of the relation's line as it is.
    void setValue(const std::string& newValue);
};
using ConfEntries = std::vector<ConfEntry>;

// The sections, after what stands before the first one. A section can occur several times.
ConfEntries parseKrb5Conf(std::string_view text);
std::string krb5ConfText(const ConfEntries& entries);

// Whether the library refuses such a file, apart from those that it includes. Throws
// SystemException when that can't be tried.
bool isMalformedKrb5Conf(const std::string& text);

}  // namespace zorv
