// The schema of a host that is joined without zone data. It derives the Unix identity of each user
// and group from the directory object itself; docs/autozone.md has the rules. ExtSchema documents
// the overridden operations.
#pragma once

#include "base/autozone/allow_lists.h"
#include "base/autozone/identities.h"
#include "base/foundation/snapshot.h"
#include "base/schemas/zoneless_schema.h"

namespace zorv {

class AutoSchema final : public ZonelessSchema {
public:
    AutoSchema();

    // The operations that have nothing to do in this zone.

    bool hasSchemaFlag(DSObjectType) const override { return false; }
    std::string getTargetDN(const ADObject& extension) override { return extension.dn(); }
    ADObject addExtendedObject(const ADObject&, const ADBindPtr&, IfExists) override {
        return nullptr;
    }
    void removeExtendedObject(const ADObject&, const ADBindPtr&) override {}
    ADObject findByUPN(std::string_view, std::string_view, CacheOps) override { return nullptr; }

    // auto_schema.cpp: admitting accounts and deriving their identities.

    // Expires the cache when the allow lists have changed since the agent's last run.
    void loadSchemaMappings(const ADBindPtr& binding = {}) override;
    // Returns `target` itself. Returns a null object when the allow lists exclude it, or when it
    // has no account name or SID, like a contact.
    ADObject fetchExtension(const ADObject& target, const ADBindPtr& binding,
                            CacheOps ops) override;
    // Throws BaseException for a user, group or computer without sAMAccountName.
    void loadAttributes(const ADObject& extension, const ADObject& target) override;
    // These two derive the identity into `target`. They write nothing to the directory.
    ADObject makeExtendedObject(const ADObject& target, const ADBindPtr& binding) override;
    ADObject updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                  Modification modification) override;
    int getDomainPrefixId(const SID& sid, std::string_view domain) override;
    // When the group's members are admitted, this also fetches them.
    bool isInSearchScope(const ADObject& group) override;
    bool allowsAllObjects(const ADObject& object, DSObjectType type) override;
    void flushScopeMarkers() override;

    // lookup.cpp: finding accounts.

    // With the sequential id scheme, only cached accounts are found.
    ADObject findByUnixID(uint32_t id, std::string_view category, CacheOps ops) override;
    ADObject findByUnixName(std::string_view name, std::string_view category,
                            CacheOps ops) override;
    ADObjectList getExtensionObjects(const std::vector<std::string>& names,
                                     const ADBindPtr& binding, CacheOps ops, ExtType kind) override;
    DSObjectType getSearchFilterCategory(std::string& filter) override;
    SchemaSearch transformSchemaSearchFilter(std::string_view attribute, std::string_view filter,
                                             const AttributeList& requested = {}) override;

    // enumeration.cpp: listing accounts. Search 0 covers the joined domain, and the following
    // searches cover the domains with two-way trusts.

    // Returns `auto.schema.search.return.max` and ignores `requested`.
    int getSearchReturnMax(int requested) const override;
    using ExtSchema::getEnumerationBind;
    BindingPtr getEnumerationBind(int index) override;
    // Returns the DN of the domain with this index. Returns an empty string beyond the last domain
    // and for NIS maps.
    std::string getEnumerationBase(DSObjectType type, int index) override;
    std::string getEnumerationFilter(DSObjectType type) override;
    AttributeList getTypeAttributes(DSObjectType type) override;
    // Returns a null object for an account that listings leave out, such as a disabled user.
    ADObject getEnumerationObject(const ADObject& entry, std::string_view category,
                                  CacheOps ops) override;
    ADObject nextItem(SessionLevel& level, DSObjectType type) override;
    ADObject currentItem(SessionLevel& level, DSObjectType type) override;
    void populateCache(DSObjectType type, std::string_view extraFilter,
                       const PopulateObserver& observer = {}) override;

private:
    // Returns the current allow lists, and expires the cache when they have changed.
    autozone::AllowLists allowLists();

    autozone::Identities m_identities;
    Snapshot<autozone::AllowLists> m_lastLists;
};

}  // namespace zorv
