#!/usr/bin/python3
"""The Python modules with the libraries that stand in for the agent daemon's own."""

import ctypes
import fcntl
import os
import pathlib
import subprocess
import sys
import time
import unittest

if os.environ.get("PYTHONMALLOC") != "malloc":
    # What Python objects take shows in the C library's count then.
    os.execve("/usr/bin/python3", ["python3", *sys.argv], os.environ | {"PYTHONMALLOC": "malloc"})

BUILD = pathlib.Path(os.environ["BUILD"])
sys.path[:0] = [str(BUILD / "python/pyskein"), str(BUILD / "python/pyquern")]

import pyquern  # noqa: E402
import pyskein  # noqa: E402

DIRECTORY = pathlib.Path("/tmp/directory")
SID = "<SID=01020000000000052000000020020000>"
OBJECTS = f"""\
category=Person;_UnixName=ann;sAMAccountName=ann.x;_Uid=0;objectGUID=g1;objectSid=s1;\
memberOf=staff;memberOf=wheel;_AuditLevel=2;password=secret
category=Domain;_UnixName=CORP;objectSid=s2
category=Domain;_UnixName=LAB;objectSid=s3
category=Controller;_UnixName=dc1;domain=corp.test
category=Controller;_UnixName=dc2;domain=corp.test
category=Computer;objectSid={SID};userAccountControl=4096
""".encode() + b"_UnixName=odd;photo=\xff\xd8\n"
ANN = {"category": ["Person"], "_UnixName": ["ann"], "sAMAccountName": ["ann.x"], "_Uid": ["0"],
       "objectGUID": ["g1"], "objectSid": ["s1"], "memberOf": ["staff", "wheel"],
       "_AuditLevel": ["2"], "password": ["secret"]}


class MallInfo(ctypes.Structure):
    _fields_ = [(name, ctypes.c_size_t) for name in (
        "arena", "ordblks", "smblks", "hblks", "hblkhd", "usmblks", "fsmblks", "uordblks",
        "fordblks", "keepcost")]


libc = ctypes.CDLL(None)
libc.mallinfo2.restype = MallInfo
quern = ctypes.CDLL(str(BUILD / "partners/standins/libquern.so"))
skein = ctypes.CDLL(str(BUILD / "partners/standins/libskein.so"))


def answer(function, arguments):
    """What the function returns, or the type and text of what it raises."""
    try:
        return function(*arguments)
    except Exception as error:  # pylint: disable=broad-except
        return type(error), str(error)


def write(path, text=""):
    pathlib.Path(path).parent.mkdir(parents=True, exist_ok=True)
    pathlib.Path(path).write_text(text, encoding="utf-8")


class ModuleTest(unittest.TestCase):
    def setUp(self):
        DIRECTORY.write_bytes(OBJECTS)
        os.environ["STANDIN_DIRECTORY"] = str(DIRECTORY)

    def check(self, calls, times=1000):
        for function, arguments, expected in calls:
            with self.subTest(function=getattr(function, "__name__", ""), arguments=arguments):
                self.assertEqual(answer(function, arguments), expected)
                self.assert_keeps_nothing(lambda: answer(function, arguments), times)

    def assert_keeps_nothing(self, call, times):
        """Neither memory nor references, however often it is called."""
        shared = (None, True, False, "", 0, 1)
        for _ in range(20):
            call()
        references = [sys.getrefcount(value) for value in shared]
        memory = libc.mallinfo2().uordblks
        for _ in range(times):
            call()
        growth = libc.mallinfo2().uordblks - memory
        self.assertLess(growth, 1000 + 8 * times)
        for value, before in zip(shared, references):
            self.assertLess(abs(sys.getrefcount(value) - before), times / 2, repr(value))


class Quern(ModuleTest):
    def test_functions(self):
        q = pyquern
        session = q.OpenSession()
        none = (LookupError, "No such object")
        user, computer = q.VXQ_AD_CATEGORY_USER, q.VXQ_AD_CATEGORY_COMPUTER
        self.check([
            (q.GetMajorVersion, (), 1),
            (q.GetMinorVersion, (), 21),
            (q.Shutdown, (), None),
            (q.GetVxqCodeStr, (q.VXQ_CODE_NO_SUCH_OBJECT,), "No such object"),
            (q.GetVxqCodeStr, (q.VXQ_CODE_FAILURE,), "Failure"),
            (q.GetErrSystemStr, (q.VXQ_ERR_SYS_LDAP,), "LDAP"),
            (q.SessionOpen, (2, 0), (ConnectionError, "Failure")),
            (lambda: q.SessionClose(q.SessionOpen(1, 21)), (), None),
            (q.SetOption, (session, q.VXQ_OPT_UNIX_ONLY, 7), None),
            (q.SetOption, (session, 0, 7), (ValueError, "Failure")),
            (q.GetOption, (session, q.VXQ_OPT_UNIX_ONLY), 7),
            (q.GetOption, (session, q.VXQ_OPT_NO_CACHE), (NameError, "Failure")),
            (q.SetSessionID, (session, "script"), None),
            (q.SetSessionID, (session, ""), (NameError, "Failure")),
            (q.IsSessionConnected, (session,), 0),
            (q.LookupObjectByUnixId, (session, q.VXQ_OBJTYPE_USER, 0), ANN),
            (q.LookupObjectByUnixId, (session, q.VXQ_OBJTYPE_GROUP, 0), none),
            (q.GetSessionCode, (session,), q.VXQ_CODE_NO_SUCH_OBJECT),
            (q.LookupObjectByName, (session, user, "ann"), ANN),
            (q.LookupObjectByName, (session, computer, "ann"), none),
            (q.LookupObjectBySamUpnName, (session, user, "ann.x", user), ANN),
            (q.LookupObjectByGuid, (session, "g1"), ANN),
            (q.LookupObjectBySid, (session, "s1"), ANN),
            (q.LookupObjectBySid, (session, "s9"), none),
            (q.GetDomainRids, (session,), {"CORP": "s2", "LAB": "s3"}),
            (q.NetworkChange, (session,), None),
            (q.Ping, (session,), 0),
            (q.GetKerberosName, (session, "ann", 1), "ann.x@CORP.TEST"),
            (q.GetKerberosName, (session, "eve", 1), none),
            (q.AuthValidateAccount, (session, "ann", q.VXQ_VALIDATE_ALL & 0xFFFFFFFF),
             q.VXQ_CODE_ACCOUNT_LOCKED),
            (q.AuthValidatePlainTextUserNonVXQ, (session, "ann", "secret"), 0),
            (q.AuthValidatePlainTextUser, (session, "ann", "wrong"), q.VXQ_CODE_INVALID_PASSWORD),
            (q.AuthValidateKerberosUser, (session, b"a\0b\0", "host"), 0),
            (q.DomainFromDN, ("CN=ann,DC=corp,DC=test",), "CORP.TEST"),
            (q.DomainFromDN, ("ann",), (LookupError, "Failure")),
            (q.SystemHealthInfo, (session, 0), {"return_code": 0, "health_code": 0,
                                                "error_system": 2, "error_system_code": 81}),
            (q.SystemHealthInfo, (session, 1), {"return_code": 0, "health_code": 1,
                                                "error_system": 2, "error_system_code": 81,
                                                "error_message": "Can't contact the server"}),
            (q.GetForestList, (session, 0), None),
            (q.GetDomainList, (session, 0),
             [{"category": ["Domain"], "_UnixName": ["CORP"], "objectSid": ["s2"]},
              {"category": ["Domain"], "_UnixName": ["LAB"], "objectSid": ["s3"]}]),
            (q.GetDCInfo, (session, "dc1"), {"category": ["Controller"], "_UnixName": ["dc1"],
                                             "domain": ["corp.test"]}),
            (q.GetDomainControllers, (session, "corp.test", q.GETDC_FLAGS_GET_ALL), ["dc1", "dc2"]),
            (q.GetDomainControllers, (session, "none.test", 0), None),
            (q.GetAuditLevel, (session, "ann"), 2),
            (q.GetAuditLevel, (session, "eve"), none),
            (q.Ping, (session + 1,), (ValueError, "no such session")),
        ])
        q.SessionClose(session)
        self.check([(function, (session,), (ValueError, "no such session"))
                    for function in (q.SessionClose, q.Ping, q.GetDomainRids)])
        self.assertRaises(TypeError, q.Ping)
        self.assertRaises(TypeError, q.DomainFromDN, 1)
        self.assertEqual(ctypes.c_int.in_dll(quern, "standinHandedOut").value, 0)
        os.environ["STANDIN_DIRECTORY"] = "/tmp/none"
        self.assertRaises(ConnectionError, q.OpenSession)

    def test_table(self):
        functions = [name for name in dir(pyquern) if callable(getattr(pyquern, name))
                     and not name.startswith("__")]
        self.assertEqual(len(functions), 33)
        self.assertEqual(pyquern.VXQ_CODE_PASSWORD_DID_CHANGE, 59)
        self.assertEqual(pyquern.GETDC_FLAGS_ANY_SITE, 128)


class Skein(ModuleTest):
    def setUp(self):
        super().setUp()
        pyskein.closeSession()

    def tearDown(self):
        os.environ.pop("STANDIN_DISCONNECTED", None)

    def test_session(self):
        missing = (Exception, "no session yet")
        self.check([(pyskein.kestrin, (), missing), (pyskein.getUser, ("ann",), missing),
                    (pyskein.flushCache, (), missing), (pyskein.closeSession, (), None)])
        pyskein.createSession(connectNow=True)
        self.check([(pyskein.createSession, (), (Exception, "session already exists"))])
        pyskein.closeSession()
        os.environ["STANDIN_DIRECTORY"] = "/tmp/none"
        self.check([(pyskein.createSession, (True,), (Exception, "Can't reach the agent daemon")),
                    (lambda: [pyskein.createSession(), pyskein.closeSession()], (), [None, None])])

    def test_users_and_caches(self):
        pyskein.createSession()
        self.check([
            (pyskein.getUser, ("ann",), ANN),
            (pyskein.getUser, (0, pyskein.CHECK_AD_FIRST), ANN),
            (pyskein.getUser, ("odd",), {"_UnixName": ["odd"], "photo": ["\udcff\udcd8"]}),
            (pyskein.getUser, ("eve",), None),
            (pyskein.getUser, (4711,), None),
            (pyskein.getUser, ("broken",), None),
            (pyskein.getUser, ("hollow",), None),
            (pyskein.flushCache, (pyskein.FLUSH_DNS_CACHE,), True),
        ])
        self.assertRaises(TypeError, pyskein.getUser, None)
        self.assertRaises(OverflowError, pyskein.getUser, -1)
        self.assertRaises(UnicodeEncodeError, pyskein.getUser, "\udcff")
        # Always with force, and the answers that were kept while there was no connection.
        self.assertEqual(ctypes.c_int.in_dll(skein, "standinFlushed").value,
                         pyskein.FLUSH_DNS_CACHE | 128 | 256)
        os.environ["STANDIN_DIRECTORY"] = "/tmp/none"
        self.check([(pyskein.getUser, ("ann",), None), (pyskein.flushCache, (), False)])

    def test_kestrin(self):
        pyskein.createSession()
        self.assertIsInstance(answer(pyskein.kestrin, ()), tuple, "not joined yet")
        for name, value in {"domain": "corp.test", "host": "h.corp.test", "prew2k.host": "H",
                            "schema": "RFC", "hostsid": SID,
                            "zonename": "CN=z,OU=zones,DC=corp,DC=test"}.items():
            write("/var/velmorix/kset." + name, value)
        self.assertEqual(pyskein.kestrin()["Preferred site"], "", "its subnet is in no site")
        write("/var/velmorix/kset.site", "Here")
        expected = {"Velmorix mode": "connected", "Local host name": os.uname().nodename.split(".")[0],
                    "Joined to domain": "corp.test", "Joined as": "h.corp.test",
                    "Pre-win2K name": "H", "Current DC": "dc1", "Preferred site": "Here",
                    "Zone": "corp.test/zones/z"}
        self.check([(pyskein.kestrin, (), expected)])
        self.assertEqual(list(pyskein.kestrin()), list(expected))

        def mode():
            return pyskein.kestrin()["Velmorix mode"]

        DIRECTORY.write_bytes(OBJECTS.replace(b"=4096", b"=4098"))
        self.assertEqual(mode(), "disconnected", "disabled")
        DIRECTORY.write_bytes(OBJECTS.replace(SID.encode(), b""))
        self.assertEqual(mode(), "disconnected", "deleted")
        os.environ["STANDIN_DISCONNECTED"] = "1"
        self.assertEqual(mode(), "disconnected")
        os.environ["STANDIN_DIRECTORY"] = "/tmp/none"
        self.assertEqual(mode(), "<unavailable>")
        write("/var/run/quorad.lock")
        self.assertEqual(mode(), "down")
        with open("/var/run/quorad.lock", encoding="utf-8") as lock:
            fcntl.flock(lock, fcntl.LOCK_EX)
            self.assertEqual(mode(), "starting")

    def test_refresh(self):
        closed = (Exception, "failed to open SKEIN2 session")
        self.check([(pyskein.refreshObject, (pyskein.UserType, "root"), closed)])
        for options, known, unknown in (([], True, False), (["--cut", "60"], False, False),
                                        (["--items", "1"], False, False)):
            socket = pathlib.Path("/var/velmorix/daemon2")
            socket.parent.mkdir(exist_ok=True)
            socket.unlink(missing_ok=True)
            with subprocess.Popen([BUILD / "partners/standins/standin_daemon", *options, socket],
                                  stdout=subprocess.DEVNULL) as daemon:
                while not socket.exists():
                    time.sleep(0.001)
                self.check([(pyskein.refreshObject, (pyskein.UserType, "root"), known)],
                           times=1000 if known else 20)
                self.check([(pyskein.refreshObject, (pyskein.GroupType, "none"), unknown)], times=20)
                daemon.kill()


if __name__ == "__main__":
    unittest.main(verbosity=2)
