#include "base/schemas/vxq_filters.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/schemas/nis_maps.h"
#include "base/schemas/vxq_schema.h"
#include "base/schemas/zone_format.h"

namespace zorv {

static std::string itemTest(std::string_view name, std::string_view value) {
    return "(keywords=" + std::string(name) + ":" + DN::escapeLDAPString(value) + ")";
}

std::string getZoneDisplayNamePrefix(std::string_view category) {
    static constexpr struct {
        std::string_view category;
        const char* marker;
    } MARKERS[] = {
        {AD_USER_CATEGORY, marker::USER},
        {AD_PRINCIPAL_CATEGORY, marker::USER},
        {AD_COMPUTER_CATEGORY, marker::COMPUTER},
        {AD_GROUP_CATEGORY, marker::GROUP},
        {AD_LOCAL_USER_CATEGORY, marker::LOCAL_USER},
        {AD_LOCAL_GROUP_CATEGORY, marker::LOCAL_GROUP},
    };
    for (const auto& known : MARKERS)
        if (known.category == category) return std::string(known.marker) + "*";
    throw BadDataException("Bad category for zone display name: " + std::string(category));
}

std::string markerTest(std::string_view category) {
    return "(displayName=" + getZoneDisplayNamePrefix(category) + ")";
}

std::string withMarkerTest(std::string_view test, std::string_view category) {
    return "(&" + std::string(test) + markerTest(category) + ")";
}

const char* getExtensionIdName(std::string_view category) {
    if (category == AD_USER_CATEGORY || category == AD_COMPUTER_CATEGORY) return item::UID;
    if (category == AD_GROUP_CATEGORY) return item::GID;
    throw BadDataException("Bad category for extension object ID name: " + std::string(category));
}

std::string idTest(std::string_view start, uint32_t id) {
    const auto test = [&](auto number) {
        return "(" + std::string(start) + std::to_string(number) + ")";
    };
    const auto asSigned = static_cast<int32_t>(id);
    return asSigned < 0 ? "(|" + test(id) + test(asSigned) + ")" : test(id);
}

std::string makeParentLinkFilter(const SID& sid) {
    return itemTest(item::PARENT_LINK, sid.toMSString());
}

std::string makeParentLinkFilter(const ADObject& target) {
    std::string tests = makeParentLinkFilter(target.sid());
    if (!target.hasValue(PN::AD_SIDHISTORY)) return tests;
    for (const std::string& former : target[PN::AD_SIDHISTORY])
        tests += makeParentLinkFilter(SID(former));
    return "(|" + tests + ")";
}

std::string makeManagedByFilter(std::string_view dn, std::string_view parentLinkFilter) {
    return "(|(managedBy=" + DN::escapeLDAPString(dn) + ")" + std::string(parentLinkFilter) + ")";
}

std::string VXQSchema::makeExtensionIdFilter(uint32_t id, std::string_view category,
                                             const ADBindPtr&) {
    const std::string start = std::string("keywords=") + getExtensionIdName(category) + ":";
    return withMarkerTest(idTest(start, id), category);
}

std::string VXQSchema::makeExtensionNameFilter(std::string_view name, std::string_view category,
                                               const ADBindPtr&) {
    const std::string escaped = DN::escapeLDAPString(name);
    if (findNisMap(category)) return "(&(description=" + escaped + ")" + NO_CONFLICT_FILTER + ")";
    return withMarkerTest("(|(CN=" + escaped + ")" + itemTest(item::LOGIN, name) + ")", category);
}

std::string VXQSchema::makeExtensionKeywordFilter(std::string_view upn, std::string_view category) {
    return withMarkerTest(itemTest(item::UPN, upn), category);
}

std::string VXQSchema::makeExtensionSearchFilter(const ADObject& target) const {
    std::string link = makeParentLinkFilter(target);
    if (target.category() == AD_COMPUTER_CATEGORY || isVersion2Compatible())
        link = makeManagedByFilter(target.dn(), link);
    return "(&(objectCategory=ServiceConnectionPoint)" + link + ")";
}

std::string VXQSchema::getEnumerationFilter(DSObjectType type) {
    switch (type) {
        case DSObjectType_User:
        case DSObjectType_Shadow:
        case DSObjectType_AliasUser:
            return markerTest(AD_USER_CATEGORY);
        case DSObjectType_Group:
        case DSObjectType_LocalUser:
        case DSObjectType_LocalGroup:
            return markerTest(getCategoryForType(type));
        case DSObjectType_Automount:
            return std::string("(&(displayName=$ZorvAutomountVersion*)") + NO_CONFLICT_FILTER + ")";
        case DSObjectType_AutoMap:
            return "(displayName=$ZorvAutomountMapVersion*)";
        default:
            // The other types are not listed: no object has an empty marker.
            if (type < DSObjectType_Netgroup || type > DSObjectType_UserAttr)
                return "(displayName=)";
            return std::string("(&(objectClass=classStore)") + NO_CONFLICT_FILTER + ")";
    }
}

}  // namespace zorv
