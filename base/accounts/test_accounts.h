// For tests: a host with known account files, and its audit trail.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "base/accounts/lock_set.h"
#include "base/accounts/writers.h"
#include "base/foundation/files.h"
#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"

namespace zorv {

inline constexpr char ACCOUNTS_LOG[] = "/tmp/accounts.log";

inline LocalUser zoneUser(const std::string& name, int uid,
                          LocalAccountState state = LocalAccountState::enabled) {
    return {name, state, true, std::to_string(uid), "100", "", "/tmp", "/bin/sh"};
}

class AccountFilesTest : public testing::Test {
protected:
    AccountFilesTest() {
        std::filesystem::create_directories("/etc/velmorix");
        std::ofstream("/etc/velmorix/velmorix.conf");
        Props().reload();
        ReconfigureLevels(
            {{"logger.destination", ACCOUNTS_LOG}, {"logger.file.flush.frequency", "1"}});
        takeEvents();
    }

    // Without `gshadow` the host has no such file.
    static void setFiles(const std::string& passwd, const std::string& shadow,
                         const std::string& group, const std::string& gshadow = {}) {
        std::ofstream(PASSWD_PATH) << passwd;
        std::ofstream(SHADOW_PATH) << shadow;
        std::ofstream(GROUP_PATH) << group;
        std::filesystem::remove("/etc/gshadow");
        if (!gshadow.empty()) std::ofstream("/etc/gshadow") << gshadow;
    }

    // Returns the audit events since the last call, each as its id, a blank and its parameter.
    std::vector<std::string> takeEvents() {
        std::vector<std::string> events;
        std::ifstream log(ACCOUNTS_LOG);
        log.seekg(m_logRead);
        for (std::string line; std::getline(log, line); m_logRead += line.size() + 1) {
            const size_t start = line.find("AUDIT_TRAIL|");
            if (start == line.npos) continue;
            const size_t parameter = line.find('=', line.find(' ', line.find(" status=") + 1));
            events.push_back(splitChar(line.substr(start), '|').at(4) + " " +
                             line.substr(parameter + 1));
        }
        return events;
    }

private:
    size_t m_logRead = 0;
};

}  // namespace zorv
