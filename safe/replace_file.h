// Replaces a file atomically: readers see either the old or the new content, even after a crash or
// with a full disk.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

class FileReplacement final {
public:
    struct Attributes {
        mode_t mode = 0600;
        // With -1 the file belongs to the calling process's user, or group.
        uid_t owner = static_cast<uid_t>(-1);
        gid_t group = static_cast<gid_t>(-1);
        // The SELinux context. When it is empty, the file gets that of the file that it replaces.
        std::string label{};
    };

    // The current attributes of the file at `path`, following links; `otherwise` when there is no
    // such file.
    static Attributes attributesOf(const std::string& path, const Attributes& otherwise);

    FileReplacement() = default;
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;
    // Removes the temporary file unless it was committed.
    ~FileReplacement();

    // The steps are `open`, `write` and `commit`. Each returns 0 or an errno value. After a failure
    // the file at `path` is unchanged, unless only the final sync of its directory failed.
    //
    // `open` creates an empty temporary file with the attributes. Its name is `path` + `mark` + "."
    // + six random characters; the mark helps to find such files after a crash.
    int open(const std::string& path, const Attributes& attributes, std::string_view mark = {});
    int write(std::string_view bytes);
    // Syncs the temporary file and renames it to `path`. Without `overwrite`, fails with EEXIST
    // when `path` exists.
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

// Replaces the file at `path` with `bytes` through a FileReplacement. Returns 0 or an errno value.
int replaceFile(const std::string& path, std::string_view bytes,
                const FileReplacement::Attributes& attributes);

// Removes a file and syncs its directory. A missing file is no error. Returns 0 or an errno value.
int removeFile(const std::string& path);
