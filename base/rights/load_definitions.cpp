// Loads what a store defines: rights, and the roles that bundle them.

#include <algorithm>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/rights/insert_row.h"
#include "base/rights/sam_loader.h"
#include "base/rights/time_box.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");

// The highest byte of an operation id.
enum RightKind : int {
    PRIVILEGED_COMMAND = 1,
    PAM_APPLICATION = 2,
    RESTRICTED_SHELL_COMMAND = 4,
    HIERARCHICAL_COMMAND = 5,
};
constexpr int KIND_SHIFT = 24;
constexpr int COMMAND_FROM_CLASSIC_ZONE = 0x8000000;

// What the names of objects begin with.
constexpr std::string_view PAM_PREFIX = "pam-";
constexpr std::string_view PRIVILEGED_PREFIX = "pc-";
constexpr std::string_view RESTRICTED_PREFIX = "rs-";
constexpr std::string_view ROLE_PREFIX = "role-";

std::string appData(const ADObject& object) {
    return object.getString(PN::AD_MSDS_AZAPPLICATIONDATA);
}

struct CommandName {
    std::string name;
    RightKind kind;
};

// A command of a restricted shell is named after its environment: "rs-ENVIRONMENT-COMMAND".
std::optional<CommandName> parseCommandName(const ADObject& right, const std::string& cn) {
    if (cn.starts_with(PRIVILEGED_PREFIX))
        return CommandName{cn.substr(PRIVILEGED_PREFIX.size()), PRIVILEGED_COMMAND};
    if (!cn.starts_with(RESTRICTED_PREFIX)) {
        LOG(logger, DEBUG, "cannot parse command %s", cn.c_str());
        return std::nullopt;
    }
    const auto& tasks = right[PN::AD_MSDS_OPERATIONSFORAZTASKBL].getValues();
    if (tasks.size() > 1)
        LOG(logger, DEBUG,
            "will ignore such rs command because more than one rs environment found associated to "
            "it");
    if (tasks.size() == 1)
        if (const std::string prefix = DN::cnFromDn(tasks.front()) + "-"; cn.starts_with(prefix))
            return CommandName{cn.substr(prefix.size()), RESTRICTED_SHELL_COMMAND};
    LOG(logger, DEBUG, "cannot parse rs command %s", cn.c_str());
    return std::nullopt;
}

bool namesRight(std::string_view dn) {
    const std::string name = trim(DN::cnFromDn(dn));
    return std::ranges::any_of(
        std::array{PAM_PREFIX, PRIVILEGED_PREFIX, RESTRICTED_PREFIX},
        [&](std::string_view prefix) { return startsWith(name, prefix, Case::ignored); });
}

// A task may list more rights than fit into one answer.
void fetchRightsOf(ADObject& task, CacheOps ops) {
    if (has(ops, CacheOps::refresh)) task.erase(PN::AD_MSDS_OPERATIONSFORAZTASK);
    getStoreBinding(task.dn())->getAttributeValues(task, PN::AD_MSDS_OPERATIONSFORAZTASK,
                                                   ExtendedDN::strip, ops);
}

std::optional<RoleRecord> readRoleOrWarn(const ADObject& task, const std::string& cn,
                                         ZoneStyle style) {
    try {
        if (cn.size() < ROLE_PREFIX.size()) throw BadDataException("the name is too short");
        return style == ZoneStyle::classic ? readRoleBinary(appData(task))
                                           : readRole(appData(task));
    } catch (const BadDataException& e) {
        LOG(logger, WARN, "Unable to load role '%s' due to parse error: %s", cn.c_str(), e.what());
        return std::nullopt;
    }
}

}  // namespace

// Zones of one hierarchy may use the same names.
std::string SamLoader::qualifiedName(const ADObject& object, const ZoneStore& zone) const {
    const std::string cn = object.getString(PN::AD_CN);
    return m_style == ZoneStyle::hierarchical ? cn + "/" + zone.zoneName : cn;
}

void SamLoader::loadRights(const ZoneStore& zone) {
    LOG(logger, DEBUG, "Loading Rights");
    const auto addRight = [&](const ADObject& right) {
        const int operation = right.getInt(PN::AD_MSDS_AZOPERATIONID, 0);
        try {
            switch (operation >> KIND_SHIFT) {
                case PAM_APPLICATION:
                    return addPamRight(right, qualifiedName(right, zone), operation);
                case PRIVILEGED_COMMAND:
                case RESTRICTED_SHELL_COMMAND:
                case HIERARCHICAL_COMMAND:
                    return addCommandRight(right, qualifiedName(right, zone));
            }
        } catch (const BadDataException& e) {
            LOG(logger, WARN, "Skipping right with id %d due to parse error: %s", operation,
                e.what());
        }
    };
    readContainer({.base = childContainerDN("AzOpObjectContainer-", zone.store),
                   .attributes = *getAttributeList(AttrListId::azOperation)},
                  m_source.DecideCacheops(zone, StorePart::rights), addRight);
}

void SamLoader::addPamRight(const ADObject& object, const std::string& name, int operation) {
    const std::string application = m_style == ZoneStyle::classic
                                        ? readPamRightBinary(appData(object))
                                        : readPamRight(appData(object));
    insertRow(m_insertPam, name, object.getString(PN::AD_DESCRIPTION), application, operation,
              object.dn());
    m_rightsByDn[lower(object.dn())] = {.isCommand = false,
                                        .id = m_cache.database().lastInsertRowId()};
}

void SamLoader::addCommandRight(const ADObject& object, const std::string& name) {
    const bool classic = m_style == ZoneStyle::classic;
    CommandRecord record =
        classic ? readCommandRightBinary(appData(object)) : readCommandRight(appData(object));
    if (classic) {
        record.flags |= COMMAND_FROM_CLASSIC_ZONE;
        record.shellRunAs = record.runAs;
    }
    const auto command = parseCommandName(object, name);
    if (!command) return;

    const int operation =
        (classic ? command->kind : HIERARCHICAL_COMMAND) << KIND_SHIFT | ++m_commandSequence;
    insertRow(m_insertCommand, command->name, object.getString(PN::AD_DESCRIPTION), record.command,
              record.form, record.runAs, record.flags, record.priority, record.umask,
              record.keepEnv, record.deleteEnv, record.addEnv, record.path, operation,
              record.shellRunAs, object.dn(), record.seRole, record.seType, record.digest);
    m_rightsByDn[lower(object.dn())] = {.isCommand = true,
                                        .id = m_cache.database().lastInsertRowId()};
}

void SamLoader::loadRoles(const ZoneStore& zone) {
    const CacheOps ops = m_source.DecideCacheops(zone, StorePart::roles);
    const auto addTask = [&](ADObject& task) {
        const std::string name = qualifiedName(task, zone);
        LOG(logger, DEBUG, "load role def: %s (%s)", name.c_str(),
            task.getString(PN::AD_DESCRIPTION).c_str());
        // The other tasks are restricted environments, which count only through a role.
        if (task.getBool(PN::AD_MSDS_AZTASKISROLEDEFINITION, false)) addRole(task, name, ops);
    };
    readContainer({.base = childContainerDN("AzTaskObjectContainer-", zone.store),
                   .attributes = *getAttributeList(AttrListId::azTask)},
                  ops, addTask);
}

void SamLoader::addRole(ADObject& task, const std::string& cn, CacheOps ops) {
    const auto record = readRoleOrWarn(task, cn, m_style);
    m_skipped |= !record;
    if (!record) return;
    const std::string name = cn.substr(ROLE_PREFIX.size());
    const ADObject environment = environmentOf(task, ops);

    std::string shell;
    if (m_style == ZoneStyle::hierarchical && !(record->sysRights & RIGHT_NORMAL_SHELL)) {
        shell = name;
    } else if (isUsable(environment)) {
        shell = environment.getString(PN::AD_CN).erase(0, RESTRICTED_PREFIX.size());
        LOG(logger, DEBUG, "Restricted environment found: %s", shell.c_str());
    }
    insertRow(m_insertRole, name, record->timeBox == allHours() ? "" : record->timeBox,
              record->sysRights, shell, task.getString(PN::AD_DESCRIPTION), task.dn(),
              record->allowLocalUser, record->visible);
    const int64_t role = m_cache.database().lastInsertRowId();
    m_rolesByDn[lower(task.dn())] = role;

    fetchRightsOf(task, ops);
    linkRoleRights(task, role);
    if (isUsable(environment)) linkRoleRights(environment, role);
}

ADObject SamLoader::environmentOf(const ADObject& role, CacheOps ops) {
    const auto& tasks = role[PN::AD_MSDS_TASKSFORAZTASK].getValues();
    if (tasks.size() != 1) return nullptr;
    const std::string& dn = tasks.front();
    if (const auto known = m_environments.find(lower(dn)); known != m_environments.end())
        return known->second;

    ADObject environment =
        getStoreBinding(dn)->fetch(dn, *getAttributeList(AttrListId::azTask), ops);
    if (isUsable(environment)) fetchRightsOf(environment, ops);
    return m_environments.emplace(lower(dn), environment).first->second;
}

void SamLoader::linkRoleRights(const ADObject& task, int64_t role) {
    for (const std::string& dn : task[PN::AD_MSDS_OPERATIONSFORAZTASK]) {
        const auto right = m_rightsByDn.find(lower(dn));
        if (right == m_rightsByDn.end() || !namesRight(dn)) continue;
        insertRow(right->second.isCommand ? m_linkCommand : m_linkPam, role, right->second.id);
    }
}

}  // namespace zorv::sam
