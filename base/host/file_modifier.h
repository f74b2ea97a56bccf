// Decides which file an edit goes to when links are involved, and undoes edits.
#pragma once

#include <string>

#include "base/host/system_file.h"

namespace zorv {

// Edits a file in place; a link stays, and the file at its end is edited.
class FileModifier {
public:
    enum class Missing { skip, create };

    // The modifier does nothing at all for a backup, an edited copy or a file that is being
    // written, nor for a file that is missing unless that is to be created.
    explicit FileModifier(const std::string& fileName, Missing missing = Missing::skip);
    virtual ~FileModifier() = default;

    // The file at the end of the links; empty when the modifier does nothing.
    const std::string& getFileName() const { return m_realName; }
    std::string getBackupName() const;
    bool hasBackup() const;

    // Returns and throws what `editSystemFile` does.
    virtual EditOutcome modify(const LineEditor& editor);

    // Undoes the edit and removes the backup. `cleaner` takes our lines out of the file, so that
    // later changes of the administrator stay; without one the backup takes the file's place.
    // Returns 0, or another number when the file is still edited.
    int restoreConfig(const LineEditor& cleaner = {});

protected:
    // Throws SystemException.
    virtual void clean(const LineEditor& cleaner);

    // The name as it was given; empty when the modifier does nothing.
    std::string m_fileName;
    std::string m_realName;
    bool m_isLink = false;
};

// The target of a link in the PAM directory belongs to a tool of the system, which may write it
// anew at any time. So the edited lines go into a copy beside the target, and the link is pointed
// at that copy. At every moment the link leads to a complete file.
class PAMModifier final : public FileModifier {
public:
    // `makeLink` first turns a regular file F into a link to "F-ac", as Red Hat's tools expect it.
    enum class RegularFile { keep, makeLink };

    explicit PAMModifier(const std::string& fileName, RegularFile regular = RegularFile::keep)
        : FileModifier(fileName), m_regular(regular) {}

    EditOutcome modify(const LineEditor& editor) override;

private:
    void clean(const LineEditor& cleaner) override;
    void createSymlink();
    EditOutcome processSymlinkFile(const LineEditor& editor);
    void restoreSymlinkFile(const LineEditor& cleaner);

    const RegularFile m_regular;
};

}  // namespace zorv
