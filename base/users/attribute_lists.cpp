/*
 * Puts together the lists of attribute names to request for users, computers and groups, from
 * generic, fixed, zone and configured names. The lists build on each other: the computer list
 * extends the user list, and the combined list extends the computer list with the group names, so
 * a change to the user list reaches three of them. The getters ask for a list by its id, so
 * registerUserAttributeLists has to tie the builders to the ids first.
 */
#include "base/users/attribute_lists.h"

#include <algorithm>
#include <span>

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

// The checks in account_state.cpp depend on these names. One dropped here may read as missing
// there, which can lift a restriction: without AD_LOGONHOURS, every hour is allowed.
constexpr const char* ACCOUNT_ATTRIBUTES[] = {
    PN::AD_SAMACCOUNTNAME,
    PN::AD_NAME,
    PN::AD_PRIMARYGROUPID,
    PN::AD_USERPRINCIPALNAME,
    PN::AD_SERVICEPRINCIPALNAME,
    PN::AD_USERWORKSTATIONS,
    PN::AD_USERACCOUNTCONTROL,
    PN::AD_MSDS_USER_ACCOUNT_CONTROL_COMPUTED,
    PN::AD_LOCKOUTTIME,
    PN::AD_PWDLASTSET,
    PN::AD_ACCOUNTEXPIRES,
    PN::AD_LOGONHOURS,
    PN::AD_MSDS_KEYVERSIONNUMBER,
    PN::AD_HOMEDIRECTORY,
    PN::AD_HOMEDRIVE,
    PN::AD_MSDS_RESULTANTPSO,
    PN::AD_MSDS_USERPASSWORDEXPIRYTIMECOMPUTED,
};
// Profile variables may name these.
constexpr const char* PERSON_ATTRIBUTES[] = {PN::AD_MAIL,        PN::AD_DEPARTMENT,
                                             PN::AD_DESCRIPTION, PN::AD_MOBILE,
                                             PN::AD_TITLE,       PN::AD_TELEPHONENUMBER};
constexpr const char* COMPUTER_ATTRIBUTES[] = {
    PN::AD_NAME,
    PN::AD_OPERATINGSYSTEM,
    PN::AD_OPERATINGSYSTEMVERSION,
    PN::AD_OPERATINGSYSTEMSERVICEPACK,
    PN::AD_USERACCOUNTCONTROL,
    PN::AD_DNSHOSTNAME,
    PN::AD_LOCALPOLICYFLAGS,
    PN::AD_PRIMARYGROUPID,
    PN::AD_PWDLASTSET,
    PN::AD_USERPRINCIPALNAME,
    PN::AD_SERVICEPRINCIPALNAME,
    PN::AD_MSDS_KEYVERSIONNUMBER,
    PN::AD_MSDS_SUPPORTEDENCRYPTIONTYPES,
    PN::AD_SAMACCOUNTNAME,
    PN::AD_MANAGEDBY,
    PN::AD_POSTALADDRESS,
};
constexpr const char* GROUP_ATTRIBUTES[] = {PN::AD_SAMACCOUNTNAME, PN::AD_GROUPTYPE,
                                            PN::AD_CANONICALNAME,  PN::AD_PRIMARYGROUPTOKEN,
                                            PN::AD_DESCRIPTION,    PN::AD_MSDS_AZLDAPQUERY};

// Appends each name of `more` that `names` does not have yet.
template <class Names>
void addMissing(AttributeList& names, const Names& more) {
    // LDAP attribute names do not depend on case, and the spelling that came first stays. Names
    // just added are compared too, so repeats within `more` are dropped as well.
    for (const auto& name : more)
        if (!listContains(names, name, Case::ignored)) names.emplace_back(name);
}

AttributeList genericAnd(std::span<const char* const> more) {
    AttributeList names = *getGenericAttrs();
    addMissing(names, more);
    return names;
}

AttributeList buildUserList() {
    AttributeList names = genericAnd(ACCOUNT_ATTRIBUTES);
    getZoneHierarchy()->addZoneAttributes(AD_USER_CATEGORY, names);
    // The GECOS attribute is configurable and may already be in the list under another source.
    addMissing(names, AttributeList{PN::AD_ALTSECURITYIDENTITIES, gecosAttribute()});
    addMissing(names, PERSON_ATTRIBUTES);
    addCustomAttributes(names, "user");
    return names;
}

AttributeList buildComputerList() {
    // This may cause the user list to be built first, so buildUserList must not ask for the
    // computer list in turn.
    AttributeList names = *getUserAttributes();
    addMissing(names, getComputerOnlyAttrs());
    return names;
}

AttributeList buildGroupList() {
    AttributeList names = genericAnd(GROUP_ATTRIBUTES);
    getZoneHierarchy()->addZoneAttributes(AD_GROUP_CATEGORY, names);
    addCustomAttributes(names, "group");
    return names;
}

AttributeList buildUserAndGroupList() {
    // The computer list already contains the user list, so the group names complete the union.
    AttributeList names = *getComputerAttributes();
    addMissing(names, *getGroupAttributes());
    return names;
}

}  // namespace

AttrList getUserAttributes() { return getAttributeList(AttrListId::user); }
AttrList getComputerAttributes() { return getAttributeList(AttrListId::computer); }
AttrList getGroupAttributes() { return getAttributeList(AttrListId::group); }
AttrList getUserAndGroupAttributes() { return getAttributeList(AttrListId::userAndGroup); }

AttributeList getComputerOnlyAttrs() {
    // Includes the generic names so that the result can be used by itself. buildComputerList drops
    // those that the user list already has.
    AttributeList names = genericAnd(COMPUTER_ATTRIBUTES);
    addCustomAttributes(names, "computer");
    return names;
}

std::string getCustomUserAttributeName(std::string_view name) {
    const AttrList names = getUserAttributes();
    const auto listed =
        std::ranges::find_if(*names, [&](const auto& each) { return equalNoCase(each, name); });
    return listed != names->end() ? *listed : std::string(name);
}

std::string gecosAttribute() {
    const std::string name = Props().getProperty(PN::NSS_GECOS_ATTRIBUTE);
    // An empty setting must not enter the lists as a name, so the default takes its place.
    return name.empty() ? PN::AD_GECOS : name;
}

void registerUserAttributeLists() {
    registerAttributeList(AttrListId::user, buildUserList);
    registerAttributeList(AttrListId::computer, buildComputerList);
    registerAttributeList(AttrListId::group, buildGroupList);
    registerAttributeList(AttrListId::userAndGroup, buildUserAndGroupList);
}

}  // namespace zorv
