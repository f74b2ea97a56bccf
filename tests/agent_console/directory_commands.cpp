// Objects of the directory, through the cache.

#include "base/directory/find.h"
#include "base/directory/paged_search_data.h"
#include "tests/agent_console/console.h"

namespace zorv::console {
namespace {

// The category is not known beforehand, and a cached user must not be replaced by a poorer copy.
constexpr CacheOps ANY_CATEGORY_OPS = defaultOps | CacheOps::allAttributes;

// People write a SID as "S-1-..." and a GUID with hyphens.
std::string lookUpName(const std::string& text) {
    if (text.starts_with("S-1-")) return SID::fromMSString(text).toDN();
    return Guid::isValidGuidStringFormat(text) ? Guid::fromString(text).toDN() : text;
}

const Commands commands = {
    {"find", "NAME", "shows the object with a DN, SID, GUID or any form of name",
     [](const Arguments& arguments, std::ostream& out) {
         return show(
             findObject(lookUpName(arguments[0]), ANY_CATEGORY, UnixOnly::no, ANY_CATEGORY_OPS),
             out);
     }},
    {"search", "FILTER", "lists the objects of the joined domain that match an LDAP filter",
     [](const Arguments& arguments, std::ostream& out) {
         const ADObjectList found = searchAllPages(
             dcBinding(), {.filter = arguments[0], .attributes = *getAllAttrs()}, defaultOps);
         for (const ADObject& object : found) out << object.dn() << '\n';
         return found.empty() ? Answer::notFound : Answer::ok;
     }},
};

}  // namespace
}  // namespace zorv::console
