// Unix users and groups by name and number, from the cache or else from the directory.
//
// Every finder has three answers. An object for which `isUsable` holds was found. A null object or
// a negative entry says that there is none. When neither the cache nor the directory can tell, the
// finder throws, and stores no negative entry. While a zone of the hierarchy is missing, that holds
// for each Unix name or id whose miss would be remembered.
//
// A finder may run code of all folders up to `access` on the calling thread: hold no lock over one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/directory/find.h"
#include "base/object/object.h"

namespace zorv {

// Whether a miss is remembered in the cache, provided that `ops` allow reading and storing.
enum class NegativeEntry { skip, store };
// Whether a user of a domain that doesn't trust ours gets a placeholder object.
enum class ForeignUser { no, create };
// Whether the private group of a user counts: the group with the user's name and number that
// stands in when uid and gid are equal and no real group has either. Only a look-up that includes
// private groups remembers a miss.
enum class PrivateGroups { exclude, include };

ADObject findUserByUID(uint32_t uid, CacheOps ops = defaultOps);
// Names on the ignore lists are not found.
ADObject findUserByUnixName(const std::string& name, CacheOps ops = defaultOps,
                            NegativeEntry negative = NegativeEntry::store);
// By account name, user principal name, "DOMAIN\name", canonical name or DN.
ADObject findUserByADName(const std::string& name, CacheOps ops = defaultOps,
                          ForeignUser foreign = ForeignUser::no, UnixOnly unixOnly = UnixOnly::no);
// By Unix name, and then by the names of the directory.
ADObject findUserByName(const std::string& name, CacheOps ops = defaultOps,
                        ForeignUser foreign = ForeignUser::no, UnixOnly unixOnly = UnixOnly::no);

// The Unix name of the zone's user with this uid, or else of the local one; empty without either.
std::string GetUserNameByUid(uint32_t uid, CacheOps ops = defaultOps);

ADObject findGroupByGID(uint32_t gid, PrivateGroups privateGroups, CacheOps ops = defaultOps);
// Names on the ignore list are not found.
ADObject findGroupByUnixName(const std::string& name, PrivateGroups privateGroups,
                             CacheOps ops = defaultOps);
// The name may carry a domain. Without one, the joined domain is searched and then the forest.
ADObject findGroupBySamAccountName(const std::string& name, CacheOps ops = defaultOps);
ADObject findGroupByCanonicalName(const std::string& name, CacheOps ops = defaultOps);
// By canonical name when the name has a "/", else by account name.
ADObject findGroupByADName(const std::string& name, CacheOps ops = defaultOps);
// By Unix name and by the names of the directory. A name with "/" or "@", or with a known domain
// and an NTLM separator in front, is tried as a directory name first, any other as a Unix name.
ADObject findGroupByName(const std::string& name, PrivateGroups privateGroups,
                         CacheOps ops = defaultOps);

// By the name of the account, with its "$".
ADObject findComputerByName(const std::string& name, CacheOps ops = defaultOps);

// The object of `category` with a name such as "example.com/Sales/John". A name of another form
// is not found.
ADObject findByCanonicalName(const std::string& name, std::string_view category, CacheOps ops);

// The private group of `user`. It enters the cache that the user came from.
ADObject makeAutoPrivateGroup(const ADObject& user);

}  // namespace zorv
