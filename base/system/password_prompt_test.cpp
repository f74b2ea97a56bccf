#include "base/system/password_prompt.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <signal.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <cstdio>
#include <functional>

#include "safe/wait.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

volatile sig_atomic_t handled = 0;

// A person at a terminal, and a program that asks there.
class Terminal {
public:
    explicit Terminal(const std::function<int()>& program) {
        m_program = forkpty(&m_terminal, nullptr, nullptr, nullptr);
        if (m_program == 0) _exit(program());
        m_text = readUntil("Password: ");
    }
    ~Terminal() { close(m_terminal); }

    void type(const std::string& keys) {
        EXPECT_EQ(write(m_terminal, keys.data(), keys.size()), ssize_t(keys.size()));
    }
    void signal(int number) { kill(m_program, number); }

    bool echoes() const {
        termios modes;
        tcgetattr(m_terminal, &modes);
        return modes.c_lflag & ECHO;
    }
    // How the program ended.
    int status() {
        int status = -1;
        waitpid(m_program, &status, 0);
        return status;
    }
    // All that the screen showed until `end`.
    std::string readUntil(const std::string& end) {
        const auto deadline = Deadline::after(10s);
        while (!m_text.ends_with(end) && waitFor(m_terminal, POLLIN, deadline) == 1) {
            char byte;
            if (read(m_terminal, &byte, 1) != 1) break;
            m_text += byte;
        }
        return m_text;
    }

private:
    int m_terminal;
    pid_t m_program;
    std::string m_text;
};

int askFor(std::string_view expected) {
    return readPasswordFromTty("Password: ") == Shredder(expected) ? 0 : 1;
}

TEST(PasswordPrompt, HidesWhatIsTyped) {
    const std::string longOne(300, 'x');
    Terminal terminal([&] { return askFor("s3cret") + askFor(longOne); });
    EXPECT_FALSE(terminal.echoes());
    terminal.type("s3creX\x7ft\n");
    EXPECT_EQ(terminal.readUntil("\r\nPassword: "), "Password: \r\nPassword: ");
    terminal.type(longOne + "\n");
    EXPECT_EQ(terminal.readUntil("\r\n"), "Password: \r\nPassword: \r\n");
    EXPECT_EQ(terminal.status(), 0);
    EXPECT_TRUE(terminal.echoes());
}

TEST(PasswordPrompt, LeavesTheTerminalInOrderWhenInterrupted) {
    const struct {
        const char* keys;
        int signal;
    } cases[] = {{"half\x03", SIGINT}, {"half", SIGTERM}};
    for (const auto& c : cases) {
        Terminal terminal([] { return askFor(""); });
        terminal.type(c.keys);
        if (c.signal == SIGTERM) terminal.signal(SIGTERM);
        const int status = terminal.status();
        EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == c.signal) << status;
        EXPECT_TRUE(terminal.echoes());
    }
}

TEST(PasswordPrompt, LetsTheProgramHandleAnInterrupt) {
    Terminal terminal([] {
        signal(SIGINT, [](int) { handled = handled + 1; });
        const int wrong = askFor("");
        raise(SIGINT);
        return wrong == 0 && handled == 2 ? 0 : 1;
    });
    terminal.type("half\x03");
    EXPECT_EQ(terminal.status(), 0);
    EXPECT_TRUE(terminal.echoes());
}

TEST(PasswordPrompt, IsShownOnTheTerminalWhateverStandardInputIs) {
    Terminal terminal([] {
        const int nothing = open("/dev/null", O_RDONLY);
        dup2(nothing, STDIN_FILENO);
        return askOnTerminal("Password: ") == Shredder("s3cret") ? 0 : 1;
    });
    EXPECT_FALSE(terminal.echoes());
    terminal.type("s3cret\n");
    EXPECT_EQ(terminal.status(), 0);
}

TEST(PasswordPrompt, ReadsLinesOfAFile) {
    FILE* input = fopen("/tmp/answers", "w+e");
    fputs("user\nfirst\n\nlast", input);
    rewind(input);
    dup2(fileno(input), STDIN_FILENO);
    char user[16];
    ASSERT_TRUE(fgets(user, sizeof user, stdin));
    for (const char* expected : {"first", "", "last", ""})
        EXPECT_EQ(readPasswordFromTty("Password: ").view(), expected);
    fclose(input);
}

}  // namespace
}  // namespace zorv
