// The zone data of many accounts, read in a few searches. While a ProfileBatch exists, its accounts
// are extended without searches of their own, on the thread that created it:
//
//   ProfileBatch batch;
//   batch.read(extendedDNs, binding, ops, ExtType::user);
//   ... search for the accounts themselves, which prepares them ...
//
// What the batch has not read is still asked of the directory.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/zones/hierarchy.h"

namespace zorv {

class ProfileBatch final {
public:
    ProfileBatch();
    ~ProfileBatch();
    ProfileBatch(const ProfileBatch&) = delete;
    ProfileBatch& operator=(const ProfileBatch&) = delete;

    // Returns the innermost batch of the calling thread, or null.
    static const ProfileBatch* current();

    // Reads the extension objects of `kind` (user or group) of the accounts in `names`, at all
    // levels, and finds out which of their ids and Unix names are taken at a nearer level. An
    // account whose profile may link to a former SID needs a further extended DN with that SID.
    // Returns the targets of the extension objects, each as a DN or as "<SID=...>".
    std::vector<std::string> read(const std::vector<std::string>& names, const ADBindPtr& binding,
                                  CacheOps ops, ExtType kind);

    // Returns the extension objects of `target` in the zone of `schema`. Returns nothing, as
    // opposed to an empty list, when the batch has not read them.
    std::optional<ADObjectList> extensionsOf(const ADObject& target, const ExtSchema& schema,
                                             ExtType kind) const;
    // Returns an extension object in the zone of `schema`, not one of `own`, that gives its target
    // the Unix id `id` or the Unix name `name`, or a null object when there is none. Either may be
    // missing. Returns nothing when the batch has not asked for that id or name.
    std::optional<ADObject> findRival(const ExtSchema& schema, std::string_view category,
                                      std::optional<uint32_t> id, const std::string& name,
                                      const GuidList& own) const;

private:
    // The extension objects of one kind that the batch has found in one zone.
    struct Zone {
        // By the target's DN or "<SID=...>", in lower case.
        std::unordered_map<std::string, ADObjectList> byTarget;
        // By the id and the Unix name, in lower case, that they give to their targets. An id or
        // name that was asked for and is not taken has an empty list.
        std::unordered_map<uint32_t, ADObjectList> byId;
        std::unordered_map<std::string, ADObjectList> byName;
    };
    // The ids and Unix names that accounts of the batch have from one or more zones.
    struct Identities {
        std::set<uint32_t> ids;
        std::set<std::string> names;
    };

    const Zone* zoneOf(const ExtSchema& schema, ExtType kind) const;
    bool hasReadAllLinksTo(const ADObject& target, ExtType kind) const;
    static void readRivals(ExtSchema& schema, Zone& zone, std::string_view category,
                           const Identities& inherited);

    ProfileBatch* const m_outer;
    // The zones that `read` has asked; null before that.
    ZoneHierarchyPtr m_zones;
    std::map<std::pair<const ExtSchema*, ExtType>, Zone> m_read;
    // The accounts that `read` was called for, by GUID and by binary SID.
    std::map<ExtType, std::unordered_set<Guid>> m_guids;
    std::map<ExtType, std::unordered_set<std::string>> m_sids;
};

}  // namespace zorv
