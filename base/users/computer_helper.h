// The object helper for computer accounts. A computer is prepared and indexed like a user, and in
// addition gets the zone data of computers.
#pragma once

#include "base/users/user_helper.h"
#include "base/zones/ext_schema.h"

namespace zorv {

class ComputerObjectHelper final : public UserObjectHelper {
public:
    static ComputerObjectHelper& instance();

    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;

    // Creates the computer's extension object in the zone that its "_ZoneGuid" names; does nothing
    // without that attribute. Throws BadDataException when the joined zone is another one.
    ADObject addExtendedObject(const ADObject& computer, ADBind& binding) override;

    // Returns the zone that holds a computer's extension object, with its settings and "_ZoneGuid"
    // loaded. Throws ZoneNotFoundException when no container above `extension` is a zone.
    static ADObject getZoneContainer(const ADObject& extension, Binding& binding);
    // Changes the extension object's security descriptor so that the computer may write to it.
    static void updateExtensionSecDesc(const ADObject& computer, const ADObject& extension,
                                       const ADBindPtr& binding);
    // Copies the status that is stored on the computer's account into the object's zone attributes.
    static void loadTargetAttrs(const ADObject& computer);

private:
    ComputerObjectHelper();
};

}  // namespace zorv
