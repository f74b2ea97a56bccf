// Identifiers as Samba reads and writes them.

#include <gtest/gtest.h>

#include <fstream>
#include <string>

#include "base/foundation/dn.h"
#include "base/foundation/guid.h"
#include "base/foundation/hex.h"
#include "base/foundation/sid.h"
#include "base/foundation/text.h"

using namespace zorv;

namespace {

// Prints lines of kind, text, and what Samba makes of it.
constexpr const char* SAMBA = R"(
import ldb, random, uuid
from samba.dcerpc import misc, security
from samba.ndr import ndr_pack
random.seed(1)
for i in range(200):
    parts = [random.choice((0, 1, 2**32 - 1, random.getrandbits(32))) for _ in range(1 + i % 15)]
    sid = '-'.join(['S-1', str(random.randrange(256))] + [str(part) for part in parts])
    print('sid', sid, ndr_pack(security.dom_sid(sid)).hex(), sep='\t')
    guid = str(uuid.UUID(int=random.getrandbits(128)))
    print('guid', guid, ndr_pack(misc.GUID(guid)).hex(), sep='\t')
    values = [''.join(random.choices('aB ,+="<>#;.\\é', k=random.randrange(1, 9))) for _ in range(i % 5)]
    dn = ldb.Dn(ldb.Ldb(), 'DC=example,DC=com')
    for value in values:
        child = ldb.Dn(ldb.Ldb(), 'CN=x')
        child.set_component(0, random.choice(('CN', 'OU')), value)
        child.add_base(dn)
        dn = child
    print('dn', dn, '/'.join(['example.com'] + values), sep='\t')
)";

}  // namespace

TEST(Identifiers, AreThoseOfSamba) {
    std::ofstream("/tmp/identifiers.py") << SAMBA;
    ASSERT_EQ(system("/usr/bin/python3 /tmp/identifiers.py > /tmp/identifiers"), 0);
    std::ifstream lines("/tmp/identifiers");
    size_t compared = 0;
    for (std::string line; std::getline(lines, line); ++compared) {
        const auto fields = splitChar(line, '\t');
        ASSERT_EQ(fields.size(), 3u) << line;
        const std::string &kind = fields[0], &text = fields[1], &expected = fields[2];
        if (kind == "sid") {
            EXPECT_EQ(toHex(SID::fromMSString(text).binary()), expected) << text;
            EXPECT_EQ(SID(hexToBytes(expected)).toMSString(), text);
        } else if (kind == "guid") {
            EXPECT_EQ(Guid::fromString(text).toString(), expected) << text;
            EXPECT_EQ(Guid(expected).toRealMSString(), text);
        } else {
            EXPECT_EQ(DN::unescapeCanonicalString(DN::canonicalFromDN(text)), expected) << text;
        }
    }
    EXPECT_EQ(compared, 600u);
}
