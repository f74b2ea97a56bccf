// One load of the authorization store: decides whether the installed cache is still right, and
// builds and installs a new one when it isn't.
#pragma once

#include "base/rights/answers.h"
#include "base/rights/build_lock.h"
#include "base/rights/reload.h"

namespace zorv::sam {

// Returns whether a new cache file was installed. When it throws, the installed file is unchanged.
bool loadSam(const BuildLock& lock, ZoneStyle style, LoadOptions options);

}  // namespace zorv::sam
