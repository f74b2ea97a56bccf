#!/bin/sh
# Are host names looked up in DNS?
. ./ch_tools.sh

os=$(uname)
file=/etc/nsswitch.conf
[ "$os" != AIX ] || file=/etc/netsvc.conf

begin_test NSHOSTS "Check hosts line in $file "
if [ "$os" = AIX ] && [ -n "$NSORDER" ]; then
  words=$NSORDER
else
  lines=$(grep '^[[:blank:]]*hosts' "$file" 2>/dev/null | sed 's/#.*//')
  if [ "$(printf '%s\n' "$lines" | wc -l)" -gt 1 ]; then
    warning
    comment "Multiple lines for hosts have been detected in $file"
    comment "Only the last one will be inspected"
  fi
  if [ "$os" = AIX ] && [ -z "$lines" ]; then
    end_test
    exit
  fi
  words=$(printf '%s\n' "$lines" | tail -n 1)
fi

words=" $(printf '%s' "$words" | tr ',=:\t' '    ') "
case $os:$words in
  *" dns "* | AIX:*" bind "* | AIX:*" bind4 "*) ;;
  AIX:*)
    fatal
    comment "preflint needs dns to resolve hosts"
    comment "Please add bind to the hosts line in $file or global"
    comment "environment variable NSORDER ."
    ;;
  *)
    fatal
    comment "preflint needs dns to resolve hosts"
    comment "Please add dns to the hosts line in $file ."
    ;;
esac
end_test
