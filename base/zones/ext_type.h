// The types of zone data, and the attributes that say which type an object is being extended with
// ("_ExtensionsFilter") or has been extended with ("_ExtensionsApplied").
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// These numbers are stored in the cache and its indexes, and differ from those of DSObjectType.
// `user`, `computer` and `group` are also used as bits.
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
    // The remaining types stand for the settings of a zone object.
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

// The displayName of every zone is this prefix followed by the zone's version.
inline constexpr std::string_view ZONE_MARKER_PREFIX = "$ZorvZoneVersion";

// Returns the description of a zone type for reports, or "Unknown Zone Type" for any other type.
std::string getZoneTypeName(ExtType type);
// Returns whether zones of this type have roles and parent zones.
bool isHierarchicalType(ExtType type);

// Returns the object's "_ExtensionsFilter", which is the type that it is being extended with.
ExtType wantedExtType(const ADObject& object);
// Returns the object's "_ExtensionsApplied". For an extension object that is its own type; for an
// extended object it has the bits of all types that were applied.
ExtType appliedExtType(const ADObject& object);
// Returns whether `type` equals `mask`. A mask with the bits of both `user` and `computer` matches
// either of the two.
bool matchesExtType(ExtType mask, ExtType type);

// Sets "_ExtensionsFilter" on an object for the length of a scope. It keeps a reference to the
// caller's handle, because extending an object makes the handle refer to a new object, from which
// the attribute must then be removed.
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
