// What the checks tell about their way to a verdict: look-ups, probes, facts of the host. It goes
// to standard error with --verbose, else to a log in the work directory.
#pragma once

#include <string>
#include <utility>

namespace preflint {

// Begins a line with the current indentation. The text brings its own line end.
void diagLine(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Goes on in the line.
void diagMore(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Where lines of this thread begin. A nested step makes one of these and all is as before at its
// end.
class Indentation final {
public:
    static constexpr int STEP = 4;

    explicit Indentation(int more = STEP);
    Indentation(const Indentation&) = delete;
    Indentation& operator=(const Indentation&) = delete;
    ~Indentation();

    // For this nested step.
    static void change(int more);
    static int current();

private:
    const int m_before;
};

// Keeps what this thread tells, for `tellAgain`: work that runs ahead is told of in its turn.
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
void tellAgain(const std::string& kept);

// From now on diagnostics go to this file, and no longer to standard error.
void openDiagnosticsLog(const std::string& path);

}  // namespace preflint
