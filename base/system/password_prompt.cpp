#include "base/system/password_prompt.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <iterator>

#include "safe/descriptor.h"

namespace zorv {
namespace {

constexpr int SIGNALS[] = {SIGHUP, SIGINT, SIGQUIT, SIGABRT, SIGTERM};

int signalPipe = -1;

void passOn(int signal) {
    const int error = errno;
    const unsigned char number = static_cast<unsigned char>(signal);
    // A full pipe has enough to tell.
    [[maybe_unused]] const ssize_t written = write(signalPipe, &number, 1);
    errno = error;
}

// Turns signals into something to be read, whichever thread they reach.
class SignalsAsInput final {
public:
    SignalsAsInput() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return;
        m_input = Descriptor(ends[0]);
        m_output = Descriptor(ends[1]);
        signalPipe = m_output;
        struct sigaction action {};
        action.sa_handler = passOn;
        for (int signal : SIGNALS) sigaddset(&action.sa_mask, signal);
        for (size_t i = 0; i < std::size(SIGNALS); ++i)
            sigaction(SIGNALS[i], &action, &m_before[i]);
    }
    SignalsAsInput(const SignalsAsInput&) = delete;
    SignalsAsInput& operator=(const SignalsAsInput&) = delete;
    ~SignalsAsInput() {
        if (m_input < 0) return;
        for (size_t i = std::size(SIGNALS); i-- > 0;) sigaction(SIGNALS[i], &m_before[i], nullptr);
    }

    int descriptor() const { return m_input; }
    // The first signal that came, or 0.
    int received() const {
        unsigned char number;
        return read(m_input, &number, 1) == 1 ? number : 0;
    }

private:
    Descriptor m_input;
    Descriptor m_output;
    struct sigaction m_before[std::size(SIGNALS)];
};

class EchoOff final {
public:
    explicit EchoOff(int terminal) : m_terminal(terminal) {
        if (tcgetattr(terminal, &m_before) != 0 || !(m_before.c_lflag & ECHO)) return;
        termios quiet = m_before;
        quiet.c_lflag &= ~ECHO;
        m_isOff = tcsetattr(terminal, TCSAFLUSH, &quiet) == 0;
        if (!m_isOff) fputs("Failed to turn off the echo !!\n", stderr);
    }
    EchoOff(const EchoOff&) = delete;
    EchoOff& operator=(const EchoOff&) = delete;
    ~EchoOff() {
        if (m_isOff) tcsetattr(m_terminal, TCSANOW, &m_before);
    }

private:
    const int m_terminal;
    termios m_before;
    bool m_isOff = false;
};

template <class NextCharacter>
Shredder readLine(NextCharacter next) {
    Shredder line;
    for (int c; (c = next()) != EOF && c != '\n';) {
        const char character = static_cast<char>(c);
        line.append({&character, 1});
    }
    return line;
}

// Through the C library, which may hold the line already.
Shredder readStandardInput() {
    return readLine([] { return getc(stdin); });
}

void show(int terminal, std::string_view text) {
    // Without a prompt the answer is still an answer.
    [[maybe_unused]] const ssize_t written = write(terminal, text.data(), text.size());
}

// The next byte of the terminal; EOF also when a signal came.
int nextFrom(int terminal, int signals) {
    for (;;) {
        pollfd inputs[] = {{signals, POLLIN, 0}, {terminal, POLLIN, 0}};
        if (poll(inputs, std::size(inputs), -1) < 0) {
            if (errno == EINTR) continue;
            return EOF;
        }
        if (inputs[0].revents) return EOF;
        unsigned char byte;
        const ssize_t size = read(terminal, &byte, 1);
        if (size < 0 && errno == EINTR) continue;
        return size == 1 ? byte : EOF;
    }
}

}  // namespace

Shredder readPasswordFromTty(std::string_view prompt) {
    return isatty(STDIN_FILENO) ? askOnTerminal(prompt) : readStandardInput();
}

Shredder askOnTerminal(std::string_view prompt) {
    const Descriptor terminal(open("/dev/tty", O_RDWR | O_NOCTTY | O_CLOEXEC));
    if (terminal < 0 && !isatty(STDIN_FILENO)) {
        show(STDERR_FILENO, prompt);
        return readStandardInput();
    }

    Shredder answer;
    int signal;
    {
        const SignalsAsInput signals;
        const int input = terminal < 0 ? STDIN_FILENO : terminal;
        const int output = terminal < 0 ? STDERR_FILENO : terminal;
        const EchoOff echo(input);
        show(output, prompt);
        answer = readLine([&] { return nextFrom(input, signals.descriptor()); });
        show(output, "\n");
        signal = signals.received();
    }
    if (signal != 0) {
        answer.shred();
        raise(signal);
    }
    return answer;
}

}  // namespace zorv
