// Parses krb5.conf into a tree by the Kerberos library's rules, and turns the tree back into text.
// Lines that were not changed come out exactly as they went in. A relation is a "name = value"
// line, and a block is "name = { ... }".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// A line, or a section or block with all that is in it.
struct ConfEntry {
    // The name of the section, block or relation. Empty for comments, blank lines, directives and
    // malformed lines.
    std::string name{};
    // The value of a relation, including its quotes.
    std::string value{};
    // The whole line; for a section or block, its opening line.
    std::string text{};
    std::vector<ConfEntry> entries{};
    // The closing line of a block; empty for other entries.
    std::string end{};

    static ConfEntry section(const std::string& name);
    static ConfEntry relation(const std::string& name, const std::string& value);
    static ConfEntry block(const std::string& name, std::vector<ConfEntry> entries);

    bool isBlock() const { return !end.empty(); }
    // Whether the entry is a comment or a blank line.
    bool isComment() const;
    bool isRelation(std::string_view wanted) const { return name == wanted && !isBlock(); }
    // Changes a relation's value and keeps its indentation and spacing.
    void setValue(const std::string& newValue);
};
using ConfEntries = std::vector<ConfEntry>;

// Returns the lines before the first section, followed by the sections. A section can occur several
// times.
ConfEntries parseKrb5Conf(std::string_view text);
std::string krb5ConfText(const ConfEntries& entries);

// Whether the Kerberos library would refuse a file with this text. Included files are not checked.
// Throws SystemException when the test can't be made.
bool isMalformedKrb5Conf(const std::string& text);

}  // namespace zorv
