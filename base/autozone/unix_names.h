// The Unix names of the automatic zone, which are made from the names in the directory.
#pragma once

#include <string>

#include "base/object/object.h"

namespace zorv::autozone {

// The name of a user or group in the form of `auto.schema.name.format`, without the characters that
// are not allowed, and cut to the configured length. An account of a trusted domain whose bare
// name is taken in another domain gets the form NTLM. Throws when the joined domain cannot be asked
// about that.
std::string genUnixName(const ADObject& account);

// The sAMAccountName in a name of that form. A name of another domain than the joined one is
// returned as it is.
std::string accountNameIn(const std::string& unixName);

}  // namespace zorv::autozone
