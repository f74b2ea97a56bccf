#!/bin/sh
# Stands in for the product's edit and restart scripts, under whichever name it is installed. Adds
# its directory, umask and arguments to /tmp/NAME.calls, and fails when there is a /tmp/NAME.fails.
name=$(basename "$0")
echo "$PWD $(umask)$(printf ' <%s>' "$@")" >>"/tmp/$name.calls"
[ ! -e "/tmp/$name.fails" ]
