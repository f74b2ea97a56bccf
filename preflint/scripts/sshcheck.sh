#!/bin/sh
# Will users of the domain be able to log in through this host's OpenSSH?
. ./ch_tools.sh
ZORV_INSTALL=/opt/velmora

# finish COMMENT ...: a warning that ends the test
finish() {
  warning
  for line; do comment "$line"; done
  end_test
  exit
}

find_configuration() {
  for folder in /etc /etc/ssh /usr/local/etc /opt/ssh/etc; do
    [ ! -f $folder/sshd_config ] || { echo $folder/sshd_config; return; }
  done
}

# OpenSSH_3.6.1p2 is 3060102.
version_number() {
  printf '%s\n' "$version" | tr '[:upper:]' '[:lower:]' |
    sed -n 's/.*openssh_\([0-9]*\)\.\([0-9]*\)\(\.\([0-9]*\)\)\{0,1\}\(p\([0-9]*\)\)\{0,1\}.*/0\1 0\2 0\4 0\6/p' |
    awk '{print (($1 * 100 + $2) * 100 + $3) * 100 + $4}'
}

# Other reasons to refuse the file, such as host keys that only root can read, say nothing of PAM.
refuses_pam() {
  option="UsePAM yes"
  [ "$number" -gt 3060102 ] || option="PAMAuthenticationViaKbdInt yes"
  printf 'ChallengeResponseAuthentication yes\n%s\n' "$option" >sshd.conf
  "$sshd" -t -f "$PWD/sshd.conf" 2>&1 | grep -i 'option.*pam' >/dev/null
  refused=$?
  rm -f sshd.conf
  return $refused
}

# global_options FILE DEPTH: the options that hold for every connection, in the order in which sshd
# reads them. A file that can't be read gives the line "unreadable FILE".
global_options() {
  [ -r "$1" ] || { echo "unreadable $1"; return; }
  [ "$2" -lt 8 ] || return
  tr '="' '  ' <"$1" |
    awk '{$1 = tolower($1)} $1 == "match" {limited = tolower($2) != "all"} !limited' |
    while read -r keyword values; do
      [ "$keyword" = include ] || { printf '%s %s\n' "$keyword" "$values"; continue; }
      # Patterns that are not absolute begin there.
      cd /etc/ssh 2>/dev/null || cd / || exit
      for included in $values; do
        [ ! -e "$included" ] || global_options "$included" $(($2 + 1))
      done
    done
}

# 1 when logging on through PAM is configured; negative when it is forbidden. As in sshd, the first
# value of an option counts.
configuration_score() {
  printf '%s\n' "$options" | awk '
    {$0 = tolower($0)}
    seen[$1]++ {next}
    $1 == "usepam" && $2 == "yes" {pam = 1}
    $1 == "usepam" && $2 == "no" {pam = -10}
    $1 == "challengeresponseauthentication" && $2 == "no" {auth = -10}
    END {print pam + auth}'
}

begin_test SSH "SSHD version and configuration"
check_temp_dir
PATH=$ZORV_INSTALL/sbin:/sbin:/usr/sbin:/usr/local/sbin:$PATH

sshd=$(command -v sshd)
case $sshd in
  /*) ;;
  *)
    # shellcheck disable=SC2016
    finish "OpenSSH was detected to be installed, but sshd was not" \
      'found in $PATH. You should set $PATH to include the' \
      "location where sshd is installed."
    ;;
esac

verbose "inspecting OS type"
# Some shells export it.
# shellcheck disable=SC3028
case $MACHTYPE in
  *-apple-*)
    note
    comment "Currently running on $MACHTYPE"
    end_test
    exit
    ;;
esac

verbose "inspecting ssh configuration"
version=$("$sshd" -v 2>&1 | grep -i openssh | head -n 1)
indent
verbose "sshd -v says $version"
case $version in
  *Velmora*)
    end_test
    exit
    ;;
esac
note
comment "You are running $version."

configuration=$(find_configuration)
[ -n "$configuration" ] || finish "Cannot locate the sshd_config file."
options=$(global_options "$configuration" 0)
unreadable=$(printf '%s\n' "$options" | sed -n 's/^unreadable //p' | head -n 1)
if [ -n "$unreadable" ]; then
  [ "$(id -u)" = 0 ] || finish "Cannot read $unreadable, you should run preflint as root."
  finish "Cannot read $unreadable."
fi

case $(uname -a) in
  AIX*)
    end_test
    exit
    ;;
esac

number=$(version_number)
: "${number:=0}"
if refuses_pam; then
  finish "" \
    "Your OpenSSH was not built with PAM support. In order" \
    "for Active Directory users to be able to log in, you" \
    "should use an OpenSSH that supports PAM."
fi

score=$(configuration_score)
if [ "$score" -ne 1 ] && { [ "$number" -gt 3070101 ] || [ "$score" -lt 0 ]; }; then
  finish "" \
    "This version of OpenSSH does not seem to be configured for PAM," \
    "ChallengeResponse and Kerberos/GSSAPI support." \
    "To get Active Directory users to successfully login," \
    "you need to configure your OpenSSH with the following options:" \
    "(display the ones we identified were not set)" \
    "ChallengeResponseAuthentication yes" \
    "UsePAM Yes" \
    "" \
    "Velmora provides a version of OpenSSH that's configured properly" \
    "to allow AD users to login and provides Kerberos GSSAPI support."
fi
end_test
