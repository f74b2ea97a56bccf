#!/bin/bash
# How long preflint takes for a healthy domain, beside the same exchanges made one after the other by
# dig, ldapsearch and kinit; and what a controller costs that has gone silent.
set -euo pipefail
[ "${1:-}" = --inside ] || exec "$SOURCE/tests/with-domain" -2 "$SOURCE/bench/preflint_bench.sh" --inside

preflint=$BUILD/preflint/preflint

by_tools() {
  local dc server
  dig SRV _ldap._tcp.corp.test
  for dc in dc1 dc2; do
    dig $dc.corp.test
    # For the ping over UDP, the root DSE, and the site.
    for exchange in ping root site; do ldapsearch -x -H ldap://$dc.corp.test -b "" -s base; done
    kinit Administrator <<<"$DOMAIN_PASSWORD"
  done
  dig SRV _gc._tcp.corp.test
  for dc in dc1 dc2; do
    dig $dc.corp.test
    ldapsearch -x -H ldap://$dc.corp.test:3268 -b "" -s base 1.1
  done
  for server in 10.77.0.1 10.77.2.1; do
    dig +tcp @$server SRV _ldap._tcp.corp.test
    for dc in dc1 dc2; do dig @$server $dc.corp.test; done
  done
}

# milliseconds COMMAND ...
milliseconds() {
  local start=${EPOCHREALTIME/./}
  "$@" >/dev/null 2>&1 || true
  echo $(((${EPOCHREALTIME/./} - start) / 1000))
}
median() { sort -n | sed -n "$(((ROUNDS + 1) / 2))p"; }

ROUNDS=15
declare -A times
for ((round = 0; round < ROUNDS; ++round)); do
  # The ad group can't run without the net group.
  net=$(milliseconds "$preflint" -t net corp.test)
  all=$(milliseconds "$preflint" -t ad corp.test)
  times[group]+=$((all - net))$'\n'
  times[tools]+=$(milliseconds by_tools)$'\n'
done
group=$(printf %s "${times[group]}" | median)
tools=$(printf %s "${times[tools]}" | median)
echo "ad group:            $group ms"
echo "by standard tools:   $tools ms"
echo "ratio: preflint's ad group beside the standard tools: $(awk "BEGIN { printf \"%.2f\", $group / $tools }") (at most 1.5)"

$ON_DC2 nft 'table ip silent {
  chain in { type filter hook input priority 0; udp dport 53 accept; tcp dport 53 accept; drop; }
}'
echo "one silent controller: $(milliseconds "$preflint" -t ad corp.test) ms for the whole run"
