// What the domain offers this host, after its controllers were probed.
#pragma once

namespace preflint {

// Whether the global catalogs of the forest answer.
void checkGlobalCatalogs();

// Chooses the quickest controller. False when none works.
bool checkOperationalDcs();
void checkSiteDcs();
// Whether this host is in the right site.
void checkSite();

}  // namespace preflint
