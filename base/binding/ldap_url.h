// LDAP URLs that name a domain, or nobody at all.
#pragma once

#include <string>
#include <vector>

namespace zorv {

// The URLs of the servers that are meant, best first: of the joined domain for "ldap://" alone, of
// its forest for "gc://", and of the domain when the URL's host is one. Any other URL stays as it
// is. Throws BadDataException when the URL names nobody and this host hasn't joined a domain.
std::vector<std::string> velmorix_url_parse(const std::string& url);

}  // namespace zorv
