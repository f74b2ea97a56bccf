// Rewriting files that belong to the operating system. A file is replaced in one step and keeps its
// mode, owner and label; what it held before is kept beside it as a backup.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/host/config_lines.h"

namespace zorv {

// Ends the name of a backup.
inline constexpr std::string_view BACKUP_SUFFIX = ".pre_vxq";
// Ends the name of the edited copy of a PAM file that is reached through a link.
inline constexpr std::string_view EDITED_COPY_SUFFIX = ".vxq";
// Occurs in the names of temporary files, which a crash may leave behind.
inline constexpr std::string_view TEMPORARY_MARK = ".temp.";

enum class EditOutcome : int { failed = 0, edited = 1, unchanged = 2, ignored = 3 };

// Receives the current lines of a file and returns the lines that it should have.
using LineEditor = std::function<Lines(Lines)>;

struct EditedFiles {
    // The file whose lines are edited.
    std::string source;
    // `target` receives the edited lines, and `backup` the old content.
    std::string target = source;
    std::string backup = source + std::string(BACKUP_SUFFIX);
};

// Writes the backup and then the target, unless `editor` changes nothing. The outcome is `failed`
// when the source can't be read or the disk is full; throws SystemException when a file can't be
// created or renamed. The source and the target are as they were in both cases.
EditOutcome editSystemFile(const EditedFiles& files, const LineEditor& editor);

// Creates an empty file that everybody can read, unless there is one. Throws SystemException.
void createSystemFile(const std::string& path);

// Replaces `target` by `content`, with the mode, owner and label of the file `model`. Throws
// SystemException, and then the target is as it was.
void replaceSystemFile(const std::string& target, std::string_view content,
                       const std::string& model);

// Replaces `path` atomically by a symbolic link to `linkText`. Throws SystemException, and `path`
// is then unchanged.
void replaceByLink(const std::string& path, const std::string& linkText);

// Whether the name is that of a backup, an edited copy or a temporary file.
bool isOwnFile(const std::string& path);
// Whether `name` contains BACKUP_SUFFIX and is an existing regular file.
bool isBackupFile(const std::string& name);
// Puts the backup in the place of the file that it was made of. Without such a backup the file
// stays as it is. Returns 0, 1 when the file is not a regular one, or -1 when it can't be written.
int restoreBackupFile(const std::string& backup);

// Logs a message at INFO and shows it on standard error to whoever makes the host leave its domain.
void tellAdministrator(const std::string& message);

}  // namespace zorv
