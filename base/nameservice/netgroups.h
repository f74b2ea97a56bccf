// Netgroup look-ups. A netgroup has triples ("_ngrTriples"), member netgroups ("_ngrMemberGroups")
// and directory groups ("_ngrADGroups"). For each directory group the agent makes up a netgroup,
// which exists only in the cache and has a triple for each Unix user and computer of the group.
//
// These functions throw when neither the cache nor the directory can answer. While another domain
// than the host's own can't be asked, a netgroup lacks the members that only that domain knows.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// Finds a netgroup by its case-sensitive name. When there is none, it returns a negative entry or a
// null object.
ADObject findNetgroupByName(const std::string& name, CacheOps ops = defaultOps);
// Finds the netgroups that list `triple` directly, ignoring case. "*" in `triple` is a wildcard. A
// non-empty `name` restricts the search to that netgroup.
ADObjectList findNetgroupsByTriple(std::string_view name, const std::string& triple,
                                   CacheOps ops = defaultOps);

// Sets "_ngrAllTriples" to the sorted triples of the netgroup and of all netgroups nested in it.
// Members that do not exist are logged and skipped.
void expandTriples(const ADObject& netgroup, CacheOps ops = defaultOps);

// Returns the netgroup name for a directory group: "Web Admins@corp" gives "web_admins-at-corp".
std::string makeNetgroupName(std::string_view groupName);
struct GroupTriples {
    std::vector<std::string> triples;
    // False when a domain could not be asked about its members.
    bool areAll;
};
// Returns "(-,user,)" for each Unix user in the group, then "(host,-,)" for each computer.
GroupTriples groupToTriples(const ADObject& group);
// Makes up the netgroup of a directory group. Throws NotFoundException when there is no such group.
// A netgroup that lacks members is not stored, and doesn't replace the cached one.
ADObject makeNetgroup(const std::string& groupName, CacheOps ops);
// Makes up a netgroup for each directory group in `netgroup`, and adds its name to
// "_ngrMemberGroups".
void createADNetgroups(const ADObject& netgroup, CacheOps ops);

}  // namespace zorv
