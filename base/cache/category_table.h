// The categories that can have a helper, each with its type and its attribute list.
#pragma once

#include <string_view>

#include "base/cache/attribute_lists.h"
#include "base/cache/categories.h"

namespace zorv {

struct Category {
    std::string_view name;
    DSObjectType type;
    AttrListId attributes;
};

// The entries from the netgroups to the end are the NIS maps.
inline constexpr Category CATEGORIES[] = {
    {AD_USER_CATEGORY, DSObjectType_User, AttrListId::user},
    {AD_GROUP_CATEGORY, DSObjectType_Group, AttrListId::group},
    {AD_COMPUTER_CATEGORY, DSObjectType_Computer, AttrListId::computer},
    {ZORV_MARKER_CATEGORY, DSObjectType_Any, AttrListId::generic},
    {AD_EXTENSION_CATEGORY, DSObjectType_Any, AttrListId::generic},
    {ZORV_ZONE_CATEGORY, DSObjectType_Any, AttrListId::generic},
    {AD_PRINCIPAL_CATEGORY, DSObjectType_Any, AttrListId::computer},
    {AD_CONTAINER_CATEGORY, DSObjectType_Any, AttrListId::container},
    {AD_LOCAL_USER_CATEGORY, DSObjectType_LocalUser, AttrListId::generic},
    {AD_LOCAL_GROUP_CATEGORY, DSObjectType_LocalGroup, AttrListId::generic},
    {AD_NETGROUP_CATEGORY, DSObjectType_Netgroup, AttrListId::netgroup},
    {AD_PROTOCOL_CATEGORY, DSObjectType_Protocol, AttrListId::protocol},
    {AD_RPC_CATEGORY, DSObjectType_Rpc, AttrListId::rpc},
    {AD_HOST_CATEGORY, DSObjectType_Host, AttrListId::host},
    {AD_ETHER_CATEGORY, DSObjectType_Ether, AttrListId::ether},
    {AD_NET_CATEGORY, DSObjectType_Net, AttrListId::net},
    {AD_ALIAS_CATEGORY, DSObjectType_Alias, AttrListId::alias},
    {AD_SERVICE_CATEGORY, DSObjectType_Service, AttrListId::service},
    {AD_AUUSER_CATEGORY, DSObjectType_AuUser, AttrListId::auUser},
    {AD_PROF_ATTR_CATEGORY, DSObjectType_ProfAttr, AttrListId::profAttr},
    {AD_EXEC_ATTR_CATEGORY, DSObjectType_ExecAttr, AttrListId::execAttr},
    {AD_AUTH_ATTR_CATEGORY, DSObjectType_AuthAttr, AttrListId::authAttr},
    {AD_USER_ATTR_CATEGORY, DSObjectType_UserAttr, AttrListId::userAttr},
    {AD_BOOTPARAMS_CATEGORY, DSObjectType_Bootparams, AttrListId::bootparams},
    {AD_NETMASK_CATEGORY, DSObjectType_Netmask, AttrListId::netmask},
    {AD_PRINTER_CATEGORY, DSObjectType_Printer, AttrListId::printer},
    {AD_PROJECT_CATEGORY, DSObjectType_Project, AttrListId::project},
    {AD_AUTOMOUNT_CATEGORY, DSObjectType_Automount, AttrListId::automount},
    {AD_AUTO_MAP_CATEGORY, DSObjectType_AutoMap, AttrListId::container},
};

}  // namespace zorv
