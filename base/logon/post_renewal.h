// The administrator's program that is run after a user's TGTs were renewed.
#pragma once

#include <string>

namespace zorv {

class PostRenewalProgram final {
public:
    // Takes the program of `krb5.cache.postrenewal`. Warns, and never runs it, when it is not
    // executable or anybody but the system could have changed it.
    PostRenewalProgram();

    // Waits for the program, at most `quorad.watch.death.timeout`, and logs how it ended.
    void run(const std::string& userName) const;

private:
    // Empty when there is nothing to run.
    std::string m_path;
};

}  // namespace zorv
