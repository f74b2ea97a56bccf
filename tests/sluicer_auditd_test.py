#!/usr/bin/env python3
"""The real audit daemon starts the installed sluicer as its plug-in, and each of its records arrives."""

import ctypes
import os
import re
import signal
import subprocess
import sys

from sluicer_test import CONFIGURATION, Daemon

COUNT = 300


def kernel(*arguments):
    return subprocess.run(["auditctl", *arguments], capture_output=True, text=True).stdout


def prepare():
    for folder in (os.path.dirname(CONFIGURATION), "/var/velmorta"):
        os.makedirs(folder, exist_ok=True)
    for file in os.listdir("/etc/audit/plugins.d"):
        os.unlink("/etc/audit/plugins.d/" + file)
    subprocess.run([os.environ["SOURCE"] + "/tests/install-product", "/opt/elsewhere"], check=True)
    subprocess.run(["/opt/elsewhere/sbin/velmorta-switch", "on", "sluicer"], check=True)
    with open("/etc/audit/auditd.conf") as file:
        settings = file.read()
    with open("/etc/audit/auditd.conf", "w") as file:
        file.write(settings.replace("write_logs = yes", "write_logs = no"))


def skip(why):
    print(why)
    sys.exit(77)


def main():
    state = kernel("-s")
    if "pid 0" not in state.splitlines():
        skip("the kernel has no audit system for us, or another audit daemon is running")
    prepare()
    daemon = Daemon()
    # sluicer is left to us when its parent has ended.
    ctypes.CDLL(None).prctl(36, 1)
    auditd = subprocess.Popen(["auditd", "-n", "-s", "enable"])
    try:
        daemon.wait_for(1)
        if auditd.poll() is not None:
            skip("the kernel doesn't let an audit daemon run here")
        sluicer = int(subprocess.check_output(["pgrep", "-P", str(auditd.pid)]))
        for number in range(COUNT):
            kernel("-m", f"record-{number}.")
            if number % 20 == 0:
                os.kill(sluicer, (signal.SIGHUP, signal.SIGUSR1, signal.SIGUSR2)[number // 20 % 3])
    finally:
        auditd.terminate()
        auditd.wait()
        kernel("-e", "1" if "enabled 1" in state else "0")
    pid, status = os.wait()
    assert (pid, status) == (sluicer, 0), (pid, status)

    # Other programs may have had something to record as well.
    received = b"".join(daemon.stop())
    numbers = [int(number) for number in re.findall(rb"record-(\d+)\.", received)]
    assert numbers == list(range(COUNT)), numbers
    assert b"type=DAEMON_START" in received and b"type=DAEMON_END" in received
    print(f"{len(numbers)} records over {daemon.connections} connections")


if __name__ == "__main__":
    main()
