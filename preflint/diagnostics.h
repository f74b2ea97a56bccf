// What the checks tell about their way to a verdict: look-ups, probes, facts of the host. It goes
// to standard error with --verbose, else to a log in the work directory.
#pragma once

#include <string>

namespace preflint {

// Begins a line with the current indentation. The text brings its own line end.
void diagLine(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Goes on in the line.
void diagMore(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Where lines begin. A nested step makes one of these and all is as before at its end.
class Indentation final {
public:
    static constexpr int STEP = 4;

    explicit Indentation(int more = STEP);
    Indentation(const Indentation&) = delete;
    Indentation& operator=(const Indentation&) = delete;
    ~Indentation();

    // For this nested step.
    static void change(int more);

private:
    const int m_before;
};

// From now on diagnostics go to this file, and no longer to standard error.
void openDiagnosticsLog(const std::string& path);

}  // namespace preflint
