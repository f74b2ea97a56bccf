#include "base/host/file_modifier.h"

#include <filesystem>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "safe/replace_file.h"

namespace zorv {

namespace {

namespace fs = std::filesystem;

LogCategory logger("util.conf");

bool isEditedCopy(std::string_view path) { return path.ends_with(EDITED_COPY_SUFFIX); }

// The file of which `path` is the edited copy, or `path` itself.
std::string originalOf(const std::string& path) {
    return isEditedCopy(path) ? path.substr(0, path.size() - EDITED_COPY_SUFFIX.size()) : path;
}

// The text of the link `link` when it names `target` without a further link between them. A
// relative link stays relative that way. Otherwise `target`, which is absolute.
std::string linkTextFor(const std::string& link, const std::string& target) {
    std::error_code error;
    const fs::path text = fs::read_symlink(link, error);
    const bool isDirect = !error && !fs::is_symlink(fs::path(link).parent_path() / text, error);
    return isDirect ? text.string() : target;
}

// The links in the directory of `link` that were pointed at the edited copy `copy`.
std::vector<fs::path> linksToCopy(const std::string& link, const std::string& copy) {
    std::vector<fs::path> links;
    std::error_code error;
    for (const fs::path& entry : fs::directory_iterator(fs::absolute(link).parent_path()))
        if (!isOwnFile(entry) && isEditedCopy(fs::read_symlink(entry, error).native()) &&
            GetSymLinkPath(entry) == copy)
            links.push_back(entry);
    return links;
}

void removeOrLog(const std::string& path) {
    if (removeFile(path) != 0) LOG(logger, DEBUG, "Cannot remove %s", path.c_str());
}

}  // namespace

FileModifier::FileModifier(const std::string& fileName, Missing missing) {
    if (isOwnFile(fileName)) return;
    std::error_code error;
    m_isLink = fs::is_symlink(fileName, error);
    if (const auto target = GetSymLinkPath(fileName)) {
        m_fileName = fileName;
        m_realName = m_isLink ? *target : fileName;
    } else if (missing == Missing::create && !m_isLink) {
        LOG(logger, DEBUG, "Missing file '%s' will be created when required.", fileName.c_str());
        m_fileName = m_realName = fileName;
    } else {
        LOG(logger, ERROR, "Missing file '%s'", fileName.c_str());
    }
}

std::string FileModifier::getBackupName() const {
    return m_realName.empty() ? "" : originalOf(m_realName) + std::string(BACKUP_SUFFIX);
}

bool FileModifier::hasBackup() const { return isBackupFile(getBackupName()); }

EditOutcome FileModifier::modify(const LineEditor& editor) {
    if (m_realName.empty()) return EditOutcome::ignored;
    createSystemFile(m_realName);
    return editSystemFile({.source = m_realName, .backup = getBackupName()}, editor);
}

int FileModifier::restoreConfig(const LineEditor& cleaner) {
    if (m_realName.empty()) return 0;
    if (!cleaner) return restoreBackupFile(getBackupName());
    try {
        clean(cleaner);
    } catch (const std::exception& e) {
        LOG(logger, ERROR, "Cannot restore %s: %s", m_fileName.c_str(), e.what());
        tellAdministrator("Error while restoring file \"" + m_fileName + "\"\n" + e.what());
        return 1;
    }
    if (hasBackup()) removeOrLog(getBackupName());
    return 0;
}

void FileModifier::clean(const LineEditor& cleaner) {
    const Lines lines = splitLines(readFile(m_realName));
    const Lines cleaned = cleaner(lines);
    if (cleaned != lines) replaceSystemFile(m_realName, joinLines(cleaned), m_realName);
}

EditOutcome PAMModifier::modify(const LineEditor& editor) {
    if (m_realName.empty()) return EditOutcome::ignored;
    if (m_regular == RegularFile::makeLink && !m_isLink) createSymlink(editor);
    if (!m_isLink) return FileModifier::modify(editor);
    if (!isEditedCopy(m_realName)) return processSymlinkFile(editor);
    if (!hasBackup()) return FileModifier::modify(editor);
    // Another tool may have written the copy anew through the link. The backup stays, since it
    // shows on leaving whether the copy was changed.
    FileModifier::clean(editor);
    return EditOutcome::unchanged;
}

void PAMModifier::createSymlink(const LineEditor& editor) {
    const std::string target = m_fileName + "-ac";
    try {
        const std::string content = readFile(m_fileName);
        // An editor that refuses the file throws here, before a link takes the file's place.
        editor(splitLines(content));
        std::error_code error;
        const fs::file_type type = fs::symlink_status(target, error).type();
        // A file of that name may be the real stack, which this one only includes.
        if (type != fs::file_type::not_found &&
            (type != fs::file_type::regular || readFile(target) != content)) {
            LOG(logger, INFO, "%s exists already, editing %s in place", target.c_str(),
                m_fileName.c_str());
            return;
        }
        replaceSystemFile(target, content, m_fileName);
        replaceByLink(m_fileName, target);
    } catch (const SystemException& e) {
        LOG(logger, ERROR, "Cannot create symbolic link to %s for %s (error: %d), editing in place",
            target.c_str(), m_fileName.c_str(), e.rc());
        return;
    }
    m_realName = target;
    m_isLink = true;
}

EditOutcome PAMModifier::processSymlinkFile(const LineEditor& editor) {
    const std::string suffix(EDITED_COPY_SUFFIX);
    const std::string copy = m_realName + suffix;
    const EditOutcome outcome = editSystemFile({.source = m_realName, .target = copy}, editor);
    if (outcome != EditOutcome::edited) return outcome;
    try {
        replaceByLink(m_fileName, linkTextFor(m_fileName, m_realName) + suffix);
    } catch (const SystemException& e) {
        LOG(logger, ERROR,
            "Cannot create symbolic link to %s for %s (error: %d)Please run 'ln -sf %s %s' to "
            "create the symbolic link manually.",
            copy.c_str(), m_fileName.c_str(), e.rc(), copy.c_str(), m_fileName.c_str());
        return EditOutcome::failed;
    }
    m_realName = copy;
    return outcome;
}

void PAMModifier::clean(const LineEditor& cleaner) {
    if (m_isLink && isEditedCopy(m_realName)) return restoreSymlinkFile(cleaner);
    FileModifier::clean(cleaner);
    // An edit that was interrupted, or a tool that replaced the link by a file, may have left a
    // copy that no link leads to.
    const std::string copy = m_realName + std::string(EDITED_COPY_SUFFIX);
    if (GetSymLinkPath(copy) && linksToCopy(m_fileName, copy).empty()) removeOrLog(copy);
}

void PAMModifier::restoreSymlinkFile(const LineEditor& cleaner) {
    const std::string copy = m_realName, original = originalOf(copy);
    const Lines cleaned = cleaner(splitLines(readFile(copy)));
    // Unless the administrator has changed the copy, the original stays as its owner last wrote it.
    const bool isCopyUntouched = hasBackup() && cleaned == splitLines(readFile(getBackupName()));
    if (!isCopyUntouched || !fs::exists(original))
        replaceSystemFile(original, joinLines(cleaned), copy);
    const std::vector<fs::path> links = linksToCopy(m_fileName, copy);
    for (const fs::path& link : links) replaceByLink(link, originalOf(fs::read_symlink(link)));
    if (GetSymLinkPath(m_fileName) == copy) replaceByLink(m_fileName, original);
    m_realName = original;
    removeOrLog(copy);
}

}  // namespace zorv
