#!/bin/sh
# Are the answers of the name service cached?
. ./ch_tools.sh

is_process() {
  # Not every system has pgrep.
  # shellcheck disable=SC2009
  ps -e 2>/dev/null | grep "$1" | grep -v -e grep -e nscdcheck -e nscdrestart >/dev/null
}

is_running() {
  if [ "$(uname)" = SunOS ] && [ -x /usr/sbin/svcadm ]; then
    service=system/name-service/cache
    [ "$(uname -r)" != 5.10 ] || service=system/name-service-cache
    /usr/bin/svcs "$service" 2>/dev/null | grep -q online
  elif [ -x /usr/sbin/nscd ]; then
    is_process nscd
  elif [ -x /sbin/init.d/pwgr ]; then
    is_process pwgrd
  else
    false
  fi
}

begin_test NSCD "Check if Name Service Caching Daemon is running"
if ! is_running; then
  warning
  comment "Name Service Caching Daemon is not running"
fi
end_test
