// Helpers that read and write zone data through either kind of binding: the agent's caching
// binding, or the plain binding of a program without an agent.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/zones/ext_schema.h"

namespace zorv {

// Returns `binding` as a caching binding, or null when it is not one.
BindingPtr asCachingBinding(const ADBindPtr& binding);
// Returns whether `binding` is bound to a controller of `domain` and is not a global catalog
// binding.
bool isBindingTo(const ADBindPtr& binding, std::string_view domain);
// Creates a binding to a controller of `domain` that uses the Kerberos tickets of `other`.
ADBindPtr newBindingTo(std::string_view domain, const ADBindPtr& other);

// Returns a binding to a global catalog: `binding` itself if it is one, else the agent's, else a
// new one with the tickets of `binding`. Returns null when there is no agent and `binding` is not
// an ADBinding.
ADBindPtr catalogFor(const ADBindPtr& binding);

// Fetches the object at `dn`, or returns a null object when there is none. `ops` apply only to a
// caching binding.
ADObject fetchThrough(const ADBindPtr& binding, std::string_view dn,
                      const AttributeList& attributes, CacheOps ops);
// Runs the search. Returns nothing, as opposed to an empty list, when the search base does not
// exist.
std::optional<ADObjectList> searchIfBaseExists(const ADBindPtr& binding,
                                               const SearchRequest& request, CacheOps ops);
// Runs the search. A missing search base gives an empty list, since a zone need not have all of its
// containers.
ADObjectList searchThrough(const ADBindPtr& binding, const SearchRequest& request, CacheOps ops);

// Adds `objects` to the directory; the first is the parent of the others. A non-null `existing`
// object is renamed first and deleted last. When an add fails, the changes are undone as far as the
// directory allows.
void addInPlaceOf(Binding& binding, const ADObject& existing, const ADObjectList& objects);

}  // namespace zorv
