// Which global catalog the agent uses.
#pragma once

#include <string>

namespace zorv {

// Whether `quorad.gc.locator.shortcut` says to use the joined domain's controller as the global
// catalog too, rather than to search the forest for one.
bool usesGcShortcut();
// That controller; empty when it is no global catalog.
std::string findShortcutGc();
// Connects the global catalog's binding, to that controller if possible. A failure is only logged.
void connectGcShortcut();

// Saves the server of the global catalog's binding as the setting "globalcatalog", if the binding
// is connected.
void saveGlobalCatalog();

}  // namespace zorv
