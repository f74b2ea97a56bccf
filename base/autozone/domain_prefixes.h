// The ids that are made from SIDs: the prefix of the account's domain above the account's RID.
//
// A prefix belongs to one domain: to the one for which it is configured, else to the joined domain,
// else to the first one of the domain list. The functions that need to know that throw
// TryAgainException while the domain list is empty and the joined domain cannot stand in for it.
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

// `auto.schema.domain.prefix.DOMAIN`, or else bits of `sid`, which is the domain's or an account's.
uint32_t domainPrefix(const SID& sid, std::string_view domain);
// The SID of the domain that has the prefix; empty when none has.
SID getDomainSid(uint32_t prefix);

// The id for a RID of the account's domain. Nothing, and a warning, when that id would also be
// another account's.
std::optional<uint32_t> genRidID(const ADObject& account, uint32_t rid);
// The reverse; empty when no domain has the id's prefix.
SID unixIdToSid(uint32_t id);

}  // namespace zorv::autozone
