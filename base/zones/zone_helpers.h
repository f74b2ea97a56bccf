// The object helpers of zones, of containers and of the extension objects in them.
#pragma once

#include "base/cache/attribute_lists.h"
#include "base/cache/guid_index.h"
#include "base/cache/object_helper.h"

namespace zorv {

class ContainerObjectHelper final : public ObjectHelper {
public:
    static ContainerObjectHelper& instance();
    // The generic list, what the zones need of containers, and the custom attributes.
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

// Keeps the index "extmgr", which leads from a user, group or computer to its extension object at
// each level, so that it is fetched without a search.
class ExtensionObjectHelper final : public ObjectHelper {
public:
    static ExtensionObjectHelper& instance();

    // The GUID of the extension object of the type that "_ExtensionsFilter" asks for, or the null
    // GUID. Whoever fetches the object checks that it still extends `target`.
    Guid indexOf(const ADObject& target, int zoneDepth);

    // Notes the object's type, target and level, from which its index key is made.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    // An extension object lives as long as the objects that it extends.
    using ObjectHelper::expired;
    bool expired(const ADObject& cached, CacheOps ops) override;

    void index(const ADObject& extension) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& extension) override;
    void clearAllIndexes() override { m_index.clear(); }

private:
    ExtensionObjectHelper() : ObjectHelper({}, "extension") {}

    GuidIndex m_index{"extmgr"};
};

}  // namespace zorv
