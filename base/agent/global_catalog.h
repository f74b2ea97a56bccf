// Chooses and records the global catalog that the agent uses.
#pragma once

#include <string>

namespace zorv {

// Whether `quorad.gc.locator.shortcut` is true. The agent then prefers the joined domain's
// controller as its global catalog and doesn't search the forest for one.
bool usesGcShortcut();
// Returns the joined domain's current controller if it is also a global catalog, else an empty
// name.
std::string findShortcutGc();
// Connects the global catalog's binding, preferring the server that `findShortcutGc` returns. A
// failure is only logged.
void connectGcShortcut();

// Saves the server of the global catalog's binding as the setting "globalcatalog", if the binding
// is connected.
void saveGlobalCatalog();

}  // namespace zorv
