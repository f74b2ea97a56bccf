// Finds any directory object, in whichever domain it is.
//
// Each function has three outcomes. When the object is found, `isUsable` is true for the result.
// When it doesn't exist, `isUsable` is false. When the directory can't be asked, the function
// throws.
#pragma once

#include <string_view>

#include "base/directory/bindings.h"

namespace zorv {

class ADNames;

inline constexpr char ANY_CATEGORY[] = "*";

// The length, in bytes, that no name in a directory reaches. A controller may close the connection
// on which it gets a far longer one, so such a name is "not found" without a search.
inline constexpr size_t LONGEST_NAME = 8192;

// Finds an object by its DN, extended DN, "<GUID=...>" or "<SID=...>". A DN in an unknown domain is
// not found; a text that is no DN throws BadDataException.
ADObject find(std::string_view dn, const AttributeList& attributes, CacheOps ops);
// Finds the object that has the SID as its own or in its "sIDHistory". For a SID of a domain that
// doesn't trust ours, returns a placeholder (foreign_objects.h).
ADObject find(const SID& sid, const AttributeList& attributes, CacheOps ops);
ADObject find(const Guid& guid, const AttributeList& attributes, CacheOps ops);
// Finds an object of our own forest. The administrators of another one can give an object there the
// same GUID, and `find` returns that object when it is cached.
ADObject findInOwnForest(const Guid& guid, const AttributeList& attributes, CacheOps ops);
// Asks the joined domain for the DN, and the global catalog when that refers to another domain.
ADObject findSpecialDN(std::string_view dn, const AttributeList& attributes, CacheOps ops);

// Whether an object that the global catalog finds in a blocked domain is refused.
enum class RefuseBlocked : bool { no, yes };

struct AttributeQuery {
    // The object's category; "user" means a person or a computer, and "*" any category.
    std::string_view category;
    std::string_view attribute;
    std::string_view value;
    UnixOnly unixOnly = UnixOnly::no;
    // The attributes to read; null means the category's list.
    AttrList attributes{};
    RefuseBlocked refuseBlocked = RefuseBlocked::no;
};

// Finds the only object whose attribute has the value. Searches the domain of `dc` first, and then
// the forest through the global catalog `gc`. Either binding may be null. With
// `RefuseBlocked::yes`, an object in a blocked domain throws BaseException NAME_BLOCKED.
ADObject findbyAttr(const BindingPtr& dc, const BindingPtr& gc, const AttributeQuery& query,
                    CacheOps ops);
// Like `find` by DN, but an object of another category is not found.
ADObject findByName(std::string_view category, std::string_view dn, UnixOnly unixOnly,
                    CacheOps ops);

// Find an object by a name as a person types it: account name, UPN, NTLM name, Kerberos principal,
// SPN, DN, "<GUID=...>", "<SID=...>", display name or cn. Throw BaseException NAME_BLOCKED when the
// configuration excludes the name's domain.
ADObject findObject(std::string_view name, std::string_view category, UnixOnly unixOnly,
                    CacheOps ops);
ADObject findObject(const ADNames& names, std::string_view category, UnixOnly unixOnly,
                    CacheOps ops);
// Calls `findObject` for a person or a computer; only for a person when "quorad.user.computers" is
// false.
ADObject findPrincipal(std::string_view name, UnixOnly unixOnly, CacheOps ops);

}  // namespace zorv
