#include "base/foundation/config_variables.h"

#include <cstdlib>
#include <map>
#include <mutex>

namespace zorv {
namespace {

struct Variables {
    std::mutex mutex;
    std::map<std::string, std::string> values;
};

Variables& variables() {
    static Variables& all = *new Variables;
    return all;
}

}  // namespace

void defineConfigVariable(const std::string& name, const std::string& value) {
    const std::lock_guard hold(variables().mutex);
    variables().values[name] = value;
}

std::optional<std::string> configVariable(const std::string& name) {
    const std::lock_guard hold(variables().mutex);
    if (variables().values.contains(name)) return variables().values.at(name);
    if (const char* value = secure_getenv(name.c_str())) return value;
    return std::nullopt;
}

}  // namespace zorv
