#!/bin/bash
# The installed tree, used by the steps that the pages in docs/ give.
set -euo pipefail
trap 'echo "failed in line $LINENO"' ERR

cp /etc/nsswitch.conf /tmp/nsswitch.before
# Hardened hosts have this umask. An earlier install may have left a closed folder.
install -d -m 750 /opt/velmora/lib64
(umask 027; "$SOURCE/tests/install-product" /opt/velmora)
test -z "$(find /opt/velmora -type d ! -perm 755)"
# Elsewhere, folders that were there before keep their modes, since others may use them too.
install -d -m 700 /srv/home
install -d -m 2775 /srv/home/lib
(umask 027; "$SOURCE/tests/install-product" /srv/home)
test "$(stat -c %a /srv/home /srv/home/lib /srv/home/lib64/python3 | xargs)" = "700 2775 755"
PATH=/opt/velmora/bin:/opt/velmora/sbin:$PATH
cmp /etc/nsswitch.conf /tmp/nsswitch.before
test ! -e /etc/audit/plugins.d/sluicer.conf

# preflint; warnings about this machine are fine.
report=$(preflint -t os -c 1:1:1) || [ $? = 2 ]
grep -q '^OSCHK .*: Pass' <<<"$report"

# The NSS module, on a host where auditing is required and the audit daemon is away.
mkdir -p /etc/velmorta
echo 'nss.alt.zone.auditlevel: audit_required' >/etc/velmorta/velmorta.conf
touch /opt/velmora/sbin/quorad
echo 'ann:x:4711:4711::/home/ann:/bin/bash' >>/etc/passwd
# She may not be let into the build, as where root has it at home.
install "$BUILD/nss/nss_host" /tmp
# Not every kernel runs 32-bit programs.
/tmp/nss_host 2>/dev/null && emulator= || emulator=qemu-i386
shell_of_ann() { setpriv --reuid 4711 $emulator /tmp/nss_host "${1:-ann}" | cut -d: -f7; }
test "$(shell_of_ann)" = /bin/bash
velmorta-switch on nss
velmorta-switch on nss
test "$(grep -o velmorta /etc/nsswitch.conf)" = velmorta
test "$(shell_of_ann)" = /bin/false
# The audit daemon knows more names of hers.
echo 'ann:x:4711:4711::/home/ann:/bin/bash' >/tmp/users
echo 'sxd.socket: /tmp/sxd' >>/etc/velmorta/velmorta.conf
"$BUILD/partners/standins/standin_daemon" --always ann --passwd /tmp/users /tmp/sxd >/dev/null &
daemon=$!
until [ -S /tmp/sxd ]; do sleep 0.01; done
chmod 666 /tmp/sxd
for name in ann ann.archer@corp.test "Ann Archer"; do
  test "$(shell_of_ann "$name")" = /opt/velmora/libexec/velmorta
done
kill $daemon; rm /tmp/sxd
test "$(shell_of_ann)" = /bin/false
# Debian's other 32-bit C library looks only here.
test -f /usr/lib/i386-linux-gnu/libnss_velmorta.so.2
velmorta-switch off nss
cmp /etc/nsswitch.conf /tmp/nsswitch.before
test "$(shell_of_ann)" = /bin/bash
# An order that the administrator chose is kept, but not in silence.
echo 'passwd: files velmorta' >/etc/nsswitch.conf
grep -q 'not audited' <<<"$(velmorta-switch on nss 2>&1)"
# The C library rejects the whole line when a reaction has lost its source.
while IFS='|' read -r before after; do
  echo "passwd: $before" >/etc/nsswitch.conf
  velmorta-switch off nss
  test "$(cat /etc/nsswitch.conf)" = "passwd: $after"
done <<END
velmorta [NOTFOUND=return] files # old|files # old
velmorta[NOTFOUND=return]files|files
files [NOTFOUND=continue] velmorta sss|files [NOTFOUND=continue] sss
END
echo 'passwd: velmorta[NOTFOUND=return] files' >/etc/nsswitch.conf
velmorta-switch on nss
test "$(cat /etc/nsswitch.conf)" = 'passwd: velmorta[NOTFOUND=return] files'
cp /tmp/nsswitch.before /etc/nsswitch.conf
test -z "$(velmorta-switch on nss 2>&1)"
velmorta-switch off nss

# sluicer; sluicer_auditd_test.py has auditd start it.
velmorta-switch on sluicer
"$(sed -n 's/^path = //p' /etc/audit/plugins.d/sluicer.conf)" </dev/null
velmorta-switch off sluicer
test ! -e /etc/audit/plugins.d/sluicer.conf
# An auditd that has lost its last plug-in must be restarted before it can feed another.
trap '' HUP
for _ in first restarted; do
  sleep 60 &
  echo $! >/run/auditd.pid
  test -z "$(velmorta-switch on sluicer; velmorta-switch off sluicer)"
  grep -q 'restart auditd' <<<"$(velmorta-switch on sluicer 2>&1)"
  kill $!
done
trap - HUP
rm /run/auditd.pid

# The Python modules, once the agent's libraries are there.
use_modules() {
  STANDIN_DIRECTORY=/tmp/directory /usr/bin/python3 -c '
import sys
sys.path.append("/opt/velmora/lib64/python3")
import pyquern, pyskein
pyskein.createSession()
print(pyskein.getUser("ann")["_UnixName"],
      pyquern.LookupObjectByName(pyquern.OpenSession(), pyquern.VXQ_AD_CATEGORY_USER, "ann")["_UnixName"])' 2>&1
}
echo 'category=Person;_UnixName=ann' >/tmp/directory
grep -q 'libquern.so: cannot open' <<<"$(use_modules)"
cp "$BUILD"/partners/standins/lib{quern,skein}.so /opt/velmora/lib64
test "$(use_modules)" = "['ann'] ['ann']"

# cardrig, which needs those libraries too; cardrig_joined_test.py logs on with it.
test "$(stat -c %a:%u /opt/velmora/bin/cardrig)" = 4755:0
grep -q '^usage: cardrig' <<<"$(setpriv --reuid 4711 cardrig -x 2>&1)"

# A build for the product links those libraries and no stand-in.
cmake -S "$SOURCE" -B /tmp/product -G Ninja -DVELMORA_LIBQUERN=/opt/velmora/lib64/libquern.so \
  -DVELMORA_LIBSKEIN=/opt/velmora/lib64/libskein.so >/dev/null
commands=$(ninja -C /tmp/product -t commands pyquern pyskein)
test "$(grep -c '/opt/velmora/lib64/lib\(quern\|skein\).so' <<<"$commands")" = 2
test "$(grep -c standins <<<"$commands")" = 0
