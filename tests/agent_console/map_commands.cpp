// The maps of the name service.

#include "tests/agent_console/console.h"
#include "tests/agent_console/map_entries.h"

namespace zorv::console {
namespace {

const Commands commands = {
    {"list", "MAP", "shows all entries of passwd, group or a NIS map, as getent does",
     [](const Arguments& arguments, std::ostream& out) {
         for (const std::string& line : listMap(arguments[0])) out << line << '\n';
         return Answer::ok;
     }},
    {"lookup", "MAP KEY", "shows the entry of such a map with this name, number or address",
     [](const Arguments& arguments, std::ostream& out) {
         const std::vector<std::string> lines = lookUpInMap(arguments[0], arguments[1]);
         for (const std::string& line : lines) out << line << '\n';
         return lines.empty() ? Answer::notFound : Answer::ok;
     }},
};

}  // namespace
}  // namespace zorv::console
