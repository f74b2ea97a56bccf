// A netgroup triple, "(host,user,domain)". An empty field matches any value, and "-" matches none.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zorv {

struct NetgroupTriple {
    std::string host;
    std::string user;
    std::string domain;

    friend bool operator==(const NetgroupTriple&, const NetgroupTriple&) = default;
};

// Parses the triple that begins at the first "(" of `text`. Only the first word of each field
// counts. Returns nothing when a comma or a parenthesis is missing.
std::optional<NetgroupTriple> parseTriple(std::string_view text);

// Formats a triple without blanks, which is the form in which triples are stored and compared.
std::string makeTriple(std::string_view host, std::string_view user, std::string_view domain);
inline std::string makeTriple(const NetgroupTriple& triple) {
    return makeTriple(triple.host, triple.user, triple.domain);
}

}  // namespace zorv
