#!/usr/bin/python3
"""Ordinary users run the installed cardrig with a software card against the live domain."""

import contextlib
import fcntl
import os
import pathlib
import pty
import shutil
import socket
import subprocess
import threading
import unittest

from card_host import (ANN, BOB, CARDRIG, CY, DIRECTORY, MALLORY, issue_card, on_controller,
                       pki, reset_host, run_as, set_up, start_kdc, write)

POLICY = ("/var/velmorix/reg/machine/software/policies/velmora/unixsettings/security/"
          "rhelcertrevocationcheck/Registry.pol")
FLAGS = pathlib.Path("/var/velmora/tmp")


def setUpModule():
    set_up()
    issue_card("ann", "ann@corp.test")
    issue_card("bob")
    issue_card("cy")
    issue_card("cooper", "cy.cooper@corp.test")
    issue_card("eve", "eve@corp.test")
    issue_card("plain", "ann@corp.test", usage="extendedKeyUsage=clientAuth")
    issue_card("expired", "ann@corp.test", days=-1)
    issue_card("forged", "ann@corp.test", authority="stranger")


def offline():
    write("/var/velmorix/standin_directory", DIRECTORY + "category=Outage\n")


def revoked(style=None):
    pki("list", "ca", 5, "ann")
    if style:
        write(POLICY, f"CRLStyle;1;12;{style}\n")


def both(*steps):
    return lambda: [step() for step in steps]


def set_account(name, attribute, value):
    on_controller(f"""/usr/bin/python3 - <<END
from samba.auth import system_session
from samba.param import LoadParm
from samba.samdb import SamDB
sam = SamDB("/mnt/private/sam.ldb", session_info=system_session(), lp=LoadParm("/mnt/etc/smb.conf"))
sam.modify_ldif("dn: CN={name},OU=Staff,DC=corp,DC=test\\\\nchangetype: modify\\\\n"
                "replace: {attribute}\\\\n{attribute}: {value}\\\\n")
END""")


def spoil_first_ticket(listener):
    """Relays to the KDC until a reply has a ticket, and makes that reply undecipherable."""
    def receive(connection):
        length = connection.recv(4, socket.MSG_WAITALL)
        return length + connection.recv(int.from_bytes(length, "big"), socket.MSG_WAITALL)

    has_ticket = False
    while not has_ticket:
        with listener.accept()[0] as client, socket.create_connection(("10.77.0.1", 88)) as kdc:
            if not (request := receive(client)):
                continue  # a probe of the port
            kdc.sendall(request)
            reply = bytearray(receive(kdc))
            has_ticket = reply[4] == 0x6b  # AS-REP
            if has_ticket:
                reply[-1] ^= 1
                subprocess.run(["nft", "delete table ip spoil"], check=True)
            client.sendall(reply)


class Cardrig(unittest.TestCase):
    card = None

    def setUp(self):
        reset_host()

    def insert(self, card):
        if card != Cardrig.card:
            pki("card", *card.split())
        Cardrig.card = card

    def expect(self, status, text, *arguments, user=ANN, **options):
        done = run_as(user, CARDRIG, *arguments, **options)
        self.assertEqual(done.returncode, status, done.stdout + done.stderr)
        self.assertIn(text, done.stdout + done.stderr)
        return done

    def assert_nobody_logged_on(self):
        self.assertEqual([*pathlib.Path("/tmp").glob("krb5cc_*"), *FLAGS.glob("vxq-*")], [])

    def test_logons(self):
        cases = (("one:ann", "-k", ANN, "ann\nann", "ann"),
                 ("one:ann", "--pkinit -K", ANN, "ann\nann", "ann"),
                 ("one:plain", "-E -k", ANN, "ann\nann", "ann"),
                 ("one: one:plain one:eve one:expired one:cooper", "-k", CY, "cooper\ncy.cooper", "cy"),
                 ("one:ann one:cy", "-a cooper", CY, "cooper\n", "cy"))
        for card, arguments, user, output, account in cases:
            with self.subTest(card=card, arguments=arguments):
                reset_host()
                self.insert(card)
                self.assertEqual(self.expect(0, "", *arguments.split(), user=user).stdout, output)
                self.assertIn(f"Default principal: {account}@CORP.TEST", run_as(user, "klist").stdout)
                self.assertEqual(run_as(user, "kvno", "host/host1.corp.test").returncode, 0)
                flag = FLAGS / ("vxq-" + output.split()[0])
                self.assertEqual((flag.read_text(), flag.stat().st_uid), (account, 0))

    def test_refusals(self):
        invalid = "Login certificate in keychain  is not valid: "
        no_match = "Could not find any matching certificate(s)"
        refused = "krb5_get_init_creds_pkinit failed"
        cases = (
            ("one:plain", "-k", None, 254, "Exception during pkinit: \nNo login certificate found"),
            ("one:eve", "-k", None, 254, "No AD user found in keychain"),
            ("one:expired", "-k", None, 254, invalid + "certificate has expired"),
            ("one:forged", "-k", None, 254, invalid + "unable to get local issuer"),
            ("one:forged", "-k", offline, 254, invalid + "unable to get local issuer"),
            ("two:ann", "-k", None, 248, refused),
            ("two:ann", "-k", offline, 248, "key does not belong to its certificate"),
            ("one:bob", "-a bob", None, 248, refused),  # the KDC doesn't know this mapping
            ("one:cy", "-a cy", None, 248, "Could not find user cy"),  # no Unix name
            ("one:cy", "-a bob", None, 248, no_match),
            ("one:cy", "-a bob", offline, 248, no_match),
            ("one:cy", "-a nobody", None, 248, f"Could not find AD user with uid {ANN}"),
            ("one:cy", "-a cooper", lambda: os.unlink("/var/velmorix/standin_directory"), 2,
             "Could not open VXQ session"),
            ("one:ann", "-k", lambda: revoked("Require"), 254, invalid + "Revoked by CRL"),
            ("one:ann", "-k", lambda: write(POLICY, "CRLStyle;1;1;Require"), 254, "CRL check failed"),
            ("one:ann", "-k", both(revoked, offline), 248, "Revoked certificate - rejecting login"),
            ("one:ann", "-k", lambda: write("/etc/pam.d/password-auth", "auth sufficient pam_velmorix.so"),
             113, "Cannot determine Velmora Smart Card status."),
            ("one:ann", "-k", both(lambda: write("/etc/pam.d/smartcard-auth", ""),
                                   lambda: write("/etc/pam.d/password-auth", "auth sufficient pam_velmorix.so")),
             112, "Velmora Smart Card support is disabled.\n"),
            ("one:ann", "-k", lambda: write("/usr/bin/rpm", "#!/bin/sh\n[ $4 != opensc ] && echo 4.0.0", 0o755),
             255, "Package opensc does not exist\n\nRequired packages:\nnss-tools-3.11.9\n"),
            ("one:ann", "-a", None, 0, ""),
            ("one:ann", "-E", None, 255, "usage: cardrig"),
            ("one:ann", "-e", None, 255, "usage: cardrig"),
            *(("one:ann", arguments, None, 255, "Must specify only one option.")
              for arguments in ("-k -a x", "-k -k", "-K -k", "-E -k -K", "-k -K -E")),
        )
        for card, arguments, prepare, status, text in cases:
            with self.subTest(card=card, arguments=arguments, text=text):
                reset_host()
                self.insert(card)
                if prepare:
                    prepare()
                done = self.expect(status, text, *arguments.split())
                self.assertNotRegex(done.stdout, "^(ann|bob|cooper)\n")
                self.assert_nobody_logged_on()

    def test_offline(self):
        offline()
        self.insert("one:ann one:cy")
        self.assertEqual(self.expect(0, "", "-k").stdout, "ann\nann")
        self.assertEqual(self.expect(2, "Local challenge / response succeeded.", "-a", "cooper").stdout,
                         "cooper\n")
        revoked("None")
        self.expect(0, "ann\nann", "-k")
        self.assert_nobody_logged_on()

    def test_expired_password(self):
        self.insert("one:ann")
        set_account("ann", "pwdLastSet", 0)
        self.addCleanup(set_account, "ann", "pwdLastSet", -1)
        self.expect(3, "krb5_get_init_creds_pkinit failed: Password has expired", "-k")

    def test_the_kdc_must_prove_itself(self):
        self.insert("one:ann")
        self.addCleanup(start_kdc)
        start_kdc(authority="stranger")
        self.expect(248, "krb5_get_init_creds_pkinit failed", "-k")
        start_kdc(usage="extendedKeyUsage=serverAuth")
        self.expect(248, "krb5_get_init_creds_pkinit failed", "-k", "-K")
        self.assert_nobody_logged_on()
        self.expect(0, "ann\nann", "-k")

    def test_the_caller_names_no_kdc(self):
        self.insert("one:ann")
        self.addCleanup(start_kdc)
        start_kdc(name="ws7.corp.test", usage="extendedKeyUsage=serverAuth")
        with open("/etc/hosts", "a") as hosts:
            hosts.write("10.77.0.1 ws7.corp.test\n")
        run_as(ANN, "sh", "-c", f"mkdir -m 700 /tmp/velmorix-{ANN};"
                                f"echo ws7.corp.test >/tmp/velmorix-{ANN}/kset.dc.corp.test")
        self.expect(248, "krb5_get_init_creds_pkinit failed", "-k")
        self.assert_nobody_logged_on()

    def test_stray_files_among_the_authorities(self):
        self.insert("one:ann")
        authorities = pathlib.Path("/etc/pam_pkcs11/cacerts")
        (authorities / "01234567.0").symlink_to("removed.pem")
        write(authorities / "closed.pem", (authorities / "ca.pem").read_text(), 0o600)
        write(authorities / "cut.pem", (authorities / "ca.pem").read_text()[:500])
        self.expect(0, "ann\nann", "-k")

    def test_a_reply_that_cannot_be_deciphered_is_asked_for_again(self):
        self.insert("one:ann")
        with socket.create_server(("127.0.0.1", 1088)) as listener:
            # The second chain keeps connections translated when the first one is gone.
            subprocess.run(["nft", f"""
                table ip spoil {{ chain out {{ type nat hook output priority -100;
                    meta skuid {ANN} tcp dport 88 redirect to :1088; }}; }}
                table ip keep {{ chain out {{ type nat hook output priority -99;
                    tcp dport 1 redirect; }}; }}"""], check=True)
            self.addCleanup(subprocess.run, ["nft", "flush ruleset"])
            relay = threading.Thread(target=spoil_first_ticket, args=[listener], daemon=True)
            relay.start()
            self.expect(0, "ann\nann", "-k")
            relay.join(10)
            self.assertFalse(relay.is_alive(), "no reply was spoilt")

    def test_the_module_runs_without_root_and_gets_the_pin_once(self):
        self.insert("one:ann")
        shutil.copy(os.environ["BUILD"] + "/cardrig/libcard_watcher.so", "/usr/lib64/watcher.so")
        write("/etc/velmorix/velmorix.conf", "rhel.smartcard.pkcs11.module: /usr/lib64/watcher.so\n")
        loaded = f"loaded by {ANN} {ANN} {ANN} with PATH=/usr/sbin:/usr/bin:/sbin:/bin\nEnter PIN: "
        hostile = {name: "/tmp/planted" for name in (
            "SOFTHSM2_CONF", "KRB5_CONFIG", "KRB5CCNAME", "KRB5_TRACE", "OPENSSL_CONF", "TERM", "PATH",
            "STANDIN_DIRECTORY", "LIB", "TMPDIR", "LANG")}
        self.assertEqual(self.expect(0, "ann", "-k", environment=hostile).stderr, loaded + "C_Login\n")
        self.assertFalse(os.path.exists("/tmp/planted"))
        failed = "Exception during pkinit: \ninit failed\n"
        self.assertEqual(self.expect(254, "", "-k", pin="000000\n").stderr, loaded + "C_Login\n" + failed)
        self.assertEqual(self.expect(254, "", "-k", pin="").stderr, loaded + failed)
        os.chmod("/usr/lib64/watcher.so", 0o775)
        self.assertEqual(self.expect(254, "", "-k").stderr, failed)

    def test_the_pin_comes_from_the_terminal(self):
        self.insert("one:ann")
        write("/tmp/data", "000000\n")
        process, terminal = pty.fork()
        if process == 0:
            os.setgroups([])
            os.setresgid(ANN, ANN, ANN)
            os.setresuid(ANN, ANN, ANN)
            os.execl("/bin/sh", "sh", "-c", f"{CARDRIG} -k </tmp/data")
        shown = b""
        while not shown.endswith(b"PIN: "):
            shown += os.read(terminal, 100)
        os.write(terminal, b"123456\n")
        self.assertEqual(os.waitstatus_to_exitcode(os.waitpid(process, 0)[1]), 0)

    def test_the_log_names_the_file_that_is_wrong(self):
        write("/etc/velmorix/velmorix.conf", "log: DEBUG\n")
        write("/etc/pam.d/password-auth", "auth sufficient pam_velmorix.so")
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM | socket.SOCK_NONBLOCK) as log:
            log.bind("/dev/log")
            self.addCleanup(os.unlink, "/dev/log")
            os.chmod("/dev/log", 0o666)
            self.expect(113, "Cannot determine", "-k")
            records = b""
            with contextlib.suppress(BlockingIOError):
                while True:
                    records += log.recv(10000)
        self.assertIn(b"doStatus() on [/etc/pam.d/password-auth]: 112", records)

    def test_planted_files(self):
        self.insert("one:ann")
        cache = f"/tmp/krb5cc_{ANN}"
        run_as(MALLORY, "sh", "-c", f"touch /tmp/brindlet.lock {cache}; chmod 666 {cache}")
        self.expect(248, "krb5_cc_store_cred() failed", "-k")
        self.assertEqual(os.path.getsize(cache), 0)
        os.unlink(cache)

        write("/etc/precious", "precious")
        for planter, status in ((MALLORY, 248), (BOB, 0)):
            run_as(planter, "ln", "-s", "/etc/precious", cache)
            self.expect(status, "", "-k", user=BOB)
            self.assertEqual(pathlib.Path("/etc/precious").read_text(), "precious")
            owner = os.lstat(cache)
            os.unlink(cache)
        self.assertEqual((owner.st_uid, owner.st_gid, owner.st_mode), (ANN, 20001, 0o100600))

    def test_lowered_limits(self):
        self.insert("one:ann")
        revoked("Require")
        for limit in ("--nofile=12", "--fsize=100"):
            done = run_as(ANN, "prlimit", limit, CARDRIG, "-k")
            self.assertEqual(done.returncode, 248, limit)
            self.assertIn("is too low", done.stderr)
            self.assert_nobody_logged_on()
        reset_host()
        self.assertEqual(run_as(ANN, "prlimit", "--fsize=10000000", CARDRIG, "-k").stdout, "ann\nann")

    def test_lock_and_root(self):
        self.insert("one:ann")
        self.expect(0, "ann", "-k")
        lock = FLAGS / "brindlet.lock"
        self.assertNotEqual(run_as(MALLORY, "flock", lock, "true").returncode, 0)
        with open(lock) as held:
            fcntl.flock(held, fcntl.LOCK_EX)
            self.expect(251, "", "-k")
        lock.unlink()
        lock.symlink_to("/etc/new")
        self.addCleanup(lock.unlink)
        self.expect(252, "", "-k")
        shutil.copyfile(CARDRIG, "/tmp/cardrig")
        os.chmod("/tmp/cardrig", 0o755)
        self.assertEqual(run_as(ANN, "/tmp/cardrig", "-k").returncode, 247)

    def test_root_starts_the_download_of_the_list(self):
        self.insert("one:ann")
        os.mkfifo("/tmp/fetched")
        write("/usr/share/velmorix/sbin/get_crl", '#!/bin/sh\n{ cat "$1"; echo "[$2] $3"; } >/tmp/fetched', 0o755)
        self.addCleanup(os.unlink, "/usr/share/velmorix/sbin/get_crl")
        self.expect(0, "ann", "-k", user=0)
        self.assertEqual(pathlib.Path("/tmp/fetched").read_text(),
                         pathlib.Path("/var/tmp/pki/ann.pem").read_text() + "[] 1\n")


if __name__ == "__main__":
    unittest.main()
