#include "base/foundation/dn.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"

using namespace zorv;

TEST(DN, ConvertsDomains) {
    EXPECT_EQ(DN::dnFromDomain("example.com"), "DC=example,DC=com");
    EXPECT_EQ(DN::dnFromDomain(""), "");

    const struct {
        const char *dn, *domain;
    } cases[] = {
        {"cn=x,dc=Example,dc=Com", "EXAMPLE.COM"},
        {"CN=a\\,DC=b,DC=example, DC=com", "EXAMPLE.COM"},
        {"example.com/Users/x", "EXAMPLE.COM"},
        {"<GUID=00>;<SID=01>;DC=x,DC=y", "X.Y"},
        {"DC=host,CN=MicrosoftDNS,DC=DomainDnsZones,DC=x,DC=y", "DOMAINDNSZONES.X.Y"},
    };
    for (const auto& c : cases) EXPECT_EQ(DN::domainFromDN(c.dn), c.domain) << c.dn;

    for (const char* bad : {"", "cn=x,ou=y", "cn=x/y", "John"})
        EXPECT_THROW(DN::domainFromDN(bad), BadDataException) << bad;
}

// As Samba gives them, but for "/", which only Windows escapes.
TEST(DN, ConvertsToCanonicalNames) {
    const struct {
        const char *dn, *canonical;
    } cases[] = {
        {"CN=John,OU=Sales,DC=Example,DC=com", "example.com/Sales/John"},
        {"OU=A,CN=B,DC=x", "x/B/A"},
        {"CN=a/b\\, c\\\\,cn=Users,DC=x,DC=y", "x.y/Users/a\\/b, c\\\\"},
        {"<GUID=00>;<SID=01>;CN=x,DC=y", "y/x"},
        {"DC=x,DC=y", "x.y"},
    };
    for (const auto& c : cases) EXPECT_EQ(DN::canonicalFromDN(c.dn), c.canonical) << c.dn;

    for (const char* bad : {"", "CN=x", "x.y/Users", "CN=a\\zz,DC=y"})
        EXPECT_THROW(DN::canonicalFromDN(bad), BadDataException) << bad;
}

TEST(DN, TakesNamesApart) {
    EXPECT_EQ(DN::cnFromDn("CN=Smith\\, John,OU=x"), "Smith\\, John");
    EXPECT_EQ(DN::parent("CN=Smith\\, John,OU=x,DC=y"), "OU=x,DC=y");
    EXPECT_EQ(DN::parent("DC=y"), "DC=y");
    EXPECT_EQ(DN::cnFromDn("CN=x\\"), "x\\");
}

TEST(DN, WritesAndReadsExtendedNames) {
    const Guid guid("00112233445566778899aabbccddeeff");
    const std::string plain = "CN=x,DC=y";
    EXPECT_EQ(DN::extendedDN(guid, SID(), plain), guid.toDN() + ";" + plain);
    const std::string extended = DN::extendedDN(guid, SID("S-1-5-18"), plain);
    EXPECT_EQ(extended, guid.toDN() + ";<SID=010100000000000512000000>;" + plain);
    EXPECT_EQ(DN::extendedDN(Guid(), SID(), extended), extended);
    EXPECT_EQ(DN::dnFromExtendedDN(extended), plain);
    EXPECT_EQ(DN::dnFromExtendedDN(plain), plain);
    EXPECT_EQ(DN::guidFromDN(extended), guid.toString());
    EXPECT_EQ(DN::guidFromDN(plain), "");
    EXPECT_EQ(DN::guidFromDN("<SID=010100000000000512000000>;" + plain), "");
}

TEST(DN, Escapes) {
    EXPECT_EQ(DN::escapeDNString(" a, b "), "\\ a\\, b\\ ");
    EXPECT_EQ(DN::escapeDNString("  "), "\\ \\ ");
    // What servers and the LDAP library read back.
    EXPECT_EQ(DN::escapeDNString("R&D (EU)\n"), "R&D (EU)\\0A");
    EXPECT_EQ(DN::escapeCanonicalString("a/b\\"), "a\\/b\\\\");
    EXPECT_EQ(DN::escapeLDAPString("(cn=*)"), "\\(cn=\\*\\)");
    EXPECT_EQ(DN::escapeLDAPFilter("(cn=*)\té"), "\\(cn\\3D\\*\\)\\09\\C3\\A9");

    for (const char* value : {" a,b ", "  ", "", "#\"+<>;=\r\n", "x\\"}) {
        EXPECT_EQ(DN::unescapeDNString(DN::escapeDNString(value)), value);
        EXPECT_EQ(DN::unescapeLDAPString(DN::escapeLDAPFilter(value)), value);
    }
    EXPECT_EQ(DN::unescapeDNString("a\\2Cb"), "a,b");
    EXPECT_EQ(DN::unescapeDNString("\\(a\\)\\\n"), "(a)\n");
    for (const char* bad : {"ab\\", "a\\zz", "a\\2"})
        EXPECT_THROW(DN::unescapeDNString(bad), BadDataException) << bad;
}

TEST(DN, TellsEscapedCharacters) {
    EXPECT_TRUE(DN::isEscaped("\\,", 1));
    EXPECT_FALSE(DN::isEscaped("\\\\,", 2));
    EXPECT_FALSE(DN::isEscaped("", 0));
}

TEST(DN, TellsWhatItIs) {
    EXPECT_TRUE(DN::isDN("cn=x,dc=y"));
    EXPECT_FALSE(DN::isDN("x.y/Users"));
    EXPECT_TRUE(DN::isFakeObjDN("CN=u,CN=Foreign User,CN=One Way Trust,DC=x"));
    EXPECT_TRUE(DN::isFakeObjDN("CN=AutoPrivateGroup,CN=u,DC=x"));
    EXPECT_FALSE(DN::isFakeObjDN("CN=u,DC=x"));
}

TEST(DN, RenamesInPlace) {
    EXPECT_EQ(DN::renameDN("CN=a\\,b,OU=Sales,CN=Users,DC=x", "new"),
              "CN=new,OU=Sales,CN=Users,DC=x");
    EXPECT_EQ(DN::renameDN("CN=old,DC=x", ""), "");
}

TEST(DN, ShowsABadNameInUpperCase) {
    try {
        DN::canonicalFromDN("cn=x");
        FAIL();
    } catch (const BadDataException& error) {
        EXPECT_STREQ(error.what(), "bad dn format CN=X");
    }
}
