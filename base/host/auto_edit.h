// Lets the host's logins and name look-ups use the agent when the host joins a domain, and undoes
// that when it leaves. The product's edit scripts do the work, or with `autoedit.via.binary` this
// library itself. The keys `quorad.autoedit.*` say which files take part.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "base/foundation/gate.h"

namespace zorv {

// Edits nsswitch.conf, nscd.conf, the PAM files and slapd.conf, and restarts nscd. Throws
// SystemException when a script failed, after the other scripts have run.
void applyConfig();
// Makes the edits in this process instead of by scripts, and leaves slapd.conf alone. Throws
// SystemException when a file can't be created or renamed; and when PAM files can't be edited,
// after all others have been.
void applyConfig2();

// Undo the edits of `applyConfig` and `applyConfig2`, and put krb5.conf back from its backup. Both
// continue after a failed step, and return 0 when every step succeeded.
int restoreConfig();
int restoreConfig2();

// Lets any number of threads ask for the update of a configuration file while only one runs.
class ConfigUpdater final {
public:
    static ConfigUpdater& instance();

    // Updates the file, which can only be "slapd.conf". Returns 0 when that succeeded, when an
    // update succeeded that the caller had to wait for, or when `quorad.autoedit` is false. Returns
    // -1 for any other name.
    int updateConfig(const std::string& name);

private:
    struct ConfigUpdateState {
        std::function<int()> update;
        Gate gate{"updating a configuration file"};
        // Whether the last update succeeded. Only the thread inside the gate uses this.
        bool updated = false;
    };

    ConfigUpdater();

    std::map<std::string, ConfigUpdateState> m_files;
};

}  // namespace zorv
