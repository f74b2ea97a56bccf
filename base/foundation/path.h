// A file-system path, split into its components, and operations on the file that it names.
#pragma once

#include <sys/types.h>

#include <compare>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class Path final {
public:
    // Both "/" and "\" separate components. Only a leading "/" makes the path absolute.
    Path(std::string_view text);
    Path(const std::string& text) : Path(std::string_view(text)) {}
    Path(const char* text) : Path(std::string_view(text)) {}
    Path(Path base, const Path& relative);

    // Adds the components of `relative` to this path. Throws BadDataException when `relative` is
    // absolute.
    void append(const Path& relative);

    // The path as text, without a separator at its end. Blanks become "_" unless `keepBlanks` is
    // set.
    std::string toString(char separator = '/', bool keepBlanks = true) const;
    std::string toWindowsString() const { return toString('\\'); }

    bool empty() const { return !m_absolute && m_components.empty() && m_leaf.empty(); }
    // The path without its last element.
    Path parent() const;
    // The last element.
    std::string name() const;

    friend auto operator<=>(const Path& a, const Path& b) { return a.toString() <=> b.toString(); }
    friend bool operator==(const Path& a, const Path& b) { return a.toString() == b.toString(); }

    // The operations below throw IOException when a system call fails. `isDirectory`, `rename`,
    // `remove` and the two that create directories throw BadDataException for an empty path.

    // Whether there is a file or directory at `path`, following links. Never throws.
    static bool exists(const Path& path);
    // Follows links. Throws NotFoundException when nothing exists at `path`.
    static bool isDirectory(const Path& path);
    static void changeOwner(const Path& path, uid_t user, gid_t group);
    static void changeMode(const Path& path, mode_t mode);
    // Changes the working directory of the whole process. The path may be longer than PATH_MAX.
    static void changeDirectory(const Path& path);
    static void rename(const Path& from, const Path& to);

    // Creates the directory and its missing parents with exactly `mode`, whatever the umask is.
    // Fails when the directory exists already.
    static void createDirectories(const Path& path, mode_t mode);
    // Like `createDirectories`, and gives the new directories to `user` and `group`. They change
    // owner only after all are created, so that the user can't replace one with a link meanwhile.
    static void createOwnedDirectories(const Path& path, uid_t user, gid_t group, mode_t mode);

    // Removes a file or a directory; with `recursive`, also the directory's content. A link is
    // removed itself, never followed. A missing path is no error.
    static void remove(const Path& path, bool recursive = false);

private:
    std::vector<std::string> m_components;
    // The last element; empty when the text ended with a separator.
    std::string m_leaf;
    bool m_absolute = false;
};

}  // namespace zorv
