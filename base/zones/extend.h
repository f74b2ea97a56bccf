// Gives a directory object its Unix data. The nearest zone that has data for it wins, and the zones
// beyond it fill in what is missing.
//
// The object's "_ExtensionsFilter" says which kind of data is wanted; see ScopedExtensionsFilter.
// All of these throw when a level could not be read, and leave the object as it was: a level that
// gave no answer is not a level without data.
#pragma once

#include "base/zones/ext_schema.h"

namespace zorv {

// A copy of the object with the data of all levels. No object when it has no data or not all that
// it needs, when a nearer zone gives its name or id to another object, or when its name is too
// long. While the hierarchy lacks a zone, only the levels nearer than that zone give data.
ADObject fetchAndExtend(const ADObject& object, const ADBindPtr& binding, CacheOps ops);

// Lets the handle refer to the extended object, once `postExtendObjectSlot` has checked that. An
// object whose zone data is gone loses it.
void extendObject(ADObject& object, const ADBindPtr& binding, CacheOps ops);
// The same with the agent's binding to the object's own domain.
void extendWithObjectBinding(ADObject& object, CacheOps ops);

// Runs `postExtendObjectSlot`. An object whose uid or gid is no valid id loses its Unix identity.
void checkExtendedObject(ADObject& object, CacheOps ops);

// Notes in "_ObjectExtended" and "_extendedObjUSN..." which state of an extension object `target`
// has its data from.
void recordExtension(const ADObject& target, const ADObject& extension);
// Removes "_UnixName", "_Uid" and "_Gid".
void stripUnixIdentity(const ADObject& object);

}  // namespace zorv
