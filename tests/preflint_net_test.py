#!/usr/bin/python3
"""What preflint says of DNS servers with one fault each, and of the SSH server of the host."""

import concurrent.futures
import os
import pathlib
import socket
import subprocess
import threading
import time
import unittest

from preflint_report import read_report

PREFLINT = os.environ["BUILD"] + "/preflint/preflint"
FOLDER = pathlib.Path("/tmp/named")

# One name server answers at these addresses; the packet filter gives some of them a fault.
GOOD, GOOD2, SILENT, TCP_REFUSED, TCP_SILENT = (f"10.53.0.{host}" for host in range(1, 6))
# Relays in front of it.
SLOW, CACHING = "10.53.1.1", "10.53.1.2"
NOBODY = "10.53.2.1"

ZONE = """$TTL 300
@ SOA ns.corp.test. root.corp.test. 1 3600 600 86400 300
@ NS ns.corp.test.
"""


def start_name_server():
    FOLDER.mkdir()
    addresses = [GOOD, GOOD2, SILENT, TCP_REFUSED, TCP_SILENT]
    for address in addresses + [SLOW, CACHING, NOBODY]:
        subprocess.run(["ip", "address", "add", address + "/32", "dev", "lo"], check=True)
    (FOLDER / "forward").write_text(ZONE + "@ A 10.53.0.1\nns A 10.53.0.1\n")
    (FOLDER / "reverse").write_text(ZONE + "1.0 PTR ns.corp.test.\n")
    (FOLDER / "named.conf").write_text(
        f'options {{ directory "{FOLDER}"; pid-file none; session-keyfile none; recursion no;'
        f' listen-on {{ {"; ".join(addresses)}; }}; listen-on-v6 {{ none; }}; }}; controls {{}};'
        ' zone "corp.test" { type primary; file "forward"; };'
        ' zone "53.10.in-addr.arpa" { type primary; file "reverse"; };')
    server = subprocess.Popen(["/usr/sbin/named", "-f", "-n", "1", "-c", FOLDER / "named.conf"])
    while subprocess.run(["dig", "+time=1", "+tries=1", "@" + GOOD, "corp.test"],
                         stdout=subprocess.DEVNULL).returncode:
        time.sleep(0.05)
    subprocess.run(["nft", f"""table ip faults {{ chain in {{
        type filter hook input priority 0;
        ip daddr {SILENT} drop
        ip daddr {TCP_REFUSED} tcp dport 53 reject with tcp reset
        ip daddr {TCP_SILENT} tcp dport 53 drop
        }}
        }}"""], check=True)
    return server


def relay(address, delay=0.0, only_recursive=False):
    """Hands questions on to the name server, and drops those that a caching server would."""
    udp = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    udp.bind((address, 53))
    tcp = socket.create_server((address, 53))

    def ask(question, kind):
        with socket.socket(socket.AF_INET, kind) as server:
            server.connect((GOOD, 53))
            server.send(question)
            return server.recv(4096)

    def serve_udp():
        while True:
            question, client = udp.recvfrom(512)
            if only_recursive and not question[2] & 1:
                continue
            time.sleep(delay)
            udp.sendto(ask(question, socket.SOCK_DGRAM), client)

    def serve_tcp():
        while True:
            with tcp.accept()[0] as client:
                while question := client.recv(514):
                    if only_recursive and not question[4] & 1:
                        break
                    time.sleep(delay)
                    client.send(ask(question, socket.SOCK_STREAM))

    for serve in (serve_udp, serve_tcp):
        threading.Thread(target=serve, daemon=True).start()


def run(servers, *arguments):
    """Returns the exit code and for each test its name, verdict and comments."""
    configuration = FOLDER / "-".join(["resolv.conf", *servers, *arguments])
    configuration.write_text("".join(f"nameserver {server}\n" for server in servers))
    done = subprocess.run(
        ["unshare", "-m", "sh", "-c", 'mount --bind "$0" /etc/resolv.conf && exec "$@"',
         configuration, PREFLINT, "-t", "net", "corp.test", *arguments],
        stdout=subprocess.PIPE, text=True)
    tests = [(name, verdict, lines) for name, _, verdict, lines in read_report(done.stdout)]
    return done.returncode, tests


def setUpModule():
    global name_server
    name_server = start_name_server()
    relay(SLOW, delay=0.2)
    relay(CACHING, only_recursive=True)


def tearDownModule():
    name_server.terminate()
    name_server.wait()


NO_ANSWER = "This DNS server does not respond to requests. This is a serious problem"
NO_TCP = "This DNS server does not appear to respond to TCP"
ONE_SERVER = "Only one DNS server was found in /etc/resolv.conf."
ONE_GOOD = "Only one good DNS server was found"
NOT_ALL_GOOD = "One or more DNS servers are dead or marginal."
NONE_GOOD = "No good DNS servers were found."
RECURSIVE = 'Option "--recursive" is specified, which conflicts with'
IPV6 = "It has an IPv6 address, and only IPv4 is supported."
HEADLINES = {IPV6, NO_ANSWER, NO_TCP, ONE_SERVER, ONE_GOOD, NOT_ALL_GOOD, NONE_GOOD, RECURSIVE}

# Servers and options; then the verdict on each server and on all of them, with what is told.
DNS_CASES = [
    ([GOOD, GOOD2], [], [("Pass", [])] * 2, ("Pass", [])),
    ([GOOD], [], [("Pass", [])], ("Warning", [ONE_SERVER, ONE_GOOD])),
    ([GOOD, SILENT], [], [("Pass", []), ("Warning", [NO_ANSWER])],
     ("Warning", [NOT_ALL_GOOD, " 10.53.0.1 (ns.corp.test): OK", " 10.53.0.3 (unknown): dead",
                  ONE_GOOD])),
    ([GOOD, NOBODY, GOOD2], [], [("Pass", []), ("Warning", [NO_ANSWER]), ("Pass", [])],
     ("Warning", [NOT_ALL_GOOD, " 10.53.0.1 (ns.corp.test): OK", " 10.53.0.2 (unknown): OK",
                  " 10.53.2.1 (unknown): dead"])),
    ([SILENT], [], [("Warning", [NO_ANSWER])],
     ("Failed", [NONE_GOOD, " 10.53.0.3 (unknown): dead"])),
    ([], [], [], ("Failed", [NONE_GOOD])),
    ([TCP_REFUSED, TCP_SILENT], [], [("Warning", [NO_TCP])] * 2,
     ("Warning", [NOT_ALL_GOOD, " 10.53.0.4 (unknown): TCP dead but UDP OK",
                  " 10.53.0.5 (unknown): TCP dead but UDP OK"])),
    ([SLOW, GOOD], [], [("Pass", [])] * 2,
     ("Warning", [NOT_ALL_GOOD, " 10.53.0.1 (ns.corp.test): OK", " 10.53.1.1 (unknown): marginal",
                  ONE_GOOD])),
    ([SLOW, GOOD], ["-T", "5"], [("Pass", [])] * 2, ("Pass", [])),
    ([CACHING], [], [("Warning", [NO_ANSWER])],
     ("Failed", [NONE_GOOD, " 10.53.1.2 (unknown): dead"])),
    ([CACHING, GOOD], ["-r"], [("Pass", [])] * 2, ("Pass", [])),
    ([GOOD, "fd00::53"], [], [("Pass", []), ("Warning", [NO_ANSWER, IPV6])],
     ("Warning", [NOT_ALL_GOOD, " 10.53.0.1 (ns.corp.test): OK", " fd00::53 (unknown): dead",
                  ONE_GOOD])),
    ([GOOD, GOOD], [], [("Pass", [])] * 2, ("Warning", [ONE_SERVER, ONE_GOOD])),
]


class Net(unittest.TestCase):
    maxDiff = None

    def test_each_fault_of_a_dns_server_has_its_verdict(self):
        with concurrent.futures.ThreadPoolExecutor(len(DNS_CASES)) as pool:
            runs = [pool.submit(run, case[0], *case[1]) for case in DNS_CASES]
        for (servers, options, probes, check), done in zip(DNS_CASES, runs):
            code, tests = done.result()
            told = [(name, verdict, [line for line in lines
                                     if line in HEADLINES or line.startswith(" ")])
                    for name, verdict, lines in tests]
            expected = [("NSHOSTS", "Pass", [])] + [("DNSPROBE", *probe) for probe in probes]
            expected.append(("DNSCHECK", *check))
            if "-r" in options:
                expected[0] = ("NSHOSTS", "Warning", [RECURSIVE])
            if check[0] != "Failed":
                expected.append(("WHATSSH", "Note", []))
            with self.subTest(servers=servers, options=options):
                self.assertEqual(told, expected)
                verdicts = {verdict for _, verdict, _ in expected}
                self.assertEqual(code, 3 if "Failed" in verdicts else 2 if "Warning" in verdicts
                                 else 0)

    def test_openssh_is_looked_at(self):
        subprocess.run("mkdir -p /run/sshd; ssh-keygen -A >/dev/null; /usr/sbin/sshd", shell=True,
                       check=True)
        try:
            code, tests = run([GOOD, GOOD2])
        finally:
            # The next test needs the port.
            subprocess.run("pkill -x sshd; while pgrep -x sshd -r D,R,S; do sleep 0.1; done",
                           shell=True, stdout=subprocess.DEVNULL, timeout=60)
        self.assertEqual(code, 0)
        self.assertEqual([test[:2] for test in tests[-2:]], [("WHATSSH", "Pass"), ("SSH", "Note")])
        self.assertRegex(tests[-1][2][0], r"^You are running OpenSSH_[0-9].*\.$")

    def test_other_ssh_server_is_quoted(self):
        with socket.create_server(("127.0.0.1", 22)) as server:
            def greet():
                with server.accept()[0] as client:
                    client.sendall(b"SSH-2.0-\x1b[2JOther_%s\r\nmore")
            threading.Thread(target=greet).start()
            code, tests = run([GOOD, GOOD2])
        self.assertEqual(code, 2)
        self.assertEqual(tests[-1][:2], ("WHATSSH", "Warning"))
        self.assertEqual(tests[-1][2][1], r"It says it is SSH-2.0-\1b[2JOther_%s.")


if __name__ == "__main__":
    unittest.main()
