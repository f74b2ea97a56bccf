// For tests: a controller of the domain that runs beside them.
#pragma once

#include <cstdlib>
#include <string>

#include "base/dns/test_daemon.h"

namespace zorv {

class LiveController final {
public:
    // `name` is the controller's name in the test domain, such as "DC1".
    explicit LiveController(const std::string& name)
        : m_on(getenv(("ON_" + name).c_str()) + std::string(" ")) {}

    void stop() const {
        // On a busy machine, its tasks still listen for a moment after it has ended.
        outputOf(m_on +
                 "sh -c 'pkill -x samba; while pgrep -x samba || pgrep -f \"^samba: task\"; do "
                 "sleep 0.02; done'");
        // Samba's child servers outlive it, and the next Samba trips over the sockets that they
        // leave behind: it refuses NTLM logons then.
        outputOf(m_on +
                 "sh -c 'while pkill -KILL -x \"smbd|winbindd|samba-dcerpcd|rpcd_.*\" 2>/dev/null; "
                 "do sleep 0.02; done; rm -rf /run/samba/ncalrpc /run/samba/samba-dcerpcd.pid'");
    }
    // Starts the controller, and returns when it serves. With a shift such as "-10m", its clock is
    // off.
    void start(const std::string& clockShift = {}) const {
        const std::string clock =
            clockShift.empty() ? ""
                               : "FAKETIME_DONT_FAKE_MONOTONIC=1 FAKETIME=" + clockShift +
                                     " LD_PRELOAD=$(ls /usr/lib/*/faketime/libfaketime.so.1) ";
        const auto tryToStart = [&] {
            outputOf(m_on + "setsid -f env " + clock +
                     "samba $SAMBA_OPTIONS </dev/null >/dev/null 2>&1");
            return outputOf(m_on +
                            "timeout 60 bash -c '"
                            "for port in 389 88 53; do"
                            "  until (exec 3<>/dev/tcp/127.0.0.1/$port) 2>/dev/null; do"
                            "    sleep 0.02; done; done;"
                            "until ss -Hlun sport = 389 | grep -q .; do sleep 0.02; done;"
                            "echo serves' || true") == "serves\n";
        };
        // On a busy machine, Samba can end while it starts.
        while (!tryToStart()) stop();
    }
    // Makes the controller accept connections without ever answering.
    void silence() const { outputOf(m_on + "pkill -STOP -f '^samba: task'"); }
    void wake() const { outputOf(m_on + "pkill -CONT -f '^samba: task'"); }

    void set(const std::string& option) const {
        outputOf(m_on + "sed -i '/^.global/a " + option + "' /mnt/etc/smb.conf");
        stop();
        start();
    }

private:
    const std::string m_on;
};

}  // namespace zorv
