// The lists of attributes that are read from the directory for each category of objects. Every list
// has an id. A cached object records in "_AttrHash" the ids of the lists that it was read with, so
// that a later request can tell whether the copy has the attributes that it needs.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/ldap/binding.h"

namespace zorv {

// An immutable list. It stays valid for its holder after `resetAttributeLists`.
using AttrList = std::shared_ptr<const AttributeList>;

// The built-in lists. These numbers are stored in the cache files.
enum class AttrListId : unsigned {
    user = 0,
    group = 1,
    computer = 2,
    zone = 3,
    userAndGroup = 4,
    container = 6,
    netgroup = 7,
    protocol = 8,
    rpc = 9,
    host = 10,
    ether = 11,
    net = 12,
    alias = 13,
    service = 14,
    auUser = 15,
    profAttr = 16,
    execAttr = 17,
    authAttr = 18,
    userAttr = 19,
    bootparams = 20,
    netmask = 21,
    printer = 22,
    project = 23,
    automount = 25,
    all = 26,
    generic = 27,
    extensionV2 = 28,
    extension = 29,
    minimal = 30,
    azApplication = 31,
    azContainer = 32,
    azOperation = 33,
    azScope = 34,
    azRole = 35,
    azTask = 36,
};

// Registers the function that builds the list `id`; an empty function unregisters the list. `build`
// is called, under no lock, when the list is first needed and again after `resetAttributeLists`. It
// may get other lists, but must not call `getAllAttrs` or `getAttrListId` or use the network.
void registerAttributeList(AttrListId id, std::function<AttributeList()> build);
// Assigns the list `id` to a category that isn't in category_table.h, such as "msDS-AzRole".
void registerCategoryAttributes(std::string_view category, AttrListId id);
// Drops all built lists. Each is rebuilt when it is next needed, with the attributes of the current
// zones.
void resetAttributeLists();

// Return a list by its id or by a category. For a list that is not registered they return the
// generic list, never null.
AttrList getAttributeList(AttrListId id);
AttrList getAttributesForCategory(std::string_view category);
// The generic list, of attributes that are read for every object: category, classes, names,
// uSNChanged and sIDHistory.
AttrList getGenericAttrs();
// The minimal list, for searches that only need to know which objects exist.
AttrList getMinimalAttrs();
// The union of the lists of all categories.
AttrList getAllAttrs();

// Appends the attribute names from "quorad.custom.attributes.CATEGORY" to `names`, or from
// "quorad.custom.attributes" when `category` is empty.
void addCustomAttributes(AttributeList& names, std::string_view category);
// Returns `getAllAttrs` followed by the `names` that it lacks. An empty list already means every
// attribute and stays empty.
AttributeList mergeWithAllAttrs(const AttributeList& names);

// Returns the id of the built-in list that has exactly these names in this order. For an empty list
// it returns 38, and for any other list a hash of the names.
unsigned getAttrListId(const AttributeList& names);

// Whether the category's list contains every name in `requested`. The agent's own attributes, whose
// names begin with "_", always pass. The first missing name is written to `firstRejected`.
bool validateAttributes(std::string_view category, const AttributeList& requested,
                        std::string* firstRejected = nullptr);
// Whether a cached copy was read with the requested list, or with a built-in list that is known to
// serve for it. A negative entry matches every list.
bool cachedAttributesMatch(const ADObject& cached, const AttributeList& requested);
bool cachedAttributesMatch(const ADObject& cached, unsigned requestedId);
// Whether each requested attribute is present in the copy or belongs to a built-in list that the
// copy was read with. This is slower than `cachedAttributesMatch`, but also accepts a copy that was
// read with other lists.
bool cachedAttributesCover(const ADObject& cached, const AttributeList& requested);
// Whether the object was read with a built-in list.
bool hasBuiltinAttrListHash(const ADObject& object);

}  // namespace zorv
