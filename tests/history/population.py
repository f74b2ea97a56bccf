"""The accounts, zones and roles that history.py works on, the changes to them, and their writer.

A Population is plain data and knows no rule of the agent. Directory.write makes the controller's
database hold it, and returns the LDIF that this took. As in tests/domain/fill, @SID(NAME)@ stands
for an account's SID. Accounts and OUs are always called by the names that they had at first.
"""
import dataclasses
import os
import re
import uuid

BASE = "OU=History,DC=corp,DC=test"
PASSWORD = "Sample.pass1"
USERS = ["ida", "joe", "kim", "lou", "max", "ned", "ola"]
GROUPS = {"gate": ["eng", "temps"], "eng": ["ida", "joe", "ops"], "ops": ["kim", "dba"],
          "dba": ["lou", "ned"], "temps": ["max", "joe"], "sales": ["ned", "ola", "ida"],
          "farm": ["host1$"]}
HOST = "host1$"  # the agent's own computer, which is a member of groups, but never changes
UNITS = ["East", "West", "Zones"]  # the first two have the accounts
FAR = "OU=Far," + BASE
ACCOUNTS = USERS + list(GROUPS)
IDS = {account: (5000 if account in USERS else 6000) + n for n, account in enumerate(ACCOUNTS)}
WITHOUT_PROFILE = ["ola", "gate", "farm"]
ROLES = {"login": 11, "restricted": 3, "listed": 0}  # with their system rights
# Where roles are assigned, and the zone whose store holds the assignment. "farm" is a computer
# role: its assignments hold on the computers in the group of that name.
PLACES = {"top": "top", "site": "site", "farm": "site"}

# Schema and version of each kind of zone.
KINDS = {"hierarchical": ("Dynamic_Schema_2_0", 6), "classic": ("Dynamic_Schema_2_0", 4),
         "rfc2307": ("VXQ_RFC_2307", 5), "automatic": ("NULL_AUTO", 0)}
# The levels, the most general first. The host has joined "site", the only one of other zones.
ZONES_UNIT = "OU=Zones," + BASE
ZONES = {"top": "CN=top," + ZONES_UNIT, "site": "CN=site," + ZONES_UNIT,
         "host": "CN=host1.corp.test:zone,CN=Computers,CN=site," + ZONES_UNIT}
RFC_2307 = {"uid": "uidNumber", "gid": "gidNumber", "home": "unixHomeDirectory",
            "shell": "loginShell"}
DN_ATTRIBUTES = ("msDS-TasksForAzRole", "msDS-OperationsForAzTask")
LINKS = ("member", "msDS-MembersForAzRole")


@dataclasses.dataclass
class Account:
    name: str
    unit: str = "East"
    disabled: bool = False
    exists: bool = True
    life: int = 0  # counts the re-creations
    members: list = dataclasses.field(default_factory=list)
    profiles: dict = dataclasses.field(default_factory=dict)  # level -> item -> value

@dataclasses.dataclass
class Unit:
    name: str
    parent: str = BASE

    @property
    def dn(self):
        return f"OU={self.name},{self.parent}"


def whole_profile(account):
    if account in GROUPS:
        return {"login": "u" + account, "gid": IDS[account]}
    return {"login": "u" + account, "uid": IDS[account], "home": "/home/" + account,
            "gid": IDS[account] if account == "lou" else IDS["eng"], "shell": "/bin/bash"}


class Population:
    """A change does nothing where it doesn't apply, so any can be left out of a history."""

    CHANGES = ("join", "leave", "rename", "move", "disable", "delete", "recreate", "profile",
               "unprofile", "handover", "assign", "revoke", "redefine")

    def __init__(self, kind):
        self.kind = kind
        self.levels = {"hierarchical": list(ZONES), "automatic": []}.get(kind, ["site"])
        self.units = {unit: Unit(unit) for unit in UNITS}
        self.accounts = {a: Account(a, members=list(GROUPS.get(a, []))) for a in ACCOUNTS}
        self.assignments, self.store_changes = set(), {"top": 0, "site": 0}
        self.roles, self.role_changes = dict(ROLES), 0
        for account in ACCOUNTS:
            if self.levels and account not in WITHOUT_PROFILE:
                self.accounts[account].profiles[self.levels[0]] = whole_profile(account)
        if kind == "hierarchical":
            self.accounts["joe"].profiles["site"] = {"shell": "/bin/dash"}
            self.assignments = {
                ("eng", "restricted", "top"), ("dba", "login", "top"), ("sales", "listed", "site"),
                ("ida", "login", "top"), ("kim", "login", "site"), ("max", "login", "site"),
                ("ola", "login", "farm")}

    # --- Changes ---

    def join(self, group, member):
        members = self.accounts[group].members
        if group != member and member not in members and self.all_exist(group, member):
            members.append(member)

    def leave(self, group, member):
        if member in self.accounts[group].members:
            self.accounts[group].members.remove(member)

    def rename(self, what):
        """Renames an OU, or an account with its CN and UPN, but not the Unix name of a profile."""
        renamed = self.units.get(what) or self.accounts[what]
        name = what + "2" if renamed.name == what else what
        if what in self.units or self.name_is_free(name):
            renamed.name = name

    def move(self, what):
        """Moves an account to the other OU, or an OU below another one and back."""
        if what in self.units:
            unit = self.units[what]
            unit.parent = FAR if unit.parent == BASE else BASE
        else:
            account = self.accounts[what]
            account.unit = "West" if account.unit == "East" else "East"

    def disable(self, user):
        """Enables a user who is disabled."""
        self.accounts[user].disabled ^= True

    def delete(self, account, how="whole"):
        """With "orphans" its profiles stay. The directory drops links without telling a store."""
        gone = self.accounts[account]
        gone.exists, gone.members = False, []
        if how != "orphans":
            gone.profiles = {}
        for group in GROUPS:
            self.leave(group, account)

    def recreate(self, account, how):
        """A new account of the same name and profiles, "linked" to the same groups or "bare"."""
        old = self.accounts[account]
        if not old.exists and not self.name_is_free(old.name):
            return
        new = dataclasses.replace(old, exists=True, disabled=False, life=old.life + 1)
        if how == "bare":
            self.delete(account)
            new.members = []
        self.accounts[account] = new
        for assignment in [a for a in self.assignments if a[0] == account]:
            self.revoke(*assignment)
            if how == "linked":
                self.assign(*assignment)

    def profile(self, account, level, item, value):
        """Sets one item. An account's first profile is whole, a further one has only that item."""
        profiles = self.accounts[account].profiles
        new = {**(profiles.get(level, {}) if profiles else whole_profile(account)), item: value}
        if level in self.levels and self.all_exist(account) and self.is_unique(account, level, new):
            profiles[level] = new

    def unprofile(self, account, level):
        self.accounts[account].profiles.pop(level, None)

    def handover(self, leaver, heir, what):
        """The leaver loses all profiles, and the heir gets the leaver's "name" or "id"."""
        if leaver == heir or not self.all_exist(heir):
            return
        if self.kind == "automatic":
            self.delete(leaver)
            if self.name_is_free(self.accounts[leaver].name):
                self.accounts[heir].name = self.accounts[leaver].name
            return
        item = "login" if what == "name" else "uid" if leaver in USERS else "gid"
        former, self.accounts[leaver].profiles = self.accounts[leaver].profiles, {}
        for level in self.levels:
            if item in former.get(level, {}):
                self.profile(heir, level, item, former[level][item])

    def assign(self, account, role, place):
        if self.kind == "hierarchical" and self.all_exist(account):
            self.assignments.add((account, role, place))
            self.store_changes[PLACES[place]] += 1

    def revoke(self, account, role, place):
        if (account, role, place) in self.assignments:
            self.assignments.remove((account, role, place))
            self.store_changes[PLACES[place]] += 1

    def redefine(self, role):
        """Takes all system rights from a role, or gives them back."""
        self.roles[role] = ROLES[role] if self.roles[role] == 0 else 0
        self.role_changes += 1

    # --- Questions ---

    def dn(self, account, name=None):
        """Where the account is, or would be under another name."""
        account = self.accounts[account]
        return f"CN={(name or account.name).title()} X,{self.units[account.unit].dn}"

    def users_without_profile(self):
        return {user for user in USERS if self.levels and not self.accounts[user].profiles}

    def all_exist(self, *accounts):
        return all(account == HOST or self.accounts[account].exists for account in accounts)

    def name_is_free(self, name):
        return not any(other.exists and other.name == name for other in self.accounts.values())

    def is_unique(self, account, level, profile):
        """Two profiles of one zone never get the same name or id: either might be the answer."""
        peers, keys = (USERS, ("login", "uid")) if account in USERS else (GROUPS, ("login", "gid"))
        others = [self.accounts[peer].profiles.get(level, {}) for peer in peers if peer != account]
        return not any(str(other.get(key)) == str(profile[key])
                       for other in others for key in keys if key in profile)

    # --- The same as entries: key -> (DN, attributes), with those that others refer to first ---

    def entries(self):
        units = {"base": BASE, "far": FAR, **{key: unit.dn for key, unit in self.units.items()}}
        entries = {("unit", key): (dn, {"objectClass": "organizationalUnit"})
                   for key, dn in units.items()}
        living = {key: account for key, account in self.accounts.items() if account.exists}
        for key, account in living.items():
            entries["account", key, account.life] = self.dn(key), self.account_entry(key, account)
        for level in self.levels:
            for dn, attributes in self.zone_entries(level):
                entries["zone", dn] = dn, attributes
        for key, account in self.accounts.items():
            for level, items in account.profiles.items():
                entries["profile", key, account.life, level] = self.profile_entry(key, level, items)
        for account, role, place in sorted(self.assignments):
            dn = f"CN={role}-{account},{container('Role', place)}"
            entries["assignment", dn] = dn, {
                "objectClass": "msDS-AzRole",
                "msDS-TasksForAzRole": f"CN=role-{role},{container('Task', 'top')}",
                "msDS-AzApplicationData": "ptype=" + ("u" if account in USERS else "g"),
                "msDS-MembersForAzRole": links([account] if account in living else [])}
        return {key: self.relocated(*entry) for key, entry in entries.items()}

    def relocated(self, dn, attributes):
        """All DNs are made for the first place of the zones, which may have another one now."""
        def present(dn):
            return dn.replace(ZONES_UNIT, self.units["Zones"].dn)
        moved = {name: list(map(present, [values] if isinstance(values, str) else values))
                 for name, values in attributes.items() if name in DN_ATTRIBUTES}
        return present(dn), attributes | moved

    def account_entry(self, key, account):
        if key in GROUPS:
            return {"objectClass": "group", "sAMAccountName": account.name,
                    "member": links(account.members)}
        return {"objectClass": "user", "sAMAccountName": account.name,
                "displayName": account.name.title() + " Shown",
                "userPrincipalName": account.name + ".upn@corp.test",
                "userAccountControl": "514" if account.disabled else "512"}

    def zone_entries(self, level):
        (schema, version), dn = KINDS[self.kind], ZONES[level]
        parent = {"site": [f"parentLink:@GUID({ZONES['top']})@@corp.test"] * (version == 6),
                  "host": ["parentLink:@SID(host1$)@"]}.get(level, [])
        what = "ComputerZoneVersion1" if level == "host" else f"ZoneVersion{version}"
        yield dn, {"objectClass": "container", "description": ["schema:" + schema, *parent],
                   "displayName": "$Zorv" + what}
        for child in ("Users", "Groups", "Computers", "LocalUsers", "LocalGroups"):
            yield f"CN={child},{dn}", {"objectClass": "container"}
        if level == "site":
            yield f"CN=host1.corp.test,CN=Computers,{dn}", {
                "objectClass": "serviceConnectionPoint",
                "managedBy": "CN=host1,CN=Computers,DC=corp,DC=test",
                "displayName": "$ZorvComputerVersion" + ("3" if version == 6 else "2"),
                "keywords": ["parentLink:@SID(host1$)@", "unix_enabled:True"]}
        if version == 6 and level != "host":
            yield from self.store_entries(level)

    def store_entries(self, level):
        first, second = 133 * 10**15, 10**7
        assigned = first + self.store_changes[level] * second
        defined = first + self.role_changes * second * (level == "top")
        yield "CN=Authorization," + ZONES[level], {
            "objectClass": "msDS-AzAdminManager",
            "msDS-AzApplicationData": f"asgtime={assigned}|roletime={defined}|righttime={first}"}
        yield store(level), {"objectClass": "msDS-AzApplication",
                             "msDS-AzApplicationName": "SystemAuthorization"}
        for part in ("Op", "Task", "Role"):
            yield container(part, level), {"objectClass": "container"}
        if level == "site":
            yield "CN=farm," + store("site"), {
                "objectClass": "msDS-AzScope", "msDS-AzScopeName": "farm",
                "displayName": "$ZorvAccessZone1", "msDS-AzApplicationData": "group=farm@corp.test"}
            yield container("Role", "farm"), {"objectClass": "container"}
            return
        right = "CN=pam-all," + container("Op", level)
        yield right, {"objectClass": "msDS-AzOperation", "msDS-AzOperationID": "33554433",
                      "msDS-AzApplicationData": "app=*"}
        for role, rights in self.roles.items():
            yield f"CN=role-{role},{container('Task', level)}", {
                "objectClass": "msDS-AzTask", "msDS-AzTaskIsRoleDefinition": "TRUE",
                "msDS-AzApplicationData": f"sysrights={rights}|allowlocaluser=true|visible=true",
                "msDS-OperationsForAzTask": [right] if ROLES[role] else []}

    def profile_entry(self, account, level, items):
        what, items, plain = "User" if account in USERS else "Group", dict(items), {}
        classes = ["serviceConnectionPoint"]
        cn = account + "@corp.test" if self.kind == "hierarchical" else items.pop("login")
        if self.kind != "hierarchical" and what == "User":
            items.setdefault("unix_enabled", "True")
        if self.kind == "rfc2307":
            classes.append("posixAccount" if what == "User" else "posixGroup")
            plain = {name: str(items.pop(item)) for item, name in RFC_2307.items() if item in items}
            plain.update({"uid": cn} if what == "User" else {})
        keywords = [f"parentLink:@SID({account})@", *(f"{k}:{v}" for k, v in items.items())]
        return f"CN={cn},CN={what}s,{ZONES[level]}", {
            "objectClass": classes, "keywords": keywords, **plain,
            "displayName": f"$Zorv{what}Version{KINDS[self.kind][1] - 2}"}


def store(level):
    return "CN=SystemAuthorization,CN=Authorization," + ZONES[level]


def container(part, place):
    if place in ZONES:
        return f"CN=Az{part}ObjectContainer-SystemAuthorization,{store(place)}"
    return f"CN=Az{part}ObjectContainer-{place},CN={place},{store(PLACES[place])}"


def links(accounts):
    return [f"<SID=@SID({account})@>" for account in accounts]


class Directory:
    """The first controller's database, opened as a file, so that it can be changed in an outage."""

    def __init__(self):
        from samba.auth import system_session
        from samba.param import LoadParm
        from samba.samdb import SamDB
        data = f"/proc/{os.environ['ON_DC1'].split()[2]}/root/mnt"
        self.sam = SamDB(data + "/private/sam.ldb", lp=LoadParm(data + "/etc/smb.conf"),
                         session_info=system_session())
        self.written = {}  # as Population.entries, with the identifiers filled in
        self.sids, self.guids, self.names = {}, {}, {}
        self.identify(HOST, "CN=host1,CN=Computers,DC=corp,DC=test")
        # The agent would move to the zone that has the host's extension object.
        extension = "(&(objectClass=serviceConnectionPoint)(cn=host1.corp.test))"
        for old in self.sam.search(expression=extension):
            self.sam.delete(old.dn)

    def identify(self, name, dn):
        entry = self.sam.search(dn, 0, attrs=["objectSid", "objectGUID"])[0]
        self.guids[name] = uuid.UUID(bytes_le=bytes(entry["objectGUID"][0]))
        if "objectSid" in entry:
            sid = self.sam.schema_format_value("objectSid", entry["objectSid"][0])
            self.sids[name] = sid.decode()
            self.names[self.sids[name]] = name

    def fill(self, text):
        """A deleted account keeps its identifiers. @ID(NAME)@ is its id in the automatic zone."""
        def identifier(match):
            if match[1] == "GUID":
                return str(self.guids[match[2]])
            sid = self.sids[match[2]]
            parts = sid.split("-")
            return sid if match[1] == "SID" else str(int(parts[5]) % 512 << 22 | int(parts[7]))
        return re.sub(r"@(SID|GUID|ID)\((.*?)\)@", identifier, text)

    def readable(self, text):
        def placeholder(match):
            name = self.names.get(match[0])
            former = "" if self.sids.get(name) == match[0] else "former "
            return f"@SID({former}{name})@" if name else match[0]
        return re.sub(r"S-1-5-21(-\d+){4}", placeholder, text)

    def write(self, population, reset=False):
        """With `reset`, entries are made anew instead of renamed, since names may be swapped."""
        wanted, self.ldif = population.entries(), []
        self.sam.transaction_start()
        for key, (dn, _) in sorted(self.written.items(), key=lambda entry: -entry[1][0].count(",")):
            if key not in wanted or reset and wanted[key][0] != dn:
                self.remove(key)
        for key, (dn, attributes) in wanted.items():
            if key in self.written and self.written[key][0] != dn:
                self.rename(key, dn)
        # A name must be given up before it is taken, and an account must exist before a link to it.
        for key in sorted(wanted, key=lambda key: key not in self.written):
            if key[0] in ("unit", "account"):
                dn, attributes = wanted[key]
                self.put(key, dn, {k: v for k, v in attributes.items() if k not in LINKS})
        for key, (dn, attributes) in wanted.items():
            self.put(key, dn, attributes)
        self.sam.transaction_commit()
        return self.readable("\n".join(self.ldif))

    def record(self, dn, *lines):
        self.ldif.append("\n".join(["dn: " + dn, *lines, ""]))
        return self.ldif[-1]

    def remove(self, key):
        dn, _ = self.written.pop(key)
        self.sam.delete(dn)
        self.record(dn, "changetype: delete")
        if key[0] == "account":
            for _, attributes in self.written.values():
                for name in set(LINKS) & set(attributes):
                    gone = f"<SID={self.sids[key[1]]}>"
                    attributes[name] = [value for value in attributes[name] if value != gone]

    def rename(self, key, dn):
        former, attributes = self.written[key]
        self.sam.rename(former, dn)
        rdn, parent = dn.split(",", 1)
        self.record(former, "changetype: modrdn", "newrdn: " + rdn, "deleteoldrdn: 1",
                    "newsuperior: " + parent)
        self.written[key] = dn, attributes

        def follow(text):
            return text.removesuffix(former) + dn if text.endswith("," + former) else text
        for below, (old, attributes) in self.written.items():
            attributes = {name: sorted(map(follow, attributes[name])) for name in attributes}
            self.written[below] = follow(old), attributes

    def put(self, key, dn, attributes):
        attributes = {name: sorted(map(self.fill, [values] if isinstance(values, str) else values))
                      for name, values in attributes.items()}
        if key not in self.written:
            self.add(key, dn, attributes)
            return
        has, lines = self.written[key][1], []
        for name, values in attributes.items():
            if values != has.get(name, []):
                lines += ["replace: " + name, *(f"{name}: {value}" for value in values), "-"]
        if lines:
            self.sam.modify_ldif(self.record(dn, "changetype: modify", *lines))
        has.update(attributes)

    def add(self, key, dn, attributes):
        entry = {"dn": dn, **{name: values for name, values in attributes.items() if values}}
        if attributes["objectClass"] == ["user"]:
            entry["unicodePwd"] = f'"{PASSWORD}"'.encode("utf-16-le")
        self.sam.add(entry)
        self.record(dn, "changetype: add",
                    *(f"{name}: {value}" for name in attributes for value in attributes[name]))
        self.written[key] = dn, attributes
        self.identify(key[1] if key[0] in ("account", "zone") else dn, dn)
