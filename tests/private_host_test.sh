#!/bin/bash
# What a command changes on a private host stays there.
set -euo pipefail

mark=private-host.$$
for folder in /etc /opt /root /tmp /usr/lib /var; do
  "$SOURCE/tests/private-host" sh -c "echo changed >$folder/$mark; test -s $folder/$mark"
  [ ! -e "$folder/$mark" ] || { echo "$folder is not private"; exit 1; }
done

[ "$("$SOURCE/tests/private-host" ip -br link | wc -l)" = 1 ] || { echo "other networks are in reach"; exit 1; }

status=0; "$SOURCE/tests/private-host" sh -c 'exit 7' || status=$?
[ $status = 7 ] || { echo "the exit status is lost: $status"; exit 1; }

# 134 is SIGABRT.
status=0; "$SOURCE/tests/private-host" /usr/bin/python3 -c 'import os; os.abort()' || status=$?
[ $status = 134 ] || { echo "an abort ends with status $status"; exit 1; }
