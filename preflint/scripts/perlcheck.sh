#!/bin/sh
# Is there a Perl that the product's scripts can use?
. ./ch_tools.sh

find_perl() {
  set -f
  IFS=:
  for folder in $PATH /bin /usr/bin /usr/local/bin /opt/bin /opt/perl/bin /opt/perl5/bin; do
    perl=$folder/perl
    if [ -f "$perl" ] && [ -x "$perl" ] && "$perl" -e 'use 5.008;' 2>/dev/null; then
      echo "$perl"
      return
    fi
  done
}

begin_test PERL "Verify perl is present and is a good version"
perl=$(find_perl)
if [ -z "$perl" ]; then
  fatal
  comment "Halvard will not function correctly without Perl version 5.8 or higher."
else
  verbose "found Perl: $perl"
  for module in Text::ParseWords Getopt::Long; do
    "$perl" "-M$module" -e 1 2>/dev/null && continue
    fatal
    comment "Halvard will not function correctly without Perl module $module"
    break
  done
fi
end_test
