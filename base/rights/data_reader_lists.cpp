// The reader's answers that are lists: of a user's roles, and of the principals with roles.

#include <set>

#include "base/foundation/logger.h"
#include "base/rights/data_reader.h"
#include "base/rights/principal_type.h"
#include "safe/clock.h"

namespace zorv::sam {
namespace {

LogCategory logger("xr.datareader");

// The names of the columns become the names of attributes; of the two ids, the role's stays.
constexpr Selection ASSIGNMENT_ROW{
    "'a' as tname, assignment.id, assignment.role, assignment.principal_type,"
    " assignment.principal, assignment.start, assignment.end, assignment.computer_role, role.id,"
    " role.name, role.timebox, role.sysrights, role.rsh, role.description, role.dn,"
    " role.allowlocaluser, role.visible"};
// Positions in `ASSIGNMENT_ROW`, counted from 0, where tname comes first. Adding a column ahead of
// them means changing these numbers.
constexpr int ASSIGNMENT_ID = 1;
constexpr int ROLE_ID = 2;

// Each query takes one role id as its only parameter. The constant tname column tells the rows
// apart in the common list: p for applications, c for commands, and a for the assignments above.
constexpr const char* RIGHTS_OF_ROLE[] = {
    "select 'p' as tname, pam.id, pam.name, pam.description, pam.application, pam.operation,"
    " pam.dn, role.name as rname from role_pam, pam, role"
    " where role_pam.role = role.id and role_pam.pam = pam.id and role.id = ?",
    "select 'c' as tname, command.id, command.name, command.description, command.cmd,"
    " command.form, command.xrdo_runas, command.flags, command.priority, command.umask,"
    " command.keep_env, command.del_env, command.add_env, command.path, command.operation,"
    " command.xrsh_runas, command.dn, command.serole, command.setype, command.digest,"
    " role.name as rname from role_cmd, command, role"
    " where role_cmd.role = role.id and role_cmd.cmd = command.id and role.id = ?",
};

void appendRowObject(const Sqlite::Statement& row, ADObjectList& list) {
    // The reference points into the list, so nothing may be appended to it until the row is
    // complete.
    const ADObject& object = list.emplace_back();
    for (int column = 0; column < row.columnCount(); ++column)
        object[row.columnName(column)] = row.columnBlob(column);
}

// The query's rows are principal and principal type.
Sqlite::Statement selectPrincipals(XRCache& cache, std::string_view condition) {
    // One principal can have many assignments, and distinct reduces them to one row. The condition
    // may contain placeholders, which the caller must bind before the first step.
    return cache.prepare(
        "select distinct assignment.principal, assignment.principal_type from assignment, role"
        " where assignment.role = role.id and " +
        std::string(condition));
}

std::string_view conditionFor(Roles roles) {
    // The plain 1 is true for each row, so the joined SQL stays valid when no filter is wanted.
    return roles == Roles::visibleOnly ? "role.visible = 1" : "1";
}

// Sorts the rows by principal type and passes over types that aren't local, such as directory
// users. Works on any statement with the two columns of `selectPrincipals`.
LocalAccountAssignments readLocalPrincipals(Sqlite::Statement& query) {
    LocalAccountAssignments found;
    while (query.step()) {
        const std::string principal = query.columnText(0);
        const std::string type = query.columnText(1);
        if (type == PrincipalType::EVERY_LOCAL_USER)
            found.allUsers = true;
        else if (type == PrincipalType::LOCAL_GROUP)
            found.groups.insert(principal);
        else if (type == PrincipalType::LOCAL_USER && principal.starts_with(PrincipalType::ID_MARK))
            found.uids.insert(principal.substr(1));
        else if (type == PrincipalType::LOCAL_USER)
            found.users.insert(principal);
    }
    return found;
}

}  // namespace

ADObjectList XRDataReader::getRolesForUser(const UserContext& user, ZoneStyle zone) {
    LOG(logger, TRACE, "xrdatareader getroles dn:%s", user.key.c_str());
    // The list starts with an object that holds just the version, so it is never empty. Callers
    // find the assignments from the second entry on, followed by the rights.
    ADObjectList list(1);
    list.front()["version"] = zone == ZoneStyle::hierarchical ? "2" : "1";

    std::set<int64_t> assignments;
    std::set<int64_t> roles;
    m_finder.forEach(user, ASSIGNMENT_ROW, [&](const Sqlite::Statement& row) {
        // The finder may report an assignment more than once, and only the first row is kept.
        // Returning true goes on to the next row.
        if (!assignments.insert(row.columnInt64(ASSIGNMENT_ID)).second) return true;
        roles.insert(row.columnInt64(ROLE_ID));
        appendRowObject(row, list);
        return true;
    });
    if (roles.empty()) return list;

    for (const char* sql : RIGHTS_OF_ROLE) {
        Sqlite::Statement rights = m_cache->prepare(sql);
        // Since `roles` is a set, a role that the user has through several assignments contributes
        // its rights once.
        for (const int64_t role : roles) {
            rights.bindInt64(1, role);
            while (rights.step()) appendRowObject(rights, list);
            // Needed so that the same statement can be bound and run again for the next role.
            rights.clear();
        }
    }
    return list;
}

// Collects directory users and groups as well as local groups. Local users are left to
// `getAssignmentsForLocal`, and time limits play no part in either.
Assignments XRDataReader::getAssignments(Roles roles) {
    Assignments found;
    Sqlite::Statement query = selectPrincipals(*m_cache, conditionFor(roles));
    while (query.step()) {
        const std::string type = query.columnText(1);
        if (type == PrincipalType::USER) found.users.insert(query.columnText(0));
        if (type == PrincipalType::GROUP) found.groups.insert(query.columnText(0));
        if (type == PrincipalType::LOCAL_GROUP) found.localGroups.insert(query.columnText(0));
        if (type == PrincipalType::EVERY_USER) found.allUsers = true;
    }
    return found;
}

LocalAccountAssignments XRDataReader::getAssignmentsForLocal(Roles roles) {
    Sqlite::Statement query = selectPrincipals(*m_cache, conditionFor(roles));
    LocalAccountAssignments found = readLocalPrincipals(query);
    // The mere presence of this entry in the cache sets the flag; its value isn't looked at.
    found.mayBeIncomplete = m_cache->getData(XR_CACHE_SKIPPED_KEY).has_value();
    for (const auto& group : found.groups)
        LOG(logger, DEBUG, "Local group %s has visible role assigned", group.c_str());
    for (const auto& uid : found.uids)
        LOG(logger, DEBUG, "Local uid %s has visible role assigned", uid.c_str());
    for (const auto& user : found.users)
        LOG(logger, DEBUG, "Local user %s has visible role assigned", user.c_str());
    if (found.allUsers) LOG(logger, DEBUG, "All local users have visible role assigned");
    return found;
}

LocalAccountAssignments XRDataReader::getAlwaysPermitLoginRAs() {
    LOG(logger, DEBUG, "Getting APU RAs ...");
    Sqlite::Statement query = selectPrincipals(
        *m_cache, "role.sysrights & ? and (ifnull(assignment.end, 0) = 0 or assignment.end >= ?)");
    // The bindings follow the order of the question marks in the condition: first the right, then
    // the time.
    query.bindInt64(1, RIGHT_ALWAYS_PERMIT_LOGIN);
    query.bindInt64(2, wallSeconds());
    LocalAccountAssignments found = readLocalPrincipals(query);
    if (found.allUsers) {
        LOG(logger, DEBUG, "All users are APU");
        // Once all local users are covered, single names add nothing, so the lists are returned
        // empty. Callers must test `allUsers` before they read them.
        return {.groups = {}, .users = {}, .uids = {}, .allUsers = true};
    }
    for (const auto& group : found.groups)
        LOG(logger, DEBUG, "Group %s is always permitted login.", group.c_str());
    for (const auto& uid : found.uids)
        LOG(logger, DEBUG, "Uid %s is always permitted login.", uid.c_str());
    for (const auto& user : found.users)
        LOG(logger, DEBUG, "User %s is always permitted login.", user.c_str());
    return found;
}

}  // namespace zorv::sam
