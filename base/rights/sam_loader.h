// Copies stores from the directory into a new cache file.
//
// An object with malformed data is logged and skipped. Every other failure is thrown, and the file
// must not be installed then, because users would lose the roles that it lacks.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/rights/store_source.h"
#include "base/rights/xr_cache.h"

namespace zorv::sam {

class SamLoader final {
public:
    // `lookupFlags` are used to look up the groups that assignments name. `lastContainers` is the
    // installed file's XR_CACHE_CONTAINERS_KEY.
    SamLoader(XRCache& cache, ZoneStyle style, const StoreSource& source, CacheOps lookupFlags,
              std::vector<std::string> lastContainers);

    // Loads a store's rights, roles and assignments. These may refer to the rights and roles of
    // stores that were loaded earlier.
    void loadStore(const ZoneStore& zone);
    // Loads the local users and the members of the assigned local groups. Call it after the last
    // store.
    void loadLocalAccounts();

    // Returns whether a malformed role or assignment was skipped.
    bool hasSkippedObjects() const { return m_skipped; }
    // Returns whether the members of an assigned group are missing.
    bool lacksMembers() const { return m_lacksMembers; }
    // Returns the extended DNs of the directory users who have assignments of their own.
    const std::vector<std::string>& assignedUsers() const { return m_assignedUsers; }
    // Returns the extended DNs of the groups that assignments name.
    const std::vector<std::string>& assignedGroups() const { return m_assignedGroups; }
    // Returns the value for XR_CACHE_CONTAINERS_KEY.
    std::string containers() const { return joinStrings(m_containers, "\n"); }

private:
    struct Right {
        bool isCommand;
        int64_t id;
    };
    // What the rows of one assignment object have in common.
    struct Assignment {
        AssignmentRecord record;
        std::vector<int64_t> roles;
        std::string computerRole;
    };

    void readContainer(SearchRequest request, CacheOps ops,
                       const std::function<void(ADObject&)>& visit);

    // In load_definitions.cpp.
    void loadRights(const ZoneStore& zone);
    void addPamRight(const ADObject& object, const std::string& name, int operation);
    void addCommandRight(const ADObject& object, const std::string& name);
    void loadRoles(const ZoneStore& zone);
    void addRole(ADObject& task, const std::string& name, CacheOps ops);
    ADObject environmentOf(const ADObject& role, CacheOps ops);
    void linkRoleRights(const ADObject& task, int64_t role);
    std::string qualifiedName(const ADObject& object, const ZoneStore& zone) const;

    // In load_assignments.cpp.
    void loadAssignments(const ADObject& scope, CacheOps ops);
    void addAssignment(ADObject& object, const std::string& computerRole, CacheOps ops);
    std::vector<int64_t> rolesOf(const ADObject& assignment) const;
    void assignToLocalMembers(const ADObject& object, const Assignment& assignment);
    void assignToDirectoryMember(const std::string& member, const Assignment& assignment);
    enum class Kind { unknown, user, group };
    static Kind kindOfForeignPrincipal(const std::string& key);
    Kind kindOf(const std::string& member) const;
    std::optional<std::string> groupSid(const std::string& member, const std::string& key);
    void addRows(const Assignment& assignment, std::string_view type, std::string_view principal);
    void assignToUser(const std::string& user, const std::string& key,
                      const Assignment& assignment);

    // In load_members.cpp.
    void expandGroup(const ADObject& group);
    void expandLocalGroup();
    void loadLocalUsers();
    void addMember(std::string_view member, std::string_view group);

    XRCache& m_cache;
    const ZoneStyle m_style;
    const StoreSource& m_source;
    const CacheOps m_lookupFlags;
    const std::vector<std::string> m_lastContainers;
    Sqlite::Statement m_insertPam;
    Sqlite::Statement m_insertCommand;
    Sqlite::Statement m_insertRole;
    Sqlite::Statement m_linkPam;
    Sqlite::Statement m_linkCommand;
    Sqlite::Statement m_insertAssignment;
    Sqlite::Statement m_insertMember;

    // The keys of these maps are DNs in lower case.
    std::unordered_map<std::string, Right> m_rightsByDn;
    std::unordered_map<std::string, int64_t> m_rolesByDn;
    std::unordered_map<std::string, ADObject> m_environments;
    std::unordered_map<std::string, std::optional<std::string>> m_groupSids;
    std::map<Guid, std::string> m_userKeys;

    std::set<std::string> m_localGroups;
    int m_commandSequence = 0;
    bool m_skipped = false;
    bool m_lacksMembers = false;
    std::vector<std::string> m_assignedUsers;
    std::vector<std::string> m_assignedGroups;
    std::set<std::string> m_containers;
};

}  // namespace zorv::sam
