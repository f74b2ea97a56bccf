// What the two configuration readers have in common.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The whole content. Returns a SecureOpenResult; `relaxed` is what safe/secure_open.h accepts.
int readFile(const std::string& path, int relaxed, std::string& content);

// What the host was joined as: JOINNAME, SITE, DOMAIN or ZONE, as the join left it in its setting
// file. Nothing for another name or when there is no such file; false when it can't be read.
bool readJoinVariable(std::string_view name, std::optional<std::string>& value);
// The zone's name out of its distinguished name; nothing when it is none.
std::optional<std::string> zoneNameOf(std::string_view distinguishedName);

// Removes the text up to the first `separator`, and the separator, from the front of `rest` and
// returns that text. Takes all of `rest` when it holds no separator.
std::string_view takeUntil(std::string_view& rest, char separator);

std::string_view withoutLeadingSpace(std::string_view text);
// Returns `text` without the white space at both ends.
std::string_view trimmed(std::string_view text);

// Seconds for the unit letters s, m, h, d, w, M and y; 0 for others.
int64_t TimePropertyFactor(char unit);

// Whether the character stands between the items of a list.
bool isListSeparator(char c);

// What a letter behind a backslash stands for: f, n, r, t, v a control character, others
// themselves.
char ProcessEscape(char letter);
