// A member of a netgroup: "(host,user,domain)". An empty field stands for any, "-" for none.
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

// Reads the triple that begins at the first "(". A field is its first word. Nothing when a comma or
// a parenthesis is missing.
std::optional<NetgroupTriple> parseTriple(std::string_view text);

// The form without blanks, in which triples are kept and compared.
std::string makeTriple(std::string_view host, std::string_view user, std::string_view domain);
inline std::string makeTriple(const NetgroupTriple& triple) {
    return makeTriple(triple.host, triple.user, triple.domain);
}

}  // namespace zorv
