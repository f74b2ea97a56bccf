// The fixed names of the product's zone format. Other tools of the product read and write them too.
#pragma once

#include <string_view>

namespace zorv {

// The displayName of an extension object is one of these and a version digit.
namespace marker {
inline constexpr char COMPUTER[] = "$ZorvComputerVersion";
inline constexpr char USER[] = "$ZorvUserVersion";
inline constexpr char GROUP[] = "$ZorvGroupVersion";
inline constexpr char LOCAL_USER[] = "$ZorvLocalUserVersion";
inline constexpr char LOCAL_GROUP[] = "$ZorvLocalGroupVersion";
// These two markers include their version.
inline constexpr char COMPUTER_ZONE[] = "$ZorvComputerZoneVersion1";
inline constexpr char RFC_2307_NETGROUP[] = "$ZorvNetgroupVersion2";
}  // namespace marker

// The names of the items that the code uses directly. The others appear only in the attribute maps.
namespace item {
inline constexpr char UID[] = "uid";
inline constexpr char GID[] = "gid";
inline constexpr char LOGIN[] = "login";
inline constexpr char UPN[] = "upn";
inline constexpr char PARENT_LINK[] = "parentLink";
inline constexpr char ALT_GUID[] = "altGuid";
inline constexpr char ALT_PASSWORD_HASH[] = "altPasswordHash";
inline constexpr char DOMAIN_ID_MAP[] = "sid2iddomainmap";
}  // namespace item

// Zones from this version on are hierarchical. They keep Unix names in "login" items, not in the
// names of the extension objects.
inline constexpr int FIRST_HIERARCHICAL_VERSION = 6;

// The LDAP filter that excludes replication conflicts; see `isConflictEntry`.
inline constexpr char NO_CONFLICT_FILTER[] = "(!(CN=\\01*))";

}  // namespace zorv
