#!/bin/sh
# Is this a supported distribution?
. ./ch_tools.sh

# The value of a variable in /etc/os-release, which is read and not run.
os_release() { sed -n "s/^$1=//p" /etc/os-release | tail -n 1 | tr -d "\"'"; }

# The major number behind "release" in a file.
major_release() { sed -n 's/.*release[[:blank:]]*\([0-9][0-9]*\).*/\1/p' "$1" | head -n 1; }

mentions() { grep -q "$1" "$2"; }

# Each of these sets osrev when it knows the release, and fails when another file has to tell.

by_os_release() {
  [ -f /etc/os-release ] || return 1
  version=$(os_release VERSION_ID)
  major=${version%%.*}
  case $(os_release NAME) in
    "Amazon Linux AMI"*)
      month=$(printf '%s' "$version" | tr -cd 0-9 | cut -c 1-6)
      [ "${month:-0}" -lt 201709 ] || osrev=amazon
      ;;
    "Amazon Linux") osrev=amazon$version ;;
    CentOS*) osrev=centos$version ;;
    "Container Linux by CoreOS"*) osrev=coreos$version ;;
    "Red Hat Enterprise Linux Atomic Host"*) osrev=rhelah$version ;;
    Debian*) [ "$version" = 7 ] || osrev=deb$version ;;
    Fedora*)
      case $version in
        2[0-8]) ;;
        *) osrev=rhfc$version ;;
      esac
      ;;
    "Linux Mint LMDE"* | openSUSE* | "Scientific Linux"*) ;;
    "Oracle Linux"*) osrev=oracle$major ;;
    "Red Hat Enterprise Linux"*) osrev=rhel$major ;;
    SLED*) osrev=sused$version ;;
    SLES*) osrev=suse$version ;;
    Ubuntu*) by_ubuntu_version ;;
    XenServer*) osrev=xen$major ;;
    *) return 1 ;;
  esac
}

by_ubuntu_version() {
  ! mentions LinuxMint /etc/lsb-release || return 0
  case $(uname -r) in
    *pae*) kind=s ;;
    *generic*) kind=d ;;
    *) kind=s ;;
  esac
  case $version in
    14.* | 15.* | 16.10 | 17.* | 18.10 | 19.*) ;;
    *) osrev=ubuntu$kind$version ;;
  esac
}

by_vmware() {
  { vmware -v; cat /etc/issue /etc/vmware-release; } | grep "VMware ESX"
}

by_oracle_release() {
  file=/etc/enterprise-release
  if [ ! -f $file ]; then
    file=/etc/redhat-release
    [ -f $file ] && [ -f /etc/oracle-release ] || return 1
  fi
  ! mentions "Enterprise Linux" $file || [ "$(major_release $file)" != 6 ] || osrev=oracle6
}

by_redhat_release() {
  file=/etc/redhat-release
  [ -f $file ] || return 1
  major=$(major_release $file)
  case $(head -n 1 $file):$major in
    *"Enterprise Linux"*Client*:[56]) osrev=rheld$major ;;
    *"Enterprise Linux"*:[56]) osrev=rhel$major ;;
    *CentOS*:6) osrev=centos6 ;;
    *XenServer*:7) osrev=xen7 ;;
  esac
}

by_suse_release() {
  file=/etc/SuSE-release
  [ -f $file ] || return 1
  ! mentions openSUSE $file || return 0
  ! mentions '^PATCHLEVEL[[:blank:]]*=[[:blank:]]*[01][[:blank:]]*$' $file || return 0
  mentions '^VERSION[[:blank:]]*=[[:blank:]]*11[[:blank:]]*$' $file || return 0
  osrev=suse11
  if mentions Desktop $file || rpm -q sled-release; then osrev=sused11; fi
}

# All that the remaining release files can name is too old.
detect() { by_os_release || by_vmware || by_oracle_release || by_redhat_release || by_suse_release; }

verbose "Linux sanity checks"

begin_test OSCHK "Verify that this is a supported OS"
osrev=unknown
detect >/dev/null 2>&1
if [ "$osrev" = unknown ]; then
  fatal
  comment "$(uname -a) is a version of Linux that is not supported"
  comment "by Halvard."
fi
end_test
verbose "uname says $(uname -a)"
verbose "osrev=$osrev"

begin_test PATCH "Linux patch check"
end_test
