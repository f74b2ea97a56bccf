// The commands of the console. Each file NAME_commands.cpp adds those of one topic:
//
//   const Commands commands = {
//       {"user", "NAME", "shows a Unix user",
//        [](const Arguments& arguments, std::ostream& out) {
//            return show(findUserByUnixName(arguments[0], defaultOps), out);
//        }},
//   };
//
// A command holds no logic: it calls the library and prints the answer.
#pragma once

#include <initializer_list>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "base/object/object.h"

namespace zorv::console {

// What becomes the last line of an answer. An exception becomes "error CODE TEXT".
enum class Answer { ok, notFound };

// The words behind the command's name. Blanks separate them, except between double quotes.
using Arguments = std::vector<std::string>;

struct Command {
    std::string_view name;
    // The arguments, as in "NAME [ZONE] [ATTRIBUTE...]". A command is run only with as many as this
    // allows: words in brackets may be missing, and "..." allows any number more.
    std::string_view usage;
    std::string_view help;
    Answer (*run)(const Arguments& arguments, std::ostream& out);
};

// An object of this type at namespace scope adds its commands to the console.
struct Commands {
    Commands(std::initializer_list<Command> commands);
};

// Prints all that is known about a directory object, if it was found.
Answer show(const ADObject& object, std::ostream& out);

// Runs one line, and prints its answer with the last line. An empty line has no answer.
void execute(const std::string& line, std::ostream& out);

}  // namespace zorv::console
