// The attributes that are read for each category of objects. Every list has a number, and a cached
// object names in "_AttrHash" the lists that it was read with, so that a later request can tell
// whether the copy has all that it wants.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/ldap/binding.h"

namespace zorv {

// A list that never changes. It stays valid for its holder when the lists are reset.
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

// Names the function that builds a list. It is called, under no lock, when the list is first needed
// and again after `resetAttributeLists`. It may ask for other lists, but not for `getAllAttrs` or
// `getAttrListId`, and it must not use the network. An empty function takes the list away.
void registerAttributeList(AttrListId id, std::function<AttributeList()> build);
// Gives a list to a category that isn't in the table of categories, such as "msDS-AzRole".
void registerCategoryAttributes(std::string_view category, AttrListId id);
// All lists are built anew when they are next needed, with the attributes of the current zones.
void resetAttributeLists();

// These never return null. A list that nobody has registered is the generic list.
AttrList getAttributeList(AttrListId id);
AttrList getAttributesForCategory(std::string_view category);
// What every object has: category, classes, names, uSNChanged, sIDHistory.
AttrList getGenericAttrs();
// For searches that only need to know which objects there are.
AttrList getMinimalAttrs();
// The union of the lists of all categories.
AttrList getAllAttrs();

// Appends the names that "quorad.custom.attributes.CATEGORY" lists; without a category, those of
// "quorad.custom.attributes".
void addCustomAttributes(AttributeList& names, std::string_view category);
// The list of all categories followed by `names`. No names, which means every attribute, stay none.
AttributeList mergeWithAllAttrs(const AttributeList& names);

// The number of the built-in list that has these names in this order, 38 for no names, or else a
// hash of the names.
unsigned getAttrListId(const AttributeList& names);

// Whether the category's list has all of `requested`, apart from the agent's own attributes. The
// first name that it lacks is written to `firstRejected`.
bool validateAttributes(std::string_view category, const AttributeList& requested,
                        std::string* firstRejected = nullptr);
// Whether a cached copy was read with the requested list, or with one that stands in for it. A
// negative entry serves every list.
bool cachedAttributesMatch(const ADObject& cached, const AttributeList& requested);
bool cachedAttributesMatch(const ADObject& cached, unsigned requestedId);
// Whether each requested attribute is in the copy or in a built-in list that it was read with. This
// is slower, and also accepts a copy that was read with other lists.
bool cachedAttributesCover(const ADObject& cached, const AttributeList& requested);
// Whether the object was read with a built-in list.
bool hasBuiltinAttrListHash(const ADObject& object);

}  // namespace zorv
