#include "base/cache/attribute_lists.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <set>

#include "base/cache/category_table.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper");
LogCategory matchLogger("base.objecthelper.ad");

constexpr unsigned LAST_BUILTIN_ID = 36;
constexpr unsigned NO_NAMES_ID = 38;
// Older caches give the computer list this number too.
constexpr unsigned OTHER_COMPUTER_ID = 5;

constexpr unsigned numberOf(AttrListId id) { return static_cast<unsigned>(id); }

using Builder = std::function<AttributeList()>;
// The lists by their id; null for a list that has not been built.
using Lists = std::array<AttrList, LAST_BUILTIN_ID + 1>;

AttributeList buildGeneric() {
    AttributeList names = {PN::AD_OBJECTCATEGORY, "objectClass",    PN::AD_DISPLAYNAME, PN::AD_CN,
                           PN::AD_USNCHANGED,     PN::AD_SIDHISTORY};
    addCustomAttributes(names, "");
    return names;
}

AttributeList buildMinimal() { return {"1.1", PN::AD_OBJECTCATEGORY}; }

AttributeList buildAll() {
    AttributeList names;
    std::set<std::string, StringCaseLessThan> seen;
    for (const Category& category : CATEGORIES) {
        const AttrList list = getAttributeList(category.attributes);
        for (const std::string& name : *list)
            if (seen.insert(name).second) names.push_back(name);
    }
    return names;
}

class Registry final {
public:
    void setBuilder(AttrListId id, Builder build) {
        const std::lock_guard hold(m_mutex);
        m_builders[id] = std::move(build);
        forget();
    }

    void setCategory(std::string_view category, AttrListId id) {
        const std::lock_guard hold(m_mutex);
        m_otherCategories[std::string(category)] = id;
    }

    AttrListId listOfOther(std::string_view category) {
        const std::lock_guard hold(m_mutex);
        const auto found = m_otherCategories.find(category);
        return found == m_otherCategories.end() ? AttrListId::generic : found->second;
    }

    void reset() {
        const std::lock_guard hold(m_mutex);
        forget();
    }

    // Null when the list has no builder.
    AttrList get(AttrListId id) {
        std::unique_lock held(m_mutex);
        AttrList& slot = m_lists[numberOf(id)];
        while (!slot) {
            const Builder build = m_builders[id];
            if (!build) return nullptr;
            const unsigned resets = m_resets;
            held.unlock();
            AttrList list = std::make_shared<const AttributeList>(build());
            held.lock();
            if (!slot && resets == m_resets) slot = std::move(list);
        }
        return slot;
    }

    // Returns all lists that have a builder, and builds the missing ones.
    std::shared_ptr<const Lists> getAll() {
        std::unique_lock held(m_mutex);
        while (!m_all) {
            const unsigned resets = m_resets;
            held.unlock();
            auto all = std::make_shared<Lists>();
            for (unsigned id = 0; id <= LAST_BUILTIN_ID; ++id) (*all)[id] = get(AttrListId{id});
            held.lock();
            if (resets == m_resets) m_all = std::move(all);
        }
        return m_all;
    }

private:
    void forget() {
        m_lists = {};
        m_all.reset();
        ++m_resets;
    }

    std::mutex m_mutex;
    std::map<AttrListId, Builder> m_builders = {{AttrListId::generic, buildGeneric},
                                                {AttrListId::minimal, buildMinimal},
                                                {AttrListId::all, buildAll}};
    std::map<std::string, AttrListId, StringCaseLessThan> m_otherCategories;
    Lists m_lists;
    std::shared_ptr<const Lists> m_all;
    // Counts the resets, so that a list whose build began before a reset is not stored.
    unsigned m_resets = 0;
};

Registry& registry() {
    static auto& registry = *new Registry;
    return registry;
}

unsigned hashOf(const AttributeList& names) {
    uint32_t sum = 0;
    for (const std::string& name : names) {
        uint32_t hash = 0;
        for (const char c : lower(name)) hash = hash * 31 + static_cast<signed char>(c);
        sum += hash;
        if (sum <= LAST_BUILTIN_ID) sum += LAST_BUILTIN_ID + 1;
    }
    return sum;
}

std::vector<unsigned> listIdsOf(const ADObject& object) {
    std::vector<unsigned> ids;
    if (!object.attributeExists(PN::ZORV_ATTRHASH)) return ids;
    for (const std::string& text : object[PN::ZORV_ATTRHASH])
        ids.push_back(static_cast<unsigned>(stringToInt64(text)));
    return ids;
}

// The ids of the lists that hold every attribute ever needed of a user, a group or a computer.
std::vector<unsigned> completeListsFor(std::string_view category) {
    using enum AttrListId;
    if (category == AD_USER_CATEGORY)
        return {numberOf(user), numberOf(userAndGroup), OTHER_COMPUTER_ID};
    if (category == AD_GROUP_CATEGORY) return {numberOf(group), numberOf(userAndGroup)};
    if (category == AD_COMPUTER_CATEGORY) return {numberOf(computer), OTHER_COMPUTER_ID};
    return {};
}

bool isListOfPrincipals(unsigned id) {
    return id == numberOf(AttrListId::all) ||
           (id <= OTHER_COMPUTER_ID && id != numberOf(AttrListId::zone));
}

}  // namespace

void registerAttributeList(AttrListId id, std::function<AttributeList()> build) {
    registry().setBuilder(id, std::move(build));
}

void registerCategoryAttributes(std::string_view category, AttrListId id) {
    registry().setCategory(category, id);
}

void resetAttributeLists() { registry().reset(); }

AttrList getAttributeList(AttrListId id) {
    const AttrList list = registry().get(id);
    return list ? list : registry().get(AttrListId::generic);
}

AttrList getAttributesForCategory(std::string_view category) {
    const int index = getCategoryIndex(category);
    return getAttributeList(index < 0 ? registry().listOfOther(category)
                                      : CATEGORIES[index].attributes);
}

AttrList getGenericAttrs() { return getAttributeList(AttrListId::generic); }
AttrList getMinimalAttrs() { return getAttributeList(AttrListId::minimal); }
AttrList getAllAttrs() { return getAttributeList(AttrListId::all); }

void addCustomAttributes(AttributeList& names, std::string_view category) {
    std::string key = PN::QUORAD_CUSTOM_ATTRIBUTES;
    if (!category.empty()) key += "." + std::string(category);
    const ValueListPtr custom = Props().getValueList(key);
    for (const std::string& name : *custom) {
        names.push_back(name);
        LOG(logger, DEBUG, "Added customed attribute: %s into target attr list", name.c_str());
    }
}

AttributeList mergeWithAllAttrs(const AttributeList& names) {
    if (names.empty()) return {};
    AttributeList merged = *getAllAttrs();
    for (const std::string& name : names)
        if (!listContains(merged, name, Case::ignored)) merged.push_back(name);
    return merged;
}

unsigned getAttrListId(const AttributeList& names) {
    if (names.empty()) return NO_NAMES_ID;
    const std::shared_ptr<const Lists> lists = registry().getAll();
    const auto isList = [&](unsigned id) {
        const AttributeList* list = (*lists)[id].get();
        return list && (list == &names || *list == names);
    };
    // The generic list stands in for lists that are not registered, so it is compared first.
    if (isList(numberOf(AttrListId::generic))) return numberOf(AttrListId::generic);
    for (unsigned id = 0; id <= LAST_BUILTIN_ID; ++id)
        if (isList(id)) return id;
    return hashOf(names);
}

bool validateAttributes(std::string_view category, const AttributeList& requested,
                        std::string* firstRejected) {
    const AttrList cached = getAttributesForCategory(category);
    const auto rejected = std::ranges::find_if(requested, [&](const std::string& name) {
        return !name.starts_with('_') && !listContains(*cached, name, Case::ignored);
    });
    if (firstRejected) *firstRejected = rejected == requested.end() ? "" : *rejected;
    if (rejected == requested.end()) return true;
    LOG(matchLogger, DEBUG, "%s is not a cached attribute for %s objects", rejected->c_str(),
        std::string(category).c_str());
    return false;
}

bool cachedAttributesMatch(const ADObject& cached, const AttributeList& requested) {
    return cachedAttributesMatch(cached, getAttrListId(requested));
}

bool cachedAttributesMatch(const ADObject& cached, unsigned requestedId) {
    const std::vector<unsigned> ids = listIdsOf(cached);
    const auto wasReadWith = [&](unsigned id) { return std::ranges::count(ids, id) > 0; };
    if (wasReadWith(requestedId) || cached.isNegative()) return true;
    if (requestedId < numberOf(AttrListId::all) && wasReadWith(numberOf(AttrListId::all)))
        return true;
    if (isListOfPrincipals(requestedId))
        return std::ranges::any_of(completeListsFor(cached.category()), wasReadWith);
    LOG(matchLogger, DEBUG, "cached object %s attribute list (%s) didn't contain requested list %x",
        cached.getString(PN::ZORV_DN).c_str(),
        ids.empty() ? "" : joinStrings(cached[PN::ZORV_ATTRHASH], ",").c_str(), requestedId);
    return false;
}

bool cachedAttributesCover(const ADObject& cached, const AttributeList& requested) {
    std::set<std::string, StringCaseLessThan> read = {"1.1"};
    for (const unsigned id : listIdsOf(cached))
        if (const AttrList list = id <= LAST_BUILTIN_ID ? registry().get(AttrListId{id}) : nullptr)
            read.insert(list->begin(), list->end());
    return !requested.empty() && std::ranges::all_of(requested, [&](const std::string& name) {
        return name.starts_with('_') || read.contains(name) || cached.hasValue(name);
    });
}

bool hasBuiltinAttrListHash(const ADObject& object) {
    return std::ranges::any_of(listIdsOf(object), [](auto id) { return id <= LAST_BUILTIN_ID; });
}

}  // namespace zorv
