// The RID-based id scheme. The upper bits of an id are the prefix of the account's domain, and the
// lower 22 bits are the account's RID.
//
// Each prefix is owned by one domain: the domain for which it is configured, else the joined
// domain, else the first such domain in the domain list. The functions that need a prefix's owner
// throw TryAgainException while the domain list is empty, unless the joined domain is connected and
// owns the prefix.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/object/object.h"

namespace zorv::autozone {

inline constexpr unsigned RID_BITS = 22;
inline constexpr uint32_t RID_MASK = 0x3FFFFF;
// Keeps the ids of a domain without a configured prefix below 2^31.
inline constexpr uint32_t DOMAIN_PREFIX_MASK = 0x1FF;

// Returns the prefix of `domain`: `auto.schema.domain.prefix.DOMAIN` if that is set, else nine bits
// of `sid`, which is the SID of the domain or of one of its accounts.
uint32_t domainPrefix(const SID& sid, std::string_view domain);
// Returns the SID of the domain that owns `prefix`, or an empty SID when no domain does.
SID getDomainSid(uint32_t prefix);

// Returns the Unix id for `rid` in the domain of `account`. Logs a warning and returns nothing when
// the id would not be unique.
std::optional<uint32_t> genRidID(const ADObject& account, uint32_t rid);
// Returns the SID that a Unix id stands for, or an empty SID when no domain owns the id's prefix.
SID unixIdToSid(uint32_t id);

}  // namespace zorv::autozone
