// Shows what stores hold, for people to read. Secrets in objects are left out.
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>

#include "base/object/dbstore.h"

namespace zorv {

// All entries: objects, or keys with their GUIDs when the path has ".idx" in it. `quiet` writes
// nothing and only reads everything, which proves that the store is whole. Throws BadDataException
// when it isn't.
void dumpOneDB(std::ostream& out, const DBStore& store, bool quiet);
// The open store with that path, or all open stores for an empty one.
void dumpOneDB(std::ostream& out, const std::string& path, bool quiet);

// One entry, and for one of an index also the object in the caches. The key is text or, for
// objects,
// "<GUID=...>;". Nothing is written when there is no such entry.
void dumpKeyOneDB(std::ostream& out, const DBStore& store, std::string_view keyText);
void dumpKeyOneDB(std::ostream& out, const std::string& path, std::string_view keyText);

}  // namespace zorv
