// The checks of global catalogs, working controllers and sites. They run after the controllers were
// probed.
#pragma once

namespace preflint {

// The tests GCPORT and ADGC: finds the forest's global catalogs in DNS and probes their port.
void checkGlobalCatalogs();

// The test DCUP: stores the fastest working controller in `settings().selectedDc`. Returns false
// when no controller works; the two functions below must not be called then.
bool checkOperationalDcs();
// The test SITEUP: fails when no working controller is in this host's site, and only warns when some
// weren't tested. Skipped without a site.
void checkSiteDcs();
// The tests ADSITE and GSITE: whether this host's subnet belongs to a site, and whether another
// site's controllers answer much faster.
void checkSite();

}  // namespace preflint
