// The schema of a host that is joined without zone data. It derives the Unix identity of each user
// and group from the directory object itself; docs/autozone.md has the rules. The zone has no zone
// object, no NIS maps and no local accounts. What each operation promises is in ExtSchema.
#pragma once

#include "base/autozone/allow_lists.h"
#include "base/autozone/identities.h"
#include "base/foundation/snapshot.h"
#include "base/schemas/zoneless_schema.h"

namespace zorv {

class AutoSchema final : public ZonelessSchema {
public:
    AutoSchema();

    // What this zone does not have.

    bool hasSchemaFlag(DSObjectType) const override { return false; }
    std::string getTargetDN(const ADObject& extension) override { return extension.dn(); }
    ADObject addExtendedObject(const ADObject&, const ADBindPtr&, IfExists) override {
        return nullptr;
    }
    void removeExtendedObject(const ADObject&, const ADBindPtr&) override {}
    ADObject findByUPN(std::string_view, std::string_view, CacheOps) override { return nullptr; }

    // auto_schema.cpp: who gets which identity.

    // Notices whether the allow lists have changed since the last run.
    void loadSchemaMappings(const ADBindPtr& binding = {}) override;
    // The object itself, or no object when it is not allowed or is no account.
    ADObject fetchExtension(const ADObject& target, const ADBindPtr& binding,
                            CacheOps ops) override;
    // Throws BaseException for a user, group or computer without sAMAccountName.
    void loadAttributes(const ADObject& extension, const ADObject& target) override;
    // These two derive the identity into `target`, and write nothing.
    ADObject makeExtendedObject(const ADObject& target, const ADBindPtr& binding) override;
    ADObject updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                  Modification modification) override;
    int getDomainPrefixId(const SID& sid, std::string_view domain) override;
    // For a group whose members are let in, this also fetches the members.
    bool isInSearchScope(const ADObject& group) override;
    bool allowsAllObjects(const ADObject& object, DSObjectType type) override;
    void flushScopeMarkers() override;

    // lookup.cpp.

    // A counted id is found only in the cache.
    ADObject findByUnixID(uint32_t id, std::string_view category, CacheOps ops) override;
    ADObject findByUnixName(std::string_view name, std::string_view category,
                            CacheOps ops) override;
    ADObjectList getExtensionObjects(const std::vector<std::string>& names,
                                     const ADBindPtr& binding, CacheOps ops, ExtType kind) override;
    DSObjectType getSearchFilterCategory(std::string& filter) override;
    SchemaSearch transformSchemaSearchFilter(std::string_view attribute, std::string_view filter,
                                             const AttributeList& requested = {}) override;

    // enumeration.cpp. The index 0 is the joined domain, and the domains with two-way trusts
    // follow.

    // `auto.schema.search.return.max`, whatever is requested.
    int getSearchReturnMax(int requested) const override;
    using ExtSchema::getEnumerationBind;
    BindingPtr getEnumerationBind(int index) override;
    // Empty beyond the last domain, and for NIS maps.
    std::string getEnumerationBase(DSObjectType type, int index) override;
    std::string getEnumerationFilter(DSObjectType type) override;
    AttributeList getTypeAttributes(DSObjectType type) override;
    // No object for an entry that listings leave out.
    ADObject getEnumerationObject(const ADObject& entry, std::string_view category,
                                  CacheOps ops) override;
    ADObject nextItem(SessionLevel& level, DSObjectType type) override;
    ADObject currentItem(SessionLevel& level, DSObjectType type) override;
    void populateCache(DSObjectType type, std::string_view extraFilter,
                       const PopulateObserver& observer = {}) override;

private:
    // The lists as they are now. A change of them expires the cache.
    autozone::AllowLists allowLists();

    autozone::Identities m_identities;
    Snapshot<autozone::AllowLists> m_lastLists;
};

}  // namespace zorv
