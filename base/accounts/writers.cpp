#include "base/accounts/writers.h"

#include "base/accounts/file_draft.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"

namespace zorv {
namespace {

LogCategory logger("base.lah");

using State = LocalAccountState;

// As `groupadd` writes it: only members may enter the group.
constexpr char NO_PASSWORD[] = "!";

void logAbout(const char* message, std::string_view name) {
    LOG(logger, DEBUG, "%s %.*s", message, static_cast<int>(name.size()), name.data());
}

void dropDuplicate(FileDraft& draft, const AccountLine& line, const char* file, const char* kind) {
    LOG(logger, DEBUG, "Duplicated %s entry for local %s %s, delete it.", file, kind,
        std::string(line.name()).c_str());
    draft.drop(line);
}

class Update final {
public:
    Update(const LocalAccountFiles& files, const ZoneAccounts& zone, StrictMode strict)
        : m_files(files),
          m_zone(zone),
          m_strict{strict.users && mayRemoveOthers(zone), strict.groups && mayRemoveOthers(zone)} {}

    UpdateOutcome run() {
        if (updateLocalPasswdFile() && m_files.shadow) updateLocalShadowFile();
        if (updateLocalGroupFile()) updateLocalGshadowFile();
        return std::move(m_outcome);
    }

private:
    static bool mayRemoveOthers(const ZoneAccounts& zone) {
        return zone.complete && !zone.hasRefusedProfile;
    }

    // Returns the zone's record for the line. Returns null for an unmanaged line, and for a removal
    // while the zone's data is incomplete.
    template <class Record>
    const Record* managedRecord(const ByName<Record>& records, const AccountLine& line) const {
        const auto found = line.isEntry() ? records.find(line.name()) : records.end();
        if (found == records.end()) return nullptr;
        return found->second.state != State::removed || m_zone.complete ? &found->second : nullptr;
    }

    static void keepUnlessStrict(FileDraft& draft, const AccountLine& line, bool strict,
                                 const NameSet& spared) {
        if (strict && line.isEntry() && line.id() != "0" && !spared.contains(line.name())) {
            logAbout("Strict mode removes the entry of", line.name());
            draft.drop(line);
        } else {
            draft.keep(line);
        }
    }

    // For a shadow file. Strict mode removes the entries of the accounts that it has removed.
    static void keepUnlessOrphaned(FileDraft& draft, const AccountLine& line, bool strict,
                                   const std::unordered_set<std::string_view>& keptNames) {
        if (strict && line.isEntry() && !keptNames.contains(line.name()))
            draft.drop(line);
        else
            draft.keep(line);
    }

    static void addNames(const std::vector<std::string_view>& lines,
                         std::unordered_set<std::string_view>& names) {
        for (const std::string_view line : lines) names.insert(line.substr(0, line.find(':')));
    }

    // The enabled users that the file lacks, then the disabled ones.
    std::vector<const LocalUser*> missingUsers(const FileDraft& draft) const {
        std::vector<const LocalUser*> missing;
        for (const State state : {State::enabled, State::disabled})
            for (const auto& [name, user] : m_zone.users)
                if (user.state == state && !draft.hasHandled(name)) missing.push_back(&user);
        return missing;
    }

    // The user's next password field. A user without a password stays locked, which is no event.
    Shredder nextPassword(FileDraft& draft, const LocalUser& user, std::string_view current) const {
        Shredder next = m_rules.getUserPasswd(user.state, current);
        const bool locked = m_rules.isDisabled(next);
        if (locked != m_rules.isDisabled(current) && locked == (user.state == State::disabled) &&
            !m_newUsers.contains(user.name))
            draft.note(locked ? AccountEvent::userDisabled : AccountEvent::userEnabled, user.name);
        return next;
    }

    void replacePasswdEntry(FileDraft& draft, const AccountLine& line,
                            const LocalUser& user) const {
        const Shredder password = m_files.shadow ? Shredder(m_rules.userPlaceholder())
                                                 : nextPassword(draft, user, line.password());
        // A hash that stands here beside a shadow file would still let a disabled user in.
        const bool passwordCounts = !m_files.shadow || user.state == State::disabled;
        draft.replace(line, passwdLine(user, password),
                      !sameUserEntry(userOf(line), user) ||
                          (passwordCounts && password.view() != line.password()));
    }

    bool updateLocalPasswdFile() {
        FileDraft draft(m_files.passwd);
        for (const AccountLine& line : m_files.passwd.lines()) {
            const LocalUser* user = managedRecord(m_zone.users, line);
            if (!user) {
                keepUnlessStrict(draft, line, m_strict.users, m_zone.sparedUsers);
            } else if (draft.hasHandled(user->name)) {
                dropDuplicate(draft, line, "passwd", "user");
            } else if (user->state == State::removed) {
                draft.drop(line);
                draft.note(AccountEvent::userRemoved, user->name);
            } else {
                replacePasswdEntry(draft, line, *user);
            }
        }
        for (const LocalUser* user : missingUsers(draft)) {
            draft.append(passwdLine(*user, m_files.shadow
                                               ? Shredder(m_rules.userPlaceholder())
                                               : m_rules.getUserPasswd(user->state, {})));
            draft.note(user->state == State::enabled ? AccountEvent::enabledUserAdded
                                                     : AccountEvent::disabledUserAdded,
                       user->name);
            m_newUsers.insert(user->name);
        }
        addNames(draft.hostLines(), m_keptNames);
        return commit(draft, "passwd", "user", AccountEvent::passwdUpdateFailed);
    }

    void replaceShadowEntry(FileDraft& draft, const AccountLine& line,
                            const LocalUser& user) const {
        const Shredder password = nextPassword(draft, user, line.password());
        const std::string_view ageing =
            line.text.substr(line.name().size() + 1 + line.password().size() + 1);
        draft.replace(line, shadowLine(user.name, password, ageing),
                      password.view() != line.password());
    }

    bool isDisabledByZone(std::string_view name) const {
        const auto user = m_zone.users.find(name);
        return user != m_zone.users.end() && user->second.state == State::disabled;
    }

    void updateLocalShadowFile() {
        FileDraft draft(*m_files.shadow);
        for (const AccountLine& line : m_files.shadow->lines()) {
            const LocalUser* user = managedRecord(m_zone.users, line);
            if (!line.isEntry() && isDisabledByZone(line.name())) {
                // The C library may accept this line, and takes the first line of a name.
                draft.keepBehind(line);
            } else if (!user) {
                keepUnlessOrphaned(draft, line, m_strict.users, m_keptNames);
            } else if (user->state == State::removed) {
                draft.drop(line);
            } else if (draft.hasHandled(user->name)) {
                dropDuplicate(draft, line, "shadow", "user");
            } else {
                replaceShadowEntry(draft, line, *user);
            }
        }
        for (const LocalUser* user : missingUsers(draft)) {
            const bool enabled = user->state == State::enabled;
            logAbout(enabled ? "add to shadow (enabled):" : "add to shadow (disabled):",
                     user->name);
            draft.append(shadowLine(user->name, nextPassword(draft, *user, {})));
        }
        commit(draft, "shadow", "user", AccountEvent::passwdUpdateFailed);
    }

    bool updateLocalGroupFile() {
        FileDraft draft(m_files.group);
        for (const AccountLine& line : m_files.group.lines()) {
            const LocalGroup* group = managedRecord(m_zone.groups, line);
            if (!group) {
                keepUnlessStrict(draft, line, m_strict.groups, m_zone.sparedGroups);
            } else if (group->state == State::removed) {
                draft.drop(line);
                draft.note(AccountEvent::groupRemoved, group->name);
            } else if (draft.hasHandled(group->name)) {
                dropDuplicate(draft, line, "group", "group");
            } else {
                const LocalGroup old = groupOf(line);
                draft.replace(line, groupLine(*group, m_rules.groupPlaceholder()),
                              old.gid != group->gid || old.members != group->members);
            }
        }
        for (const auto& [name, group] : m_zone.groups) {
            if (group.state != State::enabled || draft.hasHandled(name)) continue;
            draft.append(groupLine(group, m_rules.groupPlaceholder()));
            draft.note(AccountEvent::groupAdded, name);
        }
        addNames(draft.hostLines(), m_keptGroups);
        return commit(draft, "group", "group", AccountEvent::groupUpdateFailed);
    }

    // The members in this file may enter the group with `sg`, whatever /etc/group says.
    void updateLocalGshadowFile() {
        try {
            if (const auto file = readGroupShadow()) updateLocalGshadowFile(*file);
        } catch (const SystemException& e) {
            reportFailure(e, "gshadow", "group", AccountEvent::groupUpdateFailed);
        }
    }

    void updateLocalGshadowFile(const AccountFileText& file) {
        FileDraft draft(file);
        for (const AccountLine& line : file.lines()) {
            const LocalGroup* group = managedRecord(m_zone.groups, line);
            if (!group) {
                keepUnlessOrphaned(draft, line, m_strict.groups, m_keptGroups);
            } else if (group->state == State::removed) {
                draft.drop(line);
            } else if (draft.hasHandled(group->name)) {
                dropDuplicate(draft, line, "gshadow", "group");
            } else {
                Shredder next = gshadowLine(*group, line.password(), line.fields.at(2));
                const bool differs = next.view() != line.text;
                draft.replace(line, std::move(next), differs);
            }
        }
        for (const auto& [name, group] : m_zone.groups)
            if (group.state == State::enabled && !draft.hasHandled(name))
                draft.append(gshadowLine(group, NO_PASSWORD, {}));
        commit(draft, "gshadow", "group", AccountEvent::groupUpdateFailed);
    }

    // Returns false when the file could not be written.
    bool commit(const FileDraft& draft, const char* file, const char* kind, AccountEvent failure) {
        try {
            if (draft.commit())
                LOG(logger, INFO, "Local %s file is updated successfully", file);
            else
                LOG(logger, DEBUG,
                    "There's no change for managed local %s, no need to update local %s file.",
                    kind, file);
        } catch (const SystemException& e) {
            reportFailure(e, file, kind, failure);
            return false;
        }
        for (const FileDraft::Event& event : draft.events()) noteChange(event);
        return true;
    }

    void reportFailure(const SystemException& error, const char* file, const char* kind,
                       AccountEvent event) {
        LOG(logger, WARN, "Failed to update local /etc/%s with managed local %s's profiles: %s",
            file, kind, error.what());
        recordAccountEvent(event, error.what());
        m_outcome.failed = true;
    }

    void noteChange(const FileDraft::Event& event) {
        static constexpr struct {
            AccountEvent id;
            NameSet UserChanges::*names;
        } LISTS[] = {
            {AccountEvent::enabledUserAdded, &UserChanges::added},
            {AccountEvent::disabledUserAdded, &UserChanges::locked},
            {AccountEvent::userDisabled, &UserChanges::locked},
            {AccountEvent::userEnabled, &UserChanges::unlocked},
            {AccountEvent::userRemoved, &UserChanges::removed},
        };
        for (const auto& list : LISTS)
            if (list.id == event.id) (m_outcome.changes.*list.names).insert(event.name);
    }

    const LocalAccountFiles& m_files;
    const ZoneAccounts& m_zone;
    const StrictMode m_strict;
    const PasswordRules m_rules;
    // What the shadow file must know of the new /etc/passwd: the users that were added, and the
    // host's own users that stay.
    std::unordered_set<std::string_view> m_newUsers;
    std::unordered_set<std::string_view> m_keptNames{"root"};
    // The host's own groups that stay in /etc/group.
    std::unordered_set<std::string_view> m_keptGroups;
    UpdateOutcome m_outcome;
};

}  // namespace

UpdateOutcome updateLocalFiles(const LocalAccountFiles& files, const ZoneAccounts& zone,
                               StrictMode strict) {
    return Update(files, zone, strict).run();
}

}  // namespace zorv
