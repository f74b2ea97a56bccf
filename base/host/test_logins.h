// For tests: logging in through the host's PAM files.
#pragma once

#include <string>

#include "base/dns/test_daemon.h"
#include "base/host/pam_config.h"

namespace zorv {

#define AGENT_MODULE_STANDIN "$BUILD/partners/standins/libstandin_pam_velmorix.so"

// Installs a PAM module of the agent that knows only ann, and gives root a password.
inline void prepareLogins() {
    outputOf(
        "echo root:secret | chpasswd -c SHA256;"
        "install -D " AGENT_MODULE_STANDIN " " +
        std::string(PAM_MODULE_PATH));
}

// Lists who gets in through the service, with which password.
inline std::string whoGetsIn(const std::string& service) {
    return outputOf(
        "login() { echo \"$2\" | LD_PRELOAD=" AGENT_MODULE_STANDIN " pamtester " + service +
        " $1 authenticate acct_mgmt >/dev/null 2>&1 && echo \"$1:$2\"; }\n"
        "(login root secret & login root wrong & login ann \"ann's\" & login ann wrong &"
        " login daemon wrong & wait) | sort | tr '\\n' ' '");
}

}  // namespace zorv
