// The helper of objects that have zone data: users, groups and computers.
#pragma once

#include "base/cache/object_helper.h"

namespace zorv {

// Reads and writes an object's extension object through the schema of the joined zone.
class ZoneDataHelper : public ObjectHelper {
public:
    using ObjectHelper::ObjectHelper;

    // Throws LDAPException when the object has an extension object already.
    ADObject addExtendedObject(const ADObject& object, ADBind& binding) override;
    ADObject updateExtendedObject(const ADObject& object, ADBind& binding) override;
    void removeExtendedObject(const ADObject& object, ADBind& binding) override;
    // No object when there is no extension object.
    ADObject getZORVData(const ADObject& object, ADBind& binding) override;
};

// Whether the zone data of `object` may be out of date. With `direct`, `other` is one of its
// extension objects; without, another copy of it. Only in a classic zone can this be false, since
// elsewhere any level may have gained data.
bool objectChanged(const ADObject& object, const ADObject& other, bool direct);

}  // namespace zorv
