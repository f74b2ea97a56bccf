#include "base/ldap/names.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"

namespace zorv {

TEST(LdapNames, TakesNamesApart) {
    const struct {
        const char *dn, *first, *parent;
    } cases[] = {
        {"CN=a,DC=b", "CN=a", "DC=b"},
        {"CN=a\\,b,OU=x,DC=y", "CN=a\\,b", "OU=x,DC=y"},
        // The backslash is escaped itself.
        {"CN=a\\\\,OU=x", "CN=a\\\\", "OU=x"},
        // The form in which names were written before.
        {"CN=a \\(b\\),DC=x", "CN=a \\(b\\)", "DC=x"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(firstRDN(c.dn), c.first);
        EXPECT_EQ(parentDN(c.dn), c.parent);
    }
    EXPECT_EQ(firstRDN("DC=b"), "DC=b");
    for (const char* bad : {"", "=a,DC=b", ",DC=b", "a"})
        EXPECT_THROW(firstRDN(bad), BaseException) << bad;
    for (const char* bad : {"", "DC=b", ",DC=b"}) EXPECT_THROW(parentDN(bad), BaseException) << bad;
}

TEST(LdapNames, BuildsNames) {
    const ADObject parent("<GUID=00112233445566778899aabbccddeeff>;OU=x,DC=y");
    EXPECT_EQ(childDN(parent, "a", "CN").dn(), "CN=a,OU=x,DC=y");
}

TEST(LdapNames, FindsObjectsByName) {
    const struct {
        const char *kind, *attribute, *value, *filter;
    } cases[] = {
        {"user", "sAMAccountName", "a*b",
         "(&(objectClass=User)(|(objectCategory=Person)(objectCategory=Computer))"
         "(sAMAccountName=a\\*b))"},
        {"Group", "sIDHistory", "(x",
         "(&(objectClass=Group)(objectCategory=Group)(sIDHistory=\\(x))"},
        {"Computer", "cn", "x", "(&(objectClass=User)(objectCategory=Computer)(cn=x))"},
        {"organizationalUnit", "sIDHistory", "\\01\\05",
         "(&(!(objectCategory=ForeignSecurityPrincipal))(sIDHistory=\\01\\05))"},
        {"printQueue", "cn", "x", "(&(objectClass=*)(objectCategory=printQueue)(cn=x))"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(makeSearchByNameFilter(c.kind, c.attribute, c.value), c.filter);
}

TEST(LdapNames, FindsValuesInFiltersAndNames) {
    EXPECT_EQ(extractAttrValue("cn", "(&(objectClass=user)(CN=Bob))"), "Bob");
    EXPECT_EQ(extractAttrValue("ou", "CN=a,OU=Sales,DC=x"), "Sales");
    EXPECT_EQ(extractAttrValue("sn", "(cn=a)"), "");
    for (const char* bad : {"(cn=)", "(cn=a"})
        EXPECT_THROW(extractAttrValue("cn", bad), LDAPException);
}

TEST(Names, TakesExtendedNamesApart) {
    EXPECT_EQ(dnOfExtendedDN("<SID=01>;<GUID=ab>;CN=u,DC=d"), "CN=u,DC=d");
    EXPECT_EQ(guidPartOfExtendedDN("<SID=01>;<GUID=ab>;CN=u,DC=d"), "<GUID=ab>");
    EXPECT_EQ(dnOfExtendedDN("CN=a\\>;b"), "CN=a\\>;b");
    EXPECT_EQ(guidPartOfExtendedDN("<GUID=ab>"), "<GUID=ab>");
    EXPECT_THROW(dnOfExtendedDN("<GUID=ab;CN=u"), BaseException);
    EXPECT_THROW(guidPartOfExtendedDN("<SID=01>;CN=u"), BaseException);
}

}  // namespace zorv
