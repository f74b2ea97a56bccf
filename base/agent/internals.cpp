#include "base/agent/internals.h"

#include "base/directory/bindings.h"

namespace zorv {

std::string dumpInternals() {
    std::string text = "===================adagent internals===================\nBinding Table\n";
    for (const auto& [key, binding] : getBindings())
        text += " " + key + "=>" + binding->getServer() + "(" + binding->getDomain() + ") " +
                (binding->isConnected() ? "connected\n" : "disconnected\n");
    return text;
}

}  // namespace zorv
