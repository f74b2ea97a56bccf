#!/usr/bin/python3
"""Compares the tables in docs/ that list names of the code with the code."""

import os
import pathlib
import re
import unittest

ROOT = pathlib.Path(os.environ["SOURCE"])


def page(name):
    return (ROOT / "docs" / name).read_text()


class Pages(unittest.TestCase):
    def test_agent_lists_the_periodic_calls(self):
        section = page("agent.md").split("### Periodically")[1].split("\n## ")[0]
        rows = re.findall(r"^\| (`.*?) \|", section, re.M)
        listed = {name for row in rows for name in re.findall(r"`(\w+)`", row)}
        source = (ROOT / "tests/agent_console/periodic_calls.cpp").read_text()
        made = set(re.findall(r'^    \{"(\w+)"', source, re.M))
        self.assertEqual(listed, made)

    def test_configuration_keys_are_those_that_are_read(self):
        sources = [path for folder in ("base", "cardrig", "preflint", "python")
                   for path in (ROOT / folder).rglob("*") if path.suffix in (".cpp", ".h")]
        code = "".join(path.read_text() for path in sources if not path.match("*_test.cpp"))
        used = set(re.findall(r"PN::(\w+)", code))
        # The header's first two parts are the keys that the code reads, and those that it doesn't.
        header = (ROOT / "base/foundation/config_keys.h").read_text()
        parts = header.split("// Keys of the configuration")[1:]
        ours, others = (re.findall(r'constexpr char (\w+)\[\] =\s*"(.+?)\.?"',
                                   part.split("// The shared time queues")[0]) for part in parts)
        self.assertEqual([name for name, key in ours if name not in used], [])
        self.assertEqual([name for name, key in others if name in used], [])
        read = {key for name, key in ours}
        # Small clients have no access to that header.
        client = (ROOT / "client/client_context.cpp").read_text()
        read.update(re.findall(r'"((?:quorad|skein)\S+?)"', client))
        module = (ROOT / "nss/login_shell.cpp").read_text()
        read.update(re.findall(r'agent\.get\w+\("(\S+?)"', module))

        rows = re.findall(r"^\| (`.*?) \|", page("configuration-keys.md"), re.M)
        listed = {key for row in rows for key in re.findall(r"`(.+?)`", row)}
        # Capitals stand for a text of the administrator's: `kset.NAME`.
        self.assertEqual({re.sub(r"^[A-Z]+\.|\.[A-Z]+(\..*)?$", "", key) for key in listed}, read)


if __name__ == "__main__":
    unittest.main()
