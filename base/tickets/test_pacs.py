#!/usr/bin/python3
"""Packs logon information with Samba's NDR classes, for the tests of the PAC decoder.

    test_pacs.py FORM [FIELD=NUMBER ...]

FORM is `pac`, `element` (the PAC in an AD-IF-RELEVANT element) or `ntlm`. The PAC is for ann, who
logged on at the time 1700000000, and is signed with the RC4 key "kkkkkkkkkkkkkkkk". The fields are
`rid`, `flags`, `groups` (how many) and `domain` (0 leaves out the domain's SID).
"""

import hashlib
import hmac
import struct
import sys

from samba.dcerpc import krb5pac, lsa, netlogon, samr, security
from samba.ndr import ndr_pack

HMAC_MD5 = 0xFFFFFF76
fields = {"rid": 1104, "flags": 0x220, "groups": 3, "domain": 1}
fields.update((name, int(value, 0)) for name, value in (word.split("=") for word in sys.argv[2:]))


def made(kind, **values):
    result = kind()
    for name, value in values.items():
        setattr(result, name, value)
    return result


def rids(numbers):
    items = [made(samr.RidWithAttribute, rid=number, attributes=7) for number in numbers]
    return made(samr.RidWithAttributeArray, rids=items or None, count=len(items))


def logon_information(kind):
    base = made(netlogon.netr_SamBaseInfo, logon_time=1, logoff_time=2, kickoff_time=3,
                last_password_change=133000000000000000, allow_password_change=5,
                force_password_change=2**63 - 1, logon_count=7, bad_password_count=8,
                account_name=made(lsa.String, string="ann"),
                full_name=made(lsa.String, string="Ann \u00c4rcher \U0001F3F9"),
                logon_script=made(lsa.String, string=""), home_drive=made(lsa.String, string="H:"),
                rid=fields["rid"], primary_gid=513, user_flags=fields["flags"], acct_flags=0x210,
                groups=rids([513, 512, 1105][:fields["groups"]]),
                logon_server=made(lsa.StringLarge, string="DC1"),
                logon_domain=made(lsa.StringLarge, string="CORP"),
                domain_sid=security.dom_sid("S-1-5-21-1-2-3") if fields["domain"] else None)
    extra = [made(netlogon.netr_SidAttr, sid=security.dom_sid(text), attributes=7)
             for text in ("S-1-5-21-9-9-9-1000", "S-1-18-1", "S-1-5-21-9-9-9-2000")]
    return made(kind, base=base, sids=extra, sidcount=len(extra))


def checksum(key, data):
    signing_key = hmac.digest(key, b"signaturekey\0", "md5")
    return hmac.digest(signing_key, hashlib.md5(struct.pack("<I", 17) + data).digest(), "md5")


def pac(server=bytes(16), kdc=bytes(16)):
    resources = made(krb5pac.PAC_DOMAIN_GROUP_MEMBERSHIP, groups=rids([70, 71]),
                     domain_sid=security.dom_sid("S-1-5-21-4-5-6"))
    info = made(krb5pac.PAC_LOGON_INFO, info3=logon_information(netlogon.netr_SamInfo3),
                resource_groups=resources)
    buffers = {
        1: made(krb5pac.PAC_LOGON_INFO_CTR, info=info),
        10: made(krb5pac.PAC_LOGON_NAME, account_name="ann",
                 logon_time=(1700000000 + 11644473600) * 10**7),
        6: made(krb5pac.PAC_SIGNATURE_DATA, type=HMAC_MD5, signature=server),
        7: made(krb5pac.PAC_SIGNATURE_DATA, type=HMAC_MD5, signature=kdc),
    }
    items = [made(krb5pac.PAC_BUFFER, type=kind, info=value) for kind, value in buffers.items()]
    return ndr_pack(made(krb5pac.PAC_DATA, buffers=items, num_buffers=len(items), version=0))


def signed_pac():
    return pac(checksum(b"k" * 16, pac()), b"K" * 16)


def element():
    def der(tag, body):
        return bytes([tag, 0x82]) + struct.pack(">H", len(body)) + body
    return der(0x30, der(0x30, b"\xa0\x04\x02\x02\x00\x80" + der(0xA1, der(4, signed_pac()))))


def ntlm():
    call = netlogon.netr_LogonSamLogon()
    call.in_validation_level = 3
    call.out_return_authenticator = netlogon.netr_Authenticator()
    call.out_validation = logon_information(netlogon.netr_SamInfo3)
    return call.__ndr_pack_out__()


sys.stdout.buffer.write({"pac": signed_pac, "element": element, "ntlm": ntlm}[sys.argv[1]]())
