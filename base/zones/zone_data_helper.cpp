#include "base/zones/zone_data_helper.h"

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/zones/hierarchy.h"

namespace zorv {

static LogCategory logger("base.objecthelper");

static ExtSchemaPtr joinedSchema() { return getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL); }

// A pointer that owns nothing. Schemas keep no binding beyond a call.
static ADBindPtr borrowed(ADBind& binding) { return {ADBindPtr(), &binding}; }

ADObject ZoneDataHelper::addExtendedObject(const ADObject& object, ADBind& binding) {
    return joinedSchema()->addExtendedObject(object, borrowed(binding), IfExists::fail);
}

ADObject ZoneDataHelper::updateExtendedObject(const ADObject& object, ADBind& binding) {
    return joinedSchema()->updateExtendedObject(object, borrowed(binding),
                                                Modification::replaceOrRemove);
}

void ZoneDataHelper::removeExtendedObject(const ADObject& object, ADBind& binding) {
    joinedSchema()->removeExtendedObject(object, borrowed(binding));
}

ADObject ZoneDataHelper::getZORVData(const ADObject& object, ADBind& binding) {
    try {
        ADObject extension = joinedSchema()->fetchExtension(object, borrowed(binding), defaultOps);
        LOG(logger, DEBUG, "%s has extended object %s in forest.", object.dn().c_str(),
            extension.isNull() ? "NONE" : extension.dn().c_str());
        return extension;
    } catch (const LDAPNoSuchObjectException&) {
        return nullptr;
    }
}

bool objectChanged(const ADObject& object, const ADObject& other, bool direct) {
    return zoneKind() != ZoneKind::classic || ObjectHelper::mustRefresh(object) ||
           ObjectHelper::mustRefresh(other) || object.extUsnChanged(other, direct);
}

}  // namespace zorv
