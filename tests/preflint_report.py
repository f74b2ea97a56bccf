"""Reading what preflint prints."""

import re


def read_report(text):
    """Returns for each test its name, description, verdict and comments."""
    tests = []
    for line in text.splitlines():
        if line.startswith("         : "):
            tests[-1][3].append(line[11:])
        elif found := re.match(r"(\w+) +: (.*?) *: (\w+)$", line):
            tests.append((*found.groups(), []))
    return tests
