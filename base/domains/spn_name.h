// The parts of a service principal name (SPN) such as "HTTP/web.corp.test@CORP.TEST".
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zorv {

struct SpnName {
    // "HTTP"
    std::string service{};
    // "web"
    std::string shortprincname{};
    // "corp.test"; empty when the host has no domain.
    std::string domain{};
    // "CORP.TEST"; empty when the name has no realm.
    std::string realm{};
    // "HTTP/web.corp.test"
    std::string withoutRealm{};
};

// Splits an SPN into its parts. Returns nothing when the name doesn't begin with a service and a
// "/".
std::optional<SpnName> parseSpn(std::string_view name);

}  // namespace zorv
