// The common base of the user helper and the group helper. It keeps two index files, which map Unix
// ids and names to cached objects, and finds objects by Unix id and Unix name.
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
    // Look in the index first, and then search the zones from the nearest to the farthest. The
    // result is the object, a cached negative entry, or null. Both functions throw when a zone
    // can't be searched and the cache has no answer.
    ADObject findByUnixID(uint32_t id, CacheOps ops);
    ADObject findByUnixName(const std::string& name, CacheOps ops);

    // Iterate over the cached objects in the order of the index's keys, and return null at the end.
    // `key` holds the position between the calls. No lock is held in between, so objects that are
    // stored meanwhile may be missed.
    ADObject getFirstByID(std::string& key) const;
    ADObject getNextByID(std::string& key) const;
    ADObject getFirstByName(std::string& key) const;
    ADObject getNextByName(std::string& key) const;

    bool isUnixName(std::string_view key) const override;
    using IDLookUp::indexOf;
    Guid indexOf(std::string_view name) const override;
    // Returns the GUID that is indexed for this account name and domain, ignoring case.
    Guid indexOfAccount(std::string_view account, std::string_view domain) const;

    bool hasZoneProfile() const override { return true; }
    std::string missingRequiredAttrs(const ADObject& object) override;

    void index(const ADObject& object) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& object) override;
    void clearAllIndexes() override;
    void printIndexStats() override;
    IDLookUp* getIDLookUp() override { return this; }
    // Returns whether two copies of an object have different index keys.
    bool indexChanged(const ADObject& previous, const ADObject& fresh) const;

protected:
    // The values in which the user helper and the group helper differ.
    struct Kind {
        const char* category;
        const char* className;
        const char* idAttribute;
        // The attributes without which an object is no Unix user or group.
        std::span<const std::string_view> requiredAttributes;
        GuidIndex& idIndex;
        GuidIndex& nameIndex;
    };
    UnixObjectHelper(const Kind& kind, std::string_view ageSuffix);

    // Returns the object's name-index keys other than its Unix name, with the UPN key if `withUpn`.
    virtual std::vector<std::string> directoryKeys(const ADObject& object, bool withUpn) const = 0;
    // Return what `OverrideAlias` returns for this helper's override list.
    virtual std::string aliasOf(const std::string& name) const = 0;
    virtual std::string aliasOf(uint32_t id) const = 0;
    virtual ADObject findByADName(const std::string& name, CacheOps ops) const = 0;

    static std::string samKey(std::string_view qualifiedName);
    static std::string upnKey(std::string_view principalName);
    // Returns "account@DOMAIN", or an empty string when the object has no account name.
    static std::string qualifiedAccountName(const ADObject& object);
    static bool indexesUpns();
    // Looks up `makeKey("name@domain")` for each of `quorad.preferred.login.domains`, and returns
    // the first hit or else the null GUID. Returns nothing when no such domains are configured or
    // `name` already has a domain.
    std::optional<Guid> indexInPreferredDomains(std::string_view name,
                                                std::string (*makeKey)(std::string_view)) const;

    // Adds the zone data of `type`. The handle `object` may refer to another copy afterwards.
    static void extendAs(ExtType type, ADObject& object, CacheOps ops);
    // Returns whether the attribute has a value. A malformed uid or gid counts as missing.
    static bool hasProfileValue(const ADObject& object, std::string_view attribute);
    // Copies the attributes that `target` lacks from `source`. Returns whether `target` then has
    // all of `names`.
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
