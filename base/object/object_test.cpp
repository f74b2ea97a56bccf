/*
 * Checks the object's behaviour through its public interface: construction from DNs, null handles,
 * look-up in any case, sharing and cloning, typed getters, categories, merging, copying, change
 * detection and dumps. Most tests fill small objects with a helper and then compare what the
 * getters return. Several of them also check what must not happen, such as a read that creates an
 * attribute or a failed setter that loses the old value.
 */
#include "base/object/object.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "base/foundation/exception.h"

using namespace zorv;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr char EXTENDED_DN[] =
    "<GUID=00112233445566778899aabbccddeeff>;<SID=010100000000000512000000>;CN=a,DC=b";

// Goes through `operator[]`, so names get the dictionary's spelling. A value of "" leaves an
// attribute that exists but has no value, which the merge test relies on.
ADObject makeObject(std::initializer_list<std::pair<const char*, const char*>> attributes) {
    ADObject object;
    for (const auto& [name, value] : attributes) object[name] = value;
    return object;
}

}  // namespace

TEST(Object, IsMadeFromDN) {
    const ADObject object(EXTENDED_DN);
    EXPECT_EQ(object.dn(), "CN=a,DC=b");
    EXPECT_EQ(object.guid().toString(), "00112233445566778899aabbccddeeff");
    EXPECT_EQ(object.getString("_SID"), "S-1-5-18");
    // The SID is kept as "S-1-5-18" and must turn back into the same hexadecimal text, so this
    // checks the way in both directions.
    EXPECT_EQ(object.toString(), EXTENDED_DN);
    // The clock may move on between the two readings, so a few seconds of difference are allowed.
    EXPECT_NEAR(static_cast<double>(object.getAcquired()), static_cast<double>(time(nullptr)), 5);

    const ADObject plain("CN=a,DC=b");
    EXPECT_TRUE(plain.guid().isNull());
    EXPECT_TRUE(plain.sid().empty());
    EXPECT_FALSE(plain.attributeExists("_SID"));
    // The leading "<" and the ";" make this an extended DN, so the missing GUID is an error and
    // the text is not taken as a plain DN.
    EXPECT_THROW(ADObject("<X>;CN=a"), BadDataException);
}

TEST(Object, NoObject) {
    const ADObject none = nullptr;
    EXPECT_TRUE(none.isNull());
    // This handle does have a record, but one with neither attributes nor a form.
    EXPECT_TRUE(ADObject().isNull());
    EXPECT_EQ(none.toString(), "(null ADObject)");
    std::ostringstream out;
    none.dump(out);
    EXPECT_EQ(out.str(), "null ADObject\n");
    // Written out instead of using EXPECT_THROW, so that the message can be checked as well.
    try {
        none.getString("cn");
        FAIL();
    } catch (const SystemException& error) {
        EXPECT_STREQ(error.what(), "Null adobject");
    }
    // The argument is a null object too, which alone would give true; the empty handle on the left
    // must still throw.
    EXPECT_THROW(none.adUsnChanged(ADObject()), SystemException);
}

TEST(Object, AskingForAMissingDNLeavesItNull) {
    const ADObject nothing;
    EXPECT_THROW(nothing.dn(), SystemException);
    // If `dn()` looked the name up with `operator[]`, an empty "_dn" would now exist and the
    // object would count as usable.
    EXPECT_FALSE(isUsable(nothing));
}

TEST(Object, FindsAttributesInAnyCase) {
    const ADObject object = makeObject({{"OBJECTCLASS", "user"}, {"myAttribute", "1"}});
    EXPECT_EQ(object["objectclass"].name(), "objectClass");
    EXPECT_TRUE(object.hasValue("ObjectClass"));
    EXPECT_EQ(object.getInt("MyAttribute", 0), 1);

    EXPECT_EQ(object.getString("cn", "x"), "x");
    EXPECT_FALSE(object.attributeExists("cn")) << "reading made an attribute";
    // Unlike the getter above, `operator[]` creates the attribute, so from here on "cn" exists
    // without a value.
    EXPECT_THAT(object["cn"], IsEmpty());
    EXPECT_TRUE(object.attributeExists("cn"));
    EXPECT_FALSE(object.hasValue("cn"));
    EXPECT_TRUE(object.erase("CN"));
    EXPECT_FALSE(object.erase("cn"));
}

TEST(Object, CopiesOfTheHandleShareTheObject) {
    const ADObject object = makeObject({{"cn", "a"}});
    const ADObject same = object;
    const ADObject other = object.clone();
    // The write through `same` shows in `object`, which shares the record, but not in the clone
    // made before it.
    same["cn"] = "b";
    EXPECT_EQ(object.getString("cn"), "b");
    EXPECT_EQ(other.getString("cn"), "a");
}

TEST(Object, MalformedTimesGiveTheDefault) {
    const ADObject object = makeObject({{"whenCreated", "20201221130500.0Z"}, {"cn", "x"}});
    // 13:05:00 UTC on 21 December 2020 is 1608555900 seconds after the start of 1970.
    EXPECT_EQ(object.getTime("whenCreated", 5), 1608555900);
    EXPECT_EQ(object.getTime("cn", 5), 5);
    EXPECT_EQ(object.getTime("sn", 5), 5);
    // 1 << 40 does not fit in 32 bits, so a narrower type anywhere on the way would lose the
    // value.
    object.setExpireTime(1LL << 40);
    EXPECT_EQ(object.getUnixTime("_ObjectExpireTime", 0), 1LL << 40);
}

TEST(Object, SidComesFromEitherAttribute) {
    ADObject object;
    EXPECT_TRUE(object.sid().empty());
    object["securityIdentifier"] = "S-1-5-19";
    EXPECT_EQ(object.sid().toMSString(), "S-1-5-19");
    // "securityIdentifier" is still set, so this shows that "_SID" takes precedence.
    object.setSID("S-1-5-18");
    EXPECT_EQ(object.sid().toMSString(), "S-1-5-18");
    EXPECT_THROW(object.setSID("Q-1-5-18"), BaseException);
    // The rejected text must not have replaced the earlier SID.
    EXPECT_EQ(object.getString("_SID"), "S-1-5-18");
}

TEST(Object, Category) {
    // Several rows differ from a neighbour in one respect, such as a DN that starts with the map's
    // name against one below it. The last three have no "CN=" or no comma after it, so no class
    // can be taken from them.
    const struct {
        const char *objectCategory, *displayName, *dn, *category;
    } cases[] = {
        {"CN=Person,CN=Schema", "", "CN=a,DC=x", "Person"},
        {"CN=Organizational-Unit,CN=Schema", "x$ZorvZoneVersion5", "OU=z,DC=x", "_zone"},
        {"CN=Organizational-Unit,CN=Schema", "x", "OU=z,DC=x", "Container"},
        {"CN=Container,CN=Schema", "", "CN=auto.master,CN=nisMaps,CN=z,DC=x", "automountMap"},
        {"CN=Container,CN=Schema", "", "CN=x,CN=auto.master,CN=nisMaps,DC=x", "Container"},
        {"CN=Class-Store,CN=Schema", "", "CN=auto.master,CN=nisMaps,CN=z,DC=x", "automount"},
        {"CN=Class-Store,CN=Schema", "$ZorvHostVersion1", "CN=a,DC=x", "ipHost"},
        {"CN=Class-Store,CN=Schema", "", "CN=a,CN=Hosts,CN=NisMaps,DC=x", "ipHost"},
        {"CN=Class-Store,CN=Schema", "", "CN=a,DC=x", "Class-Store"},
        {"CN=ms-DS-Az-Admin-Manager,CN=Schema", "", "CN=a,DC=x", "msDS-AzAdminManager"},
        {"CN=Service-Connection-Point,CN=S", "$ZorvLocalUserVersion1", "CN=a,DC=x", "LocalUser"},
        {"CN=Service-Connection-Point,CN=S", "", "CN=a,DC=x", "Service-Connection-Point"},
        {"CN=Person", "", "CN=a,DC=x", ""},
        {"Person,CN", "", "CN=a,DC=x", ""},
        {"", "", "CN=a,DC=x", ""},
    };
    for (const auto& c : cases) {
        const ADObject object(c.dn);
        object["objectCategory"] = c.objectCategory;
        object["displayName"] = c.displayName;
        EXPECT_EQ(object.category(), c.category) << c.objectCategory << ' ' << c.dn;
        // Reads the attribute that `category()` leaves behind. For the rows without a class
        // nothing was stored, and the getter's default "" matches.
        EXPECT_EQ(object.getString("_objectCategory"), c.category);
    }
}

TEST(Object, MergeKeepsItsOwnValues) {
    const ADObject object = makeObject({{"cn", "a"}, {"sn", ""}});
    const ADObject other = makeObject({{"cn", "b"}, {"sn", "b"}, {"mail", "b"}, {"title", ""}});
    // Given out of order and sharing "a" with the other object, so the result shows both the
    // sorting and the removal of duplicates.
    object["_AttrHash"] = ADAttribute::Values{"b", "a"};
    other["_AttrHash"] = ADAttribute::Values{"a", "c"};
    object.merge(other);
    EXPECT_THAT(object["cn"], ElementsAre("a"));
    // "sn" exists in `object` but has no value, so the other object's value is taken.
    EXPECT_THAT(object["sn"], ElementsAre("b"));
    EXPECT_THAT(object["mail"], ElementsAre("b"));
    // An attribute without values is still created in the target when it was missing there.
    EXPECT_TRUE(object.attributeExists("title"));
    EXPECT_THAT(object["_AttrHash"], ElementsAre("a", "b", "c"));
    // Source and target are now the same attribute, and its values must survive being replaced.
    object.merge(object);
    EXPECT_THAT(object["_AttrHash"], ElementsAre("a", "b", "c"));
}

TEST(Object, CopyTakesTheChosenAttributes) {
    const ADObject object(EXTENDED_DN);
    object["cn"] = "a";
    object["mail"] = "a@b";
    object["_server"] = "dc1";
    // "CN" finds "cn" in spite of its case. "title" does not exist, which is only logged and must
    // not leave an empty attribute in the copy.
    const ADObject copy = object.copy({"CN", "title"});
    EXPECT_EQ(copy.toString(), EXTENDED_DN);
    EXPECT_EQ(copy.getString("cn"), "a");
    EXPECT_EQ(copy.getString("_server"), "dc1");
    EXPECT_FALSE(copy.attributeExists("mail"));
    EXPECT_FALSE(copy.attributeExists("title"));
}

TEST(Object, TellsChanges) {
    const ADObject a = makeObject({{"uSNChanged", "5"}, {"cn", "a"}});
    const ADObject b = makeObject({{"uSNChanged", "6"}, {"cn", "a"}});
    EXPECT_FALSE(a.adUsnChanged(a));
    EXPECT_TRUE(a.adUsnChanged(b));
    EXPECT_TRUE(a.adUsnChanged(nullptr));
    // A missing number cannot prove that nothing changed, so it counts as a change.
    EXPECT_TRUE(a.adUsnChanged(makeObject({{"cn", "a"}})));

    EXPECT_TRUE(a.compareAttribute(b, "cn", false));
    // Both objects have a value, "5" and "6", so the default of true must not be used.
    EXPECT_FALSE(a.compareAttribute(b, "uSNChanged", true));
    EXPECT_TRUE(a.compareAttribute(b, "sn", true));
    EXPECT_FALSE(a.compareAttribute(makeObject({{"sn", "x"}}), "sn", true));
}

TEST(Object, TellsChangedExtensions) {
    const std::string guid = "00112233445566778899aabbccddeeff";
    const ADObject extension("<GUID=" + guid + ">;CN=x,DC=y");
    extension["uSNChanged"] = 5;
    ADObject user;
    // No USN has been recorded for this extension yet, so it counts as changed.
    EXPECT_TRUE(user.extUsnChanged(extension, true));
    user["_extendedObjUSN" + guid] = 5;
    EXPECT_FALSE(user.extUsnChanged(extension, true));
    // The user still records 5 for the extension, which now stands at 6.
    extension["uSNChanged"] = 6;
    EXPECT_TRUE(user.extUsnChanged(extension, true));

    // The clone also holds the recorded 5, so the two objects agree until one of the numbers is
    // changed below.
    const ADObject other = user.clone();
    EXPECT_FALSE(user.extUsnChanged(other, false)) << "nothing was extended";
    other["_ObjectExtended"] = guid;
    // The GUID is now listed, and both objects record 5 for it.
    EXPECT_FALSE(user.extUsnChanged(other, false));
    other["_extendedObjUSN" + guid] = 6;
    EXPECT_TRUE(user.extUsnChanged(other, false));
}

TEST(Object, DumpShowsAllButSecrets) {
    const ADObject object(EXTENDED_DN);
    object["_passwordHash"] = "hunter2";
    const auto expectDump = [](const ADObject& object) {
        std::ostringstream out;
        // The null handle in the list checks that it gets a number and a line of its own.
        dump({object, nullptr}, out);
        EXPECT_THAT(out.str(), HasSubstr("1:ADObject: <GUID=00112233445566778899aabbccddeeff>\n"));
        EXPECT_THAT(out.str(), HasSubstr("IsIndexed: No\n"));
        EXPECT_THAT(out.str(), HasSubstr(":CN=a,DC=b\n"));
        EXPECT_THAT(out.str(), HasSubstr(":***\n"));
        EXPECT_THAT(out.str(), HasSubstr("2:null ADObject\n"));
        EXPECT_THAT(out.str(), Not(HasSubstr("hunter2")));
    };
    expectDump(object);
    // The object made from bytes has read no attributes yet, so its dump comes from the serialized
    // form, and the secret must be hidden on that path too.
    expectDump(ADObject::fromSerialized(object.getSerialized()));
}
