#!/usr/bin/python3
"""Sets the joined sample host up for smart cards. Run as a program, it shows a logon."""

import os
import pathlib
import re
import shutil
import subprocess

BUILD, SOURCE = pathlib.Path(os.environ["BUILD"]), pathlib.Path(os.environ["SOURCE"])
CARDRIG = "/opt/velmora/bin/cardrig"
MODULE = "/usr/lib/softhsm/libsofthsm2.so"
ANN, BOB, CY, MALLORY = 10001, 10002, 10003, 4711

CARD_USAGE = "extendedKeyUsage=clientAuth,1.3.6.1.4.1.311.20.2.2"
KDC_USAGE = "extendedKeyUsage=1.3.6.1.5.2.3.5,serverAuth"

# What the stand-ins of the agent's libraries know.
DIRECTORY = f"""\
category=Person;_UnixName=ann;sAMAccountName=ann;userPrincipalName=ann@corp.test;_Uid={ANN};_Gid=20001
category=Person;_UnixName=bob;sAMAccountName=bob;userPrincipalName=bob@corp.test;_Uid={BOB};_Gid=20001;\
altSecurityIdentities=X509:<I>DC=test,CN=ca<S>DC=test,CN=bob
category=Person;_UnixName=cooper;sAMAccountName=cy;userPrincipalName=cy.cooper@corp.test;_Uid={CY};\
_Gid=20001;altSecurityIdentities=X509:<S>CN=other;altSecurityIdentities=X509:<I>DC=test,CN=ca<S>DC=test,CN=cy
category=Person;sAMAccountName=eve;userPrincipalName=eve@corp.test
"""

# The PAM rules of a later release, as the page prints them.
SMARTCARD_AUTH, PASSWORD_AUTH = re.findall(
    r"^```\n(auth.*?)^```", (SOURCE / "docs/cardrig.md").read_text(), re.MULTILINE | re.DOTALL)


def write(path, text, mode=0o644):
    path = pathlib.Path(path)
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_text(text)
    path.chmod(mode)


def pki(*arguments):
    subprocess.run([SOURCE / "tests/card-pki", *map(str, arguments)], check=True)


def issue_card(name, upn=None, authority="ca", days=10, usage=CARD_USAGE):
    pki("issue", name, authority, "one", f"/DC=test/CN={name}", days, usage,
        "keyUsage=digitalSignature,keyEncipherment",
        *([f"subjectAltName=otherName:1.3.6.1.4.1.311.20.2.3;UTF8:{upn}"] if upn else []))


def on_controller(script, controller="dc1"):
    subprocess.run([*os.environ[f"ON_{controller.upper()}"].split(), "bash", "-ec", script], check=True)


def start_kdc(controller="dc1", authority="ca", usage=KDC_USAGE, name=None):
    """Starts the controller anew, with a certificate from that authority for that host name."""
    name = name or f"{controller}.corp.test"
    pki("issue", controller, authority, "two", f"/CN={name}", 10, usage,
        "keyUsage=digitalSignature,keyEncipherment", f"subjectAltName=DNS:{name}")
    on_controller("""
pkill -x samba
# On a busy machine, its tasks still listen for a moment after it has ended.
while pgrep -x samba || pgrep -f '^samba: task'; do sleep 0.02; done >/dev/null
setsid samba $SAMBA_OPTIONS </dev/null >/dev/null 2>&1 &
for port in 53 88 389; do
  until (exec 3<>/dev/tcp/127.0.0.1/$port) 2>/dev/null; do sleep 0.02; done
done""", controller)


def reset_host():
    """All that a test may have changed."""
    write("/etc/pam.d/smartcard-auth", SMARTCARD_AUTH)
    write("/etc/pam.d/password-auth", PASSWORD_AUTH)
    write("/usr/bin/rpm", "#!/bin/sh\necho 3.90.0\n", 0o755)
    write("/etc/velmorix/velmorix.conf", "rhel.smartcard.pkcs11.module: /usr/$LIB/card.so\n")
    write("/var/velmorix/standin_directory", DIRECTORY)
    shutil.rmtree("/var/velmorix/reg", ignore_errors=True)
    for pattern in ("tmp/krb5cc_*", "var/velmora/tmp/vxq-*", "etc/pam_pkcs11/crls/*"):
        for path in pathlib.Path("/").glob(pattern):
            path.unlink()


def set_up(*controllers):
    subprocess.run([SOURCE / "tests/install-product", "/opt/velmora"], check=True)
    for library in ("libquern.so", "libskein.so"):
        shutil.copy(BUILD / "partners/standins" / library, "/opt/velmora/lib64")
    os.makedirs("/usr/lib64/pkcs11", exist_ok=True)
    os.symlink(MODULE, "/usr/lib64/pkcs11/libvelmorapkcs11.so")
    os.symlink(MODULE, "/usr/lib64/card.so")
    pki("init")
    # The sample domain's KDC takes mappings from a file of its own, with the subject reversed.
    write("/var/tmp/pki/mappings", "cy@CORP.TEST:CN=cy,DC=test\n")
    for controller in controllers or ["dc1"]:
        on_controller(f"""cat >>/etc/krb5.conf <<END
[kdc]
  enable-pkinit = yes
  pkinit_identity = FILE:/var/tmp/pki/{controller}.pem,/var/tmp/pki/two.key
  pkinit_anchors = FILE:/var/tmp/pki/ca.pem
  pkinit_mappings_file = /var/tmp/pki/mappings
END""", controller)
        start_kdc(controller)
    reset_host()


def run_as(user, *command, pin="123456\n", environment=None):
    # Without a terminal, the PIN is read from standard input.
    return subprocess.run(command, user=user, group=user, extra_groups=[], input=pin, text=True,
                          capture_output=True, errors="replace", cwd="/", start_new_session=True,
                          env={"PATH": "/usr/bin:/bin"} | (environment or {}))


if __name__ == "__main__":
    set_up()
    issue_card("ann", "ann@corp.test")
    pki("card", "one:ann")
    for shown in ([CARDRIG, "-k"], ["klist"]):
        done = run_as(ANN, *shown)
        print("ann$", *shown)
        # The prompt comes first, and a terminal would show the user's Enter.
        print(f"{done.stderr}\n{done.stdout}".strip("\n"))
        done.check_returncode()
