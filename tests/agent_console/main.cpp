// Starts an agent on this host, and runs one command for each line of the standard input. Each
// answer ends with one of the lines "ok", "not found" and "error CODE TEXT".

#include <signal.h>
#include <unistd.h>

#include <iostream>

#include "base/system/process.h"
#include "tests/agent_console/console.h"
#include "tests/agent_console/stand_in_daemon.h"

int main() try {
    zorv::setSignalHandler(SIGPIPE, SIG_IGN);
    const zorv::StandInDaemon daemon;
    const char* prompt = isatty(STDIN_FILENO) ? "agent> " : "";
    std::string line;
    daemon.awaitBackgroundWork();
    while (std::cout << prompt << std::flush, std::getline(std::cin, line))
        zorv::console::execute(line, std::cout);
    return 0;
} catch (const std::exception& e) {
    std::cerr << "agent_console: " << e.what() << '\n';
    return 1;
}
