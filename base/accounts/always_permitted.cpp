/*
 * Works out which local users may log in without an audited session and writes their names to the
 * list file. The update path first checks whether the zone and the host support the restriction,
 * then matches the role assignments against the local accounts. The initial path computes no names
 * and only makes sure that a list exists. Both end in `WriteAlwaysPermitLoginUsersFile`, which
 * replaces the file as a whole.
 */
#include "base/accounts/always_permitted.h"

#include <sys/stat.h>
#include <unistd.h>

#include "base/accounts/handler.h"
#include "base/foundation/logger.h"
#include "base/rights/rights.h"
#include "base/zones/hierarchy.h"
#include "safe/replace_file.h"

namespace zorv {
namespace {

LogCategory logger("base.lah");

constexpr char LIST_PATH[] = "/etc/velmorix/share/apu.lst";
// The parent comes first, since `mkdir` creates only one level.
constexpr const char* LIST_FOLDERS[] = {"/etc/velmorix", "/etc/velmorix/share"};
constexpr mode_t FOLDER_MODE = 0755;
constexpr char AUDIT_PRODUCT_FILE[] = "/opt/velmora/etc/velmorta_version";
constexpr char EVERYBODY[] = "+";

// Throws when the kind of zone can't be learned.
bool zoneHasSystemRights() {
    // A zone that isn't loaded yet but was last known as hierarchical is answered from that
    // knowledge, without loading the hierarchy.
    if (zoneKind() == ZoneKind::notLoaded && lastKnownZoneKind() == ZoneKind::hierarchical)
        return true;
    return loadedZoneHierarchy()->isHierarchical();
}

// An empty set means that nobody is on the list, while no value means that the assignments are
// unknown and the old list must stay.
std::optional<NameSet> currentList() {
    if (!zoneHasSystemRights()) {
        LOG(logger, DEBUG, "Zone does not support sysrights, all users are APU");
        return NameSet{EVERYBODY};
    }
    if (access(AUDIT_PRODUCT_FILE, F_OK) != 0) {
        LOG(logger, DEBUG, "SX does not support AuditRequired, all users are APU.");
        return NameSet{EVERYBODY};
    }
    LOG(logger, DEBUG, "SX supports AuditRequired.");
    const auto assignments = sam::GetAlwaysPermitLoginRAs();
    if (!assignments) return std::nullopt;
    return getAlwaysPermitLoginUsers(*LocalAccountHandler::instance().getLocalAccounts(),
                                     *assignments);
}

}  // namespace

NameSet getAlwaysPermitLoginUsers(const AccountMaps& accounts,
                                  const sam::LocalAccountAssignments& assignments) {
    if (assignments.allUsers) {
        LOG(logger, DEBUG, "All local users are assigned AlwaysPermitlogin role.");
        return {EVERYBODY};
    }
    NameSet names;
    for (const auto& [name, user] : accounts.users()) {
        // In /etc/passwd "+" stands for other sources; in the list it would permit everybody.
        if (name == EVERYBODY || !accounts.isAssigned(user, assignments)) continue;
        LOG(logger, DEBUG, "user %s is APU", name.c_str());
        names.insert(name);
    }
    return names;
}

bool UpdateAlwaysPermitLoginUsersFile() {
    LOG(logger, DEBUG, "Updating APU list ...");
    try {
        // An empty set is still written. Only a missing value skips the write, and a failed write
        // also ends in the false result below.
        if (const auto users = currentList(); users && WriteAlwaysPermitLoginUsersFile(*users)) {
            LOG(logger, DEBUG, "The APU list file is updated successfully");
            return true;
        }
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Cannot determine the always-permitted users: %s", e.what());
    }
    LOG(logger, DEBUG, "The APU list file is not updated.");
    return false;
}

bool InitAlwaysPermitLoginUsersFile() {
    LOG(logger, DEBUG, "Initializing APU list ...");
    // If the zone's kind can't be learned, this value stays true, so an existing list is kept and
    // only a missing one is written.
    bool hasSystemRights = true;
    try {
        hasSystemRights = zoneHasSystemRights();
    } catch (const std::exception& e) {
        LOG(logger, INFO,
            "Cannot determine whether the zone supports sysrights (reason:%s), continue writing "
            "APU list.",
            e.what());
    }
    // Where the zone has system rights, an existing list may hold computed names, and "+" would
    // widen it to everybody. Without system rights everybody is permitted anyway, so the list is
    // overwritten.
    if (!hasSystemRights || access(LIST_PATH, F_OK) != 0)
        return WriteAlwaysPermitLoginUsersFile({EVERYBODY});
    LOG(logger, DEBUG, "No need to update APU list.");
    return true;
}

bool WriteAlwaysPermitLoginUsersFile(const NameSet& users) {
    LOG(logger, DEBUG, "Writing APU list ...");
    std::string text;
    // "bob" becomes "bob::::::", a line of seven fields with only the first one filled. An empty
    // set gives an empty file.
    for (const std::string& name : users) text += name + "::::::\n";
    // The mode is set again after `mkdir` because the umask may have removed bits from it. A
    // folder that already exists keeps its mode.
    for (const char* folder : LIST_FOLDERS)
        if (mkdir(folder, FOLDER_MODE) == 0) chmod(folder, FOLDER_MODE);

    const int error = replaceFile(LIST_PATH, text, {.mode = 0644, .owner = 0, .group = 0});
    if (error)
        LOG(logger, ERROR, "Cannot write APU list file %s. Error: %s", LIST_PATH,
            safeStrerror(error).c_str());
    return error == 0;
}

}  // namespace zorv
