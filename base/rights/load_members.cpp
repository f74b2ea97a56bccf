// Loads who is in the groups that have roles, and the host's own users.

#include <sys/stat.h>

#include <unordered_set>

#include "base/foundation/config_keys.h"
#include "base/foundation/files.h"
#include "base/foundation/logger.h"
#include "base/rights/insert_row.h"
#include "base/rights/principal_type.h"
#include "base/rights/sam_loader.h"
#include "base/system/account_files.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");

// Reads an account file and records its time under `stampName`. A file that can't be read is empty
// and has the time 0, by which queries know not to trust its rows.
AccountFile readAndStamp(XRCache& cache, const std::string& path, std::string_view stampName) {
    struct stat status {};
    int64_t stamp = stat(path.c_str(), &status) == 0 ? status.st_mtime : 0;
    AccountFile file;
    try {
        file.text = readFile(path);
    } catch (const SystemException& e) {
        LOG(logger, DEBUG, "Unable to open file: %s", e.what());
        stamp = 0;
    }
    Sqlite::Statement insert = cache.prepare("insert into velmora_sam_stat1 values(NULL, ?, ?)");
    insertRow(insert, stampName, stamp);
    return file;
}

}  // namespace

void SamLoader::addMember(std::string_view member, std::string_view group) {
    insertRow(m_insertMember, member, group);
}

void SamLoader::expandGroup(const ADObject& group) {
    const std::string sid = group.sid().toMSString();
    for (const std::string& member : group[PN::ZORV_MEMBERSDN]) addMember(member, sid);
}

void SamLoader::expandLocalGroup() {
    LOG(logger, DEBUG, "Expanding local groups");
    AccountFile file = readAndStamp(m_cache, "/etc/group", "groupstamp");
    while (const auto group = nextGroupEntry(file)) {
        if (!m_localGroups.contains(group->name)) continue;
        LOG(logger, TRACE, "Expand local group %s", group->name.c_str());
        // This row stands for all users whose primary group it is.
        addMember(PrincipalType::ID_MARK + std::to_string(group->gid), group->name);
        for (const std::string& member : group->members)
            if (const std::string name = trim(member); !name.empty()) addMember(name, group->name);
    }
}

void SamLoader::loadLocalUsers() {
    LOG(logger, DEBUG, "Loading local users");
    AccountFile file = readAndStamp(m_cache, "/etc/passwd", "passwdstamp");
    Sqlite::Statement insert = m_cache.prepare("insert into user_info values(?, ?, ?)");
    std::unordered_set<uid_t> uids;
    while (const auto user = nextPasswdEntry(file)) {
        if (user->name.starts_with('+') || user->name.starts_with('-')) continue;
        if (uids.insert(user->uid).second)
            insertRow(insert, user->name, user->uid, user->gid);
        else
            LOG(logger, WARN,
                "Fail to insert local passwd '%s:%u' into XR DB (error: uid is not unique), "
                "continue.Please ensure there is no duplicated uid in the local passwd file.",
                user->name.c_str(), user->uid);
    }
}

}  // namespace zorv::sam
