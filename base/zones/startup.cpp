#include "base/zones/startup.h"

#include "base/directory/slots.h"
#include "base/zones/hierarchy.h"
#include "base/zones/zone_helpers.h"
#include "base/zones/zone_objects.h"

namespace zorv {

static AttributeList containerAttributes() {
    AttributeList names = *getGenericAttrs();
    getZoneHierarchy()->addZoneAttributes(AD_CONTAINER_CATEGORY, names);
    addCustomAttributes(names, "container");
    return names;
}

void startZones() {
    registerObjectHelper(AD_CONTAINER_CATEGORY, &ContainerObjectHelper::instance());
    registerObjectHelper(ZORV_ZONE_CATEGORY, &ZoneObjectHelper::instance());
    registerObjectHelper(AD_EXTENSION_CATEGORY, &ExtensionObjectHelper::instance());
    isZoneDomainSlot().fill(isZoneDomain);
    registerAttributeList(AttrListId::container, containerAttributes);
    registerAttributeList(AttrListId::zone, getZoneObjectAttributes);
}

}  // namespace zorv
