// Reading and writing zone data through any binding: the agent's, which has a cache, or that of a
// program without an agent.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/zones/ext_schema.h"

namespace zorv {

// Null unless the binding is one that has a cache.
BindingPtr asCachingBinding(const ADBindPtr& binding);
// Whether the binding is to a controller of the domain, and not to a global catalog.
bool isBindingTo(const ADBindPtr& binding, std::string_view domain);
// A new binding to a controller of the domain, with the tickets of `other`.
ADBindPtr newBindingTo(std::string_view domain, const ADBindPtr& other);

// A binding to a global catalog: `binding` itself if it is one, else the agent's, else a new one
// with the tickets of `binding`. Null when there is no agent and `binding` is no ADBinding.
ADBindPtr catalogFor(const ADBindPtr& binding);

// No object when there is none at the DN. `ops` count where the binding has a cache.
ADObject fetchThrough(const ADBindPtr& binding, std::string_view dn,
                      const AttributeList& attributes, CacheOps ops);
// Nothing when the base of the search does not exist.
std::optional<ADObjectList> searchIfBaseExists(const ADBindPtr& binding,
                                               const SearchRequest& request, CacheOps ops);
// A base that doesn't exist holds no objects: zones need not have all their containers.
ADObjectList searchThrough(const ADBindPtr& binding, const SearchRequest& request, CacheOps ops);

// Adds the first of `objects`, and the others below it, in the place of `existing` if that is an
// object. That is deleted last; when an add fails, all is undone as far as the directory answers.
void addInPlaceOf(Binding& binding, const ADObject& existing, const ADObjectList& objects);

}  // namespace zorv
