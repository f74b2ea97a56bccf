// Changing a file in one step: readers see the old content or the new one, and so does whoever
// comes after a crash or a full disk.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

class FileReplacement final {
public:
    struct Attributes {
        mode_t mode = 0600;
        // -1 keeps the caller's.
        uid_t owner = static_cast<uid_t>(-1);
        gid_t group = static_cast<gid_t>(-1);
        // SELinux context; empty takes over that of the file that is replaced.
        std::string label{};
    };

    // The attributes that the file at `path` has now, links followed; `otherwise` when there is
    // none.
    static Attributes attributesOf(const std::string& path, const Attributes& otherwise);

    FileReplacement() = default;
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;
    // Removes what was not committed.
    ~FileReplacement();

    // Each step returns 0 or an errno value; after a failure the file at `path` is as it was,
    // unless the disk failed in the last moment, while the rename was written. `open` makes an
    // empty temporary file beside `path`, already with its attributes. Its name is `path`, `mark`,
    // "." and six characters; the mark is for whoever cleans up after a crash.
    int open(const std::string& path, const Attributes& attributes, std::string_view mark = {});
    int write(std::string_view bytes);
    // Writes to the disk and renames. With `overwrite` false, EEXIST when `path` exists.
    int commit(bool overwrite = true);

    // The temporary file, for libraries that write by themselves. Valid after `open`.
    int descriptor() const { return m_descriptor; }
    const std::string& temporaryPath() const { return m_temporary; }

private:
    void discard();

    std::string m_path;
    std::string m_temporary;
    int m_descriptor = -1;
};

// The three steps at once. Returns 0 or an errno value.
int replaceFile(const std::string& path, std::string_view bytes,
                const FileReplacement::Attributes& attributes);

// Removes a file, also from the disk. One that isn't there is no error. Returns 0 or an errno value.
int removeFile(const std::string& path);
