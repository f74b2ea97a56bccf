#include "base/foundation/process.h"

#include <errno.h>

#include <fstream>

namespace zorv {

const std::string& processName() {
    static const std::string& name = *[] {
        auto* found = new std::string(program_invocation_short_name);
        // A program that was started without arguments still has the name of its file.
        if (found->empty()) std::getline(std::ifstream("/proc/self/comm"), *found);
        if (found->empty()) *found = "unknown";
        return found;
    }();
    return name;
}

}  // namespace zorv
