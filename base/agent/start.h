// The agent starts in two stages. The first stage needs only the host's settings. The second stage,
// `postStart`, needs a controller; if none answers, it runs later, when a binding connects.
#pragma once

namespace zorv {

// Loads the settings, connects to the joined domain and runs `postStart`. When connecting fails,
// the agent stays partially started and answers from its caches. Ends the process with status 1
// when the setting "domain" can't be read, and throws BaseException NOT_JOINED when it is empty.
void startAgent();

// Reads the forest's name, this host's computer object and its zone hierarchy from the directory.
// Returns at once when it has succeeded before or is already running. Throws when no controller
// answers, and can then be called again.
void postStart();

// Sets `isShuttingDown`, which makes long searches and passes end early. It doesn't wait for them.
void shutDownAgent();

}  // namespace zorv
