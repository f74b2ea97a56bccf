// Finds Unix users and groups by name or id, in the cache or else in the directory.
//
// Every finder has three outcomes. Found: `isUsable` holds for the result. Not found: the result is
// a null object or a negative entry. Could not ask: the finder throws, and stores no negative
// entry. While a zone of the hierarchy can't be read, a Unix name or id that is not found counts as
// "could not ask", except in look-ups that would store no negative entry anyway.
//
// A finder may call into every folder up to `access`, so do not hold a lock while calling it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/directory/find.h"
#include "base/object/object.h"

namespace zorv {

// Whether a miss is stored as a negative entry. `ops` must also have `read` and `store`.
enum class NegativeEntry { skip, store };
// Whether a placeholder object is made for a user whose domain does not trust the joined domain.
enum class ForeignUser { no, create };
// Whether private groups can be found. A user whose uid equals the gid has a private group with the
// same name and id, unless a real group has that name or id. Negative entries are stored only with
// `include`.
enum class PrivateGroups { exclude, include };

ADObject findUserByUID(uint32_t uid, CacheOps ops = defaultOps);
// Finds a user by Unix name. A name on `nss.user.ignore` is not found.
ADObject findUserByUnixName(const std::string& name, CacheOps ops = defaultOps,
                            NegativeEntry negative = NegativeEntry::store);
// Finds a user by account name, user principal name, "DOMAIN\name", canonical name or DN.
ADObject findUserByADName(const std::string& name, CacheOps ops = defaultOps,
                          ForeignUser foreign = ForeignUser::no, UnixOnly unixOnly = UnixOnly::no);
// Finds a user by Unix name, or else as `findUserByADName` does.
ADObject findUserByName(const std::string& name, CacheOps ops = defaultOps,
                        ForeignUser foreign = ForeignUser::no, UnixOnly unixOnly = UnixOnly::no);

// Returns the Unix name for a uid, from the zone or else from /etc/passwd. Returns an empty string
// when neither has the uid.
std::string GetUserNameByUid(uint32_t uid, CacheOps ops = defaultOps);

// A group that was found has "_Members" only once `checkMembershipRefresh` has returned true for
// it.
ADObject findGroupByGID(uint32_t gid, PrivateGroups privateGroups, CacheOps ops = defaultOps);
// Finds a group by Unix name. A name on `nss.group.ignore` is not found.
ADObject findGroupByUnixName(const std::string& name, PrivateGroups privateGroups,
                             CacheOps ops = defaultOps);
// Finds a group by account name, which may include a domain. Without a domain, the joined domain is
// searched first and then the forest.
ADObject findGroupBySamAccountName(const std::string& name, CacheOps ops = defaultOps);
ADObject findGroupByCanonicalName(const std::string& name, CacheOps ops = defaultOps);
// Finds a group by canonical name when `name` has a "/", and otherwise by account name.
ADObject findGroupByADName(const std::string& name, CacheOps ops = defaultOps);
// Finds a group by Unix name or directory name. The directory name is tried first when `name` has a
// "/" or "@" or begins with a known NTLM domain and separator; otherwise the Unix name is.
ADObject findGroupByName(const std::string& name, PrivateGroups privateGroups,
                         CacheOps ops = defaultOps);

// Finds a computer by its account name, including the trailing "$".
ADObject findComputerByName(const std::string& name, CacheOps ops = defaultOps);

// Finds an object of `category` by a canonical name such as "example.com/Sales/John". A name of any
// other form is not found.
ADObject findByCanonicalName(const std::string& name, std::string_view category, CacheOps ops);

// Builds the private group of `user`, and stores it in the cache if `user` came from a cache.
ADObject makeAutoPrivateGroup(const ADObject& user);

}  // namespace zorv
