// The module's constructor and destructor.

#include "nss/module.h"

namespace __gnu_cxx {
void __freeres();
}

namespace {

__attribute__((constructor)) void load() { initializeLib(); }

__attribute__((destructor)) void unload() {
    // Frees the emergency pool for exceptions of the module's own C++ runtime.
    if (cleanupLib()) __gnu_cxx::__freeres();
}

}  // namespace
