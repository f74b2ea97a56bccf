#include "cardrig/reg_policy.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace smartcard {
namespace {

using namespace zorv;
namespace fs = std::filesystem;

LogCategory logger("smartcard.gp.registry");

constexpr char DEFAULT_REG_PATH_MACHINE[] = "/var/velmorix/reg/machine/";
constexpr char DEFAULT_REG_PATH_USERS[] = "/var/velmorix/reg/users/";

// A policy file that is missing, or that the user may not read, counts as no policy. Any other
// error, such as too many open files, throws: it must not make a policy vanish.
void throwUnlessAbsent(const fs::path& path, int error) {
    if (error != ENOENT && error != ENOTDIR && error != EACCES)
        throwSystemError("Cannot read the policy in " + path.string(), error);
}

// Adds the policy files in and below `folder`. Links are not followed.
void SearchFile(const fs::path& folder, std::vector<fs::path>& found) {
    std::error_code error, ignored;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        const fs::file_type type = entry->symlink_status(ignored).type();
        if (type == fs::file_type::directory) SearchFile(entry->path(), found);
        if (type == fs::file_type::regular && entry->path().filename() == "Registry.pol")
            found.push_back(entry->path());
    }
    if (!error) return;
    LOG(logger, DEBUG, "Can not read directory [%s]", folder.c_str());
    throwUnlessAbsent(folder, error.value());
}

// Returns the well-formed values of a file. Sets `hasWrongValue` when the file has malformed lines
// too.
std::vector<RegValue> valuesOf(std::string_view content, bool& hasWrongValue) {
    std::vector<RegValue> values;
    for (const std::string& line : splitChar(content, '\n')) {
        const size_t start = line.find_first_not_of(" \t");
        if (start == std::string::npos) continue;
        try {
            values.emplace_back(std::string_view(line).substr(start));
        } catch (const RegNotFoundException&) {
            hasWrongValue = true;
        }
    }
    return values;
}

void logFiles(const std::vector<fs::path>& files, const char* ofOne, const char* ofSeveral) {
    if (files.empty()) return;
    LOG(logger, DEBUG, "%zu registry %s", files.size(), files.size() == 1 ? ofOne : ofSeveral);
    for (const fs::path& file : files) LOG(logger, DEBUG, "[%s]", file.c_str());
}

}  // namespace

RegValue::RegValue(std::string_view line) {
    if (std::ranges::count(line, ';') < 3) {
        LOG(logger, DEBUG, "Wrong value [%s]", std::string(line).c_str());
        throw RegNotFoundException();
    }
    const auto takeField = [&] {
        const std::string field(line.substr(0, line.find(';')));
        line.remove_prefix(field.size() + 1);
        return field;
    };
    name = takeField();
    type = static_cast<uint16_t>(strtol(takeField().c_str(), nullptr, 0));
    size = static_cast<uint16_t>(strtol(takeField().c_str(), nullptr, 0));
    data = line;
    if (type >= 1 && type <= 7) return;
    LOG(logger, DEBUG, "Invalid RistryType: 0x%x", type);
    throw RegNotFoundException();
}

RegPolicy::RegPolicy() { load(DEFAULT_REG_PATH_MACHINE, {}); }

RegPolicy::RegPolicy(const std::string& user, const std::string& sub) {
    load(DEFAULT_REG_PATH_USERS + user + "/", sub);
}

void RegPolicy::load(const fs::path& base, const std::string& sub) {
    const fs::path root = base.string() + sub;
    std::vector<fs::path> files, unreadable, withWrongValue;
    SearchFile(root, files);
    if (files.empty()) {
        LOG(logger, DEBUG, "No registry file in [%s]", root.c_str());
        throw RegNotFoundException();
    }
    for (const fs::path& file : files) try {
            bool hasWrongValue = false;
            std::vector<RegValue> values = valuesOf(readFile(file), hasWrongValue);
            if (hasWrongValue) withWrongValue.push_back(file);
            const std::string key = file.parent_path().lexically_relative(base);
            LOG(logger, TRACE, "Convert path to registry key, key is %s", key.c_str());
            // A file in the top folder belongs to no key.
            if (!values.empty() && key != ".") m_policies[key] = std::move(values);
        } catch (const SystemException& e) {
            LOG(logger, WARN, "Can not read registry file [%s]", file.c_str());
            throwUnlessAbsent(file, e.rc());
            unreadable.push_back(file);
        }
    LOG(logger, DEBUG, "Loaded %zu of %zu registry file%s", files.size() - unreadable.size(),
        files.size(), files.size() < 2 ? "" : "s");
    logFiles(unreadable, "file failed to load", "files failed to load");
    logFiles(withWrongValue, "file contains wrong value", "files contain wrong value");
}

const std::vector<RegValue>& RegPolicy::getValueSet(const std::string& key) const {
    const auto found = m_policies.find(key);
    if (found == m_policies.end()) throw RegNotFoundException();
    return found->second;
}

const std::string& RegPolicy::getValue(const std::string& key, std::string_view name) const {
    for (const RegValue& value : getValueSet(key))
        if (value.name == name) return value.data;
    throw RegNotFoundException();
}

void RegPolicy::print() const {
    puts("---------- POLICIES ----------");
    for (const auto& [key, values] : m_policies) puts(key.c_str());
    puts("\n---------- VALUES ----------");
    for (const auto& [key, values] : m_policies) {
        printf("[%s]\n", key.c_str());
        for (const RegValue& value : values)
            printf("(%s:%s)\n", value.name.c_str(), value.data.c_str());
        puts("");
    }
}

}  // namespace smartcard
