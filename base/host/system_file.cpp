#include "base/host/system_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <optional>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/selinux.h"
#include "base/foundation/text.h"
#include "safe/descriptor.h"
#include "safe/replace_file.h"

namespace zorv {

namespace {

LogCategory logger("util.conf");

constexpr mode_t NEW_FILE_MODE = 0644;

void openReplacement(FileReplacement& file, const std::string& path, const std::string& model) {
    // `FileReplacement` adds the dot at the end of the mark.
    constexpr std::string_view mark = TEMPORARY_MARK.substr(0, TEMPORARY_MARK.size() - 1);
    const auto attributes = FileReplacement::attributesOf(model, {.mode = NEW_FILE_MODE});
    if (const int error = file.open(path, attributes, mark))
        throwSystemError("Cannot create a file beside " + path, error);
}

void commit(FileReplacement& file, const std::string& path) {
    if (const int error = file.commit()) throwSystemError("Cannot replace " + path, error);
}

EditOutcome reportFailure(const std::string& path, const std::string& reason) {
    LOG(logger, ERROR, "Modify %s operation failed: %s", path.c_str(), reason.c_str());
    return EditOutcome::failed;
}

// Both files are written before either is replaced.
EditOutcome replaceWithBackup(const EditedFiles& files, std::string_view before,
                              std::string_view after) {
    FileReplacement backup, target;
    openReplacement(backup, files.backup, files.source);
    openReplacement(target, files.target, files.source);
    int error = backup.write(before);
    if (!error) error = target.write(after);
    if (error) return reportFailure(files.source, safeStrerror(error));
    LOG(logger, DEBUG, "replacing %s with edited version", files.target.c_str());
    commit(backup, files.backup);
    commit(target, files.target);
    LOG(logger, INFO, "Wrote %s", files.target.c_str());
    return EditOutcome::edited;
}

// So that a power cut can't undo the rename of a link after its old target was removed.
void syncDirectoryOf(const std::string& path) {
    const std::string name = std::filesystem::absolute(path).parent_path();
    const Descriptor directory(open(name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (directory >= 0) fsync(directory);
}

}  // namespace

EditOutcome editSystemFile(const EditedFiles& files, const LineEditor& editor) {
    std::string before;
    try {
        before = readFile(files.source);
    } catch (const SystemException& e) {
        return reportFailure(files.source, e.what());
    }
    const Lines lines = splitLines(before);
    const Lines edited = editor(lines);
    if (edited != lines) return replaceWithBackup(files, before, joinLines(edited));
    LOG(logger, DEBUG, "%s OK", files.source.c_str());
    return EditOutcome::unchanged;
}

void createSystemFile(const std::string& path) {
    if (access(path.c_str(), F_OK) == 0) return;
    LOG(logger, DEBUG, "File %s does not exist, create an empty file.", path.c_str());
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, NEW_FILE_MODE));
    if (file < 0 || fchmod(file, NEW_FILE_MODE) != 0) throwSystemError("Cannot create " + path);
}

void replaceSystemFile(const std::string& target, std::string_view content,
                       const std::string& model) {
    const bool isNew = access(target.c_str(), F_OK) != 0;
    FileReplacement file;
    openReplacement(file, target, model);
    if (const int error = file.write(content)) throwSystemError("Cannot write " + target, error);
    commit(file, target);
    if (isNew) RestoreFileSELinuxLabel(target);
}

void replaceByLink(const std::string& path, const std::string& linkText) {
    AutoFileDelete link(path + std::string(TEMPORARY_MARK) + std::to_string(getpid()));
    unlink(link.path().c_str());
    if (symlink(linkText.c_str(), link.path().c_str()) != 0)
        throwSystemError("Cannot create symbolic link to " + linkText + " for " + path);
    renameFile(link.path(), path);
    link.keep();
    syncDirectoryOf(path);
}

bool isOwnFile(const std::string& path) {
    const std::string name = std::filesystem::path(path).filename();
    for (const std::string_view mark : {BACKUP_SUFFIX, EDITED_COPY_SUFFIX, TEMPORARY_MARK})
        if (name.find(mark) != name.npos) return true;
    return false;
}

bool isBackupFile(const std::string& name) {
    std::error_code error;
    return name.find(BACKUP_SUFFIX) != name.npos && std::filesystem::is_regular_file(name, error);
}

int restoreBackupFile(const std::string& backup) {
    const std::string name = substringBefore(backup, BACKUP_SUFFIX);
    if (!isBackupFile(backup)) {
        LOG(logger, INFO, "There is no backup of %s, leaving it as it is", name.c_str());
        return 0;
    }
    const std::optional<std::string> file = GetSymLinkPath(name);
    std::error_code error;
    if (!file) {
        tellAdministrator(name +
                          " does not exist but a saved configuration does.\n"
                          "Restoring saved version\n");
    } else if (!std::filesystem::is_regular_file(*file, error)) {
        tellAdministrator(name + " is not a regular file.\n");
        return 1;
    }
    try {
        replaceSystemFile(file.value_or(name), readFile(backup), backup);
    } catch (const SystemException& e) {
        LOG(logger, ERROR, "Cannot restore %s: %s", name.c_str(), e.what());
        return -1;
    }
    if (removeFile(backup) != 0) LOG(logger, DEBUG, "Cannot remove %s", backup.c_str());
    return 0;
}

void tellAdministrator(const std::string& message) {
    LOG(logger, INFO, "%s", message.c_str());
    fprintf(stderr, "%s\n", message.c_str());
}

}  // namespace zorv
