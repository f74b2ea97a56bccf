// For tests: sets up a host whose users are audited. The user `ann` is known both to the audit
// daemon and in /etc/passwd; the gecos field ("sxd" or "local") shows which entry was returned.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>

#include "client/daemon_process.h"
#include "client/properties2.h"

inline void writeFile(const std::filesystem::path& path, const std::string& text) {
    create_directories(path.parent_path());
    std::ofstream(path) << text;
}

// Writes the audit configuration: the socket of `DaemonProcess`, followed by `text`.
inline void configure(const std::string& text = "") {
    writeFile(AUDIT_CONFIGURATION, "skein.connect.timeout: 1\nsxd.socket: " +
                                       std::string(DaemonProcess::SOCKET) + "\n" + text);
}

inline void makeAuditedHost() {
    for (const char* folder : {"/etc/velmorix", "/opt/velmora", "/var/velmorix"})
        std::filesystem::remove_all(folder);
    writeFile("/opt/velmora/sbin/quorad", "");
    writeFile("/etc/passwd",
              "root:x:0:0::/root:/bin/bash\n"
              "ann:x:1001:1001:local:/home/ann:/bin/bash\n"
              "tom:x:1002:1002:local:/home/tom:/bin/bash\n");
    writeFile("/tmp/sxd_users",
              "ann:x:1001:1001:sxd:/home/ann:/bin/bash\n"
              "eve:*:10001:10002:sxd:/home/eve:/bin/bash\n"
              "off:x:10003:10003:sxd:/home/off:/sbin/nologin\n"
              "odd:x:10004:10004:sxd:/home/odd:/bin/none\n"
              "bob:x:10005:10005:sxd:/home/bob:\n"
              ":x:10006:10006:sxd:/home/none:/bin/bash\n");
    configure();
}

inline std::vector<std::string> withUsers(std::vector<std::string> options = {}) {
    options.insert(options.end(), {"--passwd", "/tmp/sxd_users"});
    return options;
}
