#!/usr/bin/env python3
"""Every audit record reaches the daemon once, whole and in order, whatever happens in between."""

import os
import random
import re
import select
import shutil
import signal
import socket
import struct
import subprocess
import threading
import time
import unittest

SLUICER = os.environ["BUILD"] + "/sluicer/sluicer"
EVENTS = "/var/velmorta/event"
CONFIGURATION = "/etc/velmorta/velmorta.conf"
ROOM = 8970


def record(number, text=None):
    """A record as it should arrive."""
    text = b"audit(%d): " % number + b"x" * (number * 37 % 900) if text is None else text
    return struct.pack("=IIII", number % 2, 16, 1000 + number, len(text)) + text


def block(sent):
    """The same as the audit dispatcher writes it."""
    return sent.ljust(16 + ROOM, b"\0")


def records(stream):
    """Splits what came over one connection. A rest that is no whole record stays as the last one."""
    found = []
    while stream:
        length = 16 + struct.unpack_from("=I", stream, 12)[0] if len(stream) >= 16 else len(stream)
        found.append(stream[:length])
        stream = stream[length:]
    return found


class Daemon:
    """The audit daemon's event socket. Takes one connection after the other."""

    def __init__(self, delay=0):
        self.delay, self.received, self.connections = delay, [], 0
        self.listener = socket.socket(socket.AF_UNIX)
        self.listener.bind(EVENTS)
        self.listener.listen(1)
        self.connection = None
        self.thread = threading.Thread(target=self.run, daemon=True)
        self.thread.start()

    def run(self):
        while True:
            try:
                self.connection = self.listener.accept()[0]
            except OSError:
                return
            time.sleep(self.delay)
            self.connections += 1
            stream = b""
            while piece := self.connection.recv(1 << 20):
                stream += piece
                # Shown at once, for those who wait for it.
                self.open = records(stream)
            self.received += records(stream)
            self.open = []
            self.connection.close()

    open = []

    def wait_for(self, count):
        until = time.monotonic() + 20
        while len(self.received + self.open) < count and time.monotonic() < until:
            time.sleep(0.005)

    def stop(self):
        os.unlink(EVENTS)
        self.listener.shutdown(socket.SHUT_RDWR)
        self.thread.join()
        self.listener.close()
        return self.received


class SystemLog:
    def __init__(self):
        self.socket = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
        self.socket.bind("/dev/log")
        self.lines = []
        threading.Thread(target=self.run, daemon=True).start()

    def run(self):
        while True:
            self.lines.append(self.socket.recv(1 << 16).decode())

    def find(self, text, wait=5):
        """The lines with that text, which may take a moment to come."""
        until = time.monotonic() + wait
        while not (found := [line for line in self.lines if text in line]):
            if time.monotonic() >= until:
                break
            time.sleep(0.01)
        return found


class SluicerTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.log = SystemLog()

    def setUp(self):
        for file in (EVENTS, CONFIGURATION):
            os.makedirs(os.path.dirname(file), exist_ok=True)
            if os.path.exists(file):
                os.unlink(file)
        self.configure("log: info\n")
        self.log.lines.clear()

    def configure(self, text, mode=0o644):
        with open(CONFIGURATION, "w") as file:
            file.write(text)
        os.chmod(CONFIGURATION, mode)

    def start(self, **environment):
        self.sluicer = subprocess.Popen(SLUICER, stdin=subprocess.PIPE, bufsize=0,
                                        env=os.environ | environment)
        self.addCleanup(self.sluicer.wait)
        self.addCleanup(self.sluicer.kill)
        self.input = self.sluicer.stdin
        self.addCleanup(self.input.close)
        # Before it listens to signals they would end it.
        with open(f"/proc/{self.sluicer.pid}/status") as status:
            while not int(re.search(r"SigCgt:\s*(\w+)", status.read())[1], 16) >> 11 & 1:
                self.assertIsNone(self.sluicer.poll())
                time.sleep(0.001)
                status.seek(0)

    def counters(self):
        known = len(self.log.find("Events received", 0))
        self.sluicer.send_signal(signal.SIGUSR1)
        while len(lines := self.log.find("Events received")) == known:
            self.assertIsNone(self.sluicer.poll())
        line = lines[-1]
        return [int(number) for number in re.findall(r": (\d+)", line[line.index("Events"):])]

    def finish(self):
        self.input.close()
        self.assertEqual(self.sluicer.wait(10), 0)

    def test_pieces_and_signals(self):
        """The dispatcher writes in pieces, and signals come at any moment."""
        daemon = Daemon()
        self.start()
        sent = [record(number) for number in range(1500)]
        sent.append(record(0, b"x" * ROOM))
        sent.append(record(1, b""))
        rest = b"".join(map(block, sent))
        chance = random.Random(1)
        while rest:
            length = chance.choice((1, 15, 16, 4096, 8985, 8986, 30000))
            self.input.write(rest[:length])
            rest = rest[length:]
            if chance.random() < 0.2:
                self.sluicer.send_signal(
                    chance.choice((signal.SIGHUP, signal.SIGUSR1, signal.SIGUSR2)))
        self.finish()
        self.assertEqual(daemon.stop(), sent)
        self.assertGreater(daemon.connections, 5, "SIGHUP takes a new connection")

    def test_slow_daemon(self):
        """A daemon that is busy holds the records up, and loses none."""
        daemon = Daemon(delay=1.5)
        self.start()
        sent = [record(number) for number in range(4000)]
        for each in sent:
            self.input.write(block(each))
        self.finish()
        self.assertEqual(daemon.stop(), sent)

    def test_absent_daemon(self):
        """Its absence costs the records of that time and is told once a minute."""
        # Twenty seconds pass in one, so that the test needn't wait for a minute.
        self.start(LD_PRELOAD="/usr/$LIB/faketime/libfaketime.so.1", FAKETIME="+0 x20")
        message = "INFO: Cannot connect to Sentrel daemon. Try again later. (error=2: No such file"
        for _ in range(50):
            self.input.write(block(record(1)))
        self.assertEqual(self.counters(), [50, 0, 50])
        time.sleep(3.2)
        for _ in range(50):
            self.input.write(block(record(1)))
        self.assertEqual(self.counters(), [100, 0, 100])
        daemon = Daemon()
        sent = [record(number) for number in range(50)]
        for each in sent:
            self.input.write(block(each))
        self.assertEqual(self.counters(), [150, 0, 100])
        self.finish()
        self.assertEqual(daemon.stop(), sent, "as soon as it is back")
        self.assertEqual(len(self.log.find(message)), 2)

    def test_daemon_that_starts_anew(self):
        self.start()
        daemon = Daemon()
        self.input.write(block(record(1)))
        daemon.wait_for(1)
        daemon.connection.shutdown(socket.SHUT_RDWR)
        self.input.write(block(record(2)))
        daemon.wait_for(2)
        self.finish()
        self.assertEqual(daemon.stop(), [record(1), record(2)])
        self.assertEqual(daemon.connections, 2)

    def test_daemon_that_is_away_for_a_moment(self):
        # The clock of sluicer crawls, so that the moment is short for it on any machine.
        self.start(LD_PRELOAD="/usr/$LIB/faketime/libfaketime.so.1", FAKETIME="+0 x0.1")
        for first in (0, 5):
            sent = [record(number) for number in range(first, first + 5)]
            for each in sent:
                self.input.write(block(each))
            time.sleep(0.3)
            daemon = Daemon()
            daemon.wait_for(5)
            self.assertEqual(daemon.open, sent)
            daemon.connection.shutdown(socket.SHUT_RDWR)
            daemon.stop()

    def test_hang_up_while_idle(self):
        daemon = Daemon()
        self.start()
        for number in range(3):
            self.input.write(block(record(number)))
            daemon.wait_for(number + 1)
            self.assertEqual(daemon.connections, number + 1)
            time.sleep(0.05)
            self.sluicer.send_signal(signal.SIGHUP)

    def test_strange_records(self):
        daemon = Daemon()
        self.start()
        cases = ((2, 16, 5, "Protocol version (2) not supported"),
                 (1, 20, 5, "Header size (20) not match"),
                 (1, 16, ROOM + 1, "Data size (8971) exceeds limit (8970)"))
        for version, header, size, message in cases:
            self.input.write(block(struct.pack("=IIII", version, header, 1, size)))
            self.assertTrue(self.log.find(message), message)
        self.input.write(block(record(1)))
        self.assertEqual(self.counters(), [1, 3, 0])
        self.finish()
        self.assertEqual(daemon.stop(), [record(1)])
        self.assertTrue(self.log.find("ERROR: Error in waiting event from OS. Please check if "
                                      "libaudit is installed properly. Error: 0(Success)"))

    def test_being_stopped(self):
        """What was written before still goes through."""
        daemon = Daemon()
        self.start()
        self.input.write(block(record(0)))
        daemon.wait_for(1)
        self.sluicer.send_signal(signal.SIGSTOP)
        for number in range(1, 7):
            self.input.write(block(record(number)))
        self.sluicer.send_signal(signal.SIGTERM)
        self.sluicer.send_signal(signal.SIGCONT)
        self.assertEqual(self.sluicer.wait(5), 0)
        self.assertEqual(daemon.stop(), [record(number) for number in range(7)])

    def test_being_stopped_before_a_daemon_that_hangs(self):
        listener = socket.socket(socket.AF_UNIX)
        listener.bind(EVENTS)
        listener.listen(1)
        self.addCleanup(listener.close)
        self.start()
        os.set_blocking(self.input.fileno(), False)
        last, rest, begun = time.monotonic(), b"", 0
        while time.monotonic() < last + 0.3:
            rest = rest or block(record(1))
            if written := self.input.write(rest):
                begun += len(rest) == 16 + ROOM
                last, rest = time.monotonic(), rest[written:]
        self.sluicer.terminate()
        self.assertEqual(self.sluicer.wait(10), 0)
        arrived = 0
        while select.select([listener], [], [], 0)[0]:
            with listener.accept()[0] as connection:
                arrived += records(connection.recv(1 << 24, socket.MSG_WAITALL)).count(record(1))
        self.assertTrue(self.log.find(f"WARNING: {begun - arrived} events could not be passed on"),
                        self.log.lines)

    def test_configuration(self):
        self.configure("log: error\n")
        self.start()
        self.configure("log: debug\n", 0o666)
        self.sluicer.send_signal(signal.SIGUSR2)
        self.assertTrue(self.log.find("WARNING: /etc/velmorta/velmorta.conf is ignored"))
        self.assertFalse(self.log.find("starting", 0.1), "the level was too high")
        self.finish()
        self.assertTrue(self.log.find("INFO: Velmorta Event Dispatcher exiting..."), "the default")
        self.assertRegex(self.log.lines[-1], r"^<38>\w{3} [ \d]\d [\d:]+ sluicer\[\d+\]: INFO: ")

    def test_other_users(self):
        shutil.copy(SLUICER, "/tmp/sluicer")
        self.assertEqual(subprocess.run("/tmp/sluicer", user=65534).returncode, 4)


if __name__ == "__main__":
    unittest.main()
