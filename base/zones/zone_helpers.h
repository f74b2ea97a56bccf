// The object helpers of zones, of containers and of the extension objects in them.
#pragma once

#include "base/cache/attribute_lists.h"
#include "base/cache/guid_index.h"
#include "base/cache/object_helper.h"

namespace zorv {

class ContainerObjectHelper final : public ObjectHelper {
public:
    static ContainerObjectHelper& instance();
    // Returns the attributes to fetch for a container: the generic ones, those that the zones need,
    // and the custom ones.
    static AttrList getAttrs() { return getAttributeList(AttrListId::container); }

    void prepare(ADObject&, const ADObject&, CacheOps) override {}

private:
    ContainerObjectHelper() : ObjectHelper({}, "container") {}
};

class ZoneObjectHelper final : public ObjectHelper {
public:
    static ZoneObjectHelper& instance();

    // Loads the zone's settings into its zone attributes.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;

private:
    ZoneObjectHelper() : ObjectHelper({}, "zone") {}
};

// Maintains the index "extmgr", which maps a user, group or computer and a zone level to the GUID
// of its extension object, so that the extension object can be fetched without a search.
class ExtensionObjectHelper final : public ObjectHelper {
public:
    static ExtensionObjectHelper& instance();

    // Returns the indexed GUID of the extension object of `target` at `zoneDepth`, of the type that
    // "_ExtensionsFilter" asks for, or the null GUID. The caller must check that the fetched object
    // still extends `target`.
    Guid indexOf(const ADObject& target, int zoneDepth);

    // Stores the extension object's type, target and zone level in it. Its index key is made from
    // these.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    // An extension object expires at the same age as the users, groups or computers that it
    // extends.
    using ObjectHelper::expired;
    bool expired(const ADObject& cached, CacheOps ops) override;

    void index(const ADObject& extension) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& extension) override;
    void clearAllIndexes() override { m_index.clear(); }

private:
    ExtensionObjectHelper() : ObjectHelper({}, "extension") {}

    bool isIndexedByAnother(const ADObject& extension);

    GuidIndex m_index{"extmgr"};
};

}  // namespace zorv
