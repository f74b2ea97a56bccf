// The kinds of zone data, and the attributes by which an object says which kind it wants or has.
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// The numbers are stored in the cache and its indexes. They are not those of DSObjectType.
// `user`, `computer` and `group` also serve as bits.
enum class ExtType : int {
    none = 0,
    user = 1,
    computer = 2,
    group = 4,
    localUser = 5,
    localGroup = 6,
    netgroup = 7,
    protocol = 8,
    rpc = 9,
    host = 10,
    alias = 11,
    service = 12,
    ether = 13,
    net = 14,
    netmask = 15,
    project = 16,
    bootparams = 17,
    printer = 18,
    authAttr = 19,
    profAttr = 20,
    userAttr = 21,
    execAttr = 22,
    auUser = 23,
    automount = 24,
    automountMap = 25,
    // From here on, the settings of a zone itself.
    anyZone = 26,
    classic2Zone = 28,
    classicSfuZone = 29,
    classic3Rfc2307Zone = 30,
    classic4Zone = 31,
    classic4Rfc2307Zone = 32,
    hierarchicalZone = 33,
    hierarchicalRfc2307Zone = 34,
    computerZone = 35,
    hierarchicalSfuZone = 36,
};

// What the displayName of every zone begins with. The zone's version follows.
inline constexpr std::string_view ZONE_MARKER_PREFIX = "$ZorvZoneVersion";

// The description of a zone's type for reports; "Unknown Zone Type" for other types.
std::string getZoneTypeName(ExtType type);
// Whether a host that joins a zone of this type is governed by roles and parent zones.
bool isHierarchicalType(ExtType type);

// The type that the object is being extended with: its "_ExtensionsFilter".
ExtType wantedExtType(const ADObject& object);
// The type of an extension object, or the types that were applied to an extended object: its
// "_ExtensionsApplied".
ExtType appliedExtType(const ADObject& object);
// Whether `type` is `mask`, or one of the two where `mask` has the bits of user and computer.
bool matchesExtType(ExtType mask, ExtType type);

// Sets "_ExtensionsFilter" on the object that a handle refers to, and removes it from the object
// that the handle refers to at the end of the scope: extending an object replaces it.
class ScopedExtensionsFilter final {
public:
    ScopedExtensionsFilter(const ADObject& handle, ExtType type);
    ScopedExtensionsFilter(ADObject&&, ExtType) = delete;
    ~ScopedExtensionsFilter();
    ScopedExtensionsFilter(const ScopedExtensionsFilter&) = delete;
    ScopedExtensionsFilter& operator=(const ScopedExtensionsFilter&) = delete;

private:
    const ADObject& m_handle;
};

}  // namespace zorv
