// Resolves LDAP URLs that name a domain, or no host at all.
#pragma once

#include <string>
#include <vector>

namespace zorv {

// The URLs of the servers that `url` stands for, best first. "ldap://" alone means the joined
// domain, "gc://" alone its forest, and a host that is a domain means its controllers; port and
// path are dropped then. Any other URL is returned unchanged. Throws BadDataException when the URL
// has no host and this host hasn't joined a domain, and the exception of a failed DNS look-up.
std::vector<std::string> velmorix_url_parse(const std::string& url);

}  // namespace zorv
