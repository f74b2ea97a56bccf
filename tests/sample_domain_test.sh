#!/bin/bash
# The sample domain answers on every road that the tests use, from both controllers.
set -euo pipefail

"$SOURCE/tests/with-domain" -2 bash -ec '
  test "$(dig +short SRV _ldap._tcp.corp.test | sort | cut -d" " -f4 | xargs)" = "dc1.corp.test. dc2.corp.test."
  test "$(dig +short SRV _ldap._tcp.Branch._sites.corp.test)" = "0 100 389 dc2.corp.test."
  test "$(dig +short -x 10.77.2.1)" = dc2.corp.test.
  kinit Administrator <<<"$DOMAIN_PASSWORD" >/dev/null
  for controller in dc1 dc2; do
    ldapsearch -LLL -Q -H ldap://$controller.corp.test -b DC=corp,DC=test -s base name | grep -q "name: corp"
  done
  $ON_DC2 nft "add table inet cable; add chain inet cable in { type filter hook input priority 0; policy drop; }"
  ! dig +time=1 +tries=1 @10.77.2.1 corp.test >/dev/null
  dig +time=1 +tries=1 @10.77.0.1 corp.test >/dev/null'
