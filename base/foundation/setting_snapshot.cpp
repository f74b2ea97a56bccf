#include "base/foundation/setting_snapshot.h"

#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/path.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "safe/replace_file.h"

namespace zorv {

namespace {

using Filter = bool (*)(std::string_view fileName);

// The names of the directory's wanted files, without the temporary files of writes in progress.
std::vector<std::string> listFiles(const std::string& directory, Filter isWanted) {
    std::vector<std::string> names = namesInDirectory(directory);
    std::erase_if(names, [&](const std::string& name) {
        return !isWanted(name) || containsNoCase(name, SETTING_TEMPORARY_MARK);
    });
    return names;
}

void remove(const std::string& path) {
    if (const int error = removeFile(path)) throwSystemError("Cannot remove file " + path, error);
}

KSetData read(const std::string& path) {
    return {readFile(path), FileReplacement::attributesOf(path, {}).mode};
}

void write(const std::string& path, const KSetData& file) {
    if (const int error = replaceFile(path, file.data, {.mode = file.mode}))
        throwSystemError("Cannot write file " + path, error);
}

void copy(const std::string& target, const std::string& source, Filter isWanted) {
    for (const auto& name : listFiles(source, isWanted))
        write(target + "/" + name, read(source + "/" + name));
}

}  // namespace

void KSetSnapshot::loadFrom(const std::string& directory) {
    const std::string& from = orDefault(directory);
    for (const auto& name : listFiles(from, isSettingFile))
        m_files.insert_or_assign(name, read(from + "/" + name));
}

void KSetSnapshot::saveTo(const std::string& directory) {
    const std::string& to = orDefault(directory);
    const std::vector<std::string> before = listFiles(to, isSettingFile);
    for (const auto& [name, file] : m_files) write(to + "/" + name, file);
    for (const auto& name : before)
        if (!m_files.contains(name)) remove(to + "/" + name);
    m_files.clear();
}

void KSetSnapshot::removeAll(const std::string& directory) {
    const std::string& from = orDefault(directory);
    const std::vector<std::string> names = listFiles(from, isSettingFile);
    clearSettingCache();
    for (const auto& name : names) remove(from + "/" + name);
}

void KSetSnapshot::copyAll(const std::string& target, const std::string& source) {
    copy(target, source, isSettingFile);
}

void KSetSnapshot::copyDcSettings(const std::string& target, const std::string& source) {
    copy(target, source, isDcSettingFile);
}

void KSetSnapshot::copyOne(const std::string& target, const std::string& source,
                           std::string_view name) {
    const std::string file = "/kset." + std::string(name);
    if (Path::exists(source + file)) write(target + file, read(source + file));
}

bool KSetSnapshot::isSettingFile(std::string_view fileName) {
    return startsWith(fileName, "kset.", Case::ignored);
}

bool KSetSnapshot::isDcSettingFile(std::string_view fileName) {
    return startsWith(fileName, "kset.dc.", Case::ignored);
}

}  // namespace zorv
