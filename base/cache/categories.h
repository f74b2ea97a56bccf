// The kinds of directory objects. This header has their categories (the texts that
// `ADObject::category` returns), their `DSObjectType` numbers, and the registry of their object
// helpers.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

class ADObject;
class ObjectHelper;

inline constexpr char AD_USER_CATEGORY[] = "Person";
inline constexpr char AD_GROUP_CATEGORY[] = "Group";
inline constexpr char AD_COMPUTER_CATEGORY[] = "Computer";
inline constexpr char ZORV_MARKER_CATEGORY[] = "_marker";
inline constexpr char AD_EXTENSION_CATEGORY[] = "Service-Connection-Point";
inline constexpr char ZORV_ZONE_CATEGORY[] = "_zone";
// In a look-up, this stands for a person or a computer.
inline constexpr char AD_PRINCIPAL_CATEGORY[] = "user";
inline constexpr char AD_CONTAINER_CATEGORY[] = "Container";
inline constexpr char AD_LOCAL_USER_CATEGORY[] = "LocalUser";
inline constexpr char AD_LOCAL_GROUP_CATEGORY[] = "LocalGroup";
inline constexpr char AD_NETGROUP_CATEGORY[] = "NisNetgroup";
inline constexpr char AD_PROTOCOL_CATEGORY[] = "IpProtocol";
inline constexpr char AD_RPC_CATEGORY[] = "oncRpc";
inline constexpr char AD_HOST_CATEGORY[] = "ipHost";
inline constexpr char AD_ETHER_CATEGORY[] = "ieee802Device";
inline constexpr char AD_NET_CATEGORY[] = "ipNetwork";
inline constexpr char AD_ALIAS_CATEGORY[] = "nisMailAlias";
inline constexpr char AD_SERVICE_CATEGORY[] = "ipService";
inline constexpr char AD_AUUSER_CATEGORY[] = "SolarisAuditUser";
inline constexpr char AD_PROF_ATTR_CATEGORY[] = "SolarisProfAttr";
inline constexpr char AD_EXEC_ATTR_CATEGORY[] = "SolarisExecAttr";
inline constexpr char AD_AUTH_ATTR_CATEGORY[] = "SolarisAuthAttr";
inline constexpr char AD_USER_ATTR_CATEGORY[] = "SolarisUserAttr";
inline constexpr char AD_BOOTPARAMS_CATEGORY[] = "BootableDevice";
inline constexpr char AD_NETMASK_CATEGORY[] = "IpNetmask";
inline constexpr char AD_PRINTER_CATEGORY[] = "sunPrinter";
inline constexpr char AD_PROJECT_CATEGORY[] = "SolarisProject";
inline constexpr char AD_AUTOMOUNT_CATEGORY[] = "automount";
inline constexpr char AD_AUTO_MAP_CATEGORY[] = "automountMap";

// These numbers are sent between programs.
enum DSObjectType : int {
    DSObjectType_User = 0,
    DSObjectType_Group = 1,
    DSObjectType_Shadow = 2,
    DSObjectType_Computer = 4,
    DSObjectType_LocalUser = 5,
    DSObjectType_LocalGroup = 6,
    DSObjectType_AliasUser = 7,
    DSObjectType_Netgroup = 8,
    DSObjectType_Protocol = 9,
    DSObjectType_Rpc = 10,
    DSObjectType_Host = 11,
    DSObjectType_Ether = 12,
    DSObjectType_Net = 13,
    DSObjectType_Alias = 14,
    DSObjectType_Service = 15,
    DSObjectType_AuUser = 16,
    DSObjectType_ProfAttr = 17,
    DSObjectType_ExecAttr = 18,
    DSObjectType_Bootparams = 19,
    DSObjectType_Netmask = 20,
    DSObjectType_Printer = 21,
    DSObjectType_Project = 22,
    DSObjectType_AuthAttr = 23,
    DSObjectType_UserAttr = 24,
    DSObjectType_Automount = 25,
    DSObjectType_AutoMap = 26,
    DSObjectType_Any = 27,
    DSObjectType_Min = DSObjectType_User,
    DSObjectType_Max = DSObjectType_Any,
};

// Returns the category's position in category_table.h, or -1 when it isn't there. Case matters.
int getCategoryIndex(std::string_view category);
// Returns the first category of the table that the text of an LDAP filter contains, ignoring case;
// empty when there is none. Don't pass a DN, whose other components may contain a category's name.
std::string findCategory(std::string_view text);
bool isNisMapCategory(std::string_view category);

// Returns the category's type, ignoring case; DSObjectType_Any for a category that has no type.
DSObjectType getTypeForCategory(std::string_view category);
// Returns the type's category; empty for a type that has none.
std::string getCategoryForType(DSObjectType type);
// The type's name in messages.
std::string getObjectTypeName(DSObjectType type);

// Registers `helper` for one of the categories above; null unregisters the category's helper. The
// helper must never be destroyed. Register all helpers before the caches are opened.
void registerObjectHelper(std::string_view category, ObjectHelper* helper);
// Returns the category's helper, or null when none is registered.
ObjectHelper* helperForCategory(std::string_view category);
// The helper of the object's category, or null.
ObjectHelper* helperOf(const ADObject& object);
// Returns all registered helpers, in the order of category_table.h.
std::vector<ObjectHelper*> registeredObjectHelpers();

// Whether objects of the same category as `object` get Unix data from the zone.
bool categoryHasZoneProfile(const ADObject& object);

}  // namespace zorv
