#!/usr/bin/python3
"""Checks that an agent with a history answers as a newly started agent with empty caches does.

Start it in the project's root, after a release build; it starts tests/with-domain itself.

    tests/history/history.py --zone classic --seed 1 --seeds 200
    tests/history/history.py --zone classic --replay 'group ueng; leave eng ida; ? group ueng'

A seed gives a history: settings, questions, changes in the directory, time that passes, restarts
and outages. Then some questions are watched:

  1. If the directory has not changed since the agent started, they must be answered as by a new
     agent at once, and again when the caches have aged.
  2. Otherwise they must be so after --rounds rounds at the latest. In a round every cache age
     passes, the agent gets its upkeep, and the questions are asked twice, since an expired answer
     may be served once more while the background renews it.
  3. Cut off from the domain after that, and after a restart in that outage, the answers must be the
     same or errors.

The differences that are meant are the rules of `is_intended`. A history that differs otherwise is
shrunk, and printed as an argument for --replay, and as LDIF and console commands. The exit status
is 0 when nothing differs.

A step is a console command, a change (Population.CHANGES in population.py), "set NAME" (SETTINGS
below), "wait SECONDS", "restart", "cut", "mend", or "? COMMAND" for a watched question. The agent
starts at the first step that needs it. Its time of day moves only by "wait", and by one second for
each command. known.txt has short histories that have differed once. $BUILD names another build.
"""
import argparse
import collections
import os
import pathlib
import random
import re
import select
import shutil
import subprocess
import sys
import time

sys.dont_write_bytecode = True
from population import (ACCOUNTS, GROUPS, HOST, IDS, KINDS, PASSWORD, PLACES, ROLES, UNITS, USERS,
                        ZONES, Directory, Population)

HERE = pathlib.Path(__file__).resolve().parent
BUILD = os.path.abspath(os.environ.get("BUILD", "build/release"))
CONSOLE = BUILD + "/tests/agent_console/agent_console"
STATE, CONFIGURATION = "/var/velmorix", pathlib.Path("/etc/velmorix")
SCRATCH = pathlib.Path("/tmp/history")
AGE = 600  # of all caches. Shorter than the default, so that a history ends before the tickets do
ALWAYS = "quorad.sntp.enabled: false\n" + "".join(
    f"quorad.cache.expires{kind}: {AGE}\n" for kind in ("", ".gc", ".search"))
SETTINGS = {  # the file, and its lines
    "allow-list": ("velmorix.conf", "pam.allow.groups: gate, udba\n"),
    "deny-list": ("velmorix.conf", "pam.deny.groups: temps\n"),
    "auto-allow-list": ("velmorix.conf", "auto.schema.allow.groups: gate\n"),
    "no-s4u": ("velmorix.conf", "quorad.use.s4u: false\n"),
    "no-token-groups": ("velmorix.conf", "quorad.use.s4u: false\nquorad.use.tokengroups: false\n"),
    "upn-index": ("velmorix.conf", "quorad.cache.upn.index: true\n"),
    "list-private-groups": ("velmorix.conf", "quorad.iterate.private.groups: true\n"),
    "home-override": ("passwd.ovr", "+@temps::::::/tmp/temps:\n"),
    "removing-override": ("passwd.ovr", "-@dba\n"),
    "name-override": ("group.ovr", "+sales:vendors::7100:\n"),
    "member-override": ("group.ovr", "+ops::::uida,guest\n"),
}
# The end of each file. In an override file it admits all others.
ALL_OTHERS = {"velmorix.conf": "", "passwd.ovr": "+:::::::\n", "group.ovr": "+::::\n"}
FOUND_BY = ("_dn", "sAMAccountName", "userAccountControl", "_UnixName", "_Uid", "_Gid")

Difference = collections.namedtuple("Difference", "question offline old new")


# --- Histories ----------------------------------------------------------------------------------

class Dice:
    """Makes the steps of one seed. They concern a few accounts, so that they meet each other."""

    def __init__(self, seed, kind, without):
        self.random, self.without = random.Random(f"{kind} {seed}"), without
        self.pick = self.random.choice
        self.population = Population(kind)
        self.groups = self.random.sample(list(GROUPS), 3)
        near = sorted({member for group in self.groups for member in GROUPS[group]} & set(USERS))
        self.users = [*self.random.sample(near, min(2, len(near))), self.pick(USERS)]

    def history(self, length, watched):
        steps = ["set " + name for name in SETTINGS
                 if self.random.random() < 0.25 and name not in self.without]
        # In a quarter of the histories all changes come before the agent starts.
        quiet = self.random.random() < 0.25
        steps += [self.one_of(self.changes) for _ in range(length // 6 if quiet else 0)]
        # Most hosts that have run for long know everybody.
        if "list" not in self.without and self.random.random() < 0.6:
            steps += self.random.sample(["list passwd", "list group"], 2)
        for n in range(length):
            # Towards the end there are few questions, since they might repair what a change left.
            late = n / length
            weights = [16 - 15 * late, 0 if quiet else 1 + 8 * late**2, 3 - 2 * late]
            offer = self.random.choices([self.questions, self.changes, self.events], weights)[0]
            steps.append(self.one_of(offer))
        # For the same reason some histories watch only users, and some only groups.
        topic = "all" if quiet else self.pick(["all", "users", "groups"])
        questions = [self.one_of(self.questions) for _ in range(watched * 10)]
        questions = [question for question in dict.fromkeys(questions)
                     if topic in ("all", "groups" if lists_members(question) else "users")]
        return steps + ["? " + question for question in questions[:watched * (1 + quiet)]]

    def one_of(self, offer):
        """`offer` gives triples of a weight, a name for --without, and a step."""
        choices = [choice for choice in offer() if choice[1] not in self.without]
        weights, _, steps = zip(*choices)
        step = self.random.choices(steps, weights)[0]
        if kind_of(step) == "change":
            apply(step, self.population)
        return step

    def unix_name(self, account):
        if self.population.kind == "automatic":
            return self.account_name(account)
        return self.pick(["u" + account] * 4 + ["spare"])

    def account_name(self, account):
        return self.pick([account, self.population.accounts[account].name])

    def unix_id(self, account):
        if self.population.kind == "automatic":
            return f"@ID({account})@"
        return self.pick([IDS[account]] * 4 + [7000])

    def questions(self):
        user, group = self.pick(self.users), self.pick(self.groups)
        account = self.pick(self.users + self.groups)
        either = lambda account: self.pick([self.unix_name(account), self.account_name(account)])
        name = self.account_name(account)
        dn = self.population.dn(account, name)
        look_up = self.pick(["find", "user" if account in USERS else "group"])
        hierarchical = self.population.kind == "hierarchical"
        return [
            (4, "user", "user " + either(user)), (3, "uid", f"uid {self.unix_id(user)}"),
            (4, "group", "group " + either(group)), (3, "gid", f"gid {self.unix_id(group)}"),
            (0.5, "private", "group " + self.unix_name(user)),
            (0.5, "private", f"gid {self.unix_id(user)}"),
            (2, "groups", "groups " + either(user)), (2, "members", "members " + either(group)),
            (3, "access", "access " + either(user)),
            (2 * hierarchical, "roles", "roles " + either(user)),
            (2, "list", "list " + self.pick(["passwd", "group"])),
            (1, "logon", f"logon {either(user)} {PASSWORD}"),
            (2, "names", f"{look_up} " + self.pick([
                name + "@corp.test", name + ".upn@corp.test", "CORP\\" + name, name.upper(),
                f'"{name.title()} Shown"'])),
            (1, "find", f"find {self.pick(['@SID(%s)@', '@GUID(%s)@']) % account}"),
            (0.5, "find", f'find "{dn}"'),
            (0.3, "canonical", f'{look_up} "{canonical_name(dn)}"')]

    def changes(self):
        user, group = self.pick(self.users), self.pick(self.groups)
        account, unit = self.pick(self.users + self.groups), self.pick(UNITS)
        peer = self.pick(self.users if account in USERS else self.groups)
        population, levels = self.population, self.population.levels
        members = population.accounts[group].members
        profiles = list(population.accounts[account].profiles)
        number = "uid" if account in USERS else "gid"
        items = [f"login {self.pick(['spare', 'u' + peer])}",
                 f"{number} {self.pick([7000, IDS[peer]])}"]
        if account in USERS:
            items += ["shell /bin/zsh", f"gid {IDS[account]}", "unix_enabled False"]
        assigned = sorted(population.assignments)
        assigned = [a for a in assigned if a[0] in self.users + self.groups] or assigned
        host = [f"join farm {HOST}", f"leave farm {HOST}", "rename farm", "delete farm whole"]
        roles = population.kind == "hierarchical"
        return [
            (3, "join", f"join {group} {user}"),
            (2, "nest", f"join {group} {self.pick(list(GROUPS))}"),
            (4, "leave", f"leave {group} {self.pick(members or [user])}"),
            (2, "rename", "rename " + account), (2, "move", "move " + account),
            (0.7, "rename-ou", "rename " + unit), (0.7, "move-ou", "move " + unit),
            (1, "disable", "disable " + user),
            (1.5, "delete", f"delete {account} {self.pick(['whole', 'orphans'])}"),
            (2, "recreate", f"recreate {account} {self.pick(['bare', 'linked'])}"),
            (2, "handover", f"handover {account} {peer} {self.pick(['name', 'id'])}"),
            (4 * bool(levels), "profile",
             f"profile {account} {self.pick(levels or '-')} {self.pick(items)}"),
            (2 * bool(levels), "unprofile", f"unprofile {account} {self.pick(profiles or '-')}"),
            (2 * roles, "assign",
             f"assign {account} {self.pick(list(ROLES))} {self.pick(list(PLACES))}"),
            (roles, "computer-role", self.pick(host)),
            (roles, "redefine", "redefine " + self.pick(["login", "restricted"])),
            (2 * bool(assigned), "revoke", "revoke " + " ".join(self.pick(assigned or ["-"])))]

    def events(self):
        return [(6, "wait", f"wait {self.pick([6, AGE // 2 + 1, AGE + 1, AGE + 1])}"),
                (1, "restart", "restart"), (1, "upkeep", self.pick(["upkeep", "load-rights"])),
                (0.3, "flush", "flush"), (0.7, "cut", "cut"), (3, "cut", "mend")]


def kind_of(step):
    word = step.split()[0]
    if word in ("wait", "restart", "cut", "mend", "upkeep", "load-rights", "flush"):
        return "event"
    if word in Population.CHANGES:
        return "change"
    return {"set": "setting", "?": "watch"}.get(word, "question")


def canonical_name(dn):
    names = [part.partition("=")[2] for part in dn.removesuffix(",DC=corp,DC=test").split(",")]
    return "/".join(["corp.test", *reversed(names)])


def apply(change, population):
    name, *arguments = change.split()
    getattr(population, name)(*arguments)


# --- The host and its agents --------------------------------------------------------------------

class Host:
    def __init__(self, kind):
        self.kind, self.directory, self.is_cut = kind, Directory(), False
        self.directory.write(Population(kind))
        shutil.copytree(STATE, SCRATCH / "joined")
        if kind != "automatic":
            for name, value in (("zone", self.directory.guids[ZONES["site"]].bytes_le.hex()),
                                ("zonename", ZONES["site"]), ("schema", "%s:%d" % KINDS[kind])):
                (SCRATCH / "joined" / f"kset.{name}").write_text(value)
        self.clock = os.open(SCRATCH / "clock", os.O_WRONLY | os.O_CREAT)
        self.set_time(time.time())
        self.first_answers = {}

    def set_time(self, now):
        """All times have ten digits, so a reader sees the old one or the new one."""
        self.time = int(now)
        os.pwrite(self.clock, str(self.time).encode(), 0)

    def configure(self, settings):
        files = {"velmorix.conf": ALWAYS}
        for name, text in (SETTINGS[setting] for setting in settings):
            files[name] = files.get(name, "") + text
        for name in ALL_OTHERS:
            (CONFIGURATION / name).unlink(missing_ok=True)
        for name, text in files.items():
            (CONFIGURATION / name).write_text(text + ALL_OTHERS[name])
        self.settings = settings

    def cut(self, is_cut):
        """DNS stays, since the agent leaves a dead name server alone for a minute of real time."""
        rules = """
            add table ip history
            add chain ip history out { type filter hook output priority 0; }
            add rule ip history out th dport 53 accept
            add rule ip history out ip daddr 10.77.0.1 meta l4proto tcp reject with tcp reset
            add rule ip history out ip daddr 10.77.0.1 reject"""
        if is_cut != self.is_cut:
            subprocess.run(["nft", rules if is_cut else "delete table ip history"], check=True)
        self.is_cut = is_cut

    def new_answers(self, questions):
        """Of one new agent, which is asked in this order."""
        was_cut = self.is_cut
        self.cut(False)
        with Agent(self, "new") as agent:
            answers = {question: agent.ask(question) for question in questions}
        self.cut(was_cut)
        return answers

    def first_answer(self, question):
        """Of a new agent that is asked nothing else."""
        key = question, tuple(self.settings), repr(sorted(self.directory.written.values()))
        if key not in self.first_answers:
            self.first_answers[key] = self.new_answers([question])[question]
        return self.first_answers[key]


class Agent:
    """A console that has its own copy of a just joined host's settings, and no caches."""

    def __init__(self, host, name):
        self.host, self.state, self.process = host, SCRATCH / name, None
        shutil.rmtree(self.state, ignore_errors=True)
        shutil.copytree(SCRATCH / "joined", self.state)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        if self.process:
            self.process.kill()
            self.process.communicate()

    def start(self):
        script = f"mount --bind {self.state} {STATE} && exec {CONSOLE} {SCRATCH}/clock"
        self.process = subprocess.Popen(["unshare", "-m", "sh", "-c", script], bufsize=0,
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE)

    def stop(self):
        if not self.process:
            return
        self.process.communicate(timeout=120)
        status, self.process = self.process.returncode, None
        if status:
            raise NoAnswer("restart", f"ends with status {status}")

    def ask(self, command):
        if not self.process:
            self.start()
        self.process.stdin.write(self.host.directory.fill(command).encode() + b"\n")
        text = b""
        while not re.search(rb"(^|\n)(ok|not found|error [^\n]*)\n$", text):
            ready = select.select([self.process.stdout], [], [], 120)[0]
            more = self.process.stdout.read(1 << 16) if ready else b""
            if not more:
                self.__exit__()
                status, self.process = self.process.returncode, None
                raise NoAnswer(command, f"ends with status {status}" if ready else "hangs")
            text += more
        return essence(command, self.host.directory.readable(text.decode(errors="replace")))


class NoAnswer(Exception):
    pass


def lists_members(command):
    return command.startswith(("group ", "gid ", "list group", "members "))


def essence(command, text):
    """An answer without what may differ: orders, repetitions, errors' texts, the cache's items."""
    *lines, last = text.splitlines()
    if last != "ok":
        return " ".join(last.split()[:2])
    if command == "upkeep":
        lines = [line for line in lines if not line.endswith(": done")]
    elif command.startswith("find"):
        attributes = re.findall(r"(?m)^ *(\w+)\(\w*\):(.*)$", text)
        lines = [f"{name}:{value}" for name, value in attributes if name in FOUND_BY]
    elif lists_members(command):
        lines = [head + ":" + ",".join(sorted(member.strip() for member in members.split(",")))
                 for head, _, members in (line.rpartition(":") for line in lines)]
    return " | ".join(sorted(set(lines))) or "ok"


# --- One run of a history -----------------------------------------------------------------------

class Run:
    """Runs the steps. With `only`, no other watched question is judged."""

    def __init__(self, host, steps, rounds, only=None):
        self.host, self.rounds, self.only, self.log = host, rounds, only, []
        self.watched = [step[2:] for step in steps if step.startswith("? ")]
        self.population, self.started = Population(host.kind), False
        self.quiet = True  # nothing has changed since the agent started
        self.rounds_needed, self.were_without_profile = 0, set()
        self.suspect = None  # the new agent's own history, when that has changed an answer
        host.cut(False)
        host.set_time(time.time())
        host.directory.write(self.population, reset=True)
        host.configure([step[4:] for step in steps if step.startswith("set ")])
        self.steps = steps
        with Agent(host, "old") as self.agent:
            try:
                for step in steps:
                    self.take(step)
                self.differences = self.judge()
            except NoAnswer as failure:
                question, answer = failure.args
                self.differences = [Difference(question, host.is_cut, answer, "any answer")]

    def take(self, step):
        word, _, rest = step.partition(" ")
        if kind_of(step) == "change":
            if self.started:
                self.were_without_profile |= self.population.users_without_profile()
            apply(step, self.population)
            ldif = self.host.directory.write(self.population)
            self.quiet &= not (ldif and self.started)
            self.log += [f"# {step}", ldif]
        elif word == "set":
            name, text = SETTINGS[rest]
            self.log.append(f"# in {CONFIGURATION / name}: {text + ALL_OTHERS[name]!r}")
        elif word == "wait":
            self.host.set_time(self.host.time + int(rest))
            self.log.append(f"# {rest} seconds pass")
        elif word == "restart":
            self.agent.stop()
            self.log.append("# the agent is restarted")
        elif word in ("cut", "mend") and self.host.is_cut != (word == "cut"):
            self.host.cut(word == "cut")
            self.log.append("# the controller is " + ("out of reach" if word == "cut" else "back"))
            if word == "mend" and self.started:
                self.ask("upkeep")
        elif word not in ("?", "cut", "mend"):
            self.ask(step)

    def ask(self, command):
        self.started = True
        self.host.set_time(self.host.time + 1)
        self.log.append(command)
        answer = self.agent.ask(command)
        self.log[-1] += "    => " + answer
        return answer

    def answers(self):
        return {question: self.ask(question) for question in self.watched}

    def judge(self):
        during_outage = self.answers() if self.quiet and self.host.is_cut else {}
        self.take("mend")
        if self.only:
            self.wanted = {self.only.question: self.host.first_answer(self.only.question)}
        else:
            self.wanted = self.host.new_answers(self.watched[::-1])
        found = self.compare(during_outage, offline=True)
        if self.quiet:
            found = found or self.compare(self.answers()) or self.round(1)
        else:
            for number in range(1, self.rounds + 1):
                found = self.round(number)
                if not found:
                    break
        if found or self.only and not self.only.offline:
            return found
        self.take("cut")
        found = self.compare(self.answers(), offline=True)
        if not found:
            self.take("restart")
            found = self.compare(self.answers(), offline=True)
        return found

    def round(self, number):
        self.rounds_needed = number
        # A host is also asked between two ages. What is renewed then must not keep an old fact.
        for steps in ([f"wait {AGE // 2}"], [f"wait {AGE // 2 + 1}", "upkeep"], []):
            for step in steps:
                self.take(step)
            is_last = not steps and number == self.rounds
            found = self.compare(self.answers(), final=self.quiet or is_last)
            if found and self.quiet:
                break
        return found

    def compare(self, answers, offline=False, final=True):
        found = [Difference(question, offline, answer, self.wanted[question])
                 for question, answer in answers.items()
                 if answer != self.wanted.get(question, answer)
                 and not (offline and answer.startswith("error"))]
        found = [difference for difference in found if not is_intended(difference, self)]
        if not found or not final:
            return found
        # The new agent had a history too, the other watched questions. Which of the two is wrong?
        question = found[0].question
        first = self.host.first_answer(question)
        if first != self.wanted[question]:
            self.suspect = [s for s in self.steps if kind_of(s) in ("setting", "change")]
            self.suspect += ["? " + question for question in self.watched[::-1]]
            self.wanted[question] = first
            return self.compare(answers, offline)
        return found


# --- Differences that are meant -----------------------------------------------------------------

def is_intended(difference, run):
    rules = (disabled_user_keeps_ids, newcomer_is_listed_late, locked_user_is_listed_late,
             override_spares_directory_side, no_unix_user_offline)
    return any(rule(difference, run) for rule in rules)


def disabled_user_keeps_ids(difference, run):
    """The automatic zone gives a disabled user no ids, but leaves those that the cache has
    (docs/autozone.md). The account's state must still refuse the login."""
    question, _, old, new = difference
    accounts = run.population.accounts
    disabled = [user for user in USERS if accounts[user].exists and accounts[user].disabled]
    if run.population.kind != "automatic" or not disabled:
        return False
    names = {accounts[user].name for user in disabled}
    if question == "list passwd" or lists_members(question):
        if entries_without(names, old) == entries_without(names, new):
            return True
    about = "|".join(rf"\({user}\)|\b{accounts[user].name}\b" for user in disabled)
    return (re.search(about, question, re.IGNORECASE)
            and "account state: normal" not in old and "checked" not in old)


def newcomer_is_listed_late(difference, run):
    """Members without zone data are not fetched (docs/membership.md). One who gains some is missing
    from the group until that user is looked up or the group changes. The user's own groups are
    right."""
    question, _, old, new = difference
    names = {profile.get("login") for user in run.were_without_profile
             for profile in run.population.accounts[user].profiles.values()}
    return (lists_members(question) and entries_without(names, old) == entries_without(names, new)
            and all(had <= has for (_, had), (_, has) in zip(entries_without(set(), old),
                                                             entries_without(set(), new))))


def locked_user_is_listed_late(difference, run):
    """A hierarchical zone can lock a user with `unix_enabled`. The user is then found by name even
    without a role, but listed only after that (docs/name-service.md), and never has a shell."""
    question, _, old, new = difference
    profiles = [run.population.accounts[user].profiles.values() for user in USERS]
    locked = {profile.get("login") for of_user in profiles for profile in of_user
              if any(other.get("unix_enabled") == "False" for other in of_user)}
    different = set(old.split(" | ")) ^ set(new.split(" | "))
    return (run.population.kind == "hierarchical" and question == "list passwd"
            and all(line.split(":")[0] in locked and line.endswith(":/bin/false")
                    for line in different))


def override_spares_directory_side(difference, run):
    """`members` shows the directory side without asking for it, and nothing else has to fetch it
    for a group whose members an override sets. So it can be missing there, or old."""
    question, _, old, new = difference
    old, new = old.split(" | "), new.split(" | ")
    return (question.startswith("members") and "member-override" in run.host.settings
            and ("directory:" in (old[0], new[0]) or question.endswith("ops"))
            and old[1:] == new[1:])


def no_unix_user_offline(difference, run):
    """Offline, the roles of a user whose groups were never read come from the table `member`
    (docs/rights.md). It has only Unix users, and nobody else can log in. Without such groups the
    allow lists refuse."""
    command, _, name = difference.question.partition(" ")
    refused = command == "access" and "allowed by the PAM lists: no" in difference.old
    return (difference.offline and (command == "roles" or refused)
            and run.host.first_answer("user " + name) == "not found")


def entries_without(names, answer):
    """Pairs of a line's beginning and its members, without these users' lines and memberships."""
    lines = [line.rpartition(":") for line in answer.split(" | ")]
    return [(head, set(members.split(",")) - names - {""}) for head, _, members in lines
            if head.split(":")[0] not in names]


# --- Shrinking and reporting --------------------------------------------------------------------

def shrink(run, seconds):
    """Leaves steps out for as long as the same question differs. Returns the last run that did."""
    target, end, tried = run.differences[0], time.monotonic() + seconds, []

    def without(unwanted):
        nonlocal run
        steps = [step for n, step in enumerate(run.steps)
                 if n not in unwanted or step == "? " + target.question]
        if steps == run.steps or steps in tried or time.monotonic() > end:
            return
        tried.append(steps)
        attempt = Run(run.host, steps, run.rounds, only=target)
        if attempt.differences and attempt.differences[0][:2] == target[:2]:
            run = attempt

    # Whole classes first: a kind of steps, and all that names one account.
    for kind in ("watch", "event", "setting"):
        without([n for n, step in enumerate(run.steps) if kind_of(step) == kind])
    for account in ACCOUNTS:
        pattern = re.compile(f"{account}|{IDS[account]}", re.IGNORECASE)
        about = [n for n, step in enumerate(run.steps) if pattern.search(step)]
        if len(about) > 2 and not pattern.search(target.question):
            without(about)
    for size in (8, 3, 1, 1):
        if len(run.steps) >= 2 * size:
            for stop in range(len(run.steps), 0, -size):
                without(range(stop - size, stop))
    return run


def describe(difference):
    old, new = (answer.split(" | ") for answer in (difference.old, difference.new))
    same = set(old) & set(new)
    old, new = (" | ".join(line for line in lines if line not in same) or "(no such line)"
                for lines in (old, new))
    question = difference.question + " (offline)" * difference.offline
    return f"{question}: old agent {old!r}, new agent {new!r}"


def examine(host, title, steps, options):
    """Returns whether the history differs."""
    began = time.monotonic()
    run = Run(host, steps, options.rounds)
    if run.suspect and not run.differences:
        run = Run(host, run.suspect, options.rounds)
    print(f"{title}: {'DIFFERS' if run.differences else 'same'} "
          f"({time.monotonic() - began:.0f} s, round {run.rounds_needed})", flush=True)
    for difference in run.differences:
        print("  " + describe(difference), flush=True)
    if run.differences and options.shrink:
        run = shrink(run, options.shrink)
        print("  shrunk: " + describe(run.differences[0]))
    if run.differences:
        print(f"  --zone {host.kind} --rounds {run.rounds} --replay '{'; '.join(run.steps)}'")
    if options.replay or run.differences and options.shrink:
        print("\n".join("    | " + line for entry in run.log for line in entry.split("\n")))
    return bool(run.differences)


def known_histories(kind):
    lines = (HERE / "known.txt").read_text().splitlines()
    return [line.removeprefix(kind + ": ") for line in lines if line.startswith(kind + ": ")]


def main():
    parser = argparse.ArgumentParser(description=__doc__,
                                     formatter_class=argparse.RawTextHelpFormatter)
    parser.add_argument("--zone", choices=KINDS, default="hierarchical")
    parser.add_argument("--seed", type=int, default=1, help="the first seed")
    parser.add_argument("--seeds", type=int, help="how many: 10, with --replay and --known 0")
    parser.add_argument("--steps", type=int, default=32, help="in each history")
    parser.add_argument("--watch", type=int, default=10, help="how many questions are watched")
    parser.add_argument("--rounds", type=int, default=3, help="after which the answers must agree")
    parser.add_argument("--shrink", type=int, metavar="SECONDS",
                        help="for each history: 120, with --replay 0")
    parser.add_argument("--without", type=lambda text: text.split(","), default=[],
                        metavar="NAME,...",
                        help="settings and kinds of steps (see Dice) to leave out")
    parser.add_argument("--replay", action="append", default=[], metavar="'STEP; ...'",
                        help="may be given several times")
    parser.add_argument("--known", action="store_true", help="replay the histories of known.txt")
    options = parser.parse_args()
    if options.seeds is None:
        options.seeds = 0 if options.replay or options.known else 10
    if options.shrink is None:
        options.shrink = 0 if options.replay else 120
    if "ON_DC1" not in os.environ:
        os.environ["BUILD"] = BUILD
        host = HERE.parent / "with-domain"
        zone = "auto" if options.zone == "automatic" else "classic"
        os.execv(host, [host, "-z", zone, sys.executable, HERE / "history.py", *sys.argv[1:]])

    sys.stdout.reconfigure(line_buffering=True)
    host = Host(options.zone)
    histories = {f"history {n}": [step.strip() for step in text.split(";")]
                 for n, text in enumerate(options.replay, 1)}
    if options.known:
        histories |= {text: text.split("; ") for text in known_histories(options.zone)}
    for seed in range(options.seed, options.seed + options.seeds):
        dice = Dice(seed, options.zone, options.without)
        histories[f"seed {seed}"] = dice.history(options.steps, options.watch)
    differing = sum(examine(host, title, steps, options) for title, steps in histories.items())
    print(f"{differing} of {len(histories)} histories differ")
    return 1 if differing else 0


if __name__ == "__main__":
    sys.exit(main())
