// Unix users and groups, and who may log in.

#include "base/object/unix_id.h"
#include "tests/agent_console/account_entries.h"
#include "tests/agent_console/console.h"

namespace zorv::console {
namespace {

// Text that is no Unix id raises an exception, so a typing error isn't mistaken for an id that
// nobody has, which is `notFound`.
uint32_t idIn(const std::string& text) {
    const std::optional<uint32_t> id = parseUnixId(text);
    if (!id) throw BadDataException(text + " is no Unix id");
    return *id;
}

// The entry functions return an empty text for an account that is unknown or not to be shown. This
// one place turns it into `notFound`, so the commands needn't check what they have found.
Answer showEntry(const std::string& entry, std::ostream& out) {
    if (entry.empty()) return Answer::notFound;
    out << entry << '\n';
    return Answer::ok;
}

const Commands commands = {
    {"user", "NAME", "shows the passwd entry of a user, by a Unix name or a directory name",
     [](const Arguments& arguments, std::ostream& out) {
         return showEntry(passwdEntryByName(arguments[0]), out);
     }},
    {"uid", "N", "shows the passwd entry with this uid",
     [](const Arguments& arguments, std::ostream& out) {
         // The id is parsed before the search, so bad input never reaches the directory.
         return showEntry(passwdEntry(findUserByUID(idIn(arguments[0]))), out);
     }},
    {"group", "NAME", "shows the group entry of a group, by a Unix name or a directory name",
     [](const Arguments& arguments, std::ostream& out) {
         return showEntry(groupEntryByName(arguments[0]), out);
     }},
    {"gid", "N", "shows the group entry with this gid",
     [](const Arguments& arguments, std::ostream& out) {
         // Private groups count here, so the gid of a group that exists just for one user is
         // answered as well.
         return showEntry(groupEntry(findGroupByGID(idIn(arguments[0]), PrivateGroups::include)),
                          out);
     }},
    {"access", "NAME", "shows what decides whether a user may log in",
     [](const Arguments& arguments, std::ostream& out) {
         const ADObject user = findUserByName(arguments[0]);
         // The report needs a usable account, so this command checks for one itself instead of
         // leaving that to `showEntry`.
         if (!isUsable(user)) return Answer::notFound;
         out << accessReport(user);
         return Answer::ok;
     }},
};

}  // namespace
}  // namespace zorv::console
