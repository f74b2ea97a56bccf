// The directory of the domain that runs beside a test.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string>

namespace zorv {

// Runs Python with a controller's directory open as `sam`, and returns what it prints.
inline std::string inDirectory(const std::string& script, const std::string& controller = "DC1") {
    const std::string command = std::string(getenv(("ON_" + controller).c_str())) +
                                R"( /usr/bin/python3 - <<'END' 2>&1
from samba.auth import system_session
from samba.param import LoadParm
from samba.samdb import SamDB
sam = SamDB("/mnt/private/sam.ldb", session_info=system_session(), lp=LoadParm("/mnt/etc/smb.conf"))
)" + script + "\nEND\n";
    FILE* pipe = popen(command.c_str(), "r");
    std::string output;
    for (int c; (c = getc(pipe)) != EOF;) output += static_cast<char>(c);
    EXPECT_EQ(pclose(pipe), 0) << output;
    return output;
}

}  // namespace zorv
