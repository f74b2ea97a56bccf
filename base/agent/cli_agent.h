// The agent of a command-line program. It uses the Kerberos tickets of the program's user. It can
// run beside the daemon, because it keeps its settings in memory and has no object cache.
#pragma once

#include <string>

#include "base/binding/ad_binding.h"

namespace zorv {

struct CliZone {
    // The zone's DN.
    std::string zoneName;
    // The zone's GUID.
    std::string zone;
    // The zone's format, written as in the setting "schema".
    std::string schema;
};

// Creates and starts the process's agent for the domain and the controller that `binding` is
// connected to. The credential cache `ccacheName` must hold a valid TGT. A failure is logged and
// rethrown.
void CreateCLIAgent(const std::shared_ptr<ADBinding>& binding, const CliZone& zone,
                    const std::string& ccacheName);

}  // namespace zorv
