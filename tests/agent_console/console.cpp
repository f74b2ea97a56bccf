#include "tests/agent_console/console.h"

#include <algorithm>
#include <iomanip>
#include <map>
#include <sstream>

#include "base/foundation/exception.h"

namespace zorv::console {

namespace {

std::map<std::string_view, Command>& allCommands() {
    static std::map<std::string_view, Command> commands;
    return commands;
}

std::string synopsis(const Command& command) {
    return trim(std::string(command.name) + " " + std::string(command.usage));
}

Arguments splitWords(const std::string& line) {
    // A backslash is a part of many names, so it escapes nothing.
    constexpr char NO_ESCAPE = '\0';
    std::istringstream stream(line);
    Arguments words;
    for (std::string word; stream >> std::quoted(word, '"', NO_ESCAPE);) words.push_back(word);
    return words;
}

bool fits(const Command& command, size_t count) {
    const size_t least = tokenize(substringBefore(command.usage, "["), " ").size();
    const bool takesMore = command.usage.find("...") != command.usage.npos;
    return count >= least && (takesMore || count <= tokenize(command.usage, " ").size());
}

Answer run(const Arguments& words, std::ostream& out) {
    const auto found = allCommands().find(words.front());
    if (found == allCommands().end())
        throw BadDataException("unknown command " + words.front() + "; try help");
    const Command& command = found->second;
    const Arguments arguments(words.begin() + 1, words.end());
    if (!fits(command, arguments.size())) throw BadDataException("usage: " + synopsis(command));
    return command.run(arguments, out);
}

std::string errorLine(int code, std::string text) {
    std::ranges::replace(text, '\n', ' ');
    return "error " + std::to_string(code) + " " + text;
}

const Commands commands = {
    {"help", "", "lists the commands",
     [](const Arguments&, std::ostream& out) {
         for (const auto& [name, command] : allCommands())
             out << VS("%-40s %s\n", synopsis(command).c_str(), std::string(command.help).c_str());
         return Answer::ok;
     }},
};

}  // namespace

Commands::Commands(std::initializer_list<Command> added) {
    for (const Command& command : added)
        if (!allCommands().emplace(command.name, command).second)
            throw AlreadyException("two commands are named " + std::string(command.name));
}

Answer show(const ADObject& object, std::ostream& out) {
    if (!isUsable(object)) return Answer::notFound;
    object.dump(out);
    return Answer::ok;
}

void execute(const std::string& line, std::ostream& out) {
    const Arguments words = splitWords(line);
    if (words.empty()) return;
    std::ostringstream answer;
    std::string lastLine;
    try {
        lastLine = run(words, answer) == Answer::ok ? "ok" : "not found";
    } catch (const ZORVException& e) {
        lastLine = errorLine(e.rc(), e.what());
    } catch (const std::exception& e) {
        lastLine = errorLine(-1, e.what());
    }
    const std::string text = answer.str();
    out << text << (text.empty() || text.back() == '\n' ? "" : "\n") << lastLine << std::endl;
}

}  // namespace zorv::console
