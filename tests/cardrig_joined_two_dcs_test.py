#!/usr/bin/python3
"""Users log on with a card where the domain has two controllers: dc1 near the host, dc2 elsewhere."""

import socket
import subprocess
import threading
import time
import unittest

from card_host import ANN, CARDRIG, issue_card, pki, reset_host, run_as, set_up

DC1, DC2 = "10.77.0.1", "10.77.2.1"


def setUpModule():
    set_up("dc1", "dc2")
    issue_card("ann", "ann@corp.test")
    pki("card", "one:ann")


def serve(work, *arguments):
    threading.Thread(target=work, args=arguments, daemon=True).start()


def hang_up(listener):
    while True:
        listener.accept()[0].close()


def answer_late(near, request, client):
    """Passes a datagram on to dc2. The answer takes 0.25 s more."""
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as far:
        far.connect((DC2, 389))
        far.send(request)
        answer = far.recv(10000)
    time.sleep(0.25)
    near.sendto(answer, client)


def relay_pings(near):
    while True:
        serve(answer_late, near, *near.recvfrom(10000))


class TwoControllers(unittest.TestCase):
    def setUp(self):
        reset_host()
        self.addCleanup(subprocess.run, ["nft", "flush ruleset"])

    def test_only_the_controller_in_use_is_asked(self):
        # A busy machine's controller is slow, not dead.
        with open("/etc/velmorix/velmorix.conf", "a") as configuration:
            configuration.write("dc.deep.sweep.pattern: 10\n")
        subprocess.run(["nft", f"""
            table ip watch {{ counter asked {{ }}; chain out {{ type filter hook output priority 0;
                ip daddr {DC2} th dport != 53 counter name asked; }}; }}"""], check=True)
        for user in (ANN, 0):
            self.assertEqual(run_as(user, CARDRIG, "-k").stdout, "ann\nann")
            counted = subprocess.run(["nft", "list counter ip watch asked"], capture_output=True, text=True)
            self.assertIn("packets 0 bytes 0", counted.stdout)

    def test_failover_to_a_slow_controller(self):
        with socket.create_server(("127.0.0.1", 1088)) as kdc, \
                socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as ping:
            ping.bind(("127.0.0.1", 1389))
            subprocess.run(["nft", f"""
                table ip trouble {{ chain out {{ type nat hook output priority -100;
                    ip daddr {DC1} tcp dport 88 redirect to :1088;
                    meta skuid {ANN} ip daddr {DC2} udp dport 389 redirect to :1389; }}; }}"""], check=True)
            serve(hang_up, kdc)
            serve(relay_pings, ping)
            done = run_as(ANN, CARDRIG, "-k")
        self.assertEqual((done.returncode, done.stdout), (0, "ann\nann"), done.stderr)


if __name__ == "__main__":
    unittest.main()
