// The "os" group: the checks of the operating system.
#pragma once

namespace preflint {

// Prints the host's name, operating system and CPU count to the diagnostics, and stores the name
// and the system in `settings()`. It reports no test.
void hostDiagnostics();

// Runs the scripts of the tests OSCHK, PATCH, SAMBA and NSCD, and then the two checks below.
void runOsGroup();

// The test SPACECHK: checks the free space in /var, /opt and /tmp.
void checkDiskSpace();
// The test HOSTNAME: warns when the host is called localhost or its name contains "localdomain".
void checkHostName();

}  // namespace preflint
