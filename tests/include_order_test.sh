#!/bin/bash
# The check of the layers objects to an include from a higher layer, and knows a new layer by its line.
set -euo pipefail

cd "$(mktemp -d)"
mkdir -p base/{zones,users,new} nss
cp "$SOURCE/layers.txt" .
touch base/zones/low.h base/users/high.h

# verdict FILE INCLUDED
verdict() {
  echo "#include \"$2\"" >"$1"
  "$SOURCE/tools/check-includes" . 2>/dev/null && echo accepted || echo refused
  rm "$1"
}

test "$(verdict base/users/a.cpp base/zones/low.h)" = accepted
test "$(verdict base/zones/a.cpp base/users/high.h)" = refused
test "$(verdict nss/a.cpp base/zones/low.h)" = refused
test "$(verdict base/new/a.cpp base/zones/low.h)" = refused
sed -i '/^base.zones/a base/new' layers.txt
test "$(verdict base/new/a.cpp base/zones/low.h)" = accepted
test "$(verdict base/new/a.cpp base/users/high.h)" = refused
