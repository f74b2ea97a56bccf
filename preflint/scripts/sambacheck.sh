#!/bin/sh
# Does an installed Samba get along with the agent?
. ./ch_tools.sh
ZORV_INSTALL=/opt/velmora

PATH=$PATH:/bin:/usr/bin:/sbin:/usr/sbin:/usr/local/bin:/usr/local/sbin
PATH=$PATH:/usr/local/samba/bin:/opt/revev/bin:/usr/share/samba/bin:/opt/samba/bin:/usr/samba/bin
PATH=$PATH:/opt/bin:$ZORV_INSTALL/samba/bin:/usr/sfw/bin:/usr/ccs/bin:/usr/contrib/bin:/usr/ucb
PATH=$PATH:/usr/aix/bin:/usr/lbin/:/usr/linux/bin:/opt/freeware/bin

# Of the companion product that brings a Samba of its own.
has_tethard() {
  [ -x "$ZORV_INSTALL/sbin/tethard" ] || return 1
  tethard=$("$ZORV_INSTALL/sbin/tethard" -v 2>/dev/null | head -n 1)
  release=$(printf '%s' "$tethard" | awk '{print $5}' | tr -cd 0-9)
  oldest=@TETHARD_VERSION@000
  [ "${release:-0}" -ge "$oldest" ]
}

joins_by_itself() {
  testparm -s 2>/dev/null | tr '[:upper:]' '[:lower:]' |
    grep -q '^[[:blank:]]*security[[:blank:]]*=[[:blank:]]*\(ads\|server\)[[:blank:]]*$'
}

begin_test SAMBA "Inspecting Samba installation"
case $(command -v smbstatus) in
  /*) ;;
  *)
    # shellcheck disable=SC2016
    verbose 'Samba not found in $PATH.'
    end_test
    exit
    ;;
esac

version=$(smbstatus -V 2>/dev/null | grep Version | head -n 1)
[ -n "$version" ] || version="Version 2.XX"
verbose "Found Samba version $version."
case $version in
  *[Vv][Xx][Qq]*) ;;
  *)
    if ! joins_by_itself; then
      :
    elif has_tethard; then
      verbose "Found $tethard"
    else
      warning
      comment "The installed version of Samba is configured for ADS or SERVER "
      comment "security mode and may be incompatible with Halvard. "
      comment "We suggest you install Velmora's Plindor v.5.3.0 which is optimized for "
      comment "interoperability with both Halvard and Active Directory."
    fi
    ;;
esac
end_test
