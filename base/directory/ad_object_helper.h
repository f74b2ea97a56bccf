// The helpers of the two object caches.
#pragma once

#include "base/cache/cached_object_helper.h"

namespace zorv {

// For objects from domain controllers. Hands each object to the helper of its category.
class ADObjectHelper final : public CachedObjectHelper {
public:
    static ADObjectHelper& instance();

    // No copy expires while its domain is out of reach. A copy from another controller than the
    // current one is expired. A user that was prepared only in part is completed on the way.
    using ObjectHelper::expired;
    bool expired(const ADObject& cached, CacheOps ops) override;

    // An unchanged object first takes over what only its cached copy has.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    void censor(const ADObject& object) override;

    bool mergeInheritableAttrs(const ADObject& target, const ADObject& source) override;
    void removeRequiredAttrs(const ADObject& object) override;
    bool hasRequiredAttrs(const ADObject& object) override;
    std::string missingRequiredAttrs(const ADObject& object) override;

    ADObject addExtendedObject(const ADObject& object, ADBind& binding) override;
    ADObject updateExtendedObject(const ADObject& object, ADBind& binding) override;
    void removeExtendedObject(const ADObject& object, ADBind& binding) override;
    ADObject getZORVData(const ADObject& object, ADBind& binding) override;

    void index(const ADObject& object) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& object) override;
    void clearAllIndexes() override;
    bool checkIndexed(const ADObject& object) override;
    void printIndexStats() override;

    AttrList getAttributeList(std::string_view category) const override;

private:
    ADObjectHelper();
};

// For objects from global catalogs, which are read with the minimal list and have no zone data.
class GCObjectHelper final : public CachedObjectHelper {
public:
    static GCObjectHelper& instance();

    int64_t getExpireAge() const override;
    // No copy expires while the global catalog is out of reach.
    using ObjectHelper::expired;
    bool expired(const ADObject& cached, CacheOps ops) override;

    void index(const ADObject& object) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& object) override;
    void printIndexStats() override;

    AttrList getAttributeList(std::string_view category) const override;

private:
    GCObjectHelper();
};

// Has the system's name-service caches flushed in five seconds, on the queue "bg-MAIN".
void postReconfigSystemServices();

// Decides visibility and shell of a user that a bulk fill has left partial, and stores the result.
// Does nothing for other objects. Throws when the decision cannot be made.
void completeUser(const ADObject& user, CacheOps ops);

}  // namespace zorv
