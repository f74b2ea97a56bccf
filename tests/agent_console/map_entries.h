// The maps of the name service as `getent` shows them: passwd, group, the NIS maps by the names of
// their containers, and automount maps by their own names, such as auto.home. Maps that `getent`
// doesn't know are shown as lines of their files.
//
// Both functions throw BadDataException for an unknown map, and what the look-ups throw.
#pragma once

#include <string>
#include <vector>

namespace zorv {

std::vector<std::string> listMap(const std::string& map);
// The key is a name, an alias, a number or an address. For services it may end with "/PROTOCOL",
// and for exec_attr it is "NAME:POLICY:TYPE:ID", with NAME or ID possibly empty.
std::vector<std::string> lookUpInMap(const std::string& map, const std::string& key);

}  // namespace zorv
