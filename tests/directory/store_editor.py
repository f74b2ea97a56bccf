"""Writes roles and local-account profiles into the sample zones, as a console would.

Tests run this inside `inDirectory`, where `sam` is the directory, and then call its functions.
The records are given as text, so that the product's writers have no part in them.
"""

import ldb

STORE = "SystemAuthorization"
# Each change moves the times on by one second, from a moment long before any clock of the tests.
FIRST_TIME, SECOND = 133000000000000000, 10000000
# Where a zone of the RFC 2307 format keeps these items of a user.
POSIX_ATTRIBUTES = {"login": "uid", "uid": "uidNumber", "gid": "gidNumber",
                    "home": "unixHomeDirectory", "shell": "loginShell"}


def zone_dn(zone):
    if zone == "host":
        return "CN=host1.corp.test:zone,CN=Computers," + zone_dn("web")
    return f"CN={zone},OU=Zones,DC=corp,DC=test"


def container_dn(zone):
    return "CN=Authorization," + zone_dn(zone)


def store_dn(zone):
    return f"CN={STORE},{container_dn(zone)}"


def part_dn(kind, zone, scope=None):
    parent = f"CN={scope},{store_dn(zone)}" if scope else store_dn(zone)
    return f"CN=Az{kind}ObjectContainer-{scope or STORE},{parent}"


def find(name, base=None):
    """The DN of an account or a SID, or of the object with that cn below `base`."""
    if name.startswith("S-1-"):
        return f"<SID={name}>"
    key = "cn" if base else "sAMAccountName"
    return str(sam.search(base, expression=f"({key}={name})", attrs=[])[0].dn)


def defined(name):
    return find(name, "OU=Zones,DC=corp,DC=test")


def add(dn, object_class, **values):
    values = {key.replace("_", "-"): value for key, value in values.items() if value}
    sam.add({"dn": dn, "objectClass": object_class, **values})


def replace(dn, attribute, value):
    sam.modify(ldb.Message.from_dict(sam, {"dn": dn, attribute: value}, ldb.FLAG_MOD_REPLACE))


def remove(dn):
    sam.delete(dn, ["tree_delete:1"])


def next_time():
    return FIRST_TIME + SECOND * sam.sequence_number(ldb.SEQ_HIGHEST_SEQ)


def touch(zone, *parts):
    """Tells of a change to some parts ("asg", "role", "right") of a store, or to all."""
    if zone == "classic":
        return replace(container_dn(zone), "wbemPath", f"time:{next_time()}")
    record = str(sam.search(container_dn(zone), ldb.SCOPE_BASE)[0]["msDS-AzApplicationData"])
    times = dict(entry.split("=") for entry in record.split("|"))
    times.update({part + "time": next_time() for part in parts or ("asg", "role", "right")})
    replace(container_dn(zone), "msDS-AzApplicationData",
            "|".join(f"{key}={time}" for key, time in times.items()))


def new_store(zone, record=None):
    """Gives the zone an empty store, in place of the one that it has."""
    if sam.search(zone_dn(zone), ldb.SCOPE_ONELEVEL, "(cn=Authorization)"):
        remove(container_dn(zone))
    add(container_dn(zone), "msDS-AzAdminManager", msDS_AzApplicationData="asgtime=0")
    add(store_dn(zone), "msDS-AzApplication", msDS_AzApplicationName=STORE,
        msDS_AzApplicationData=record)
    for kind in ("Op", "Task", "Role"):
        add(part_dn(kind, zone), "container")
    touch(zone)


def right(zone, name, record):
    kind = 2 if name.startswith("pam-") else 1
    add(f"CN={name},{part_dn('Op', zone)}", "msDS-AzOperation",
        msDS_AzOperationID=str(kind << 24 | 1), msDS_AzApplicationData=record)


def task(zone, name, record, rights=(), environment=None):
    add(f"CN={name},{part_dn('Task', zone)}", "msDS-AzTask", msDS_AzApplicationData=record,
        msDS_AzTaskIsRoleDefinition="TRUE" if name.startswith("role-") else "FALSE",
        msDS_OperationsForAzTask=[defined(each) for each in rights],
        msDS_TasksForAzTask=environment and defined(environment))


def scope(zone, name, group=None):
    """The scope of one host, or with a group a computer role."""
    add(f"CN={name},{store_dn(zone)}", "msDS-AzScope", msDS_AzScopeName=name,
        displayName=group and "$ZorvAccessZone1", msDS_AzApplicationData=group and "group=" + group)
    add(part_dn("Role", zone, name), "container")


def assign(zone, name, role, record, members=(), local=None, scope=None):
    add(f"CN={name},{part_dn('Role', zone, scope)}", "msDS-AzRole", msDS_AzApplicationData=record,
        msDS_TasksForAzRole=defined(role), msDS_MembersForAzRole=[find(each) for each in members],
        displayName=local and local + "@localhost")


def group(name, members):
    for old in sam.search(expression=f"(sAMAccountName={name})"):
        remove(old.dn)
    add(f"CN={name},OU=Staff,DC=corp,DC=test", "group", sAMAccountName=name,
        member=[find(each) for each in members])


def profile(zone, kind, name, *keywords):
    """Sets the profile of a local "User" or "Group"."""
    container = f"CN=Local{kind}s,{zone_dn(zone)}"
    for old in sam.search(container, ldb.SCOPE_ONELEVEL, f"(cn={name})"):
        remove(old.dn)
    keywords, classes, posix = ["login:" + name, *keywords], ["serviceConnectionPoint"], {}
    if zone == "europe" and kind == "User":
        items = dict(keyword.split(":", 1) for keyword in keywords)
        posix = {POSIX_ATTRIBUTES[key]: items.pop(key) for key in POSIX_ATTRIBUTES if key in items}
        keywords, classes = [":".join(item) for item in items.items()], classes + ["posixAccount"]
    add(f"CN={name},{container}", classes, displayName=f"$ZorvLocal{kind}Version1",
        keywords=keywords, **posix)
    replace(container, "description", f"lastupdatetime:{next_time()}")
