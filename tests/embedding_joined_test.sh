#!/bin/bash
# Another project, made of the lines that docs/agent.md shows, takes this one in and runs its daemon.
set -euo pipefail
trap 'echo "failed in line $LINENO"' ERR

# Once is enough, and only the compiler's cache makes it cheap.
[ "$(basename "$BUILD")" = release ] && command -v ccache >/dev/null || exit 77

# block LANGUAGE: the page's first lines in that language
block() { awk -v start="\`\`\`$1" '$0 == start { on = 1; next } on && /^```/ { exit } on' "$SOURCE/docs/agent.md"; }

mkdir -p /tmp/mydaemon/velmora
cd /tmp/mydaemon
block cmake >CMakeLists.txt
block cpp >main.cpp
mount --bind "$SOURCE" velmora

# The cache knows the library's objects as they were compiled two folders below the sources, with
# warnings as errors. GoogleTest must not be needed.
build=velmora/build/embedding
rm -rf "$build"
cmake -G Ninja -S . -B "$build" --no-warn-unused-cli -D VELMORA_WERROR=ON \
  -D CMAKE_DISABLE_FIND_PACKAGE_GTest=ON >/dev/null
cmake --build "$build" --target mydaemon -- --quiet
home=$("$build/mydaemon")
rm -rf "$build"
test "$home" = /home/ann
