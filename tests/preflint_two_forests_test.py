#!/usr/bin/python3
"""What preflint says of a domain: of a healthy one, and of one with a single fault.

Every run has a host of its own on the domain's network, and the fault is there for that host only,
so that many of them go on side by side.
"""

import concurrent.futures
import ctypes
import dataclasses
import datetime
import os
import pathlib
import re
import subprocess
import time
import unittest

from preflint_report import read_report

PREFLINT = os.environ["BUILD"] + "/preflint/preflint"
PASSWORD = os.environ["DOMAIN_PASSWORD"]
FOLDER = pathlib.Path("/var/tmp/hosts")
CONTROLLERS = {name: os.environ["ON_" + name.upper()].split() for name in ("dc1", "dc2", "dc3")}
DC1, DC2, DC3, NOBODY = "10.77.0.1", "10.77.2.1", "10.77.4.1", "10.77.9.9"
# Two name servers that tell each host a story of its own.
NAMES = ["10.77.8.1", "10.77.8.2"]
# A sanitized program refuses to start behind a preloaded library unless it is told not to mind.
FAKETIME = ("ASAN_OPTIONS=$ASAN_OPTIONS:verify_asan_link_order=0 "
            "LD_PRELOAD=$(ls /usr/lib/*/faketime/libfaketime.so.1)")

# --- Findings, as the report has them ------------------------------------------------------------

PORTS = ["ldap(389)/udp", "ntp(123)/udp", "smb(445)/tcp", "kerb(88)/tcp", "kerb(88)/udp",
         "kpass(464)/tcp", "ldap(389)/tcp"]
HERE, BRANCH = "Default-First-Site-Name", "Branch"


def ports(host, address, *failed, kind="DC"):
    return ("ADPORT" if kind == "DC" else "GCPORT", f"Port scan of {kind} {host} {address}",
            "Warning", ["One or more ports failed to respond correctly. Either:",
                        f"  a) the {kind} with this IP address is offline",
                        "  b) a firewall is preventing access to a port",
                        "The following is a list of failed ports:",
                        *("   " + port for port in failed)])


def unresolved(host):
    return ("DADIR", "DNS lookup of DC " + host, "Warning",
            [f"Cannot resolve the IP address for {host}."])


def no_catalog(site):
    return ("ADGC", "Check Global Catalog servers", "Warning",
            [f'There is no GC in site "{site}".', "It is recommended that a GC exist in each site."])


def no_controller(domain="corp.test", more=()):
    return ("DCUP", "Check for operational DCs in " + domain, "Failed",
            ["No working domain controllers were found.", *more])


def site_dcs(verdict, *comments):
    return ("SITEUP", "Check DCs for corp.test in our site", verdict, list(comments))


def unknown_domain(domain):
    return ("ADDC", "Find domain controllers in DNS", "Failed",
            [f"Cannot find information for domain {domain} in DNS.", "Most likely causes are:",
             f" a) The domain name, {domain}, that you entered is wrong",
             " b) /etc/resolv.conf does not point to a DNS server that knows",
             "    about the domain", "Configured DNS servers are:", *NAMES_ARE_OK, "",
             "If you cannot resolve this issue then get the name of a Domain",
             f"Controller for {domain} and rerun preflint with the", "-s <server> option."])


def odd_name(*comments):
    return ("DOMNAME", "Check that the domain name is reasonable", "Warning", list(comments))


def name_servers(verdict, *comments):
    return ("DNSSYM", "Check DNS server symmetry", verdict, list(comments))


def no_site(*comments):
    return ("ADSITE", "Check that this machine's subnet is in a site known by AD", "Failed",
            ["This machine's subnet is not known by AD.", *comments])


def no_logon(reason):
    return ("TRUST", "Prepare binding for trust domains check", "Failed",
            ["Failed to authenticate to the domain.", reason])


def clocks(verdict, *comments):
    return ("ADSYNC", "Check domains all synchronized", verdict, list(comments))


def clock_off(minutes, kept=False):
    """`minutes` is what the host's clock lacks."""
    # The kernel tells whether somebody keeps the machine's clock. An agent that has corrected it
    # leaves this estimate of the error (a long at byte 32), and doesn't count.
    timex = ctypes.create_string_buffer(256)
    is_synchronized = ctypes.CDLL(None).adjtimex(timex) not in (-1, 5)
    kept = kept or is_synchronized and int.from_bytes(timex[32:40], "little") != 12347
    return ("TIME", "Check clock synchronization", "Failed" if kept else "Note",
            (["This system seems to be running NTP but its clock does not", "agree with AD."]
             if kept else ["This system's clock will be synchronized with AD when you join."]) +
            [f"{minutes:+} minutes"])


def with_difference(comments):
    """Puts the minutes between the two times in their place."""
    times = [re.fullmatch(r"(?:This system thinks the time is (.*),|AD thinks the time is (.*)\.)",
                          comment) for comment in comments[-2:]]
    if not times or not all(times):
        return comments
    here, there = (datetime.datetime.strptime(found[1] or found[2], "%a %b, %d %H:%M:%S %Z")
                   for found in times)
    return comments[:-2] + [f"{round((there - here).total_seconds() / 60):+} minutes"]


NAMES_ARE_OK = [f" {server} (unknown): OK" for server in NAMES]
CLOCK_MISSING = clocks("Warning", "One or more DCs failed to respond correctly. Either:",
                       "  a) the DC is offline", "  b) a firewall is preventing access to a DC")
NTP_SKIPPED = [("TIME", "Check clock synchronization", "Pass", ["NTP test is skipped."]),
               clocks("Pass", "NTP test is skipped.")]
SERVER_GIVEN = ("ADGC", "Check Global Catalog servers", "Note",
                ["Server is specified. GC check is skipped."])

# --- The faults ----------------------------------------------------------------------------------


def services(*hosts, catalogs=None, site=""):
    """The domain's service records."""
    catalogs = hosts if catalogs is None else catalogs
    return "".join(
        [f"_{service}._tcp{site} SRV 0 100 {port} {host}\n" for host in hosts
         for service, port in (("ldap", 389), ("kerberos", 88), ("kpasswd", 464))] +
        [f"_gc._tcp{site} SRV 0 100 3268 {host}\n" for host in catalogs])


@dataclasses.dataclass
class Case:
    fault: str
    findings: list
    # The check that ends the run.
    last: str = "ADSYNC"
    arguments: str = "corp.test"
    records: str = services("dc1")
    # Those of the second name server, when it has others.
    second: str = None
    # Rules of the packet filter on the controllers.
    dc1: tuple = ()
    dc2: tuple = ()
    dc3: tuple = ()
    network: str = "10.77.0"
    servers: tuple = tuple(NAMES)
    search: str = ""
    # Shell commands on the host, before preflint runs.
    before: str = ""


def closed(port):
    """One port of dc1 is closed, while dc2 works."""
    number, protocol = port.split("(")[1].split(")/")
    return Case(port, [ports("dc1.corp.test", DC1,
                             port + (" - timeout" if protocol == "udp" else " - refused")),
                       site_dcs("Failed", "No working domain controllers were found in this site.")]
                + ([CLOCK_MISSING] if "ntp" in port else []), records=services("dc1", "dc2"),
                dc1=(f"{protocol} dport {number} " +
                     ("drop" if protocol == "udp" else "reject with tcp reset"),))


UNTESTED_SITE = site_dcs("Warning", "No working domain controllers were found in this site.",
                         "Not all DCs of the site were tested. You can test them with -S.")
NO_SMB = "tcp dport 445 reject with tcp reset"
TRUSTS = f"-X -u administrator@corp.test -p {PASSWORD} corp.test"
# Controllers of other sites are farther away.
SLOW = "udp dport 389 udp length < 70 redirect to :1389"
HEALTHY = Case("none", [], servers=(DC1, DC2), dc2=(SLOW,))
NO_CATALOG = Case("a controller that is no catalog drops that port", [],
                  records=services("dc1", catalogs=["dc2"]), dc1=("tcp dport 3268 drop",))
CASES = [
    HEALTHY,
    NO_CATALOG,
    *map(closed, PORTS),
    Case("global catalog", [ports("dc1.corp.test", DC1, "gc(3268)/tcp - refused", kind="GC")],
         dc1=("tcp dport 3268 reject with tcp reset",)),
    Case("the only controller lacks a port",
         [ports("dc1.corp.test", DC1, "smb(445)/tcp - refused"), no_controller()], "DCUP",
         dc1=(NO_SMB,)),
    Case("the first controller lacks a port, and no other is asked",
         [ports("dc1.corp.test", DC1, "smb(445)/tcp - refused"),
          no_controller(more=["Not all DCs were tested so it is possible that there might",
                              "be some working DCs. You can force a full scan with --alldc."])],
         "DCUP", "-b 1 corp.test", records=services("dc1", "dc2"), dc1=(NO_SMB,)),
    Case("only a controller of another site is asked", [UNTESTED_SITE],
         "TIME", "-b 1 corp.test.", network="10.77.2",
         records=services("dc1", "dc2") + services("dc2", site=".Branch._sites")),
    Case("the site's controller serves its site only", [UNTESTED_SITE], network="10.77.2",
         records=services("dc1") + services("dc2", site=".Branch._sites")),
    Case("addresses of 40 controllers at the domain's name, and all are name servers", [],
         records=services("dc1") +
         "".join(f"@ A 10.77.9.{n}\n@ NS dc{n}\ndc{n} A 10.77.9.{n}\n" for n in range(11, 51))),
    Case("the question for the controllers is lost once", [], servers=(DC1,),
         dc1=("udp dport 53 @th,160,48 0x055f6c646170 limit rate 1/day burst 1 packets drop",)),
    Case("service record to a silent host",
         [ports("dead.corp.test", DC2, *(port + " - timeout" for port in PORTS)),
          ports("dead.corp.test", DC2, "gc(3268)/tcp - timeout", kind="GC"), CLOCK_MISSING],
         records=services("dc1", "dead") + f"dead A {DC2}\n", dc2=("drop",)),
    Case("service record to a host that is off",
         [ports("dead.corp.test", NOBODY,
                *(port + (" - timeout" if "udp" in port else " - refused") for port in PORTS)),
          CLOCK_MISSING],
         records=services("dc1", "dead", catalogs=["dc1"]) + f"dead A {NOBODY}\n"),
    Case("one of a controller's addresses lacks a port",
         [ports("both.corp.test", DC2, "ldap(389)/tcp - refused")],
         records=services("both") + f"both A {DC1}\nboth A {DC2}\n",
         dc2=("tcp dport 389 reject with tcp reset",)),
    Case("name that doesn't resolve", [unresolved("dc9.corp.test"), CLOCK_MISSING],
         records=services("dc1", "dc9", catalogs=["dc1"])),
    Case("no name resolves",
         [unresolved("dc9.corp.test"),
          ("ADDC", "Check Domain Controllers", "Failed", ["None of the DCs can be resolved."]),
          no_catalog(""), no_controller()], "DCUP", records=services("dc9")),
    Case("no global catalog", [no_catalog(HERE)], records=services("dc1", catalogs=[])),
    Case("unknown domain", [unknown_domain("corp.test")], "ADDC", records=""),
    Case("domain name without dot",
         [odd_name("corp does not look like a domain name.",
                   "It should contain at least one dot ('.') character."),
          unknown_domain("corp")], "ADDC", "corp"),
    Case("domain name of multicast DNS",
         [odd_name("The Active Directory domain name corp.local may cause",
                   "resolution problems with the operating system domain",
                   "name server. We strongly suggest you do not use .local",
                   "as the last component in your Active Directory domain name.",
                   "If you must, please see the release notes for your operating",
                   "system and ensure you have disabled multicast DNS."),
          unknown_domain("corp.local")], "ADDC", "corp.local"),
    Case("one controller is little",
         [("ADDC", "Find domain controllers in DNS", "Warning",
           ["Only one DC was found in DNS for domain corp.test.",
            "More than one DC per domain is recommended for performance."])],
         arguments="-P corp.test"),
    Case("a name server makes up addresses, such as that of a controller that is gone",
         [ports("gone.corp.test", NOBODY,
                *(port + (" - timeout" if "udp" in port else " - refused") for port in PORTS
                  if "ntp" not in port)),
          name_servers("Failed", "Not all the configured DNS servers are serving the same names.",
                       "I.e. they are not duplicates of each other.", *NAMES_ARE_OK), *NTP_SKIPPED],
         arguments="-N corp.test", second=f"* A {NOBODY}\n",
         records=services("gone", "here", catalogs=["here"]) + f"here A {DC1}\n"),
    Case("name servers disagree",
         [name_servers("Failed", "Not all the configured DNS servers are serving the same names.",
                       "I.e. they are not duplicates of each other.", *NAMES_ARE_OK)],
         second=services("dc1", "dc2")),
    Case("a name server doesn't know the domain's services",
         [name_servers("Warning", "Some DNS servers can not get srv list from domain.")],
         second=""),
    Case("clock", [clock_off(-10)], before=f"export FAKETIME=+10m {FAKETIME}"),
    Case("clock that something keeps", [clock_off(10, kept=True)],
         before="socat -u UDP-RECV:123 OPEN:/dev/null >/dev/null & "
                f"export FAKETIME=-10m {FAKETIME}"),
    Case("time server", [clock_off(10)], dc1=("udp dport 123 redirect to :600",)),
    Case("no time server, and none is wanted", NTP_SKIPPED,
         arguments="-N corp.test", dc1=("udp dport 123 drop",)),
    Case("controllers disagree by seconds",
         [ports("dc2.corp.test", DC2, "smb(445)/tcp - refused"),
          clocks("Warning", "The difference between DCs is more than 5 seconds.")],
         records=services("dc1", "dc2"), dc2=("udp dport 123 redirect to :30", NO_SMB)),
    Case("controllers disagree by minutes",
         [ports("dc2.corp.test", DC2, "smb(445)/tcp - refused"),
          clocks("Failed", "The DCs are NOT all synchronized.",
                 "The difference between DCs is more than one minute.")],
         records=services("dc1", "dc2"), dc2=("udp dport 123 redirect to :600", NO_SMB)),
    Case("network without site", [no_site(f"We guess you should be in the site {HERE}.")],
         network="10.77.5"),
    Case("network without site, and only its controllers are wanted",
         [site_dcs("Warning", "No site was found for this machine.",
                   "The DCs of all sites are checked."),
          no_site(f"We guess you should be in the site {HERE}.")],
         arguments="-S corp.test", network="10.77.5"),
    Case("controller of another site, and it isn't wanted", [], arguments="-S corp.test",
         records=services("dc1", "dc2") + services("dc2", site=".Branch._sites"), dc1=(NO_SMB,),
         network="10.77.2"),
    Case("slow site",
         [("GSITE", "See if we think this is the correct site", "Warning",
           [f"You are in site {HERE} but we think you", f"should be in {BRANCH}."])],
         records=services("dc1", "dc2"), dc1=(SLOW,)),
    Case("controller of another domain",
         [("ADPORT", f"Port scan of DC dc1.corp.test {DC1}", "Failed",
           ["Host dc1.corp.test is not a DC for the requested",
            "domain (other.test), it thinks it is a DC", "for corp.test.",
            "Check that the server name given in the '-s' option",
            "really is a Domain Controller for that domain."]), SERVER_GIVEN,
          no_controller("other.test")], "DCUP", "-s dc1.corp.test other.test"),
    Case("controller that only the hosts file knows",
         [SERVER_GIVEN,
          name_servers("Failed", "NO DNS can return srv list.",
                       "Can not resolve at least one DC to IP address.",
                       f" {DC3} (unknown): dead")],
         arguments="-s controller corp.test", servers=(DC3,),
         dc3=("udp dport 53 reject", "tcp dport 53 reject with tcp reset"),
         before=f"echo {DC1} controller >{FOLDER}/names; mount --bind {FOLDER}/names /etc/hosts"),
    Case("trusts are fine, and time servers aren't asked for", NTP_SKIPPED * 2,
         arguments="-N " + TRUSTS),
    Case("tickets where only krb5.conf says", NTP_SKIPPED * 2, arguments="-N -X corp.test",
         before=f"printf '%s\\n' [libdefaults] default_ccache_name=FILE:{FOLDER}/tickets [realms] "
                f"'CORP.TEST={{' kdc={DC1} '}}' >{FOLDER}/own-krb5; "
                f"mount --bind {FOLDER}/own-krb5 /etc/krb5.conf; "
                f"echo {PASSWORD} | kinit administrator@CORP.TEST >/dev/null"),
    Case("malformed krb5.conf", NTP_SKIPPED * 2, arguments="-N " + TRUSTS,
         before=f"echo '[broken' >{FOLDER}/krb5; mount --bind {FOLDER}/krb5 /etc/krb5.conf"),
    Case("silent trusted domain",
         [ports("dc3.other.test", DC3, *(port + " - timeout" for port in PORTS)), no_catalog(""),
          no_controller("OTHER.TEST"),
          ("TRUST", "Find the domains that OTHER.TEST trusts", "Warning",
           ["OTHER.TEST unavailable. Some forest and domain trust",
            "relationships may be unavailable"])],
         "TRUST", TRUSTS, dc3=("drop",)),
    Case("wrong password for the trusts", [no_logon("bad password")], "TRUST",
         "-X -p wrong corp.test"),
    Case("unknown user for the trusts", [no_logon("unknown user")], "TRUST",
         "-X -u nobody@corp.test -p wrong corp.test"),
    Case("no password for the trusts", [no_logon("No password was given for Administrator@CORP.TEST")],
         "TRUST", "-X corp.test"),
    Case("controller by its address", [SERVER_GIVEN], arguments=f"-s {DC1} corp.test"),
    Case("controller by its short name", [SERVER_GIVEN], arguments="-s dc1 corp.test",
         search="corp.test"),
    Case("silent name servers, and the controller is in the hosts file",
         [SERVER_GIVEN,
          name_servers("Failed", "NO DNS can return srv list.",
                       "Can not resolve at least one DC to IP address.",
                       f" {DC2} (unknown): dead", f" {DC3} (unknown): dead")],
         arguments="-s dc1.corp.test corp.test", servers=(DC2, DC3), dc2=("drop",), dc3=("drop",),
         before=f"echo {DC1} dc1.corp.test >{FOLDER}/dc1; mount --bind {FOLDER}/dc1 /etc/hosts"),
    Case("site from a controller whose first address is dead", [], arguments="-S corp.test",
         records=services("both") + services("dc1", site=f".{HERE}._sites") +
         f"both A {DC1}\nboth A {NOBODY}\n"),
    Case("root DSE that can't be read",
         [("ADPORT", f"Port scan of DC dc1.corp.test {DC1}", "Warning",
           ["All ports answer, but the root DSE of this DC cannot be read:",
            "fetch  : Timed out"]),
          no_catalog(""), no_controller()], "DCUP", dc1=("tcp dport 389 redirect to :445",)),
]

# --- The hosts -----------------------------------------------------------------------------------

# Joins the network of the process $1 with the address $2.
JOIN = """
nsenter --net=/proc/$1/ns/net ip link add link cable name cable netns $$ type macvlan mode bridge
ip address add $2/16 dev cable
ip link set lo up
ip link set cable up
"""
HOST = JOIN + """
mount --bind $3 /etc/resolv.conf
shift 3
eval "$1"
shift
exec "$@"
"""
# Answers LDAP requests a little later than the controller itself.
SLOW_RELAY = """
import socket, time
clients = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
clients.bind(("", 1389))
while True:
    request, client = clients.recvfrom(2048)
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as server:
        server.connect(("127.0.0.1", 389))
        server.send(request)
        time.sleep(0.3)
        clients.sendto(server.recv(2048), client)
"""


def host(script, *arguments):
    return ["unshare", "-n", "-m", "sh", "-ec", script, "host", str(os.getpid()), *arguments]


def address_of(case):
    return f"{case.network}.{20 + CASES.index(case)}"


def start_name_servers():
    head = "$TTL 300\n@ SOA names root 1 3600 600 86400 300\n@ NS names\n" \
           f"names A {NAMES[0]}\ndc1 A {DC1}\ndc2 A {DC2}\ndc3 A {DC3}\n"
    (FOLDER / "other.test").write_text(head + services("dc3"))
    views = ""
    for case in CASES:
        for server, records in zip(NAMES, (case.records, case.second)):
            if records is None:
                continue
            view = f"{address_of(case)}-{server}"
            (FOLDER / view).write_text(head + records)
            second = f"match-destinations {{ {server}; }};" if case.second is not None else ""
            views += (f'view "{view}" {{ match-clients {{ {address_of(case)}; }}; {second}'
                      f' zone "corp.test" {{ type primary; file "{view}"; }};'
                      ' zone "other.test" { type primary; file "other.test"; }; };\n')
    (FOLDER / "named.conf").write_text(
        f'options {{ directory "{FOLDER}"; pid-file none; session-keyfile none; recursion no;'
        # Name servers of the domain stand in every answer, as with older versions.
        ' minimal-responses no;'
        # Addresses are tried in the reverse of this order.
        f' sortlist {{ {{ any; {{ {DC1}; }}; }}; }};'
        f' listen-on {{ any; }}; listen-on-v6 {{ none; }}; }}; controls {{}};\n' + views)
    server = subprocess.Popen(host(JOIN + f"""
ip address add {NAMES[1]}/16 dev cable
exec /usr/sbin/named -f -n 1 -c {FOLDER}/named.conf""", NAMES[0]))
    answers = JOIN + f"until dig +time=1 +tries=1 @{NAMES[1]} corp.test >/dev/null; do :; done"
    subprocess.run(host(answers, address_of(CASES[0])), check=True, timeout=60)
    return server


def start_clock(controller, port):
    """A time server whose clock is ahead by as many seconds as its port says."""
    return subprocess.Popen(
        [*CONTROLLERS[controller], "sh", "-c", f"""
printf '%s\n' 'local stratum 3' 'allow all' 'cmdport 0' 'port {port}' \
  'pidfile /run/chrony/{port}.pid' 'bindcmdaddress /run/chrony/{port}.sock' >/etc/chrony-{port}.conf
export FAKETIME=+{port}s {FAKETIME}
exec chronyd -x -d -f /etc/chrony-{port}.conf"""], stderr=subprocess.DEVNULL)


def install_faults(controller):
    rules = {"closed": "", "moved": ""}
    for case in CASES:
        for rule in getattr(case, controller):
            rules["moved" if "redirect" in rule else "closed"] += (
                f"ip saddr {address_of(case)} {rule}\n")
    subprocess.run([*CONTROLLERS[controller], "nft", f"""table ip faults {{
        chain closed {{ type filter hook input priority 0; {rules["closed"]} }}
        chain moved {{ type nat hook prerouting priority -100; {rules["moved"]} }}
        }}"""], check=True)


def run(address, *arguments, servers=NAMES, search="", before=""):
    """Returns the exit code and standard output."""
    configuration = FOLDER / f"{address}.resolv.conf"
    configuration.write_text("".join(f"nameserver {server}\n" for server in servers) +
                             (f"search {search}\n" if search else ""))
    done = subprocess.run(host(HOST, address, configuration, before, PREFLINT, *arguments),
                          stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, text=True)
    return done.returncode, done.stdout


def await_file_server(address):
    """Its port opens before it accepts."""
    subprocess.run(f"until smbclient -N //{address}/IPC$ -c exit >/dev/null 2>&1; do sleep 0.1; done",
                   shell=True, check=True, timeout=60)


def setUpModule():
    FOLDER.mkdir()
    for address in (DC1, DC2, DC3):
        await_file_server(address)
    for controller in CONTROLLERS:
        install_faults(controller)
    global servers
    servers = [start_name_servers(), start_clock("dc1", 600), start_clock("dc2", 600),
               start_clock("dc2", 30),
               *(subprocess.Popen([*CONTROLLERS[controller], "/usr/bin/python3", "-c", SLOW_RELAY])
                 for controller in ("dc1", "dc2"))]


def tearDownModule():
    for server in servers:
        server.kill()
        server.wait()


HEALTHY_REPORT = """\
NSHOSTS  : Check hosts line in /etc/nsswitch.conf                      : Pass
DNSPROBE : Probe DNS server 10.77.0.1                                  : Pass
DNSPROBE : Probe DNS server 10.77.2.1                                  : Pass
DNSCHECK : Analyze basic health of DNS servers                         : Pass
WHATSSH  : Is this an SSH that Velmora Halvard Agent works well with   : Note
         : No SSH daemon running on this computer.

DOMNAME  : Check that the domain name is reasonable                    : Pass
ADDC     : Find domain controllers in DNS                              : Pass
DADIR    : DNS lookup of DC dc1.corp.test                              : Pass
ADPORT   : Port scan of DC dc1.corp.test 10.77.0.1                     : Pass
DADIR    : DNS lookup of DC dc2.corp.test                              : Pass
ADPORT   : Port scan of DC dc2.corp.test 10.77.2.1                     : Pass
ADDC     : Check Domain Controllers                                    : Pass
DADIR    : DNS lookup of DC dc1.corp.test                              : Pass
GCPORT   : Port scan of GC dc1.corp.test 10.77.0.1                     : Pass
DADIR    : DNS lookup of DC dc2.corp.test                              : Pass
GCPORT   : Port scan of GC dc2.corp.test 10.77.2.1                     : Pass
ADGC     : Check Global Catalog servers                                : Pass
DCUP     : Check for operational DCs in corp.test                      : Pass
SITEUP   : Check DCs for corp.test in our site                         : Pass
DNSSYM   : Check DNS server symmetry                                   : Pass
ADSITE   : Check that this machine's subnet is in a site known by AD   : Pass
GSITE    : See if we think this is the correct site                    : Pass
TIME     : Check clock synchronization                                 : Pass
ADSYNC   : Check domains all synchronized                              : Pass
"""


def in_directory(statement):
    """Runs Python with the directory of dc1 open as `sam`."""
    subprocess.run([*CONTROLLERS["dc1"], "/usr/bin/python3", "-c", f"""
from samba.auth import system_session
from samba.param import LoadParm
from samba.samdb import SamDB
sam = SamDB("/mnt/private/sam.ldb", session_info=system_session(), lp=LoadParm("/mnt/etc/smb.conf"))
gone = "CN=gone.test,CN=System,DC=corp,DC=test"
{statement}"""], check=True)


class Domain(unittest.TestCase):
    maxDiff = None

    def test_trust_whose_domain_is_gone_leaves_the_next_one_alone(self):
        # The directory lists objects in the order of their GUIDs.
        in_directory("""
copied = ["objectClass", "securityIdentifier", "trustAttributes", "trustAuthIncoming",
          "trustAuthOutgoing", "trustDirection", "trustType"]
living = sam.search("CN=other.test,CN=System,DC=corp,DC=test", scope=0, attrs=copied)[0]
sam.add({"dn": gone, "objectGUID": bytes(15) + b"1", "trustPartner": "gone.test",
         "flatName": "GONE", **{name: living[name] for name in copied}}, ["relax:0"])""")
        self.addCleanup(in_directory, "sam.delete(gone)")
        # The second name server refuses all questions of this host.
        _, output = run("10.77.0.10", "-T", "5", "-t", "ad", "-N", *TRUSTS.split(),
                        servers=(DC1, NAMES[1]))
        self.assertEqual([test[2] for test in read_report(output)
                          if test[1] == "Find domain controllers in DNS"],
                         ["Pass", "Failed", "Pass"], output)

    def test_healthy_domain_gives_no_warning(self):
        self.assertEqual(run(address_of(HEALTHY), "-T", "5", "-t", "ad", "Corp.Test",
                             servers=HEALTHY.servers), (0, HEALTHY_REPORT))
        # Of the host itself only this is to be said.
        code, output = run(address_of(HEALTHY), "-T", "5", "-c", "1:1:1", "corp.test",
                           servers=HEALTHY.servers)
        self.assertEqual([test[0] for test in read_report(output) if test[2] != "Pass"],
                         ["NSCD", "WHATSSH"])
        self.assertEqual(code, 2)

    def test_ends_without_waiting_for_a_port_that_does_not_matter(self):
        start = time.monotonic()
        code, output = run(address_of(NO_CATALOG), "-T", "5", "-t", "ad", "corp.test")
        self.assertEqual(code, 0, output)
        self.assertLess(time.monotonic() - start, 9, "the probe gives up after 10 seconds")

    def test_each_fault_has_its_verdict(self):
        def check(case):
            return run(address_of(case), "-T", "5", "-t", "ad", *case.arguments.split(),
                       servers=case.servers, search=case.search, before=case.before)
        # With all hosts at once, the controllers can miss preflint's time limits on a busy machine.
        with concurrent.futures.ThreadPoolExecutor(16) as pool:
            runs = list(pool.map(check, CASES))
        for case, (code, output) in zip(CASES, runs):
            tests = read_report(output)
            names = [test[0] for test in tests]
            verdicts = {test[2] for test in tests}
            tests = [(*test, with_difference(comments))
                     for *test, comments in tests[names.index("DOMNAME"):]]
            with self.subTest(case.fault):
                self.assertEqual([test for test in tests if test[2] != "Pass" or test[3]],
                                 case.findings)
                self.assertEqual(names[-1], case.last)
                self.assertEqual(code, 3 if "Failed" in verdicts else 2 if "Warning" in verdicts
                                 else 0)


if __name__ == "__main__":
    unittest.main()
