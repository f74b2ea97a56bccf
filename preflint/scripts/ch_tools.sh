# shellcheck shell=sh
# How a check tells what it finds. Every script of the folder reads this one first.

line_end='
'

# One line, whatever the text from outside holds.
tell() {
  case $1 in
    *"$line_end"*) printf '%s\n' "$(printf '%s' "$1" | tr '\n' ' ')" ;;
    *) printf '%s\n' "$1" ;;
  esac
}

begin_test() { tell "B$1 $2"; }
end_test() { tell E; }
comment() { tell "C$1"; }
fatal() { tell F; }
warning() { tell W; }
note() { tell N; }
verbose() { tell "V$1"; }
indent() { tell +; }
undent() { tell -; }

check_temp_dir() {
  [ -z "$PREFLINT_TMP_DIR" ] || return 0
  fatal
  comment "Internal Error. PREFLINT_TMP_DIR is not set"
  end_test
  exit
}
