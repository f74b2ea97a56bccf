// Starts an agent on this host, and runs one command for each line of the standard input. Each
// answer ends with one of the lines "ok", "not found" and "error CODE TEXT".
//
//   agent_console [CLOCK]
//
// With CLOCK, the console is steered by another program. The time of day is the Unix time that this
// file holds, so whoever writes the file lets time pass for the caches; intervals and the Kerberos
// library keep the system's clock. And an answer is printed only when the background work that the
// command has queued is done.

#include <signal.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <iostream>
#include <sstream>

#include "base/system/process.h"
#include "safe/clock.h"
#include "tests/agent_console/console.h"
#include "tests/agent_console/stand_in_daemon.h"

namespace {

class FileClock final : public Clock {
public:
    explicit FileClock(const char* path) : m_path(path) {}

    Wall wall() const override {
        time_t seconds = 0;
        if (!(std::ifstream(m_path) >> seconds)) {
            std::cerr << "agent_console: " << m_path << " holds no time\n";
            std::_Exit(1);
        }
        return Wall::clock::from_time_t(seconds);
    }

private:
    const char* const m_path;
};

bool hasQuit = false;

const zorv::console::Commands commands = {
    {"quit", "", "ends the console",
     [](const zorv::console::Arguments&, std::ostream&) {
         hasQuit = true;
         return zorv::console::Answer::ok;
     }},
};

}  // namespace

int main(int argc, char** argv) try {
    const bool isSteered = argc > 1;
    // It is never destroyed, since code asks for the time while the program exits.
    if (isSteered) replaceClock(new FileClock(argv[1]));
    zorv::setSignalHandler(SIGPIPE, SIG_IGN);
    const zorv::StandInDaemon daemon;
    const char* prompt = isatty(STDIN_FILENO) ? "agent> " : "";
    std::string line;
    daemon.awaitBackgroundWork();
    while (!hasQuit && (std::cout << prompt << std::flush, std::getline(std::cin, line))) {
        std::ostringstream answer;
        zorv::console::execute(line, answer);
        if (isSteered) daemon.awaitBackgroundWork();
        std::cout << answer.str();
    }
    return 0;
} catch (const std::exception& e) {
    std::cerr << "agent_console: " << e.what() << '\n';
    return 1;
}
