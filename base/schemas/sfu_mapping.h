// Which attributes of users and groups hold their Unix data in an SFU zone.
#pragma once

#include <optional>
#include <string>

#include "base/object/object.h"
#include "base/schemas/attribute_maps.h"
#include "base/zones/ext_type.h"

namespace zorv {

// The attributes of RFC 2307 ("uidNumber"; "R2" in the log), or of SFU 3.0 ("msSFU30UidNumber").
enum class SfuFamily { rfc2307, sfu30 };

inline SfuFamily otherThan(SfuFamily family) {
    return family == SfuFamily::rfc2307 ? SfuFamily::sfu30 : SfuFamily::rfc2307;
}

// The family that the object has values of, RFC 2307 when it has both, and `otherwise` when it has
// neither. `quorad.sfu.schema.force.mssfu30` makes it SFU 3.0 for all objects.
SfuFamily detectR2(const ADObject& object, SfuFamily otherwise);

struct SfuMapping {
    SchemaAttrMap users{};
    SchemaAttrMap groups{};

    static const SfuMapping& of(SfuFamily family);
    const SchemaAttrMap& rows(ExtType type) const {
        return type == ExtType::group ? groups : users;
    }
};

// What the object of an SFU zone says of the accounts that belong to the zone.
struct SfuSettings {
    std::string nisDomain{};
    // The attribute in which an account names its NIS domain.
    std::string nisDomainAttribute = "msSFU30NisDomain";
    // The zone's own attribute names, which take the place of both families.
    std::optional<SfuMapping> alternate{};

    // Throws ZoneBadMapException when the zone maps only some of the attributes, and
    // SystemException when it has no NIS domain.
    static SfuSettings of(const ADObject& zone);

    // The filter that finds the accounts of the NIS domain.
    std::string nisDomainTest() const;
    const SfuMapping& mapping(SfuFamily family) const {
        return alternate ? *alternate : SfuMapping::of(family);
    }
};

// The items that only SFU zones have, by zone attribute.
SchemaAttrMap sfuZoneAttributeMap();

}  // namespace zorv
