// Gives users and groups the Unix identity that follows from their directory objects.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "base/object/object.h"

namespace zorv::autozone {

enum class IdScheme {
    // Counted in the order in which this host meets the accounts.
    Sequential = 0,
    // Made from the SID; see domain_prefixes.h.
    RidBased = 1,
    // The first four bytes of the GUID.
    AppleGuid = 2,
};
IdScheme getIdScheme();

// What tells uids from gids.
struct IdKind;

// All threads may use it at once.
class Identities final {
public:
    Identities();

    // Writes the zone attributes of a user or group. An account keeps the ids of its cached copy,
    // whatever the scheme is now. No ids go to a disabled user that has none yet, to a well-known
    // group, and to an account whose id would be 0 or another account's. May look up the user's
    // primary group, and throws when that or the list of domains cannot be had.
    void derive(const ADObject& account);

private:
    // An account gets the same id each time, also while it is not in the cache yet.
    uint32_t countedId(const ADObject& account, const IdKind& kind);
    std::optional<uint32_t> newId(const ADObject& account, const IdKind& kind);
    void deriveUser(const ADObject& user, const ADObject& cached);
    void deriveGroup(const ADObject& group, const ADObject& cached);

    std::atomic<uint32_t> m_nextUid;
    std::atomic<uint32_t> m_nextGid;
    // Guards the counted ids, which the two members below hold.
    std::mutex m_mutex;
    std::unordered_map<Guid, uint32_t> m_counted;
    std::unordered_set<uint32_t> m_countedIds;
};

}  // namespace zorv::autozone
