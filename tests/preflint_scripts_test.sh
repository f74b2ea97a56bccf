#!/bin/bash
# The scripts that travel inside preflint are clean POSIX shell.
set -euo pipefail

cd "$SOURCE/preflint/scripts"
shellcheck -x ./*.sh
