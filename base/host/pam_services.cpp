#include "base/host/pam_services.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/text.h"
#include "base/host/pam_rules.h"
#include "base/host/system_file.h"

namespace zorv {

namespace {

// Where libpam looks for the files that /etc/pam.d doesn't have.
constexpr char VENDOR_DIRECTORY[] = "/usr/lib/pam.d/";

// The rules of each file, by its name in the directory, or by its path if it is elsewhere.
using PamFiles = std::map<std::string, std::vector<PamRule>>;
using Texts = std::set<std::string>;

void addFile(PamFiles& files, const std::filesystem::path& directory, const std::string& name) {
    try {
        files[name] = readPamRules(splitLines(readFile(directory / name)));
    } catch (const SystemException&) {
        // Neither is a directory or a dangling link read by libpam.
    }
}

PamFiles readFiles(const std::string& directory = PAM_DIRECTORY) {
    PamFiles files;
    for (const std::string& name : namesInDirectory(directory))
        if (!isOwnFile(name)) addFile(files, directory, name);
    return files;
}

std::string includedFile(const PamRule& rule) {
    const std::string name = rule.module.substr(0, rule.module.find_first_of(" \t"));
    return name.starts_with(PAM_DIRECTORY) ? name.substr(std::size(PAM_DIRECTORY) - 1) : name;
}

// Adds the files in other directories that the rules lead to.
void addIncludedFiles(PamFiles& files, const std::vector<PamRule>& rules) {
    for (const PamRule& rule : rules) {
        const std::string name = includedFile(rule);
        if (!rule.leadsToFile() || files.contains(name)) continue;
        addFile(files, PAM_DIRECTORY, name);
        addIncludedFiles(files, files[name]);
    }
}

// Appends the rules of one stack of the file, with those of the files that it includes. `including`
// holds the files that lead here, since a file may include itself.
void appendStack(const PamFiles& files, const std::string& name, const std::string& stack,
                 Texts including, std::vector<const PamRule*>& rules) {
    const auto file = files.find(name);
    if (file == files.end() || !including.insert(name).second) return;
    for (const PamRule& rule : file->second) {
        if (!rule.isIn(stack)) continue;
        if (rule.isInclude())
            appendStack(files, includedFile(rule), stack, including, rules);
        else
            rules.push_back(&rule);
    }
}

std::string textOf(const PamRule& rule) { return rule.stack + " " + rule.module; }

// Describes each rule of the stack that is not in `ignored`. The counts in the controls are those
// of a stack without the ignored rules.
Lines describeStack(const std::vector<const PamRule*>& rules, const Texts& ignored) {
    std::vector<size_t> counted = {0};
    for (const PamRule* rule : rules)
        counted.push_back(counted.back() + !ignored.contains(textOf(*rule)));
    Lines description;
    for (size_t i = 0; i < rules.size(); ++i) {
        if (counted[i] == counted[i + 1]) continue;
        std::string text = textOf(*rules[i]);
        for (const std::string& word : tokenize(rules[i]->control, "[]= \t")) {
            const auto jump = word == "ignore" ? 0 : parseNumber<size_t>(word);
            if (!jump)
                text += " " + word;
            else if (*jump < rules.size() - i)
                text += " " + std::to_string(counted[i + 1 + *jump] - counted[i + 1]);
            else
                text += " beyond the end";
        }
        description.push_back(text);
    }
    return description;
}

Texts textsOf(const std::vector<PamRule>& rules) {
    Texts texts;
    for (const PamRule& rule : rules) texts.insert(textOf(rule));
    return texts;
}

bool isJumpedInto(const PamFiles& files, const std::string& path) {
    const auto file = GetSymLinkPath(path);
    std::set<const PamRule*> own;
    for (const auto& [name, rules] : files)
        if (GetSymLinkPath(std::filesystem::path(PAM_DIRECTORY) / name) == file)
            for (const PamRule& rule : rules) own.insert(&rule);
    for (const auto& [name, rules] : files) {
        std::vector<const PamRule*> stack;
        appendStack(files, name, "auth", {}, stack);
        for (size_t i = 0; i < stack.size(); ++i) {
            const size_t end = i + 1 + std::min(longestJump(*stack[i]), stack.size() - i - 1);
            for (size_t passed = i + 1; passed < end; ++passed)
                if (!own.contains(stack[i]) && own.contains(stack[passed])) return true;
        }
    }
    return false;
}

}  // namespace

void checkJumpsOfServices(const std::string& path, const Lines& before, const Lines& after) {
    PamFiles filesBefore = readFiles(), filesAfter = filesBefore;
    const auto file = GetSymLinkPath(path);
    for (const auto& [name, rules] : filesBefore)
        if (GetSymLinkPath(PAM_DIRECTORY + name) == file) {
            filesBefore[name] = readPamRules(before);
            filesAfter[name] = readPamRules(after);
        }
    Texts changed;
    std::ranges::set_symmetric_difference(textsOf(readPamRules(before)),
                                          textsOf(readPamRules(after)),
                                          std::inserter(changed, changed.end()));
    for (const auto& [name, rules] : filesBefore)
        for (const std::string stack : {"auth", "account", "session", "password"}) {
            std::vector<const PamRule*> stackBefore, stackAfter;
            appendStack(filesBefore, name, stack, {}, stackBefore);
            appendStack(filesAfter, name, stack, {}, stackAfter);
            if (describeStack(stackBefore, changed) != describeStack(stackAfter, changed))
                throw ConfFileException("a jump in the " + stack + " rules of " + PAM_DIRECTORY +
                                        name + " would lead to another rule");
        }
}

bool isJumpedInto(const std::string& path) {
    PamFiles files = readFiles();
    // checkJumpsOfServices sees only these. Where they show a jump, it would refuse the edit.
    if (isJumpedInto(files, path)) return true;
    if (std::filesystem::is_directory(VENDOR_DIRECTORY)) files.merge(readFiles(VENDOR_DIRECTORY));
    for (const auto& [name, rules] : files) addIncludedFiles(files, rules);
    return isJumpedInto(files, path);
}

}  // namespace zorv
