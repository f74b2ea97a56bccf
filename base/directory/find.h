// Finds any directory object, in whichever domain it is.
//
// There are three answers. Found: `isUsable` holds for the object. Not found: any other object.
// Could not ask: an exception.
#pragma once

#include <string_view>

#include "base/directory/bindings.h"

namespace zorv {

class ADNames;

inline constexpr char ANY_CATEGORY[] = "*";

// By DN, extended DN, "<GUID=...>" or "<SID=...>". A DN in a domain that isn't known is not found;
// a text that is no DN throws BadDataException.
ADObject find(std::string_view dn, const AttributeList& attributes, CacheOps ops);
// Also finds the object that has the SID in its "sIDHistory". For a SID of a domain that doesn't
// trust ours, the answer is a placeholder.
ADObject find(const SID& sid, const AttributeList& attributes, CacheOps ops);
ADObject find(const Guid& guid, const AttributeList& attributes, CacheOps ops);
// Asks the joined domain for the DN, and the global catalog when that refers to another domain.
ADObject findSpecialDN(std::string_view dn, const AttributeList& attributes, CacheOps ops);

// Whether an object that the global catalog finds in a blocked domain is refused.
enum class RefuseBlocked : bool { no, yes };

struct AttributeQuery {
    // "user" is a person or a computer, "*" any category.
    std::string_view category;
    std::string_view attribute;
    std::string_view value;
    UnixOnly unixOnly = UnixOnly::no;
    // Null for the list of the category.
    AttrList attributes{};
    RefuseBlocked refuseBlocked = RefuseBlocked::no;
};

// The one object with the attribute's value: in the domain of `dc`, or else wherever `gc` finds it.
// Either binding may be null. A refusal is BaseException 1036.
ADObject findbyAttr(const BindingPtr& dc, const BindingPtr& gc, const AttributeQuery& query,
                    CacheOps ops);
// `find` by DN, for an object that must be of the category.
ADObject findByName(std::string_view category, std::string_view dn, UnixOnly unixOnly,
                    CacheOps ops);

// By a name as a person types it: account name, UPN, NTLM name, Kerberos principal, SPN, DN,
// "<GUID=...>", "<SID=...>", display name or cn. Throws BaseException 1036 when the name's domain
// is blocked.
ADObject findObject(std::string_view name, std::string_view category, UnixOnly unixOnly,
                    CacheOps ops);
ADObject findObject(const ADNames& names, std::string_view category, UnixOnly unixOnly,
                    CacheOps ops);
// `findObject` for a person, or also for a computer unless "quorad.user.computers" is false.
ADObject findPrincipal(std::string_view name, UnixOnly unixOnly, CacheOps ops);

}  // namespace zorv
