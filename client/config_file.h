// Helpers shared by the two configuration readers, properties.h and properties2.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Reads the whole file at `path` into `content` and returns a SecureOpenResult. `relaxed` holds the
// SecureOpenRelax flags of the checks to skip; with 0 the file must be one that only root can
// change.
int readFile(const std::string& path, int relaxed, std::string& content);

// Reads the join variable `name` (JOINNAME, SITE, DOMAIN or ZONE) from its setting file into
// `value`. `value` is left empty when `name` is no join variable or the file is missing. Returns
// false after a read error.
bool readJoinVariable(std::string_view name, std::optional<std::string>& value);
// Returns the value of the first "CN=" in a zone's distinguished name, or nothing without a "CN=".
std::optional<std::string> zoneNameOf(std::string_view distinguishedName);

// Removes the text up to the first `separator`, and the separator, from the front of `rest` and
// returns that text. Takes all of `rest` when it holds no separator.
std::string_view takeUntil(std::string_view& rest, char separator);

std::string_view withoutLeadingSpace(std::string_view text);
// Returns `text` without the white space at both ends.
std::string_view trimmed(std::string_view text);

// Returns the length in seconds of the time unit s, m, h, d, w, M or y, and 0 for any other letter.
int64_t TimePropertyFactor(char unit);

// Returns whether `c` separates the items of a list: a comma or white space.
bool isListSeparator(char c);

// Returns the character that a backslash followed by `letter` stands for: a control character for
// f, n, r, t and v, and otherwise `letter` itself.
char ProcessEscape(char letter);
