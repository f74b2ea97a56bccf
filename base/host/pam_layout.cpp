#include "base/host/pam_layout.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <span>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/host/file_modifier.h"
#include "base/host/pam_config.h"
#include "base/host/pam_services.h"

namespace zorv {

namespace {

namespace fs = std::filesystem;
using RegularFile = PAMModifier::RegularFile;
using Paths = std::vector<std::string>;

LogCategory logger("util.configfiles");

constexpr char PAM_CONF[] = "/etc/pam.conf";

struct PamFile {
    std::string_view name;
    PamFileKind kind;
    RegularFile regular = RegularFile::keep;
};

// The first file of each list tells that the host has this layout.
constexpr PamFile RED_HAT_FILES[] = {
    {"system-auth", PamFileKind::service, RegularFile::makeLink},
    {"password-auth", PamFileKind::service, RegularFile::makeLink},
    {"su", PamFileKind::suBesideCommonStack},
};
constexpr PamFile DEBIAN_FILES[] = {
    {"common-auth", PamFileKind::commonAuth},
    {"common-account", PamFileKind::commonAccount},
    {"common-password", PamFileKind::commonPassword},
    {"common-session", PamFileKind::commonSession},
    {"su", PamFileKind::suBesideCommonStack},
};
// Where there is no common stack, all other files are of the kind `service`.
constexpr PamFile SPECIAL_FILES[] = {
    {"rsh", PamFileKind::rsh},
    {"su", PamFileKind::su},
    {"passwd", PamFileKind::passwd},
};

std::string pathOf(std::string_view name) { return PAM_DIRECTORY + std::string(name); }

bool isFile(const std::string& path) {
    std::error_code error;
    return fs::is_regular_file(path, error);
}

// Applies `editor` to the lines of a PAM file. Throws ConfFileException when that would change what
// the rules of other files do.
Lines editService(const std::string& path, const Lines& lines, const LineEditor& editor) {
    Lines edited = editor(lines);
    if (edited != lines && path != PAM_CONF) checkJumpsOfServices(path, lines, edited);
    return edited;
}

// Adds the path to `failed` when the file can't be edited.
void edit(const PamFile& file, Paths& failed) {
    const std::string path = pathOf(file.name);
    if (!isFile(path)) return;
    LOG(logger, DEBUG, "pam conf %s type(%d)", path.c_str(), static_cast<int>(file.kind));
    const auto addLines = [&](Lines lines) {
        return ProcessPAM_D_File(std::move(lines), file.kind, [&] { return isJumpedInto(path); });
    };
    EditOutcome outcome = EditOutcome::failed;
    try {
        outcome = PAMModifier(path, file.regular).modify([&](const Lines& lines) {
            return editService(path, lines, addLines);
        });
    } catch (const ConfFileException& e) {
        LOG(logger, ERROR, "%s stays as it is: %s", path.c_str(), e.what());
    }
    if (outcome == EditOutcome::failed) failed.push_back(path);
}

bool holdsWord(const Lines& lines, std::string_view word) {
    return std::ranges::any_of(lines, [&](const std::string& line) {
        return !isCommentLine(line) && hasWord(line, word);
    });
}

bool includesRedHatStack(const Lines& lines) {
    return holdsWord(lines, "service=system-auth") || holdsWord(lines, "system-auth");
}

bool includesDebianStacks(const Lines& lines) {
    return holdsWord(lines, "common-auth") && holdsWord(lines, "common-account") &&
           holdsWord(lines, "common-password") && holdsWord(lines, "common-session");
}

void editCommonStack(std::span<const PamFile> files, bool (*includesStack)(const Lines&),
                     Paths& failed) {
    for (const PamFile& file : files) edit(file, failed);
    const ValueListPtr services =
        Props().getValueList(PN::PAM_CONFIG_PROGRAM_CHECK, DEFAULT_CHECKED_SERVICES);
    for (const std::string& name : *services)
        if (isFile(pathOf(name)) && !includesStack(splitLines(readFile(pathOf(name)))))
            edit({name, PamFileKind::service}, failed);
}

// The whole directory is listed first, since the edits add and remove entries.
std::vector<std::string> listServices() {
    std::vector<std::string> names = namesInDirectory(PAM_DIRECTORY);
    std::ranges::sort(names);
    return names;
}

void editEveryService(Paths& failed) {
    const ValueListPtr ignored =
        Props().getValueList(PN::PAM_CONFIG_PROGRAM_IGNORE, DEFAULT_IGNORED_SERVICES);
    for (const std::string& name : listServices()) {
        if (listContains(*ignored, name, Case::exact)) continue;
        const auto special = std::ranges::find(SPECIAL_FILES, name, &PamFile::name);
        edit(special != std::end(SPECIAL_FILES) ? *special : PamFile{name, PamFileKind::service},
             failed);
    }
}

bool hasPamDirectory() { return access(PAM_DIRECTORY, F_OK) == 0; }

}  // namespace

void editPamFiles() {
    Paths failed;
    if (isFile(pathOf(RED_HAT_FILES[0].name)))
        editCommonStack(RED_HAT_FILES, includesRedHatStack, failed);
    else if (isFile(pathOf(DEBIAN_FILES[0].name)))
        editCommonStack(DEBIAN_FILES, includesDebianStacks, failed);
    else if (hasPamDirectory())
        editEveryService(failed);
    else if (PAMModifier(PAM_CONF).modify(ProcessPAMFile) == EditOutcome::failed)
        failed.push_back(PAM_CONF);
    if (!failed.empty()) throw SystemException("Cannot edit " + joinComma(failed));
}

int restorePamFiles() {
    int result = 0;
    const auto restore = [&](const std::string& path) {
        if (!isFile(path)) return;
        PAMModifier file(path);
        const auto removeLines = [&](Lines lines) {
            std::optional<Lines> backup;
            if (file.hasBackup()) backup = splitLines(readFile(file.getBackupName()));
            return restorePAMFile(std::move(lines), backup);
        };
        const int failure = file.restoreConfig(
            [&](const Lines& lines) { return editService(path, lines, removeLines); });
        if (failure) result = failure;
    };
    try {
        if (hasPamDirectory())
            for (const std::string& name : listServices()) restore(pathOf(name));
    } catch (const NotFoundException& e) {
        LOG(logger, ERROR, "%s", e.what());
        result = -1;
    }
    restore(PAM_CONF);
    return result;
}

}  // namespace zorv
