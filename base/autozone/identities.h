// Derives the Unix identities of users and groups from their directory objects.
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
    // Ids are counted in the order in which this host first sees the accounts.
    Sequential = 0,
    // Made from the SID; see domain_prefixes.h.
    RidBased = 1,
    // The first four bytes of the GUID.
    AppleGuid = 2,
};
IdScheme getIdScheme();

// Describes one kind of id, uid or gid: its category and its attributes.
struct IdKind;

// This class is thread-safe.
class Identities final {
public:
    Identities();

    // Writes the zone attributes of a user or group. An account keeps the ids of its cached copy,
    // even when the id scheme has changed. These accounts get no ids: a disabled user that has none
    // yet, a well-known group, and an account whose id would be 0 or is taken. The function may
    // look up the user's primary group, and throws when that group or the domain list cannot be
    // read.
    void derive(const ADObject& account);

private:
    // Returns the next free id. Repeated calls for one account return the same id, even before the
    // account is cached.
    uint32_t countedId(const ADObject& account, const IdKind& kind);
    std::optional<uint32_t> newId(const ADObject& account, const IdKind& kind);
    void deriveUser(const ADObject& user, const ADObject& cached);
    void deriveGroup(const ADObject& group, const ADObject& cached);

    std::atomic<uint32_t> m_nextUid;
    std::atomic<uint32_t> m_nextGid;
    // Guards `m_counted` and `m_countedIds`.
    std::mutex m_mutex;
    std::unordered_map<Guid, uint32_t> m_counted;
    std::unordered_set<uint32_t> m_countedIds;
};

}  // namespace zorv::autozone
