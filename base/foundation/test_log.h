// For tests: what is logged while a CapturedLog exists.
#pragma once

#include <unistd.h>

#include <fstream>
#include <iterator>
#include <string>

#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"

namespace zorv {

// Make it after the configuration was last loaded, since a load configures the log anew.
class CapturedLog final {
public:
    explicit CapturedLog(const std::string& level = "INFO") {
        Props();
        unlink(PATH);
        ReconfigureLevels(
            {{"logger.destination", PATH}, {"logger.file.flush.frequency", "1"}, {"log", level}});
    }
    CapturedLog(const CapturedLog&) = delete;
    CapturedLog& operator=(const CapturedLog&) = delete;
    ~CapturedLog() { ReconfigureLevels({}); }

    std::string text() const {
        std::ifstream file(PATH);
        return {std::istreambuf_iterator<char>(file), {}};
    }

private:
    static constexpr char PATH[] = "/tmp/captured.log";
};

}  // namespace zorv
