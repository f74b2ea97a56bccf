/*
 * Builds the dump from the binding table and the NETLOGON channel as they are at the time of the
 * call.
 */
#include "base/agent/internals.h"

#include "base/directory/bindings.h"
#include "base/rpc/netlogon_service.h"

namespace zorv {

std::string dumpInternals() {
    std::string text = "===================adagent internals===================\nBinding Table\n";
    // A line has the form " key=>server(domain) connected".
    for (const auto& [key, binding] : getBindings())
        text += " " + key + "=>" + binding->getServer() + "(" + binding->getDomain() + ") " +
                (binding->isConnected() ? "connected\n" : "disconnected\n");
    text += "\nNetlogon Secure Channel\n";
    // Without a channel this is empty, and the section ends with "none".
    const std::optional<NetLogonChannelInfo> channel = GetNetLogonChannelInfo();
    if (!channel) return text + " none\n";
    return text + " " + channel->computerName + "=>" + channel->dcDnsName + " authenticated(" +
           channel->description + ")\n";
}

}  // namespace zorv
