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
    // Fetches the extension object of `object`, or returns a null object when it has none.
    ADObject getZORVData(const ADObject& object, ADBind& binding) override;
};

// Returns whether the zone data in `object` may be out of date. With `direct`, `other` is one of
// the object's extension objects; otherwise it is another copy of the object. The result is always
// true outside classic zones, where any level may have gained data.
bool objectChanged(const ADObject& object, const ADObject& other, bool direct);

}  // namespace zorv
