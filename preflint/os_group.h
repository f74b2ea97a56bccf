// What host this is, and whether its operating system is ready.
#pragma once

namespace preflint {

// Tells the facts of the host and keeps them in the settings. Makes no test.
void hostDiagnostics();

void runOsGroup();

// The tests of the group that are no scripts.
void checkDiskSpace();
void checkHostName();

}  // namespace preflint
