#!/usr/bin/python3
"""Whole runs of preflint: its options, exit codes and reports, and what it leaves on the host."""

import contextlib
import os
import pathlib
import pty
import re
import resource
import shutil
import signal
import socket
import subprocess
import time
import unittest
import xml.etree.ElementTree

PREFLINT = "/opt/velmora/bin/preflint"
NOBODY = 65534
ROOTS = {0: pathlib.Path("/var/velmora/tmp"), NOBODY: pathlib.Path("/tmp")}


def setUpModule():
    pathlib.Path(PREFLINT).parent.mkdir(parents=True, exist_ok=True)
    shutil.copy(os.environ["BUILD"] + "/preflint/preflint", PREFLINT)
    # Without any name server the checks of the network fail at once.
    pathlib.Path("/etc/resolv.conf").write_text("")
    remove_traces()


def start(*arguments, user=0, **options):
    def become():
        resource.setrlimit(resource.RLIMIT_CORE, (0, 0))
        os.setgroups([])
        os.setgid(user)
        os.setuid(user)
    options = {"stdout": subprocess.PIPE, "stderr": subprocess.PIPE, "text": True,
               "preexec_fn": become} | options
    return subprocess.Popen([PREFLINT, *arguments], **options)


def run(*arguments, **options):
    """Returns exit code, standard output and standard error."""
    with start(*arguments, **options) as process:
        output, errors = process.communicate()
        return process.returncode, output, errors


def work_directories():
    return [path for root in ROOTS.values() for path in root.glob("preflint_*")]


def remove_traces():
    for directory in work_directories():
        shutil.rmtree(directory)
    shutil.rmtree("/var/velmora", ignore_errors=True)


@contextlib.contextmanager
def silent_name_server():
    """Keeps a run busy: the only DNS server takes questions and never answers."""
    configuration = pathlib.Path("/etc/resolv.conf")
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as server:
        server.bind(("127.0.0.53", 53))
        configuration.write_text("nameserver 127.0.0.53\n")
        server.settimeout(20)
        try:
            yield server
        finally:
            configuration.write_text("")


def as_shown(output):
    """What stands on a terminal after the program has written all that."""
    lines = []
    for line in output.replace("\r\n", "\n").split("\n"):
        shown, column = [], 0
        for character in line:
            if character == "\b":
                column -= 1
            else:
                shown[column:column + 1] = character
                column += 1
        lines.append("".join(shown))
    return "\n".join(lines)


class CommandLine(unittest.TestCase):
    def test_help_and_version_end_the_run(self):
        code, usage, _ = run("--help")
        self.assertEqual(code, 0)
        self.assertTrue(usage.startswith(" \nUsage: preflint [domain] [options]\n \n"))
        self.assertTrue(usage.endswith("  4  System error.\n"))
        self.assertEqual(run("-v", "--wrong")[0], 0)
        self.assertRegex(run("--version")[1], r"^preflint \(Velmorix [0-9.]+\)\n$")

    def test_wrong_use_shows_the_usage_text(self):
        usage = run("-h")[1]
        for arguments in (
                [], ["--wrong"], ["-Z"], ["corp.test", "-s"], ["-s", "-a", "corp.test"],
                ["-d", "-a", "corp.test"], ["-t", "nothing", "corp.test"], ["-t", "ad"],
                ["-t", "os", "-t", "net"], ["-x", "-file", "-t", "os"], ["-b", "0", "corp.test"],
                ["-b", "many", "corp.test"], ["-b", "-1", "corp.test"]):
            with self.subTest(arguments):
                self.assertEqual(run(*arguments), (1, usage, ""))
        self.assertEqual(work_directories(), [])

    def test_temporary_path_must_be_safe(self):
        os.makedirs("/srv/own/link", exist_ok=True)
        os.symlink("/srv/own", "/srv/link")
        os.makedirs("/srv/foreign/below", exist_ok=True)
        os.chown("/srv/foreign", NOBODY, 0)
        form = "must start with '/' and not be the root directory."
        insecure = "is not a secure path."
        for user, path, reason in (
                (0, "/", form), (0, "tmp", form), (0, "", form), (NOBODY, "tmp", form),
                (0, "/tmp", insecure), (0, "/srv/link", insecure), (0, "/srv/missing", insecure),
                (0, "/srv/foreign/below/", insecure)):
            with self.subTest(path=path, user=user):
                code, output, errors = run("-m", path, "-t", "os", user=user)
                self.assertEqual((code, output), (1, ""))
                self.assertIn(f"The temporary file path '{path}' {reason}\n", errors)
        self.assertEqual(run("-m", "/srv/own/", "-t", "os")[0], 2)
        self.assertEqual(os.listdir("/srv/own"), ["link"])

    def test_no_directory_no_run(self):
        code, output, errors = run("-m", "/srv/missing", "-t", "os", user=NOBODY)
        self.assertEqual((code, output), (4, ""))
        self.assertRegex(errors, r"^Cannot create temp dir: /srv/missing/preflint_65534_\d+/\n$")

    def test_full_disk(self):
        os.makedirs("/srv/full", exist_ok=True)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=8k,mode=755", "tmpfs", "/srv/full"], check=True)
        code, output, errors = run("-m", "/srv/full", "-t", "os")
        self.assertEqual((code, output), (4, ""))
        self.assertRegex(errors, r"^Make Payload Files Error: Cannot create file /srv/full/"
                                 r"preflint_0_\d+/\w+\.sh: No space left on device\n$")
        self.assertEqual(os.listdir("/srv/full"), [])

    def test_groups_are_chosen_in_any_case(self):
        cases = {("-t", "OS"): {"OSCHK", "SPACECHK"},
                 ("-t", "net", "Corp.Test"): {"NSHOSTS", "DNSCHECK"},
                 ("Corp.Test",): {"OSCHK", "SPACECHK", "NSHOSTS", "DNSCHECK"}}
        for arguments, expected in cases.items():
            found = set(re.findall(r"^(\w+) +: ", run(*arguments)[1], re.M))
            self.assertEqual(found & {"OSCHK", "SPACECHK", "NSHOSTS", "DNSCHECK"}, expected)

    def test_space_to_check(self):
        for asked, missing in (("1:2:3", False), ("99999999:2:3", True), ("99999999:2", False),
                               ("x:99999999:", True)):
            output = run("-t", "os", "-c", asked)[1]
            self.assertEqual("MB required for directory" in output, missing, asked)

    def test_recursion_is_said_once(self):
        warning = 'Option "--recursive" is specified, which conflicts with'
        self.assertEqual(run("-t", "os", "-r")[1].count(warning), 1)

    def test_server_must_be_known(self):
        notes = ("Note: You specified a server name on the command line. You must specify this on "
                 "the trelk command\n   and in the Velmora configuration file once you have "
                 "installed Velmora Halvard\n")
        code, output, _ = run("-t", "net", "-s", "localhost", "corp.test")
        self.assertEqual(code, 3)
        self.assertRegex(output, r"SRVOPT   : Checking that the -s server exists +: Pass\nWHATSSH ")
        self.assertTrue(output.endswith(notes))
        output = run("-t", "net", "-s", "nowhere", "corp.test")[1]
        self.assertIn("         : Server nowhere is not known by DNS or /etc/hosts.\n", output)
        self.assertNotIn("WHATSSH", output)

    def test_password_is_hidden(self):
        with silent_name_server() as server:
            with start("corp.test", "-t", "net", "-p", "s3cret", "--password=s3cret") as process:
                server.recv(512)
                arguments = pathlib.Path(f"/proc/{process.pid}/cmdline").read_bytes()
                process.terminate()
        self.assertIn(b"corp.test", arguments)
        self.assertNotIn(b"s3cret", arguments)


class Reports(unittest.TestCase):
    def test_terminal_shows_what_a_pipe_gets(self):
        piped = run("-t", "os")[1]
        terminal, end = pty.openpty()
        with start("-t", "os", stdout=end) as process:
            os.close(end)
            output = b""
            with contextlib.suppress(OSError):
                while part := os.read(terminal, 4096):
                    output += part
        os.close(terminal)
        self.assertEqual(process.returncode, 2)
        self.assertEqual(as_shown(output.decode()), piped)
        self.assertNotIn("\b", piped)

    def test_verbose_tells_first_and_reports_last(self):
        code, output, errors = run("-t", "os", "-V", user=NOBODY)
        self.assertEqual(code, 2)
        self.assertEqual(output, run("-t", "os", user=NOBODY)[1])
        self.assertRegex(errors, r"^preflint \(Velmorix [0-9.]+\)\n\nHost Diagnostics\n    uname: ")
        remove_traces()

    def test_xml_alone_on_standard_output(self):
        code, output, _ = run("-x", "-", "-t", "net", "corp.test")
        self.assertEqual(code, 0)
        document = xml.etree.ElementTree.fromstring(output)
        self.assertEqual(document.find("results/result[@test='DNSCHECK']").get("result"), "3")

    def test_xml_file_lies_where_the_run_began(self):
        for arguments in ([], ["-V"]):
            code, output, _ = run("-x", "report.xml", "-t", "os", *arguments, cwd="/srv")
            self.assertEqual(code, 2)
            self.assertIn("OSCHK", output)
            document = xml.etree.ElementTree.parse("/srv/report.xml")
            self.assertEqual(document.find("host").get("name"), socket.gethostname().split(".")[0])
            os.remove("/srv/report.xml")

    def test_unwritten_report_is_an_error(self):
        for arguments, expected in ((["-t", "os"], 4), (["-t", "net", "corp.test"], 3)):
            code, _, errors = run("-x", "/dev/full", *arguments)
            self.assertEqual(code, expected)
            self.assertIn("Failed to create or write to file: /dev/full\n", errors)
        with open("/dev/full", "w") as full:
            self.assertEqual(run("-x", "-", "-t", "os", stdout=full)[0], 4)


class Traces(unittest.TestCase):
    """What a run leaves behind, whoever started it and however it ended."""

    def setUp(self):
        remove_traces()

    def check_directories(self, user, kept, case):
        left = work_directories()
        with self.subTest(case, user=user):
            self.assertEqual(len(left), 1 if kept else 0, left)
            self.assertEqual(os.path.exists("/var/velmora"), kept and user == 0)
            if kept:
                self.assertEqual(left[0].stat().st_mode & 0o777, 0o700)
                self.assertIn("sshcheck.sh", os.listdir(left[0]))

    def test_directories_after_the_end(self):
        for user in ROOTS:
            for verbose in ([], ["-V"]):
                for case in (["-t", "os"], ["-t", "net", "corp.test"]):
                    run(*case, *verbose, user=user)
                    self.check_directories(user, bool(verbose), " ".join(case + verbose))
                    remove_traces()

    def test_directories_after_a_signal(self):
        with silent_name_server() as server:
            for user, verbose, number in (
                    (0, [], signal.SIGTERM), (0, [], signal.SIGSEGV), (0, ["-V"], signal.SIGHUP),
                    (NOBODY, [], signal.SIGTERM), (NOBODY, ["-V"], signal.SIGINT)):
                with start("-t", "net", "corp.test", *verbose, user=user) as process:
                    server.recv(512)
                    process.send_signal(number)
                    process.communicate()
                self.assertEqual(process.returncode, -number)
                self.check_directories(user, bool(verbose), f"{number.name} {verbose}")
                remove_traces()

    def test_interrupt_from_the_terminal(self):
        with silent_name_server() as server:
            child, terminal = pty.fork()
            if child == 0:
                os.execv(PREFLINT, [PREFLINT, "corp.test", "-t", "net"])
            server.recv(512)
            os.write(terminal, b"\x03")
            self.assertEqual(os.WTERMSIG(os.waitpid(child, 0)[1]), signal.SIGINT)
            os.close(terminal)
        self.check_directories(0, False, "Ctrl-C")

    def test_reader_that_goes_away(self):
        with start("-t", "os") as process:
            process.stdout.close()
        self.assertEqual(process.returncode, -signal.SIGPIPE)
        self.check_directories(0, False, "closed pipe")

    def test_signal_ends_what_a_script_has_started(self):
        tool = pathlib.Path("/srv/tools/smbstatus")
        tool.parent.mkdir(exist_ok=True)
        tool.write_text("#!/bin/sh\necho >/srv/tools/started\nsleep 54321\n")
        tool.chmod(0o755)
        path = f"{tool.parent}:{os.environ['PATH']}"
        with start("-t", "os", env=os.environ | {"PATH": path}) as process:
            while not os.path.exists("/srv/tools/started"):
                time.sleep(0.01)
            process.terminate()
            process.communicate()
        self.assertEqual(subprocess.run(["pgrep", "-f", "54321"]).returncode, 1)
        self.check_directories(0, False, "hanging tool")

    def test_directories_of_others_stay(self):
        os.makedirs("/var/velmora/lib")
        run("-t", "os")
        self.assertEqual(os.listdir("/var/velmora"), ["lib"])

    def test_malformed_configurations_stay(self):
        pathlib.Path("/etc/krb5.conf").write_text("[libdefaults\n  = {\n")
        self.assertEqual(run("-t", "os")[0], 2)
        self.assertTrue(os.path.exists("/etc/krb5.conf"))


if __name__ == "__main__":
    unittest.main()
