// The administrator's program that is run after a user's TGTs were renewed.
#pragma once

#include <string>

namespace zorv {

class PostRenewalProgram final {
public:
    // Reads the program's path from `krb5.cache.postrenewal`. A program that is not executable, or
    // that an ordinary user could have changed, causes a warning and is never run.
    PostRenewalProgram();

    // Runs the program for the user, waits for it at most `quorad.watch.death.timeout`, and logs
    // how it ended.
    void run(const std::string& userName) const;

private:
    // The program's path; empty when there is nothing to run.
    std::string m_path;
};

}  // namespace zorv
