#include "base/cache/categories.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "base/cache/category_table.h"
#include "base/cache/object_helper.h"
#include "base/foundation/exception.h"

namespace zorv {

// By the position in CATEGORIES.
static std::atomic<ObjectHelper*> helpers[std::size(CATEGORIES)];

int getCategoryIndex(std::string_view category) {
    const auto found = std::ranges::find(CATEGORIES, category, &Category::name);
    return found == std::end(CATEGORIES) ? -1 : static_cast<int>(found - CATEGORIES);
}

std::string findCategory(std::string_view text) {
    for (const Category& category : CATEGORIES)
        if (containsNoCase(text, category.name)) return std::string(category.name);
    return {};
}

bool isNisMapCategory(std::string_view category) {
    return getCategoryIndex(category) >= getCategoryIndex(AD_NETGROUP_CATEGORY);
}

DSObjectType getTypeForCategory(std::string_view category) {
    for (const Category& entry : CATEGORIES)
        if (equalNoCase(category, entry.name)) return entry.type;
    return DSObjectType_Any;
}

std::string getCategoryForType(DSObjectType type) {
    if (type == DSObjectType_Shadow || type == DSObjectType_AliasUser) return AD_USER_CATEGORY;
    const auto found = std::ranges::find(CATEGORIES, type, &Category::type);
    if (type == DSObjectType_Any || found == std::end(CATEGORIES)) return {};
    return std::string(found->name);
}

std::string getObjectTypeName(DSObjectType type) {
    if (type == DSObjectType_Shadow) return "shadow";
    if (type == DSObjectType_AliasUser) return "user based alias";
    if (type == DSObjectType_Any) return "any";
    const std::string category = getCategoryForType(type);
    return category.empty() ? "<unknown>" : category;
}

void registerObjectHelper(std::string_view category, ObjectHelper* helper) {
    const int index = getCategoryIndex(category);
    if (index < 0) throw BadDataException("Unknown object category " + std::string(category));
    helpers[index] = helper;
}

ObjectHelper* helperForCategory(std::string_view category) {
    const int index = getCategoryIndex(category);
    return index < 0 ? nullptr : helpers[index].load();
}

ObjectHelper* helperOf(const ADObject& object) { return helperForCategory(object.category()); }

std::vector<ObjectHelper*> registeredObjectHelpers() {
    std::vector<ObjectHelper*> registered;
    for (ObjectHelper* helper : helpers)
        if (helper) registered.push_back(helper);
    return registered;
}

bool categoryHasZoneProfile(const ADObject& object) {
    const ObjectHelper* helper = helperOf(object);
    return helper && helper->hasZoneProfile();
}

}  // namespace zorv
