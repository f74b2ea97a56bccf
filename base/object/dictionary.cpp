#include "base/object/dictionary.h"

#include <algorithm>

#include "safe/text.h"

namespace zorv {

namespace {

// clang-format off
constexpr std::string_view NAMES[] = {
    /* 0 */ "$ZorvGroupVersion2", "$ZorvGroupVersion3", "$ZorvGroupVersion4", "$ZorvUserVersion2",
        "$ZorvUserVersion3", "$ZorvUserVersion4", "/bin/bash", "/bin/csh", "/bin/ksh", "/bin/sh",
    /* 10 */ "FALSE", "False", "Group", "Person", "Service-Connection-Point", "TRUE", "True",
        "_Account_locked", "_QuoradProcessElapseTime", "_Admgroups",
    /* 20 */ "_Admin", "_Adms", "_Aix_flags", "_AltKey", "_AltPasswordHash", "_AttrHash",
        "_Auditclasses", "_Auth1", "_Auth2", "_Capabilities",
    /* 30 */ "_ComputerEnabled", "_ComputerUpTime", "_Computers", "_ConnectorUpdateTime", "_Core",
        "_Core_compress", "_Core_hard", "_Core_name", "_Core_namng", "_Core_path",
    /* 40 */ "_Core_pathname", "_Cpu", "_CurrentConnector", "_CurrentDC", "_DCList",
        "_DCUpdateTime", "_DSobjectType", "_Daemon", "_Data", "_Data_hard",
    /* 50 */ "_Dce_export", "_DefaultGid", "_DefaultHome", "_DefaultShell", "_Default_roles",
        "_Defsl", "_Deftl", "_Description", "_Dictionlist", "_DirectGroupMembers",
    /* 60 */ "_DirectGroupMembersGuid", "_DomainName", "_Effsl", "_Efftl", "_Efs_admin_access",
        "_Efs_admin_change_by_user", "_Efs_file_algo", "_Efs_ks_access", "_Efs_ks_algo",
        "_Efs_ks_mode",
    /* 70 */ "_ExpandedADMembers", "_Expires", "_ExtensionsApplied", "_ExtensionsFilter",
        "_FakeObject", "_Foreign", "_ForestName", "_Fsize", "_Fsize_hard", "_GCList",
    /* 80 */ "_GECOS", "_GUID", "_Gid", "_GidNext", "_GroupMembership", "_HistExpire", "_HistSize",
        "_HomeDirectory", "_Hostsallowedlogin", "_Hostsdeniedlogin",
    /* 90 */ "_Hpux_u_acct_expire", "_Hpux_u_bootauth", "_Hpux_u_exp", "_Hpux_u_genchars",
        "_Hpux_u_genletters", "_Hpux_u_genpwd", "_Hpux_u_life", "_Hpux_u_llogin", "_Hpux_u_lock",
        "_Hpux_u_maxlen",
    /* 100 */ "_Hpux_u_maxtries", "_Hpux_u_minchg", "_Hpux_u_nullpw", "_Hpux_u_numunsuclog",
        "_Hpux_u_pickpw", "_Hpux_u_pw_expire_warning", "_Hpux_u_pwchanger", "_Hpux_u_restrict",
        "_Hpux_u_succhg", "_Hpux_u_suclog",
    /* 110 */ "_Hpux_u_suctty", "_Hpux_u_tod", "_Hpux_u_unsucchg", "_Hpux_u_unsuclog",
        "_Hpux_u_unsuctty", "_JBossEnabled", "_JoinTime", "_KerberosName", "_Lasthost", "_Lasttime",
    /* 120 */ "_Lasttty", "_Lastup", "_reserved", "_Limits", "_LoginRetries", "_LoginShell",
        "_LoginTimes", "_Loginchk", "_MSPAMTGTExpireTime", "_ManagedBy",
    /* 130 */ "_MapGecos", "_MapGroupId", "_MapHomeDirectory", "_MapLoginShell", "_MapNisDomain",
        "_MapUserGid", "_MapUserId", "_MapUserName", "_MasterDC", "_MaxEXpired",
    /* 140 */ "_MaxRepeats", "_Maxage", "_Maxcl", "_Maxsl", "_Maxtl", "_Maxulogs", "_Members",
        "_MembersBkup", "_MembersDN", "_MembersGuid",
    /* 150 */ "_MembersOvrd", "_MembershipAcquired", "_MembershipOver", "_MinAlpha", "_MinDiff",
        "_MinDigit", "_MinLen", "_MinLowerAlpha", "_MinOther", "_MinSpecialChar",
    /* 160 */ "_MinUpperrAlpha", "_Minage", "_Mincl", "_Minsl", "_Mintl", "_NestedGroups",
        "_NisDomain", "_Nofiles", "_Nofiles_hard", "_Nproc",
    /* 170 */ "_Nproc_hard", "_NtlmName", "_ObjRefreshedFromAD", "_ObjectExpireTime",
        "_ObjectExtended", "_ObjectExtendedLast", "_OverriddenId", "_OverriddenName", "_ParentLink",
        "_PartialUserInfo",
    /* 180 */ "_PreferredSite", "_Projects", "_PwSync", "_PwdChecks", "_PwdWarnTime", "_Rcmds",
        "_Registry", "_Required", "_Rloginchk", "_Roles",
    /* 190 */ "_Rss", "_Rss_hard", "_SID", "_Schema", "_ShellEnabled", "_Sl", "_Stack",
        "_Stack_hard", "_State", "_SubGroups",
    /* 200 */ "_SubGroupsIncompletelyExpanded", "_SubnetSite", "_Suchk", "_Sugroups", "_SysRights",
        "_SysRightsAcquired", "_SysRightsFromUserGroups", "_Sysenv", "_System", "_Telnetchk",
    /* 210 */ "_Threads", "_Threads_hard", "_Tl", "_TomcatEnabled", "_Tpath", "_Tty", "_Uactivity",
        "_Uid", "_UidNext", "_Ulasthost",
    /* 220 */ "_Ulasttime", "_Ulogcnt", "_Umask", "_UnixMembershipAcquired", "_UnixName",
        "_UnixnameOver", "_Upn", "_UserCpu", "_UserCpu_hard", "_UserRealName",
    /* 230 */ "_UserRealShell", "_Usrenv", "_Utocount", "_WebLogicEnabled", "_WebSphereEnabled",
        "_ZoneGuid", "_ZoneName", "_ZonePwSync", "_ZoneVisible", "_aliasMembers",
    /* 240 */ "_aliasName", "_alternateDomains", "_attributeSum", "_auUserAlways", "_auUserName",
        "_auUserNever", "_auditFlag", "_auditId", "_authAttrAttr", "_authAttrLongDesc",
    /* 250 */ "_authAttrName", "_authAttrRes1", "_authAttrRes2", "_authAttrShortDesc",
        "_automountComment", "_automountInfo", "_automountKey", "_automountMapName",
        "_bootparamsDesc", "_bootparamsName",
    /* 260 */ "_zorvldapFilter", "_cloudConnectorPort", "_cloudConnectorSite", "_cloudIWAEnabled",
        "_cloudIWAHostname", "_cloudIWAHttpPort", "_cloudIWAHttpsPort", "_cloudIWAUseHttps",
        "_cloudProxyFQDN", "_cloudProxySCP",
    /* 270 */ "_cloudTenantID", "_cloudURL", "_cloudWebProxy", "_cloudWebProxyEnabled",
        "_computerGroupsSidList", "_dcClosestSite", "_dcFlags", "_dcGood", "_dcLastResponseTime",
        "_dcLastSniff",
    /* 280 */ "_dcNBDomainName", "_dcSite", "_dcType", "_dcVersion", "_dead", "_depth", "_dn",
        "_dnsName", "_etherAddr", "_etherName",
    /* 290 */ "_execAttrAttr", "_execAttrId", "_execAttrName", "_execAttrPolicy", "_execAttrRes1",
        "_execAttrRes2", "_execAttrType", "_extendedObjUSN", "_failedAuthCount", "_groupDNList",
    /* 300 */ "_groupSidList", "_groupSidListPAC", "_groupSidListPACFromUser",
        "_groupSidListPkinit", "_groupSidListPkinitExpireTime", "_hashTimestamp", "_hostAliases",
        "_hostIpaddr", "_hostName", "_lastSweep",
    /* 310 */ "_lockOutTime", "_marker", "_maxPwdAge", "_maxPwdAgeDisplay", "_minPwdAge",
        "_negativeResponse", "_netAliases", "_netName", "_netNet", "_netmaskMask",
    /* 320 */ "_netmaskName", "_ngrADGroups", "_ngrAllTriples", "_ngrMemberGroups", "_ngrName",
        "_ngrTriples", "_nisDomain", "_nssEntryInvalid", "_objectCategory",
        "_pACFromUserExpireTime",
    /* 330 */ "_passwordHash", "_passwordSalt", "_pr_login_params", "_preferAdLogin",
        "_prfd_encrypt", "_prfd_uid", "_primaryGroup", "_printerAliases", "_printerDesc",
        "_printerName",
    /* 340 */ "_profAttrAttr", "_profAttrDesc", "_profAttrName", "_profAttrRes1", "_profAttrRes2",
        "_projectAttr", "_projectComment", "_projectGroups", "_projectName", "_projectProjid",
    /* 350 */ "_projectUsers", "_protoAliases", "_protoName", "_protoNumber", "_pwdChangeWarn",
        "_requiredGIDs", "_requiredGroups", "_rpcAliases", "_rpcName", "_rpcNumber",
    /* 360 */ "_searchGuidList", "_searchSidList", "_searchSidListPopulated", "_server",
        "_serviceAliases", "_serviceName", "_servicePort", "_serviceProto", "_shadowExpire",
        "_shadowFlag",
    /* 370 */ "_shadowInactive", "_shadowLastChange", "_shadowMax", "_shadowMin", "_shadowWarning",
        "_ticketUsn", "_unixGIDs", "_unixGroups", "_unknownSidList", "_updateMembershipNeeded",
    /* 380 */ "_userAttrAttr", "_userAttrName", "_userAttrQualifier", "_userAttrRes1",
        "_userAttrRes2", "_userPassword", "_userPrincipalName", "_userSalt", "_userServiceTicket",
        "_version",
    /* 390 */ "_workflow", "_zone", "_zoneBase", "_zoneCloudURL", "_zoneTenantID", "accountExpires",
        "adminDescription", "altSecurityIdentities", "app_enabled:False", "app_enabled:True",
    /* 400 */ "badPasswordTime", "badPwdCount", "canonicalName", "cn", "dNSHostName",
        "defaultNamingContext", "department", "description", "displayName", "distinguishedName",
    /* 410 */ "flags", "flatName", "foreign:False", "foreign:True", "gecos", "gidNumber",
        "givenName", "group", "groupType", "highestCommittedUSN",
    /* 420 */ "homeDirectory", "homeDrive", "keywords", "lastLogon", "ldapServiceName",
        "localPolicyFlags", "lockoutTime", "loginShell", "logonCount", "logonHours",
    /* 430 */ "mail", "managedBy", "managedObjects", "member", "memberOf", "memberUid", "mobile",
        "modifyTimeStamp", "msDS-AzAdminManager", "msDS-AzApplication",
    /* 440 */ "msDS-AzApplicationData", "msDS-AzApplicationName", "msDS-AzLDAPQuery",
        "msDS-AzOperation", "msDS-AzOperationID", "msDS-AzRole", "msDS-AzScope", "msDS-AzScopeName",
        "msDS-AzStore", "msDS-AzTask",
    /* 450 */ "msDS-AzTaskIsRoleDefinition", "msDS-KeyVersionNumber", "msDS-LockoutDuration",
        "msDS-LockoutThreshold", "msDS-MaximumPasswordAge", "msDS-MembersForAzRole",
        "msDS-MinimumPasswordAge", "msDS-NonMembers", "msDS-OperationsForAzRole",
        "msDS-OperationsForAzTask",
    /* 460 */ "msDS-OperationsForAzTaskBL", "msDS-ResultantPSO", "msDS-SupportedEncryptionTypes",
        "msDS-TasksForAzRole", "msDS-TasksForAzTask", "msDS-TrustForestTrustInfo",
        "msDS-User-Account-Control-Computed", "msDS-UserPasswordExpiryTimeComputed", "msSFU30Gecos",
        "msSFU30GidNumber",
    /* 470 */ "msSFU30HomeDirectory", "msSFU30LoginShell", "msSFU30Name", "msSFU30NisDomain",
        "msSFU30Password", "msSFU30PosixMember", "msSFU30UidNumber", "nCName", "nETBIOSName",
        "nTSecurityDescriptor",
    /* 480 */ "name", "netlogon", "objectCategory", "objectClass", "objectSid", "operatingSystem",
        "operatingSystemServicePack", "operatingSystemVersion", "organizationalPerson", "ou",
    /* 490 */ "person", "postalAddress", "primaryGroupID", "primaryGroupToken", "pwdLastSet",
        "rootDomainNamingContext", "sAMAccountName", "sAMAccountType", "sIDHistory",
        "securityIdentifier",
    /* 500 */ "servicePrincipalName", "shell:/bin/bash", "shell:/bin/csh", "shell:/bin/ksh",
        "shell:/bin/sh", "sn", "telephoneNumber", "title", "tokenGroups",
        "tokenGroupsGlobalAndUniversal",
    /* 510 */ "top", "trustAttributes", "trustDirection", "trustType", "uPNSuffixes", "uSNChanged",
        "uSNCreated", "uid", "uidNumber", "unixHomeDirectory",
    /* 520 */ "unixUserPassword", "unix_enabled:False", "unix_enabled:True", "user",
        "userAccountControl", "userPrincipalName", "userWorkstations", "wWWHomePage", "wbemPath",
        "whenChanged",
    /* 530 */ "whenCreated",
};
// clang-format on
static_assert(std::size(NAMES) == 531);

}  // namespace

std::span<const std::string_view> getDictionaryNames() { return NAMES; }

// FNV-1a over the lower-cased text, so that one hash serves with and without regard to case.
size_t StringArray::Hash::operator()(std::string_view text) const {
    uint64_t hash = 0xcbf29ce484222325;
    for (const unsigned char c : text)
        hash = (hash ^ static_cast<unsigned char>(SafeToLower(c))) * 0x100000001b3;
    return hash;
}

StringArray::StringArray(std::span<const std::string_view> texts, Case match)
    : m_texts(texts), m_positions(texts.size(), Hash(), Equal{match}) {
    for (int position = 0; position < size(); ++position)
        m_positions.insert_or_assign(texts[position], position);
    for (const std::string_view text : texts) m_longest = std::max(m_longest, text.size());
}

int StringArray::operator[](std::string_view text) const {
    // Long values, such as photographs, are not worth hashing.
    if (text.size() > m_longest) return -1;
    const auto found = m_positions.find(text);
    return found == m_positions.end() ? -1 : found->second;
}

const StringArray& getDictionary() {
    static const auto& dictionary = *new StringArray(NAMES, Case::exact);
    return dictionary;
}

const StringArray& getLcDictionary() {
    static const auto& dictionary = *new StringArray(NAMES, Case::ignored);
    return dictionary;
}

}  // namespace zorv
