/*
 * Holds the kinds of audit events that the log can write, and finds them by category and id. A
 * caller first turns the category's name into a number and then looks for the event under that
 * number. The entry it gets supplies the format, the number of parameters and the description for
 * the log line. Both tables are constants, so lookups need neither preparation nor a lock. The
 * assertions after the tables check them against each other during compilation, so a slip in a row
 * stops the build instead of spoiling a line of the log.
 */
#include "base/audit/event_table.h"

#include <algorithm>
#include <iterator>

namespace zorv {
namespace {

// Links the category name in an event to the number under which its definitions are filed. A new
// category needs a row here with an unused number other than 0, and its definitions in the next
// table at the place that its number demands. Gaps between numbers do no harm: 11 is followed by
// 13. The rows here may stand in any order, because the lookup compares names one after the other.
constexpr struct {
    // Must be spelt exactly as in the events, including upper and lower case. "Trusted Path" and
    // "Sentrel Advanced Monitoring" also stand as constants in audit_trail.cpp, where they select
    // events for special treatment. If such a name is changed here alone, its events under the new
    // name are no longer treated that way.
    std::string_view name;
    // Also goes into the "velmoraEventID" of the log line, so a new number for a category changes
    // the ids that readers of the log see. Event 2700 has 7 * 3000 + 2700 = 23700 under category
    // 7; under 12 it would have 38700.
    int number;
    // How many events it has. Whoever adds one counts it here too.
    int events;
} auditTrailCategoryNumbers[] = {
    {"Halvard UNIX Agent", 5, 4},
    {"Velmora Commands", 6, 32},
    {"Trusted Path", 7, 2},
    {"PAM", 8, 15},
    {"Velmora sshd", 9, 11},
    {"xrdo", 10, 7},
    {"xrsh", 11, 6},
    {"xrinfo", 13, 2},
    {"Sentrel UNIX Agent", 15, 4},
    {"Command", 16, 2},
    {"Local Account Management", 17, 13},
    {"MFA", 18, 4},
    {"Sentrel Advanced Monitoring", 19, 6},
    {"Kerberos", 21, 26},
};

// Sorted by category and event.
constexpr AuditTrailEventDef auditTrailEventDefs[] = {
    // Halvard UNIX Agent
    {5, 2000, 0, "status=SUCCESS service=quorad", "Velmora agent (quorad) started"},
    {5, 2001, 1, "status=FAILURE service=quorad reason=%s",
     "Velmora agent (quorad) failed to start"},
    {5, 2002, 0, "status=SUCCESS service=quorad", "Velmora agent (quorad) stopped"},
    {5, 2003, 1, "status=FAILURE service=quorad reason=%s",
     "Velmora agent (quorad) failed to stop"},
    // Velmora Commands
    {6, 0, 1, "status=GRANTED service=%s", "Auditing enabled"},
    {6, 1, 2, "status=DENIED service=%s reason=%s", "Auditing not enabled"},
    {6, 100, 1, "status=GRANTED service=%s", "Auditing disabled"},
    {6, 101, 2, "status=DENIED service=%s reason=%s", "Auditing not disabled"},
    {6, 200, 2, "status=SUCCESS service=%s tty=%s", "The user login to the system successfully"},
    {6, 300, 0, "status=GRANTED", "Desktop auditing enabled"},
    {6, 301, 1, "status=DENIED reason=%s", "Desktop auditing not enabled"},
    {6, 400, 0, "status=GRANTED", "Desktop auditing disabled"},
    {6, 401, 1, "status=DENIED reason=%s", "Desktop auditing not disabled"},
    {6, 500, 0, "status=SUCCESS", "Session auditing started"},
    {6, 501, 0, "status=SUCCESS", "Session auditing ended"},
    {6, 2100, 5,
     "status=SUCCESS service=trelk parameters=%s zone=%s domain=%s computer=%s runas=%s",
     "Joined domain"},
    {6, 2101, 6,
     "status=FAILURE service=trelk parameters=%s zone=%s domain=%s computer=%s runas=%s reason=%s",
     "Join failed"},
    {6, 2200, 1, "status=SUCCESS service=wendrop parameters=%s", "Left domain"},
    {6, 2201, 2, "status=FAILURE service=wendrop parameters=%s reason=%s", "Leaving domain failed"},
    {6, 2300, 1, "status=SUCCESS service=findle parameters=%s", "Query as root was successful"},
    {6, 2301, 1, "status=SUCCESS service=findle parameters=%s", "Query was successful"},
    {6, 2302, 2, "status=FAILURE service=findle parameters=%s reason=%s", "Query request failed"},
    {6, 2400, 2, "status=SUCCESS service=grelt parameters=%s unixUser=%s", "Password changed"},
    {6, 2401, 3, "status=FAILURE service=grelt parameters=%s unixUser=%s reason=%s",
     "Password change failed"},
    {6, 2500, 1, "status=SUCCESS service=rewick parameters=%s",
     "Configuration settings (velmorix.conf) reloaded"},
    {6, 2501, 2, "status=FAILURE service=rewick parameters=%s reason=%s",
     "Configuration settings (velmorix.conf) failed to reload"},
    {6, 2600, 1, "status=SUCCESS service=purgell parameters=%s", "Local cache flushed"},
    {6, 2601, 2, "status=FAILURE service=purgell parameters=%s reason=%s", "Cache flush failed"},
    {6, 2650, 1, "status=SUCCESS service=brightel parameters=%s", "Object refreshed"},
    {6, 2651, 2, "status=FAILURE service=brightel parameters=%s reason=%s",
     "Object refresh failed"},
    {6, 2900, 1, "status=GRANTED service=%s", "Advanced monitoring enabled"},
    {6, 2901, 2, "status=DENIED service=%s reason=%s", "Advanced monitoring not enabled"},
    {6, 2910, 1, "status=GRANTED service=%s", "Advanced monitoring disabled"},
    {6, 2911, 2, "status=DENIED service=%s reason=%s", "Advanced monitoring not disabled"},
    {6, 3100, 1, "status=SUCCESS service=spanlet parameters=%s",
     "Changing web proxy configuration succeeded"},
    {6, 3101, 2, "status=FAILURE service=spanlet parameters=%s reason=%s",
     "Changing web proxy configuration failed"},
    // Trusted Path
    {7, 2700, 1, "status=GRANTED server=%s", "Trusted path granted"},
    {7, 2701, 2, "status=DENIED server=%s reason=%s", "Trusted path denied"},
    // PAM
    {8, 100, 3, "status=GRANTED service=%s tty=%s client=%s", "PAM authentication granted"},
    {8, 101, 4, "status=DENIED service=%s tty=%s client=%s reason=%s", "PAM authentication denied"},
    {8, 102, 5, "status=GRANTED service=%s tty=%s client=%s MfaRequired=%s EntityName=%s",
     "PAM authentication granted"},
    {8, 103, 6, "status=DENIED service=%s tty=%s client=%s reason=%s MfaRequired=%s EntityName=%s",
     "PAM authentication denied"},
    {8, 200, 3, "status=GRANTED service=%s tty=%s client=%s", "PAM set credentials granted"},
    {8, 201, 4, "status=DENIED service=%s tty=%s client=%s reason=%s",
     "PAM set credentials denied"},
    {8, 300, 3, "status=GRANTED service=%s tty=%s client=%s", "PAM account management granted"},
    {8, 301, 4, "status=DENIED service=%s tty=%s client=%s reason=%s",
     "PAM account management denied"},
    {8, 400, 3, "status=GRANTED service=%s tty=%s client=%s", "PAM change password granted"},
    {8, 401, 4, "status=DENIED service=%s tty=%s client=%s reason=%s",
     "PAM change password denied"},
    {8, 500, 3, "status=GRANTED service=%s tty=%s client=%s", "PAM open session granted"},
    {8, 501, 4, "status=DENIED service=%s tty=%s client=%s reason=%s", "PAM open session denied"},
    {8, 600, 3, "status=GRANTED service=%s tty=%s client=%s", "PAM close session granted"},
    {8, 601, 4, "status=DENIED service=%s tty=%s client=%s reason=%s", "PAM close session denied"},
    {8, 700, 3, "status=SUCCESS service=%s tty=%s client=%s",
     "The user logins to the system in rescue mode"},
    // Velmora sshd
    {9, 0, 2, "status=GRANTED service=%s client=%s", "XR SSH right granted"},
    {9, 1, 3, "status=DENIED service=%s client=%s reason=%s", "XR SSH right denied"},
    {9, 100, 6,
     "status=GRANTED service=%s tty=%s authMechanism=%s client=%s sshRights=%s command=%s",
     "SSHD granted"},
    {9, 101, 5, "status=DENIED service=%s tty=%s authMechanism=%s client=%s reason=%s",
     "SSHD denied"},
    {9, 102, 5, "status=SUCCESS service=%s tty=%s authMechanism=%s client=%s reason=%s",
     "SSHD connection close successfully"},
    {9, 104, 8,
     "status=GRANTED service=%s tty=%s authMechanism=%s client=%s sshRights=%s command=%s "
     "MfaRequired=%s EntityName=%s",
     "SSHD granted"},
    {9, 105, 7,
     "status=DENIED service=%s tty=%s authMechanism=%s client=%s reason=%s MfaRequired=%s "
     "EntityName=%s",
     "SSHD denied"},
    {9, 200, 3, "status=SUCCESS service=scp dataFlowType=%s fileType=%s pathname=%s",
     "SCP succeeded"},
    {9, 201, 4, "status=FAILURE service=scp dataFlowType=%s fileType=%s pathname=%s reason=%s",
     "SCP failed"},
    {9, 300, 2, "status=SUCCESS service=sftp operation=%s arguments=%s",
     "SFTP command execution succeeded"},
    {9, 301, 3, "status=FAILURE service=sftp operation=%s arguments=%s reason=%s",
     "SFTP command execution failed"},
    // xrdo
    {10, 0, 4, "status=GRANTED service=xrdo command=%s runas=%s role=%s env=%s", "xrdo granted"},
    {10, 1, 3, "status=DENIED service=xrdo command=%s runas=%s reason=%s", "xrdo denied"},
    {10, 2, 1, "status=SUCCESS ticket=%s", "Trouble ticket entered"},
    {10, 4, 6,
     "status=GRANTED service=xrdo command=%s runas=%s role=%s env=%s MfaRequired=%s EntityName=%s",
     "xrdo granted"},
    {10, 5, 5,
     "status=DENIED service=xrdo command=%s runas=%s reason=%s MfaRequired=%s EntityName=%s",
     "xrdo denied"},
    {10, 100, 6,
     "status=SUCCESS service=xrdo command=%s runas=%s role=%s env=%s MfaRequired=%s EntityName=%s",
     "xrdo command execution starts"},
    {10, 101, 2, "status=SUCCESS service=xrdo command=%s exitcode=%s",
     "xrdo command execution ends"},
    // xrsh
    {11, 0, 4, "status=GRANTED service=xrsh command=%s runas=%s role=%s env=%s",
     "xrsh command execution granted"},
    {11, 1, 2, "status=DENIED service=xrsh command=%s reason=%s", "xrsh command execution denied"},
    {11, 2, 6,
     "status=GRANTED service=xrsh command=%s runas=%s role=%s env=%s MfaRequired=%s EntityName=%s",
     "xrsh command execution granted"},
    {11, 3, 4, "status=DENIED service=xrsh command=%s reason=%s MfaRequired=%s EntityName=%s",
     "xrsh command execution denied"},
    {11, 1000, 2, "status=GRANTED service=xrsh fromRole=%s toRole=%s", "xrsh role change granted"},
    {11, 1001, 3, "status=DENIED service=xrsh fromRole=%s toRole=%s reason=%s",
     "xrsh role change denied"},
    // xrinfo
    {13, 3000, 1, "status=SUCCESS service=xrinfo parameters=%s", "Xrinfo successful"},
    {13, 3001, 2, "status=FAILURE service=xrinfo parameters=%s reason=%s", "Xrinfo failed"},
    // Sentrel UNIX Agent
    {15, 0, 0, "status=SUCCESS service=sxd", "Sentrel agent (sxd) started"},
    {15, 1, 1, "status=FAILURE service=sxd reason=%s", "Sentrel agent (sxd) failed to start"},
    {15, 100, 0, "status=SUCCESS service=sxd", "Sentrel agent (sxd) stopped"},
    {15, 101, 1, "status=FAILURE service=sxd reason=%s", "Sentrel agent (sxd) failed to stop"},
    // Command
    {16, 100, 1, "status=SUCCESS command=%s", "Audited command is executed"},
    {16, 101, 2, "status=FAILURE command=%s reason=%s", "Audited command fails to be executed"},
    // Local Account Management
    {17, 100, 1, "status=SUCCESS enabledUser=%s", "Adding enabled local user to local passwd file"},
    {17, 101, 1, "status=FAILURE reason=%s", "Local passwd file update failed"},
    {17, 200, 1, "status=SUCCESS disabledUser=%s",
     "Adding disabled local user to local passwd file"},
    {17, 300, 1, "status=SUCCESS removedUser=%s", "Removing local user from local passwd file"},
    {17, 400, 1, "status=SUCCESS localUser=%s", "Local user is marked as disabled"},
    {17, 500, 1, "status=SUCCESS localUser=%s", "Local user is marked as enabled"},
    {17, 600, 1, "status=SUCCESS parameters=%s", "Invoking notification cli succeeded"},
    {17, 601, 1, "status=FAILURE reason=%s", "Invoking notification cli failed"},
    {17, 1000, 1, "status=SUCCESS enabledGroup=%s",
     "Adding enabled local group to local group file"},
    {17, 1001, 1, "status=FAILURE reason=%s", "Local group file update failed"},
    {17, 1100, 1, "status=SUCCESS removedGroup=%s", "Removing local group from local group file"},
    {17, 2000, 1, "status=SUCCESS parameters=%s", "Managing local accounts succeeded"},
    {17, 2001, 2, "status=FAILURE parameters=%s reason=%s", "Managing local accounts failed"},
    // MFA
    {18, 100, 4, "status=SUCCEED service=%s tty=%s client=%s challenge=%s",
     "MFA challenge succeeded"},
    {18, 101, 5, "status=FAILED service=%s tty=%s client=%s challenge=%s reason=%s",
     "MFA challenge failed"},
    {18, 102, 14,
     "status=SUCCEED service=%s tty=%s authmethod=%s factorcount=%s factors=%s mfaresult=%s "
     "sourcehost=%s username=%s entityname=%s devicetype=%s initiatortype=%s entitytype=%s "
     "rolename=%s command=%s",
     "MFA challenge succeeded"},
    {18, 103, 15,
     "status=FAILED service=%s tty=%s authmethod=%s factorcount=%s factors=%s mfaresult=%s "
     "sourcehost=%s username=%s entityname=%s devicetype=%s initiatortype=%s entitytype=%s "
     "rolename=%s command=%s reason=%s",
     "MFA challenge failed"},
    // Sentrel Advanced Monitoring
    {19, 200, 13,
     "status=SUCCESS syscall=%s exitcode=%s timestamp=%s auid=%s uid=%s procid=%s ppid=%s gid=%s "
     "euid=%s cwd=%s cmd=%s argc=%s args=%s",
     "Monitored program is executed"},
    {19, 201, 13,
     "status=FAILED syscall=%s exitcode=%s timestamp=%s auid=%s uid=%s procid=%s ppid=%s gid=%s "
     "euid=%s cwd=%s cmd=%s argc=%s args=%s",
     "Monitored program failed to execute"},
    {19, 300, 14,
     "status=SUCCESS syscall=%s exitcode=%s timestamp=%s auid=%s uid=%s procid=%s ppid=%s gid=%s "
     "euid=%s cwd=%s accType=%s cmd=%s argc=%s args=%s",
     "Monitored file modification attempted"},
    {19, 301, 14,
     "status=FAILED syscall=%s exitcode=%s timestamp=%s auid=%s uid=%s procid=%s ppid=%s gid=%s "
     "euid=%s cwd=%s accType=%s cmd=%s argc=%s args=%s",
     "Monitored file modification attempt failed"},
    {19, 400, 13,
     "status=SUCCESS syscall=%s exitcode=%s timestamp=%s auid=%s uid=%s pid=%s ppid=%s gid=%s "
     "euid=%s cwd=%s command=%s argc=%s args=%s",
     "Command execution is started"},
    {19, 401, 13,
     "status=FAILED syscall=%s exitcode=%s timestamp=%s auid=%s uid=%s pid=%s ppid=%s gid=%s "
     "euid=%s cwd=%s command=%s argc=%s args=%s",
     "Command execution fails to start"},
    // Kerberos
    {21, 100, 3, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s",
     "Generating new KCM credential cache name succeeded"},
    {21, 101, 3, "status=FAILED service=kcm process=%s pid=%s reason=%s",
     "Generating new KCM credential cache name failed"},
    {21, 200, 4, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s principal=%s",
     "Initializing KCM credential cache succeeded"},
    {21, 201, 5, "status=FAILED service=kcm process=%s pid=%s ccache=%s principal=%s reason=%s",
     "Initializing KCM credential cache failed"},
    {21, 300, 3, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s",
     "Destroying KCM credential cache succeeded"},
    {21, 301, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Destroying KCM credential cache failed"},
    {21, 400, 5, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s principal=%s services=%s",
     "Updating KCM credential cache succeeded"},
    {21, 401, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Updating KCM credential cache failed"},
    {21, 500, 3, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s",
     "Retrieving credential in the given KCM credential cache succeeded"},
    {21, 501, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Retrieving credential in the given KCM credential cache failed"},
    {21, 600, 4, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s principal=%s",
     "Reading principal in the given KCM credential cache succeeded"},
    {21, 601, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Reading principal in the given KCM credential cache failed"},
    {21, 700, 3, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s",
     "Iterating credentials in the given KCM credential cache succeeded"},
    {21, 701, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Iterating credentials in the given KCM credential cache failed"},
    {21, 800, 3, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s",
     "Reading credentials in the given KCM credential cache succeeded"},
    {21, 801, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Reading credentials in the given KCM credential cache failed"},
    {21, 900, 5, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s principal=%s services=%s",
     "Removing credentials from KCM credential cache succeeded"},
    {21, 901, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Removing credentials from KCM credential cache failed"},
    {21, 1000, 2, "status=SUCCESS service=kcm process=%s pid=%s",
     "Iterating KCM credential caches succeeded"},
    {21, 1001, 3, "status=FAILED service=kcm process=%s pid=%s reason=%s",
     "Iterating KCM credential caches failed"},
    {21, 1100, 2, "status=SUCCESS service=kcm process=%s pid=%s",
     "Reading KCM credential caches succeeded"},
    {21, 1101, 3, "status=FAILED service=kcm process=%s pid=%s reason=%s",
     "Reading KCM credential caches failed"},
    {21, 1200, 5, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s uid=%s gid=%s",
     "Changing the ownership for the given credential cache succeeded"},
    {21, 1201, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Changing the ownership for the given credential cache failed"},
    {21, 1300, 3, "status=SUCCESS service=kcm process=%s pid=%s ccache=%s",
     "Reading status for the given KCM credential cache succeeded"},
    {21, 1301, 4, "status=FAILED service=kcm process=%s pid=%s ccache=%s reason=%s",
     "Reading status for the given KCM credential cache failed"},
};

// Counts the parameters that a format asks for. It looks for "%s" only, which is also the only
// placeholder that `fillIn` in audit_log.cpp replaces, so the two agree on what a placeholder is.
// Any other conversion, such as "%d", would be neither counted nor filled in and would appear in
// the log as written. The function has to stay `constexpr`, because the assertion below calls it
// during compilation.
constexpr size_t countPlaceholders(std::string_view format) {
    size_t count = 0;
    // Each search starts 2 characters after the last find, just past that "%s"; without the step
    // it would find the same one for ever. In "status=DENIED service=%s reason=%s" the finds are
    // at 22 and 32. The next search starts at 34, the length of the text, and finds nothing, so
    // the count is 2.
    for (size_t at = 0; (at = format.find("%s", at)) != format.npos; at += 2) ++count;
    return count;
}

// Keeps the number written in each row equal to the placeholders in its format. The log compares
// an event's parameters with that number only, and then expects to find a placeholder for each of
// them. Event 2701 of category 7 states 2 and has "server=%s" and "reason=%s". Whoever adds a
// third placeholder must raise the number to 3 and also change the code that sends the event,
// since it would otherwise be refused for its parameter count.
static_assert(std::ranges::all_of(auditTrailEventDefs, [](const AuditTrailEventDef& event) {
    return countPlaceholders(event.format) == event.paramCount;
}));
// Catches a definition that was lost, added without being counted, or filed under the wrong
// number. If event 2701 stood under 8 instead of 7, "Trusted Path" would have 1 event instead of 2
// and "PAM" 16 instead of 15, and neither would match its row.
static_assert(std::ranges::all_of(auditTrailCategoryNumbers, [](const auto& category) {
    // The last argument makes `count` compare the category of each definition, not the whole
    // definition, with the number.
    return std::ranges::count(auditTrailEventDefs, category.number,
                              &AuditTrailEventDef::category) == category.events;
}));
// Each event is there once.
static_assert(std::ranges::adjacent_find(auditTrailEventDefs, [](const auto& a, const auto& b) {
                  // True for two neighbours in the wrong order or with the same key, so reaching
                  // the end of the table means that there is no such pair. The id matters only
                  // within a category: {6, 3101} may precede {7, 2700}, because the category
                  // rises. Two rows {7, 2700} in succession would meet `a.id >= b.id` and stop the
                  // build. As the keys rise strictly from row to row, equal ones cannot stand
                  // further apart either.
                  return a.category > b.category || (a.category == b.category && a.id >= b.id);
              }) == std::end(auditTrailEventDefs));

}  // namespace

// Gives the number for a category's name, or 0 if the table has no such name. The comparison is
// exact, so "trusted path" gives 0 although "Trusted Path" gives 7. The result is meant for
// `findAuditTrailEventDef`, since ids are repeated from one category to the next.
int auditTrailCategoryNumber(std::string_view name) {
    for (const auto& category : auditTrailCategoryNumbers)
        if (category.name == name) return category.number;
    // Can stand for "unknown" only as long as no row uses 0 as its number. The log turns it into
    // `AUDIT_TRAIL_UNKNOWN_CATEGORY` and looks no further.
    return 0;
}

// Finds the definition by both parts of its key. The id alone would not do: 100 is "Auditing
// disabled" in category 6 and "PAM authentication granted" in category 8. The first match is the
// only one, because the assertion on the order rules out a second. The pointer leads into the
// constant table, so it stays valid for as long as the program runs and the caller must not free
// it.
const AuditTrailEventDef* findAuditTrailEventDef(int category, uint32_t id) {
    // The loop variable has to be a reference. Its address is returned, and the address of a copy
    // would be invalid once the function ends.
    for (const AuditTrailEventDef& event : auditTrailEventDefs)
        if (event.category == category && event.id == id) return &event;
    // Reached for an id that the category doesn't have, such as 2700 in "PAM", and for a category
    // number that isn't in the table. Callers must check for null before they read the format or
    // the description.
    return nullptr;
}

}  // namespace zorv
