// Netgroups. One has its own triples ("_ngrTriples"), member netgroups ("_ngrMemberGroups") and
// directory groups ("_ngrADGroups"). For each directory group the agent makes up a netgroup with a
// triple for each of its Unix users and computers, and keeps that in the cache.
//
// All of these throw when neither the cache nor the directory can tell, so that a netgroup never
// comes with a part of its members.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

// The netgroup with exactly this name; else a negative entry or no object.
ADObject findNetgroupByName(const std::string& name, CacheOps ops = defaultOps);
// The netgroups whose own text has the triple, in any case; with a `name`, only that netgroup. In
// `triple`, "*" is a wildcard.
ADObjectList findNetgroupsByTriple(std::string_view name, const std::string& triple,
                                   CacheOps ops = defaultOps);

// Sets "_ngrAllTriples" to the sorted triples of the netgroup and of all that it contains, however
// deep. Members that don't exist are logged and passed over.
void expandTriples(const ADObject& netgroup, CacheOps ops = defaultOps);

// The name of a directory group's netgroup: "Web Admins@corp" gives "web_admins-at-corp".
std::string makeNetgroupName(std::string_view groupName);
// "(-,user,)" for each Unix user in the group, then "(host,-,)" for each computer.
std::vector<std::string> groupToTriples(const ADObject& group);
// Makes up the netgroup of a directory group. Throws NotFoundException when there is no such group.
ADObject makeNetgroup(const std::string& groupName, CacheOps ops);
// Makes the netgroups of the netgroup's directory groups, and adds them to its members.
void createADNetgroups(const ADObject& netgroup, CacheOps ops);

}  // namespace zorv
