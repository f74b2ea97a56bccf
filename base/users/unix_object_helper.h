// What the helpers of users and of groups have in common: two index files that lead from Unix ids
// and from names to cached objects, and the look-up by id and by Unix name.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/zones/ext_type.h"
#include "base/zones/zone_data_helper.h"

namespace zorv {

class UnixObjectHelper : public ZoneDataHelper, public IDLookUp {
public:
    // These ask the indexes, and then the zones from the nearest to the farthest. They return the
    // object, a negative entry that was stored for the question, or null. They throw when a zone
    // can't be asked and the cache has no answer.
    ADObject findByUnixID(uint32_t id, CacheOps ops);
    ADObject findByUnixName(const std::string& name, CacheOps ops);

    // A walk over the cached objects, in the order of the index's keys; null at the end. `key`
    // holds the position between the calls. No lock is held in between, so the walk may miss
    // objects that are stored meanwhile.
    ADObject getFirstByID(std::string& key) const;
    ADObject getNextByID(std::string& key) const;
    ADObject getFirstByName(std::string& key) const;
    ADObject getNextByName(std::string& key) const;

    bool isUnixName(std::string_view key) const override;
    using IDLookUp::indexOf;
    Guid indexOf(std::string_view name) const override;
    // The GUID of the cached object with this account name in this domain, both in any case.
    Guid indexOfAccount(std::string_view account, std::string_view domain) const;

    bool hasZoneProfile() const override { return true; }
    std::string missingRequiredAttrs(const ADObject& object) override;

    void index(const ADObject& object) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& object) override;
    void clearAllIndexes() override;
    void printIndexStats() override;
    IDLookUp* getIDLookUp() override { return this; }
    // Whether two copies of an object have different index keys.
    bool indexChanged(const ADObject& previous, const ADObject& fresh) const;

protected:
    // What tells users from groups.
    struct Kind {
        const char* category;
        const char* className;
        const char* idAttribute;
        // What an object needs to be a Unix user or group.
        std::span<const std::string_view> requiredAttributes;
        GuidIndex& idIndex;
        GuidIndex& nameIndex;
    };
    UnixObjectHelper(const Kind& kind, std::string_view ageSuffix);

    // The keys of the name index that are directory names. `withUpn` includes the UPN key.
    virtual std::vector<std::string> directoryKeys(const ADObject& object, bool withUpn) const = 0;
    // The key of the override that gives an object this name or id, as `OverrideAlias` tells it.
    virtual std::string aliasOf(const std::string& name) const = 0;
    virtual std::string aliasOf(uint32_t id) const = 0;
    virtual ADObject findByADName(const std::string& name, CacheOps ops) const = 0;

    static std::string samKey(std::string_view qualifiedName);
    static std::string upnKey(std::string_view principalName);
    // "account@DOMAIN"; empty when the object has no account name.
    static std::string qualifiedAccountName(const ADObject& object);
    static bool indexesUpns();
    // The first hit of `makeKey("name@domain")` over `quorad.preferred.login.domains`; nothing when
    // there are no such domains or the name has a domain of its own.
    std::optional<Guid> indexInPreferredDomains(std::string_view name,
                                                std::string (*makeKey)(std::string_view)) const;

    // Lets the handle refer to the object with its zone data of that type.
    static void extendAs(ExtType type, ADObject& object, CacheOps ops);
    // An id that is malformed counts as missing.
    static bool hasProfileValue(const ADObject& object, std::string_view attribute);
    // Copies the values that `target` lacks, and returns whether it has all of them afterwards.
    static bool inherit(const ADObject& target, const ADObject& source,
                        std::span<const std::string_view> names);

private:
    using Test = std::function<bool(const ADObject&)>;

    std::string idKey(const ADObject& object) const;
    std::vector<std::string> nameKeys(const ADObject& object, bool withUpn) const;
    ADObject findCachedOr(const Guid& key, CacheOps ops, const Test& isAnswer,
                          const std::function<ADObject()>& search);
    ADObject searchByID(uint32_t id, CacheOps ops) const;
    ADObject searchByName(const std::string& name, CacheOps ops) const;

    const Kind m_kind;
};

}  // namespace zorv
