// Determines the host's zone, from its settings and from its computer object.
#pragma once

#include <string>

namespace zorv {

// Reads the setting "zone", converts it if it is in an older form, passes it to the joined zone's
// schema and returns it. Returns an empty text when the setting or the schema can't be loaded.
std::string loadOwnZone();

// Reads the host's computer object, and records its GUID and the domain's SID in `joinedDomain`. If
// the object names another zone or schema than the settings do, switches to that zone, and
// `isCacheFlushRequired` holds from then on. Throws only when no controller answers.
void searchAndStoreGUID();

}  // namespace zorv
