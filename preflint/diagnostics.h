// The diagnostics stream, where the checks print their steps: look-ups, probes and facts about the
// host. It goes to standard error with --verbose, and otherwise to a log in the work directory.
#pragma once

#include <string>
#include <utility>

namespace preflint {

// Prints the current indentation and then the text. No line end is added.
void diagLine(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Prints the text without indentation, to continue a line.
void diagMore(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Indents this thread's diagnostics by `more` columns until the end of the scope.
class Indentation final {
public:
    static constexpr int STEP = 4;

    explicit Indentation(int more = STEP);
    Indentation(const Indentation&) = delete;
    Indentation& operator=(const Indentation&) = delete;
    ~Indentation();

    // Changes the indentation by `more` columns, until the innermost Indentation ends.
    static void change(int more);
    static int current();

private:
    const int m_before;
};

// Collects this thread's diagnostics instead of printing them, so that work which runs ahead can
// have them printed later, in order.
class KeptDiagnostics final {
public:
    KeptDiagnostics();
    KeptDiagnostics(const KeptDiagnostics&) = delete;
    KeptDiagnostics& operator=(const KeptDiagnostics&) = delete;
    ~KeptDiagnostics();

    std::string take() { return std::exchange(m_text, {}); }

private:
    std::string m_text;
    std::string* const m_before;
};
// Prints diagnostics that a KeptDiagnostics has collected.
void tellAgain(const std::string& kept);

// Sends all later diagnostics to the file `path` instead of standard error.
void openDiagnosticsLog(const std::string& path);

}  // namespace preflint
