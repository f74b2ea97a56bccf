// Helpers with which tests read the events that reached the log and the stand-in audit library.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "base/audit/audit_trail.h"
#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"

namespace zorv {

inline const std::string LIBRARY = "/opt/velmora/lib64/libatsx.so";
inline const std::string LIBRARY_OUTPUT = "/tmp/atsx.txt";
inline const std::string LOG_FILE = "/tmp/audit.log";

inline const AuditTrailEvent GRANTED{.category = "Trusted Path",
                                     .id = 2700,
                                     .user = "ann",
                                     .parameters = {"ldap/dc1"},
                                     .time = {5, 123456},
                                     .machine = "web1",
                                     .session = "s1",
                                     .process = 77};

inline void installLibrary() {
    std::filesystem::create_directories("/opt/velmora/lib64");
    std::filesystem::copy_file(STANDIN_ATSX, LIBRARY,
                               std::filesystem::copy_options::overwrite_existing);
    setenv("ATSX_OUTPUT", LIBRARY_OUTPUT.c_str(), 1);
}

inline void prepareOutput() {
    std::filesystem::remove(LIBRARY_OUTPUT);
    std::filesystem::remove(LOG_FILE);
    // Reads the configuration file first, since a later first read would undo the next line.
    Props();
    ReconfigureLevels({{"logger.destination", LOG_FILE}, {"logger.file.flush.frequency", "1"}});
}

// The commands that the library got.
inline std::string libraryOutput() {
    std::ostringstream text;
    text << std::ifstream(LIBRARY_OUTPUT).rdbuf();
    return text.str();
}

// The "AUDIT_TRAIL" lines, from that word on.
inline std::string logOutput() {
    std::string text;
    std::ifstream log(LOG_FILE);
    for (std::string line; std::getline(log, line);)
        if (const size_t start = line.find("AUDIT_TRAIL|"); start != line.npos)
            text += line.substr(start) + "\n";
    return text;
}

}  // namespace zorv
