// Decides which file an edit goes to when links are involved, and undoes edits.
#pragma once

#include <string>

#include "base/host/system_file.h"

namespace zorv {

// Edits one system file. When the name is a symbolic link, the link stays and its target is edited.
class FileModifier {
public:
    enum class Missing { skip, create };

    // The modifier is inert (all its operations do nothing) when `fileName` is a backup, an edited
    // copy or a temporary file, or when the file is missing and `missing` is `skip`.
    explicit FileModifier(const std::string& fileName, Missing missing = Missing::skip);
    virtual ~FileModifier() = default;

    // Returns the file that is edited, which for a link is its final target. Empty for an inert
    // modifier.
    const std::string& getFileName() const { return m_realName; }
    std::string getBackupName() const;
    bool hasBackup() const;

    // Applies `editor` to the file's lines. Returns and throws like `editSystemFile`.
    virtual EditOutcome modify(const LineEditor& editor);

    // Undoes the edit and removes the backup. `cleaner` takes our lines out of the file, so that
    // later changes of the administrator stay; without one the backup takes the file's place.
    // Returns 0, or another number when the file is still edited.
    int restoreConfig(const LineEditor& cleaner = {});

protected:
    // Rewrites the file with the lines that `cleaner` returns. Throws SystemException.
    virtual void clean(const LineEditor& cleaner);

    // The name as it was given to the constructor; empty for an inert modifier.
    std::string m_fileName;
    std::string m_realName;
    bool m_isLink = false;
};

// The target of a link in the PAM directory belongs to a tool of the system, which may write it
// anew at any time. So the edited lines go into a copy beside the target, and the link is pointed
// at that copy. At every moment the link leads to a complete file.
class PAMModifier final : public FileModifier {
public:
    // `makeLink` first turns a regular file F into a link to "F-ac", as Red Hat's tools expect it,
    // unless "F-ac" exists with other content.
    enum class RegularFile { keep, makeLink };

    explicit PAMModifier(const std::string& fileName, RegularFile regular = RegularFile::keep)
        : FileModifier(fileName), m_regular(regular) {}

    EditOutcome modify(const LineEditor& editor) override;

private:
    void clean(const LineEditor& cleaner) override;
    void createSymlink(const LineEditor& editor);
    EditOutcome processSymlinkFile(const LineEditor& editor);
    void restoreSymlinkFile(const LineEditor& cleaner);

    const RegularFile m_regular;
};

}  // namespace zorv
