// Dumps of key/value stores for people to read. The values of secret attributes are left out.
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>

#include "base/object/dbstore.h"

namespace zorv {

// Writes all entries of `store`: its objects, or for an index (".idx" in the path) its keys and
// GUIDs. With `quiet` the entries are only read, which checks the store. Throws BadDataException
// when the store is damaged.
void dumpOneDB(std::ostream& out, const DBStore& store, bool quiet);
// Dumps the open store with that path, or all open stores when `path` is empty.
void dumpOneDB(std::ostream& out, const std::string& path, bool quiet);

// Writes one entry, and for an index entry also the cached object that it points to. `keyText` is
// the key itself or, for an object, "<GUID=...>;". Writes nothing when there is no such entry.
void dumpKeyOneDB(std::ostream& out, const DBStore& store, std::string_view keyText);
void dumpKeyOneDB(std::ostream& out, const std::string& path, std::string_view keyText);

}  // namespace zorv
