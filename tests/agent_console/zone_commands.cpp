// The zones that the host takes its Unix data from.

#include "base/zones/hierarchy.h"
#include "tests/agent_console/console.h"

namespace zorv::console {
namespace {

const Commands commands = {
    {"zones", "", "shows the zone hierarchy, the most general zone first",
     [](const Arguments&, std::ostream& out) {
         const ZoneHierarchyPtr zones = loadedZoneHierarchy();
         out << zones->getZoneInformation(/*withType=*/true)
             << "complete: " << boolToString(zones->isComplete()) << '\n';
         return Answer::ok;
     }},
};

}  // namespace
}  // namespace zorv::console
