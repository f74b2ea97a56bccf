/*
 * Turns the text of krb5.conf into a tree of entries and back, keeping the wording of each line so
 * that an edit touches nothing else. Sections, blocks and relations are all entries; a line that
 * is none of these has a text but no name. The parser passes one cursor down through sections and
 * nested blocks, and the writer walks the tree in the same order. Whether a text is valid is
 * decided by the Kerberos library, not by this parser.
 */
#include "base/kerberos/krb5_conf_text.h"

#include <profile.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/kerberos/memory_file.h"

namespace zorv {

namespace {

constexpr std::string_view BLANKS = " \t\r\v\f";

// Takes lines from the front of a text.
class Lines final {
public:
    // Keeps a view, so the text must outlive this object.
    explicit Lines(std::string_view text) : m_rest(text) {}

    bool atEnd() const { return m_rest.empty(); }
    std::string_view peek() const { return m_rest.substr(0, m_rest.find('\n')); }
    std::string take() {
        std::string line(peek());
        // Drops the line feed as well. The last line may have none, hence the limit: "a\nb" leaves
        // "b" and then nothing.
        m_rest.remove_prefix(std::min(line.size() + 1, m_rest.size()));
        return line;
    }

private:
    std::string_view m_rest;
};

char firstCharacter(std::string_view line) {
    const size_t start = line.find_first_not_of(BLANKS);
    return start == line.npos ? '\0' : line[start];
}

// "include FILE" or "includedir FOLDER", which the library heeds at the start of any line.
bool isInclusion(std::string_view line) {
    const std::string_view word = line.substr(0, line.find_first_of(BLANKS));
    return word == "include" || word == "includedir";
}

// The first equals sign divides the line, so "a = b = c" has the value "b = c". Comments,
// inclusions and names with a blank inside return early with an empty name, and so are written
// back untouched.
ConfEntry parseLine(std::string line) {
    ConfEntry entry;
    entry.text = std::move(line);
    const size_t equals = entry.text.find('=');
    if (equals == std::string::npos || isInclusion(entry.text) ||
        strchr(";#[}", firstCharacter(entry.text)))
        return entry;
    const std::string name = trim(entry.text.substr(0, equals));
    if (name.find_first_of(BLANKS) != std::string::npos) return entry;
    // An asterisk tells the library to look into no other file.
    entry.name = name.starts_with('*') ? name : substringBefore(name, "*");
    entry.value = trim(entry.text.substr(equals + 1));
    return entry;
}

// Parses entries up to the next section, or with `inBlock` up to the closing brace.
ConfEntries parseEntries(Lines& lines, bool inBlock) {
    ConfEntries entries;
    // Leaves the closing line to the caller. Inside a block a line with "[" is no end, and in a
    // section a stray "}" becomes an entry without a name.
    while (!lines.atEnd() && firstCharacter(lines.peek()) != (inBlock ? '}' : '[')) {
        ConfEntry entry = parseLine(lines.take());
        // The opening brace may stand on the next line. The library also accepts its absence at the
        // end of the file.
        if (!entry.name.empty() && entry.value.empty() &&
            (lines.atEnd() || firstCharacter(lines.peek()) == '{')) {
            // Both lines go into one text, so the brace is written back on a line of its own.
            entry.text += "\n" + (lines.atEnd() ? "{" : lines.take());
            entry.value = "{";
        }
        if (!entry.name.empty() && entry.value == "{") {
            entry.value.clear();
            entry.entries = parseEntries(lines, true);
            // A block cut off by the end of the text gets its brace here and is therefore written
            // back complete.
            entry.end = lines.atEnd() ? "}" : lines.take();
        }
        entries.push_back(std::move(entry));
    }
    return entries;
}

void appendText(std::string& text, const ConfEntries& entries) {
    for (const ConfEntry& entry : entries) {
        text += entry.text + "\n";
        appendText(text, entry.entries);
        if (entry.isBlock()) text += entry.end + "\n";
    }
}

}  // namespace

ConfEntry ConfEntry::section(const std::string& name) {
    return {.name = name, .text = "[" + name + "]"};
}

ConfEntry ConfEntry::relation(const std::string& name, const std::string& value) {
    return {.name = name, .value = value, .text = " " + name + " = " + value};
}

ConfEntry ConfEntry::block(const std::string& name, ConfEntries entries) {
    return {.name = name, .text = name + " = {", .entries = std::move(entries), .end = "}"};
}

// Blank lines count as comments too, so they are kept along with them.
bool ConfEntry::isComment() const {
    const char first = firstCharacter(text);
    return first == '#' || first == ';' || first == '\0';
}

void ConfEntry::setValue(const std::string& newValue) {
    if (newValue == value) return;
    // Keeps the spacing before the value: "a=OLD" becomes "a=NEW". With an empty value nothing is
    // found after the equals sign, and the new one is appended.
    const size_t start = text.find_first_not_of(BLANKS, text.find('=') + 1);
    text.replace(std::min(start, text.size()), std::string::npos, newValue);
    value = newValue;
}

ConfEntries parseKrb5Conf(std::string_view text) {
    Lines lines(text);
    ConfEntries conf;
    // The library skips all before the first line that opens a section.
    while (!lines.atEnd() && !lines.peek().starts_with('[')) conf.push_back({.text = lines.take()});
    while (!lines.atEnd()) {
        ConfEntry section{.text = lines.take()};
        const std::string header = substringBefore(section.text, "]");
        // The header may be indented, since parseEntries() also stops at "  [realms]"; the name is
        // "realms" either way.
        section.name = header.substr(header.find('[') + 1);
        section.entries = parseEntries(lines, false);
        conf.push_back(std::move(section));
    }
    return conf;
}

std::string krb5ConfText(const ConfEntries& entries) {
    std::string text;
    appendText(text, entries);
    return text;
}

bool isMalformedKrb5Conf(const std::string& text) {
    std::string ownText;
    // Inclusions are left out so that the verdict depends on this text and not on other files.
    for (const std::string& line : splitChar(text, '\n'))
        if (!isInclusion(line)) ownText += line + "\n";
    // The library reads from a path, and a file in memory provides one without touching the disk.
    const Descriptor copy = makeMemoryFile("krb5.conf");
    if (write(copy, ownText.data(), ownText.size()) != std::ssize(ownText))
        throwSystemError("cannot copy krb5.conf");
    profile_t profile = nullptr;
    const long code = profile_init_path(pathOfDescriptor(copy).c_str(), &profile);
    // Frees the profile without writing anything back. After a failure there is none to free.
    if (!code) profile_abandon(profile);
    return code != 0;
}

}  // namespace zorv
