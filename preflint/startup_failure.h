#pragma once

#include <stdexcept>
#include <string>

namespace preflint {

// An error that ends the run before its first check. `main` prints the message on standard error
// and exits with `exitCode`.
class StartupFailure final : public std::runtime_error {
public:
    StartupFailure(const std::string& message, int exitCode)
        : std::runtime_error(message), m_exitCode(exitCode) {}

    int exitCode() const { return m_exitCode; }

private:
    int m_exitCode;
};

}  // namespace preflint
