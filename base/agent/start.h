// The agent starts in two stages. The first one needs only the host's settings. The second one
// needs a controller, and is made up for as soon as one answers.
#pragma once

namespace zorv {

// Connects to the joined domain and runs `postStart`. When that fails the agent is partially
// started, and answers from its caches. Ends the process with status 1 when the setting "domain"
// can't be read, and throws BaseException NOT_JOINED when it is empty.
void startAgent();

// Learns the forest, this host's computer object and its zones. Returns at once when that is done
// or another thread is at it. Throws when no controller answers; it can then be called again.
void postStart();

// Tells long searches and passes to end early. It stops nothing itself.
void shutDownAgent();

}  // namespace zorv
