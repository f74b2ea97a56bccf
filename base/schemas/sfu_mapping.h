// The mapping from Unix fields to the directory attributes of users and groups in an SFU zone.
#pragma once

#include <optional>
#include <string>

#include "base/object/object.h"
#include "base/schemas/attribute_maps.h"
#include "base/zones/ext_type.h"

namespace zorv {

// The two families of attributes: RFC 2307 ("uidNumber"; called "R2" in the log) and SFU 3.0
// ("msSFU30UidNumber").
enum class SfuFamily { rfc2307, sfu30 };

inline SfuFamily otherThan(SfuFamily family) {
    return family == SfuFamily::rfc2307 ? SfuFamily::sfu30 : SfuFamily::rfc2307;
}

// Returns the family of attributes that `object` uses: RFC 2307 when it has values of both, and
// `otherwise` when it has values of neither. With `quorad.sfu.schema.force.mssfu30` the result is
// always SFU 3.0.
SfuFamily detectR2(const ADObject& object, SfuFamily otherwise);

struct SfuMapping {
    SchemaAttrMap users{};
    SchemaAttrMap groups{};

    static const SfuMapping& of(SfuFamily family);
    const SchemaAttrMap& rows(ExtType type) const {
        return type == ExtType::group ? groups : users;
    }
};

// The settings of an SFU zone, as its zone object has them.
struct SfuSettings {
    std::string nisDomain{};
    // The attribute in which an account names its NIS domain.
    std::string nisDomainAttribute = "msSFU30NisDomain";
    // The zone's custom attribute names. When they are set, they replace both families.
    std::optional<SfuMapping> alternate{};

    // Reads the settings from `zone`. Throws ZoneBadMapException when the zone maps only some of
    // the attributes, and SystemException when it has no NIS domain.
    static SfuSettings of(const ADObject& zone);

    // Returns the LDAP filter that matches the accounts of the NIS domain.
    std::string nisDomainTest() const;
    const SfuMapping& mapping(SfuFamily family) const {
        return alternate ? *alternate : SfuMapping::of(family);
    }
};

// Returns the attribute map of the zone settings that only SFU zones have.
SchemaAttrMap sfuZoneAttributeMap();

}  // namespace zorv
