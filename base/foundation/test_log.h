// For tests: captures what is logged while a CapturedLog exists.
#pragma once

#include <unistd.h>

#include <fstream>
#include <iterator>
#include <string>

#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"

namespace zorv {

// Create it after the last load of the configuration, since every load reconfigures the log.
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
