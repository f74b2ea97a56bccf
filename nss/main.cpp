// What happens when a process loads the module and leaves it.

#include "nss/module.h"

namespace __gnu_cxx {
void __freeres();
}

namespace {

__attribute__((constructor)) void load() { initializeLib(); }

__attribute__((destructor)) void unload() {
    // The module's own C++ runtime keeps memory for exceptions, too.
    if (cleanupLib()) __gnu_cxx::__freeres();
}

}  // namespace
