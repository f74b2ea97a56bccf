/*
 * Splits a service principal name by cutting pieces off its end, first the realm and then the
 * host's domain. `cutTail` shortens its argument, so the order of the cuts determines the result.
 */
#include "base/domains/spn_name.h"

#include "base/foundation/logger.h"

namespace zorv {

static LogCategory logger("base.krb5spn");

// Cuts `text` at its first `separator` and returns what followed. A separator at the very start
// doesn't count.
static std::string cutTail(std::string& text, char separator) {
    const size_t at = text.find(separator);
    if (at == text.npos || at == 0) return {};
    std::string tail = text.substr(at + 1);
    text.resize(at);
    return tail;
}

std::optional<SpnName> parseSpn(std::string_view name) {
    const size_t slash = name.find('/');
    if (slash == name.npos || slash == 0) return std::nullopt;
    SpnName spn{.service = std::string(name.substr(0, slash)),
                .shortprincname = std::string(name.substr(slash + 1))};
    spn.realm = cutTail(spn.shortprincname, '@');
    // Built between the two cuts, while the host still has its domain.
    spn.withoutRealm = spn.service + "/" + spn.shortprincname;
    spn.domain = cutTail(spn.shortprincname, '.');
    LOG(logger, TRACE,
        "CanonicalSpn::parseName: name=%s service=%s shortprincname=%s domain=%s realm=%s",
        std::string(name).c_str(), spn.service.c_str(), spn.shortprincname.c_str(),
        spn.domain.c_str(), spn.realm.c_str());
    return spn;
}

}  // namespace zorv
