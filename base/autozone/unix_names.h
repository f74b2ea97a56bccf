// The Unix names of the automatic zone, which are made from the names in the directory.
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv::autozone {

// Returns the Unix name of a user or group: its name in the form of `auto.schema.name.format`, with
// disallowed characters replaced, and cut to the configured length. An account of a trusted domain
// gets the form NTLM when another domain has an account of the same name. Throws when the joined
// domain could not be asked for such a namesake.
std::string genUnixName(const ADObject& account);

// Whether `account` is of another domain than the joined one, and that has an account of the same
// name that matches `filter`. Throws when the joined domain could not be asked.
bool hasNamesakeInJoinedDomain(const ADObject& account, std::string_view filter = "");

// Returns the sAMAccountName in a Unix name of the configured form. A name in a domain other than
// the joined one is returned unchanged.
std::string accountNameIn(const std::string& unixName);

}  // namespace zorv::autozone
