// Gives a directory object its Unix data. The nearest zone that has data for it wins, and the zones
// beyond it fill in what is missing.
//
// The object's "_ExtensionsFilter" says which type of data is wanted; see ScopedExtensionsFilter.
// When a zone could not be read, these functions throw and leave the object unchanged: the zone is
// never treated as having no data.
#pragma once

#include "base/zones/ext_schema.h"

namespace zorv {

// Returns a copy of `object` with the data of all zones. Returns a null object when the zones have
// no data or incomplete data for it, when a nearer zone gives its name or id to another object, or
// when its name is too long. While a zone of the hierarchy is missing, only the zones nearer than
// the missing one contribute data.
ADObject fetchAndExtend(const ADObject& object, const ADBindPtr& binding, CacheOps ops);

// Extends `object`, checks the result with `postExtendObjectSlot`, and then makes the handle refer
// to the result. An object whose extension objects have been deleted loses its zone data.
void extendObject(ADObject& object, const ADBindPtr& binding, CacheOps ops);
// Calls `extendObject` with the agent's binding to the object's own domain.
void extendWithObjectBinding(ADObject& object, CacheOps ops);

// Runs `postExtendObjectSlot` on an extended object. An object with an invalid uid or gid loses its
// Unix identity instead.
void checkExtendedObject(ADObject& object, CacheOps ops);

// Records the GUID of `extension` in "_ObjectExtended" of `target`, and its USN in
// "_extendedObjUSN<GUID>", so that later changes of the extension object are noticed.
void recordExtension(const ADObject& target, const ADObject& extension);
// Removes "_UnixName", "_Uid" and "_Gid".
void stripUnixIdentity(const ADObject& object);

}  // namespace zorv
