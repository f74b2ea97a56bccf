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


if __name__ == "__main__":
    unittest.main()
