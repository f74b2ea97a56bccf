/*
 * Connects this folder to the object cache and the Kerberos layer; the slots receive functions, so
 * no domain's level is determined until one is called.
 */
#include "base/directory/startup.h"

#include "base/cache/marker_object_helper.h"
#include "base/directory/domain_level.h"
#include "base/kerberos/slots.h"

namespace zorv {

void startDirectory() {
    registerObjectHelper(ZORV_MARKER_CATEGORY, &MarkerObjectHelper::instance());
    registerObjectHelper(AD_PRINCIPAL_CATEGORY, &ObjectHelper::instance());
    domainLevelIsPreW2K8Slot().fill(DomainLevelIsPreW2K8);
    domainLevelIsW2KSlot().fill(DomainLevelIsW2K);
}

}  // namespace zorv
