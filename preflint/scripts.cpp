#include "preflint/scripts.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/system/spawn.h"
#include "preflint/diagnostics.h"
#include "preflint/payload.h"
#include "preflint/settings.h"
#include "preflint/test.h"
#include "preflint/visible_text.h"
#include "preflint/work_directory.h"
#include "safe/deadline.h"
#include "safe/descriptor.h"
#include "safe/read_file.h"

namespace preflint {
namespace {

using namespace std::chrono_literals;

// None of the tools that the scripts call needs more than a moment, unless it hangs.
constexpr auto TIME_LIMIT = 60s;
constexpr auto SPINNER_INTERVAL = 200ms;
// A tool that fails in a loop shall not fill the terminal.
constexpr size_t MOST_ERRORS = 64 << 10;
// Shells add the number of the signal to this.
constexpr int KILLED_BY_SIGNAL = 128;

// Is called with each piece of a script's output, and with an empty text after each
// SPINNER_INTERVAL of silence.
using OutputHandler = std::function<void(std::string_view output)>;

void readOutput(int output, Deadline deadline, const OutputHandler& handle) {
    while (!deadline.hasPassed()) {
        pollfd waiting{output, POLLIN, 0};
        const int ready = poll(&waiting, 1, deadline.within(SPINNER_INTERVAL).pollTimeout());
        if (ready == 0) handle({});
        if (ready <= 0) continue;
        char buffer[4096];
        const ssize_t size = read(output, buffer, sizeof buffer);
        if (size <= 0) return;
        handle({buffer, static_cast<size_t>(size)});
    }
}

// Runs /bin/sh with its standard error in `errors`, or together with its output when that is -1.
// Returns the status as shells count it; -1 with errno when it can't be started.
int runShell(const std::vector<std::string>& arguments, int errors, const OutputHandler& handle) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return -1;
    const Descriptor output(ends[0]);
    Descriptor input(ends[1]);
    const Descriptor nothing(open("/dev/null", O_RDONLY | O_CLOEXEC));

    SpawnOptions options;
    options.descriptors = {nothing, input, errors < 0 ? int{input} : errors};
    // A process group of its own, so that the script can be killed together with its children.
    options.childSetup = [] { setpgid(0, 0); };
    const pid_t shell = spawnfve(SpawnMode::start, "/bin/sh", arguments, options);
    if (shell < 0) return -1;
    setpgid(shell, shell);
    setRunningGroup(shell);
    input = Descriptor();

    const Deadline deadline = Deadline::after(TIME_LIMIT);
    readOutput(output, deadline, handle);
    if (deadline.hasPassed()) {
        kill(-shell, SIGKILL);
        if (errors >= 0) dprintf(errors, "killed after %d seconds\n", int{TIME_LIMIT / 1s});
    }
    int status = 0;
    while (waitpid(shell, &status, 0) < 0 && errno == EINTR) continue;
    setRunningGroup(0);
    return WIFSIGNALED(status) ? KILLED_BY_SIGNAL + WTERMSIG(status) : WEXITSTATUS(status);
}

// Turns the lines of a script into tests.
class ScriptReport final {
public:
    void read(std::string_view output) {
        if (output.empty() && m_test) spinnerStep();
        for (const char character : output) {
            if (character == '\n') {
                handleLine(m_line);
                m_line.clear();
            } else if (character != '\r') {
                m_line += character;
            }
        }
    }

    // A script that broke off has not checked what it should have. `how` follows its name.
    void reportUnfinished(const std::string& script, const std::string& how) {
        if (!m_test) m_test.emplace("SCRIPT", "Run " + script);
        m_test->warn();
        m_test->comment("This check did not come to its end: %s %s.", script.c_str(), how.c_str());
        m_test.reset();
    }

private:
    void handleLine(std::string_view line) {
        if (line.empty()) return;
        const std::string text(line.substr(1));
        switch (line[0]) {
            case 'B': {
                // The one before ends first.
                m_test.reset();
                const std::string id = substringBefore(text, " ");
                m_test.emplace(id,
                               std::string_view(text).substr(std::min(id.size() + 1, text.size())));
                break;
            }
            case 'E':
                m_test.reset();
                break;
            case 'V':
                diagLine("%s\n", text.c_str());
                break;
            case '+':
                Indentation::change(Indentation::STEP);
                break;
            case '-':
                Indentation::change(-Indentation::STEP);
                break;
            default:
                if (m_test) handleFinding(line[0], text);
        }
    }

    void handleFinding(char kind, std::string_view text) {
        switch (kind) {
            case 'C':
                m_test->addComments({text});
                break;
            case 'F':
                m_test->fail();
                break;
            case 'W':
                m_test->warn();
                break;
            case 'N':
                m_test->note();
                break;
        }
    }

    std::optional<Test> m_test;
    std::string m_line;
};

}  // namespace

void writePayloadFiles() {
    for (const PayloadFile& file : PAYLOAD_FILES) {
        const std::string path = settings().workDirectory + file.name;
        unlink(path.c_str());
        const Descriptor script(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0755));
        const ssize_t written = script < 0 ? -1 : write(script, file.text.data(), file.text.size());
        if (written == static_cast<ssize_t>(file.text.size())) continue;
        const int reason = written < 0 ? errno : ENOSPC;
        throw IOException("Cannot create file " + path + ": " + safeStrerror(reason), reason);
    }
}

void runCheckScript(const std::string& name) {
    const Indentation deeper;
    const std::string path = settings().workDirectory + name;
    const std::string errorPath = settings().workDirectory + "stderr";
    const Descriptor errors(open(errorPath.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (errors < 0) {
        fprintf(stderr, "cannot create: %s\n", errorPath.c_str());
        return;
    }

    ScriptReport report;
    // Through the shell, since programs can't be started from some file systems.
    const int status =
        runShell({"sh", path}, errors, [&](std::string_view output) { report.read(output); });
    if (status < 0) {
        const int reason = errno;
        fprintf(stderr, " Error running %s\n", path.c_str());
        fprintf(stderr, "eror is : %s\n", safeStrerror(reason).c_str());
        report.reportUnfinished(name, "could not be started");
        return;
    }
    if (status > KILLED_BY_SIGNAL)
        report.reportUnfinished(name,
                                VS("was killed, as it is after %d seconds", int{TIME_LIMIT / 1s}));
    else if (status != 0)
        report.reportUnfinished(name, VS("ended with status %d", status));
    std::string said;
    lseek(errors, 0, SEEK_SET);
    readAll(errors, &said, MOST_ERRORS);
    if (status == 0 && said.empty()) return;
    fprintf(stderr, "\n******** Internal test failure in %s ********\n", path.c_str());
    fprintf(stderr, "%sreturn code =%d\n", visibleText(said).c_str(), status);
}

CapturedRun runCaptured(const std::string& command) {
    CapturedRun run;
    run.status =
        runShell({"sh", "-c", command}, -1, [&](std::string_view output) { run.output += output; });
    if (run.status < 0) run.status = errno;
    return run;
}

}  // namespace preflint
