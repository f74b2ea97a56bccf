/*
 * Tests whether the controller that the agent is already bound to is also a global catalog, and
 * connects the global catalog's binding with that server as the preference. The controller's
 * binding therefore needs a server before the shortcut can yield a name.
 */
#include "base/agent/global_catalog.h"

#include "base/directory/bindings.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/locate/dc_info.h"
#include "base/locate/kset.h"

namespace zorv {

static LogCategory logger("base.adagent");

bool usesGcShortcut() { return Props().getBool(PN::QUORAD_GC_LOCATOR_SHORTCUT, false); }

std::string findShortcutGc() {
    const std::string server = dcBinding()->getServer();
    // The empty name is tested first, so that nothing is looked up for a binding without a server.
    if (server.empty() || !getDCInfo(server, Sniff::ifNeeded)->has(DS_GC)) return {};
    LOG(logger, DEBUG, "try shortcut gc %s", server.c_str());
    return server;
}

void connectGcShortcut() {
    const BindingPtr gc = gcBinding();
    try {
        // An empty name is passed on too, so a connection is attempted even without a shortcut.
        gc->connect(findShortcutGc());
        LOG(logger, DEBUG, "use shortcut gc %s", gc->getServer().c_str());
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "failed to bind to shortcut gc %s: %s", gc->getServer().c_str(),
            e.what());
    }
}

void saveGlobalCatalog() {
    const BindingPtr gc = gcBinding();
    const std::string server = gc->getServer();
    const bool isConnected = gc->isConnected();
    LOG(logger, DEBUG, "%ssave gc %s", isConnected ? "" : "not ", server.c_str());
    if (isConnected) saveToKset("globalcatalog", server);
}

}  // namespace zorv
