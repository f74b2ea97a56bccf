/*
 * Converts netgroup triples between text and struct. Parsing steps through a table of the three
 * fields, each with the character that ends it, and formatting joins the fields again. The output
 * of makeTriple for a parsed triple parses back to an equal triple.
 */
#include "base/schemas/netgroup_triple.h"

#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace zorv {

static LogCategory logger("base.objecthelper.netgroup");

std::optional<NetgroupTriple> parseTriple(std::string_view text) {
    static constexpr struct {
        std::string NetgroupTriple::*field;
        const char* name;
        char end;
    } FIELDS[] = {{&NetgroupTriple::host, "host", ','},
                  {&NetgroupTriple::user, "user", ','},
                  {&NetgroupTriple::domain, "domain", ')'}};
    const auto malformed = [&](const char* part) {
        LOG(logger, DEBUG, "Badly formatted netgroup triple: %s when parsing %s",
            std::string(text).c_str(), part);
        return std::nullopt;
    };

    // `before` is the position of the delimiter in front of the current field. "(h, u x,)" gives
    // the host "h", the user "u" and an empty domain.
    size_t before = text.find('(');
    if (before == text.npos) return malformed("open paren");
    NetgroupTriple triple;
    for (const auto& [field, name, end] : FIELDS) {
        // The domain ends only at ")", so further commas belong to it: "(a,b,c,d)" has the domain
        // "c,d".
        const size_t after = text.find(end, before + 1);
        if (after == text.npos) return malformed(name);
        const auto words = tokenize(text.substr(before + 1, after - before - 1), " \t");
        if (!words.empty()) triple.*field = words.front();
        before = after;
    }
    LOG(logger, DEBUG, "Parsed %s to %s", std::string(text).c_str(), makeTriple(triple).c_str());
    return triple;
}

std::string makeTriple(std::string_view host, std::string_view user, std::string_view domain) {
    return std::string("(").append(host).append(",").append(user).append(",").append(domain) + ")";
}

}  // namespace zorv
