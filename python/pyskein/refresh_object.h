// Asks the agent daemon to read an object of the directory anew.
#pragma once

#include <string_view>

// `type`: 0 for a user, 1 for a group. False when the daemon couldn't do it; the log tells more.
// Throws when there is no session with it.
bool refreshDirectoryObject(int type, std::string_view name);
