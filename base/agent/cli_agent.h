// The agent of a command-line program. It acts as the program's user, and may run beside the
// daemon: it keeps its settings in memory and has no object cache.
#pragma once

#include <string>

#include "base/binding/ad_binding.h"

namespace zorv {

struct CliZone {
    // The zone's DN.
    std::string zoneName;
    // The zone's GUID.
    std::string zone;
    // As in the setting "schema".
    std::string schema;
};

// Creates and starts the process's agent, for the domain and the controller that `binding` is
// connected to. `ccacheName` must hold a valid TGT. A failure is logged and passed on.
void CreateCLIAgent(const std::shared_ptr<ADBinding>& binding, const CliZone& zone,
                    const std::string& ccacheName);

}  // namespace zorv
