// File-system paths by their components, and what is done to the files they name.
#pragma once

#include <sys/types.h>

#include <compare>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class Path final {
public:
    // Both slashes separate; one at the start makes the path absolute.
    Path(std::string_view text);
    Path(const std::string& text) : Path(std::string_view(text)) {}
    Path(const char* text) : Path(std::string_view(text)) {}
    Path(Path base, const Path& relative);

    // BadDataException when `relative` is absolute.
    void append(const Path& relative);

    // Without a separator at the end. Blanks become "_" unless they are kept.
    std::string toString(char separator = '/', bool keepBlanks = true) const;
    std::string toWindowsString() const { return toString('\\'); }

    bool empty() const { return !m_absolute && m_components.empty() && m_leaf.empty(); }
    // The path without its last element.
    Path parent() const;
    // The last element.
    std::string name() const;

    friend auto operator<=>(const Path& a, const Path& b) { return a.toString() <=> b.toString(); }
    friend bool operator==(const Path& a, const Path& b) { return a.toString() == b.toString(); }

    // What follows throws IOException on failure, and BadDataException for an empty path where one
    // can't be meant.

    // Links are followed.
    static bool exists(const Path& path);
    // NotFoundException when there is nothing.
    static bool isDirectory(const Path& path);
    static void changeOwner(const Path& path, uid_t user, gid_t group);
    static void changeMode(const Path& path, mode_t mode);
    // For the whole process. The path may be longer than the system takes at once.
    static void changeDirectory(const Path& path);
    static void rename(const Path& from, const Path& to);

    // Makes the directory and its missing parents, whatever the umask says. It must not exist.
    static void createDirectories(const Path& path, mode_t mode);
    // The same with an owner. Nothing in the new directories can be swapped by them while the
    // others are made.
    static void createOwnedDirectories(const Path& path, uid_t user, gid_t group, mode_t mode);

    // A link is removed itself, never followed. What isn't there is no error.
    static void remove(const Path& path, bool recursive = false);

private:
    std::vector<std::string> m_components;
    // Empty when the text ended with a separator.
    std::string m_leaf;
    bool m_absolute = false;
};

}  // namespace zorv
