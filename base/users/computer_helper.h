// The rules for cached computers. A computer is a user that also has zone data of its own kind; it
// shares the users' indexes.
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

    // The zone that holds a computer's extension object, with its settings and "_ZoneGuid". Throws
    // ZoneNotFoundException when there is none.
    static ADObject getZoneContainer(const ADObject& extension, Binding& binding);
    // Lets the computer write its own extension object.
    static void updateExtensionSecDesc(const ADObject& computer, const ADObject& extension,
                                       const ADBindPtr& binding);
    // Reads the status that the computer keeps on its account into its zone attributes.
    static void loadTargetAttrs(const ADObject& computer);

private:
    ComputerObjectHelper();
};

}  // namespace zorv
