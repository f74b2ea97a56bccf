/*
 * Holds fixed tables that tie the name of each AIX or HP-UX item to its zone attribute, with the
 * kind of value, two flags and sometimes a default. The constructor copies a table, sorts the copy
 * by key and then derives the list of attribute names from it in the same order. Each of the three
 * accessors builds its map on the first call and returns the same constant object from then on, so
 * callers share the maps and never own them.
 */
#include "base/zones/ext_attr_map.h"

#include <algorithm>

namespace zorv {

namespace {

using enum ExtAttrMap::Kind;
// Names for the two bool columns of the tables: the first pair fills `listValued`, the second
// `localOnly`. Both columns have the same type, so the compiler does not notice when LIST and
// LOCAL change places in a row. ANY means that the attribute is not limited to local users.
constexpr bool LIST = true, SINGLE = false;
constexpr bool LOCAL = true, ANY = false;

// Odd spellings such as "_Core_namng" and "hpu.u_exp" are those that caches and zones hold.
constexpr ExtAttrMap::Entry AIX_USER[] = {
    {"aix.auth1", "_Auth1", text, LIST, LOCAL},
    {"aix.auth2", "_Auth2", text, LIST, LOCAL},
    {"aix.registry", "_Registry", text, SINGLE, LOCAL},
    {"aix.SYSTEM", "_System", text, SINGLE, LOCAL},
    {"aix.account_locked", "_Account_locked", boolean, SINGLE, LOCAL},
    {"aix.expires", "_Expires", text, SINGLE, LOCAL},
    {"aix.maxage", "_Maxage", number, SINGLE, LOCAL},
    {"aix.minage", "_Minage", number, SINGLE, LOCAL},
    {"aix.admin", "_Admin", boolean, SINGLE, ANY, "false"},
    {"aix.admgroups", "_Admgroups", text, LIST, ANY, ""},
    {"aix.auditclasses", "_Auditclasses", text, LIST, ANY},
    {"aix.core_compress", "_Core_compress", text, SINGLE, ANY},
    {"aix.core_path", "_Core_path", text, SINGLE, ANY},
    {"aix.core_pathname", "_Core_pathname", text, SINGLE, ANY},
    {"aix.core_naming", "_Core_namng", text, SINGLE, ANY},
    {"aix.core_name", "_Core_name", text, SINGLE, ANY},
    {"aix.daemon", "_Daemon", boolean, SINGLE, ANY, "false"},
    {"aix.dce_export", "_Dce_export", boolean, SINGLE, ANY},
    {"aix.dictionlist", "_Dictionlist", text, LIST, ANY, ""},
    {"aix.minalpha", "_MinAlpha", number, SINGLE, ANY, "0"},
    {"aix.minloweralpha", "_MinLowerAlpha", number, SINGLE, ANY, "0"},
    {"aix.minupperalpha", "_MinUpperrAlpha", number, SINGLE, ANY, "0"},
    {"aix.minother", "_MinOther", number, SINGLE, ANY, "0"},
    {"aix.mindigit", "_MinDigit", number, SINGLE, ANY, "0"},
    {"aix.minspecialchar", "_MinSpecialChar", number, SINGLE, ANY, "0"},
    {"aix.mindiff", "_MinDiff", number, SINGLE, ANY, "0"},
    {"aix.maxrepeats", "_MaxRepeats", number, SINGLE, ANY, "8"},
    {"aix.minlen", "_MinLen", number, SINGLE, ANY, "0"},
    {"aix.maxexpired", "_MaxEXpired", number, SINGLE, ANY, "-1"},
    {"aix.histexpire", "_HistExpire", number, SINGLE, ANY, "0"},
    {"aix.histsize", "_HistSize", number, SINGLE, ANY, "0"},
    {"aix.login", "_Loginchk", boolean, SINGLE, ANY, "true"},
    {"aix.logintimes", "_LoginTimes", text, LIST, ANY, ""},
    {"aix.loginretries", "_LoginRetries", number, SINGLE, ANY, "0"},
    {"aix.projects", "_Projects", text, LIST, ANY},
    {"aix.pwdchecks", "_PwdChecks", text, LIST, ANY, ""},
    {"aix.pwdwarntime", "_PwdWarnTime", number, SINGLE, ANY, "0"},
    {"aix.rlogin", "_Rloginchk", boolean, SINGLE, ANY, "true"},
    {"aix.telnet", "_Telnetchk", boolean, SINGLE, ANY},
    {"aix.su", "_Suchk", boolean, SINGLE, ANY, "true"},
    {"aix.sugroups", "_Sugroups", text, LIST, ANY, "ALL"},
    {"aix.tpath", "_Tpath", text, SINGLE, ANY, "nosak"},
    {"aix.ttys", "_Tty", text, LIST, ANY, "ALL"},
    {"aix.umask", "_Umask", number, SINGLE, ANY, "22"},
    {"aix.limits", "_Limits", number, SINGLE, ANY},
    {"aix.efs_adminks_access", "_Efs_admin_access", text, SINGLE, ANY},
    {"aix.efs_allowksmodechangebyuser", "_Efs_admin_change_by_user", boolean, SINGLE, ANY},
    {"aix.efs_file_algo", "_Efs_file_algo", text, SINGLE, ANY},
    {"aix.efs_initialks_mode", "_Efs_ks_mode", text, SINGLE, ANY},
    {"aix.efs_keystore_access", "_Efs_ks_access", text, SINGLE, ANY},
    {"aix.efs_keystore_algo", "_Efs_ks_algo", text, SINGLE, ANY},
    {"aix.capabilities", "_Capabilities", text, LIST, ANY},
    {"aix.default_roles", "_Default_roles", text, LIST, ANY, ""},
    {"aix.fsize", "_Fsize", number, SINGLE, ANY, "2097151"},
    {"aix.core", "_Core", number, SINGLE, ANY, "2097151"},
    {"aix.cpu", "_UserCpu", number, SINGLE, ANY, "-1"},
    {"aix.data", "_Data", number, SINGLE, ANY, "262144"},
    {"aix.rss", "_Rss", number, SINGLE, ANY, "65536"},
    {"aix.stack", "_Stack", number, SINGLE, ANY, "65536"},
    {"aix.nofiles", "_Nofiles", number, SINGLE, ANY, "2000"},
    {"aix.core_hard", "_Core_hard", number, SINGLE, ANY, "-1"},
    {"aix.data_hard", "_Data_hard", number, SINGLE, ANY, "-1"},
    {"aix.rss_hard", "_Rss_hard", number, SINGLE, ANY, "-1"},
    {"aix.stack_hard", "_Stack_hard", number, SINGLE, ANY, "-1"},
    {"aix.nofiles_hard", "_Nofiles_hard", number, SINGLE, ANY, "-1"},
    {"aix.threads", "_Threads", number, SINGLE, ANY, "262144"},
    {"aix.nproc", "_Nproc", number, SINGLE, ANY, "262144"},
    {"aix.threads_hard", "_Threads_hard", number, SINGLE, ANY, "-1"},
    {"aix.nproc_hard", "_Nproc_hard", number, SINGLE, ANY, "-1"},
    {"aix.fsize_hard", "_Fsize_hard", number, SINGLE, ANY},
    {"aix.cpu_hard", "_UserCpu_hard", number, SINGLE, ANY},
    {"aix.sysenv", "_Sysenv", text, LIST, ANY, ""},
    {"aix.usrenv", "_Usrenv", text, LIST, LOCAL},
    {"aix.roles", "_Roles", text, LIST, ANY, ""},
    {"aix.lastupdate", "_Lastup", number, SINGLE, LOCAL},
    {"aix.flags", "_Aix_flags", text, LIST, ANY},
    {"aix.time_last_login", "_Lasttime", number, SINGLE, ANY},
    {"aix.time_last_unsuccessful_login", "_Ulasttime", number, SINGLE, ANY},
    {"aix.tty_last_login", "_Lasttty", text, SINGLE, ANY},
    {"aix.host_last_login", "_Lasthost", text, SINGLE, ANY},
    {"aix.host_last_unsuccessful_login", "_Ulasthost", text, SINGLE, ANY},
    {"aix.unsuccessful_login_count", "_Ulogcnt", number, SINGLE, ANY},
    {"aix.hostsallowedlogin", "_Hostsallowedlogin", text, LIST, ANY},
    {"aix.hostsdeniedlogin", "_Hostsdeniedlogin", text, LIST, ANY},
    {"aix.rcmds", "_Rcmds", text, SINGLE, ANY},
    {"aix.maxulogs", "_Maxulogs", number, SINGLE, ANY},
    {"aix.uactivity", "_Uactivity", number, SINGLE, ANY},
    {"aix.utocount", "_Utocount", number, SINGLE, ANY},
};

// No row here names a default, so each keeps NO_DEFAULT. The attribute cannot be worked out from
// the key: "hpux.u_auditid" belongs to "_auditId", without the prefix that the other rows have.
// The odd key "hpu.u_exp" comes first in the finished map, as '.' sorts before 'x', so a search
// for keys that begin with "hpux." misses it.
constexpr ExtAttrMap::Entry HPUX_USER[] = {
    {"hpux.u_minchg", "_Hpux_u_minchg", number, SINGLE, LOCAL},
    {"hpu.u_exp", "_Hpux_u_exp", number, SINGLE, LOCAL},
    {"hpux.u_succhg", "_Hpux_u_succhg", number, SINGLE, LOCAL},
    {"hpux.u_acct_expire", "_Hpux_u_acct_expire", number, SINGLE, LOCAL},
    {"hpux.u_pw_expire_warning", "_Hpux_u_pw_expire_warning", number, SINGLE, LOCAL},
    {"hpux.u_suclog", "_Hpux_u_suclog", number, SINGLE, LOCAL},
    {"hpux.u_unsuclog", "_Hpux_u_unsuclog", number, SINGLE, LOCAL},
    {"hpux.u_suctty", "_Hpux_u_suctty", text, SINGLE, LOCAL},
    {"hpux.u_numunsuclog", "_Hpux_u_numunsuclog", number, SINGLE, LOCAL},
    {"hpux.u_unsuctty", "_Hpux_u_unsuctty", text, SINGLE, LOCAL},
    {"hpux.u_bootauth", "_Hpux_u_bootauth", boolean, SINGLE, ANY},
    {"hpux.u_auditid", "_auditId", number, SINGLE, LOCAL},
    {"hpux.u_auditflag", "_auditFlag", number, SINGLE, LOCAL},
    {"hpux.u_maxlen", "_Hpux_u_maxlen", number, SINGLE, ANY},
    {"hpux.u_life", "_Hpux_u_life", number, SINGLE, ANY},
    {"hpux.u_unsucchg", "_Hpux_u_unsucchg", number, SINGLE, ANY},
    {"hpux.u_llogin", "_Hpux_u_llogin", number, SINGLE, ANY},
    {"hpux.u_pickpw", "_Hpux_u_pickpw", boolean, SINGLE, ANY},
    {"hpux.u_genpwd", "_Hpux_u_genpwd", boolean, SINGLE, ANY},
    {"hpux.u_restrict", "_Hpux_u_restrict", boolean, SINGLE, ANY},
    {"hpux.u_nullpw", "_Hpux_u_nullpw", boolean, SINGLE, LOCAL},
    {"hpux.u_pwchanger", "_Hpux_u_pwchanger", number, SINGLE, ANY},
    {"hpux.u_genchars", "_Hpux_u_genchars", boolean, SINGLE, ANY},
    {"hpux.u_genletters", "_Hpux_u_genletters", boolean, SINGLE, ANY},
    {"hpux.u_tod", "_Hpux_u_tod", text, SINGLE, ANY},
    {"hpux.u_maxtries", "_Hpux_u_maxtries", number, SINGLE, ANY},
    {"hpux.u_lock", "_Hpux_u_lock", boolean, SINGLE, LOCAL},
};

// Except for "aix.adms", each row repeats one of AIX_USER exactly, with the same attribute, kind,
// flags and default. The tables are not linked, so a change meant for users and groups alike has
// to be made in both.
constexpr ExtAttrMap::Entry AIX_GROUP[] = {
    {"aix.registry", "_Registry", text, SINGLE, LOCAL},
    {"aix.admin", "_Admin", boolean, SINGLE, ANY, "false"},
    {"aix.adms", "_Adms", text, LIST, ANY, ""},
    {"aix.dce_export", "_Dce_export", boolean, SINGLE, ANY},
    {"aix.efs_initialks_mode", "_Efs_ks_mode", text, SINGLE, ANY},
    {"aix.efs_keystore_access", "_Efs_ks_access", text, SINGLE, ANY},
    {"aix.efs_keystore_algo", "_Efs_ks_algo", text, SINGLE, ANY},
    {"aix.projects", "_Projects", text, LIST, ANY},
};

}  // namespace

// Copies the rows because the tables are constant and cannot be sorted in place. Only the views
// inside an entry are copied, not their text, so the text must outlive the map. String literals
// do; names put together at run time would need storage of their own.
ExtAttrMap::ExtAttrMap(std::span<const Entry> entries) : m_entries(entries.begin(), entries.end()) {
    // Sorts by byte value, so capitals come before small letters: "aix.SYSTEM" stands ahead of
    // "aix.account_locked", and "aix.core" ahead of "aix.core_hard". A binary search over the
    // entries must compare in the same way. The sort is not stable, so two rows with the same key
    // would end up in no certain order.
    std::ranges::sort(m_entries, {}, &Entry::key);
    // Has to follow the sort, so that the name at position i belongs to the entry at position i.
    // The names are therefore in the order of the keys and not in their own: "_UserCpu" stands
    // where "aix.cpu" does.
    for (const Entry& entry : m_entries) m_attributeNames.emplace_back(entry.attribute);
}

const ExtAttrMap& ExtAttrMap::aixUserAttrs() {
    // The language runs this initialisation once, even when several threads make the first call
    // together; the others wait. The object is never deleted, so the reference stays valid until
    // the process ends, even for destructors of static objects that run at exit.
    static const auto& map = *new ExtAttrMap(AIX_USER);
    return map;
}

const ExtAttrMap& ExtAttrMap::hpuxUserAttrs() {
    // Built apart from the AIX maps: a process that never asks for the HP-UX attributes does not
    // spend the time or memory on them.
    static const auto& map = *new ExtAttrMap(HPUX_USER);
    return map;
}

const ExtAttrMap& ExtAttrMap::aixGroupAttrs() {
    static const auto& map = *new ExtAttrMap(AIX_GROUP);
    return map;
}

}  // namespace zorv
