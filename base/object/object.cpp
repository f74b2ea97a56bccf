/*
 * Keeps a directory object in two forms at once: the serialized bytes it came from and a map of
 * attributes that fills as they are used. Look-ups try the map first and then the bytes, and
 * whatever is read from the bytes moves into the map, where it may be changed. Serializing returns
 * the old bytes while the attributes in the map are still clean, and otherwise reads the rest and
 * builds new bytes. GUID, USN, time of reading and index flag live in a separate header, which can
 * change without a rebuild. The category of an object is worked out from its directory class,
 * display name and DN, and then stored as an attribute.
 */
#include "base/object/object.h"

#include <algorithm>
#include <ostream>
#include <set>
#include <sstream>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/object/dictionary.h"
#include "base/object/serializer.h"
#include "safe/clock.h"

namespace zorv {

static LogCategory logger("skein.adobject");

namespace {

// NIS maps are kept in containers of class "Class-Store". The kind of map is known from a marker in
// the display name or, for a map made by hand, from the container that it stands in.
constexpr struct {
    // `displayName` must match in full, while `dnPart` may stand anywhere in the DN. Keep `dnPart`
    // in lower case, because it is searched for in a DN that has been put in lower case.
    std::string_view displayName, dnPart, category;
} NIS_MAPS[] = {
    {PN::FORMAT_NETGROUP_1, "cn=netgroup,cn=nismaps", "NisNetgroup"},
    {PN::FORMAT_PROTOCOL_1, "cn=protocols,cn=nismaps", "IpProtocol"},
    {PN::FORMAT_RPC_1, "cn=rpc,cn=nismaps", "oncRpc"},
    {PN::FORMAT_HOST_1, "cn=hosts,cn=nismaps", "ipHost"},
    {PN::FORMAT_ETHER_1, "cn=ethers,cn=nismaps", "ieee802Device"},
    {PN::FORMAT_NET_1, "cn=networks,cn=nismaps", "ipNetwork"},
    {PN::FORMAT_ALIAS_1, "cn=aliases,cn=nismaps", "nisMailAlias"},
    {PN::FORMAT_SERVICE_1, "cn=services,cn=nismaps", "ipService"},
    {PN::FORMAT_AU_USER_1, "cn=audit_user,cn=nismaps", "SolarisAuditUser"},
    {PN::FORMAT_PROF_ATTR_1, "cn=prof_attr,cn=nismaps", "SolarisProfAttr"},
    {PN::FORMAT_EXEC_ATTR_1, "cn=exec_attr,cn=nismaps", "SolarisExecAttr"},
    {PN::FORMAT_AUTH_ATTR_1, "cn=auth_attr,cn=nismaps", "SolarisAuthAttr"},
    {PN::FORMAT_USER_ATTR_1, "cn=user_attr,cn=nismaps", "SolarisUserAttr"},
    {PN::FORMAT_BOOTPARAMS_1, "cn=bootparams,cn=nismaps", "BootableDevice"},
    {PN::FORMAT_PRINTER_1, "cn=printers,cn=nismaps", "sunPrinter"},
    {PN::FORMAT_PROJECT_1, "cn=project,cn=nismaps", "SolarisProject"},
    {PN::FORMAT_NETMASK_1, "cn=netmasks,cn=nismaps", "IpNetmask"},
};

bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// The first row that matches by either test wins, so the order of the table decides when the
// display name and the DN point to different maps. "cn=a,cn=hosts,cn=nismaps,dc=x" gives "ipHost"
// even with an empty display name.
std::string nisMapCategory(std::string_view displayName, std::string_view dn) {
    for (const auto& map : NIS_MAPS)
        if (displayName == map.displayName || contains(dn, map.dnPart))
            return std::string(map.category);
    // Automount maps have names of their own, such as "cn=auto.master", so only the start of the
    // name is tested, and only after the table has found nothing.
    const bool automount = contains(dn, "cn=nismaps") && contains(dn, "cn=auto");
    return displayName == PN::FORMAT_AUTOMOUNT_1 || automount ? "automount" : "Class-Store";
}

std::string containerCategory(std::string_view displayName, std::string_view dn) {
    // The zone markers are tested first, so a zone stays a zone even if its DN would also pass as
    // an automount map.
    if (contains(displayName, "$ZorvZoneVersion") ||
        contains(displayName, "$ZorvComputerZoneVersion"))
        return "_zone";
    // The DN must begin with "cn=auto", so that only the map itself matches.
    // "cn=x,cn=auto.master,cn=nismaps,dc=x" lies below a map and stays a "Container".
    const bool automount = contains(dn, "cn=nismaps") && dn.starts_with("cn=auto");
    return contains(displayName, "$ZorvAutomountMapVersion") || automount ? "automountMap"
                                                                          : "Container";
}

// The category that the system gives to an object of a directory class; `dn` is in lower case.
std::string categoryOf(std::string_view directoryClass, std::string_view displayName,
                       std::string_view dn) {
    if (directoryClass == "Container" || directoryClass == "Organizational-Unit")
        return containerCategory(displayName, dn);
    if (directoryClass == "Class-Store") return nisMapCategory(displayName, dn);
    // Without one of the two markers, control falls through and the class name itself becomes the
    // category.
    if (directoryClass == "Service-Connection-Point") {
        if (contains(displayName, "$ZorvLocalUserVersion")) return "LocalUser";
        if (contains(displayName, "$ZorvLocalGroupVersion")) return "LocalGroup";
    }
    std::string category(directoryClass);
    // "ms-DS-Az-Admin-Manager" is written "msDS-AzAdminManager" everywhere else.
    if (directoryClass.starts_with("ms-DS-Az-")) {
        // Erasing the hyphens turns "ms-DS-Az-Admin-Manager" into "msDSAzAdminManager"; one hyphen
        // put back at index 4 gives "msDS-AzAdminManager".
        std::erase(category, '-');
        category.insert(4, "-");
    }
    return category;
}

}  // namespace

// The state behind a handle, shared by all copies of that handle. `unread` may be true only while
// `form` is set, because the look-ups then use `form` without testing it.
struct ADObjectImpl {
    std::optional<ADSerializer> form;
    ADSerializer::Header header;
    // All attributes; while `unread` is set, only those that were read from `form` or added.
    ADAttributeMap attributes;
    bool unread = false;
    ZorvCache* cache = nullptr;

    ADObjectImpl() = default;
    // `header` is read from `form`, which works because members are initialized in the order of
    // their declaration. Keep `form` declared before `header`.
    ADObjectImpl(std::string&& bytes, ZorvCache* from)
        : form(std::move(bytes)), header(form->header()), unread(true), cache(from) {}

    ADAttribute* find(std::string_view name);
    void readAll();
    bool formIsCurrent() const;
};

// Returns null for a missing attribute and never creates an empty one. One found in the form is
// moved into the map under the form's spelling of the name, so the pointer leads to the entry that
// later calls also see.
ADAttribute* ADObjectImpl::find(std::string_view name) {
    // The map must be asked first: its value may have been changed since it was read, and the form
    // would still give the old one.
    if (const auto known = attributes.find(name); known != attributes.end()) return &known->second;
    if (!unread) return nullptr;
    const auto position = form->find(name);
    if (!position) return nullptr;
    return &attributes.emplace(form->name(*position), form->attribute(*position)).first->second;
}

void ADObjectImpl::readAll() {
    if (!unread) return;
    // Names already in the map are skipped, so that changed values are not overwritten by those of
    // the form.
    for (size_t i = 0; i < form->size(); ++i)
        if (!attributes.contains(form->name(i)))
            attributes.emplace(form->name(i), form->attribute(i));
    // Cleared only after the loop. If reading an attribute throws, the object still counts as
    // unread and a later call goes on with the names that are missing.
    unread = false;
}

// Only attributes in the map need a look, since one that was never read cannot have changed.
// Removals need no check either, because `erase` takes the attribute out of the form as well.
bool ADObjectImpl::formIsCurrent() const {
    if (!form) return false;
    for (const auto& [name, attribute] : attributes)
        if (!attribute.isSerialClean()) return false;
    return true;
}

ADObject::ADObject() : m_impl(std::make_shared<ADObjectImpl>()) { setAcquired(wallSeconds()); }

// Delegating first creates the record that the assignments below need.
ADObject::ADObject(std::string_view dn) : ADObject() {
    LOG(logger, DEBUG, "new object: %.*s", static_cast<int>(dn.size()), dn.data());
    (*this)["_dn"] = DN::dnFromExtendedDN(dn);
    // A plain DN such as "CN=a,DC=b" ends here, and the GUID stays null. Text that starts with "<"
    // and has a ";" must parse as an extended DN, or the constructor throws.
    if (!dn.starts_with('<') || dn.find(';') == dn.npos) return;
    setGuid(Guid::fromExtendedDN(dn));
    if (dn.find(">;<SID=") != dn.npos) (*this)["_SID"] = SID::fromExtendedDN(dn).toMSString();
}

// Starts from an empty handle, so no record is made in vain, and the time of reading comes from
// the header in the bytes instead of the clock.
ADObject ADObject::fromSerialized(std::string bytes, ZorvCache* cache) {
    ADObject object(nullptr);
    object.m_impl = std::make_shared<ADObjectImpl>(std::move(bytes), cache);
    return object;
}

const std::string& ADObject::getSerialized() const {
    ADObjectImpl& object = record();
    if (object.formIsCurrent()) {
        // The setters for GUID, USN and the like change only the header and leave the attributes
        // clean, so the header is written into the form on each call.
        object.form->setHeader(object.header);
        return object.form->get();
    }
    // This must come before `emplace`, which destroys the old form and with it any attribute not
    // yet read.
    object.readAll();
    // A USN that was set by hand or came with the bytes is kept. Only 0, meaning unknown, is
    // filled in: with "uSNChanged" at "5" the header gets 5.
    if (const ADAttribute* usn = findValue("uSNChanged"); usn && object.header.usn == 0)
        object.header.usn = usn->toInt64();
    object.form.emplace(object.header, object.attributes);
    // From here on the map and the form agree, so the next call can return the form without
    // building it again.
    for (auto& [name, attribute] : object.attributes) attribute.setSerialClean(true);
    return object.form->get();
}

// The one gate to the shared state: methods that go through it throw on an empty handle. It gives
// write access from `const` methods, because only the handle is const.
ADObjectImpl& ADObject::record() const {
    if (!m_impl) throw SystemException("Null adobject", 0);
    return *m_impl;
}

// The header does not count, so a new object that has only a GUID or a time is still null.
bool ADObject::isNull() const { return !m_impl || (m_impl->attributes.empty() && !m_impl->form); }

// Treats an attribute without values like a missing one. Callers can therefore take
// `*found->begin()` without a further test.
const ADAttribute* ADObject::findValue(std::string_view name) const {
    const ADAttribute* attribute = record().find(name);
    return attribute && !attribute->empty() ? attribute : nullptr;
}

ADAttribute& ADObject::operator[](std::string_view name) const {
    ADObjectImpl& object = record();
    // An attribute that exists, even if still unread, keeps the spelling it was stored under.
    if (ADAttribute* known = object.find(name)) return *known;
    // Use the dictionary's spelling, since only that one is serialized as a position.
    const int position = getLcDictionary()[name];
    // "OBJECTCLASS" is in the dictionary and is stored as "objectClass"; a name that is not there
    // keeps the caller's spelling.
    const std::string key(position < 0 ? name : getDictionaryNames()[position]);
    if (position < 0) LOG(logger, DEBUG, "key not in dictionary: %s", key.c_str());
    return object.attributes.emplace(key, ADAttribute::withName(key)).first->second;
}

// Asks the form directly instead of calling `ADObjectImpl::find`, so a mere test does not read the
// attribute into the map.
bool ADObject::attributeExists(std::string_view name, bool withValue) const {
    const ADObjectImpl& object = record();
    // The map's answer is final. After `clear()` on an attribute the form may still hold its old
    // values, and they must not count.
    if (const auto known = object.attributes.find(name); known != object.attributes.end())
        return !withValue || !known->second.empty();
    if (!object.unread) return false;
    const auto position = object.form->find(name);
    return position && (!withValue || object.form->valueCount(*position) > 0);
}

bool ADObject::erase(std::string_view name) const {
    ADObjectImpl& object = record();
    bool erased = false;
    // The form is searched even when everything has been read; otherwise `getSerialized` could
    // find it current and return bytes that still hold the attribute. The loop goes on until no
    // entry of that name is left.
    while (const auto position = object.form ? object.form->find(name) : std::nullopt) {
        object.form->erase(*position);
        erased = true;
    }
    // The map comes last, since `name` may point into the attribute that is erased.
    const auto known = object.attributes.find(name);
    if (known == object.attributes.end()) return erased;
    object.attributes.erase(known);
    return true;
}

void ADObject::deSerialize(bool release) const {
    // Reading must come before the release, since the form may be the only place that holds some
    // attributes.
    record().readAll();
    if (release) m_impl->form.reset();
}

// `begin` and `end` both read everything first, so they bound the same full map in whichever order
// they are called. The second call finds `unread` cleared and returns at once.
ADAttributeMap::iterator ADObject::begin() const {
    record().readAll();
    return m_impl->attributes.begin();
}

ADAttributeMap::iterator ADObject::end() const {
    record().readAll();
    return m_impl->attributes.end();
}

std::string ADObject::getString(std::string_view name, std::string_view otherwise) const {
    const ADAttribute* found = findValue(name);
    return found ? *found->begin() : std::string(otherwise);
}

int ADObject::getInt(std::string_view name, int otherwise) const {
    const ADAttribute* found = findValue(name);
    return found ? found->toInt() : otherwise;
}

unsigned ADObject::getUInt(std::string_view name, unsigned otherwise) const {
    const ADAttribute* found = findValue(name);
    return found ? found->toUInt() : otherwise;
}

bool ADObject::getBool(std::string_view name, bool otherwise) const {
    const ADAttribute* found = findValue(name);
    return found ? found->toBool() : otherwise;
}

time_t ADObject::getUnixTime(std::string_view name, time_t otherwise) const {
    const ADAttribute* found = findValue(name);
    return found ? found->toUnixTime() : otherwise;
}

// Only SystemException is turned into `otherwise`; other exceptions, such as those from damaged
// bytes, reach the caller.
time_t ADObject::getTime(std::string_view name, time_t otherwise) const {
    const ADAttribute* found = findValue(name);
    if (!found) return otherwise;
    try {
        return found->toTime();
    } catch (const SystemException& error) {
        LOG(logger, DEBUG, "Failed to convert attribute %s to time. Error: %s",
            found->name().c_str(), error.what());
        return otherwise;
    }
}

std::string ADObject::dn() const {
    // `operator[]` would leave an empty attribute behind, and a null object would not be null.
    if (const ADAttribute* found = findValue("_dn")) return *found;
    throw SystemException("ADAttribute '_dn' is empty", 1);
}

// The result is stored in "_objectCategory" and used from then on, so a later change of display
// name or DN has no effect until that attribute is erased. When no class can be found, nothing is
// stored and the next call tries again.
std::string ADObject::category() const {
    if (const ADAttribute* known = findValue("_objectCategory")) return *known;
    const std::string categoryDN = getString("objectCategory");
    const size_t begin = categoryDN.find("CN=");
    // In "CN=Person,CN=Schema" `begin` is 0 and `end` is 9, so the 6 characters from index 3 are
    // taken: "Person". Without a comma, as in "CN=Person", the category is empty.
    const size_t end = categoryDN.find(',', begin);
    if (begin == categoryDN.npos || end == categoryDN.npos) return {};
    const std::string directoryClass = categoryDN.substr(begin + 3, end - begin - 3);
    // The DN is needed here, so an object that has a class but no DN makes this throw
    // SystemException.
    const std::string category = categoryOf(directoryClass, getString("displayName"), lower(dn()));
    (*this)["_objectCategory"] = category;
    return category;
}

SID ADObject::sid() const {
    if (const ADAttribute* found = findValue("_SID")) return SID::fromMSString(*found->begin());
    return SID(getString("securityIdentifier"));
}

void ADObject::setSID(std::string_view text) const {
    // Called only for its check: malformed text throws here, before the old SID is replaced.
    SID::fromMSString(text);
    (*this)["_SID"] = text;
}

// The reference points into the shared record, so it shows later changes by `setGuid` and must not
// outlive the object.
const Guid& ADObject::guid() const { return record().header.guid; }
void ADObject::setGuid(const Guid& guid) const { record().header.guid = guid; }
int64_t ADObject::getUsn() const { return record().header.usn; }
void ADObject::setUsn(int64_t usn) const { record().header.usn = usn; }
time_t ADObject::getAcquired() const { return record().header.acquired; }
void ADObject::setAcquired(time_t time) const { record().header.acquired = time; }
// Stored as an attribute and not in the header, so it is also seen by iteration and `merge`.
void ADObject::setExpireTime(time_t time) const { (*this)["_ObjectExpireTime"] = time; }
bool ADObject::isIndexed() const { return record().header.indexed; }
void ADObject::setIndexed(bool indexed) const { record().header.indexed = indexed; }
ZorvCache* ADObject::getCache() const { return record().cache; }
void ADObject::setCache(ZorvCache* cache) const { record().cache = cache; }
// Any value marks the entry as negative; what the value says is not looked at.
bool ADObject::isNegative() const { return hasValue("_negativeResponse"); }

ADObject ADObject::clone() const {
    ADObject object(nullptr);
    // Copies the whole record, including the form and the `unread` flag, so attributes not yet
    // read stay so in both objects. The cache pointer is copied too, and both then name the same
    // cache.
    object.m_impl = std::make_shared<ADObjectImpl>(record());
    return object;
}

ADObject ADObject::copy(const std::vector<std::string>& names) const {
    // Uses `getString` and not `dn()`, so an object without a DN does not throw here. The stored
    // DN carries no GUID, which is why that is set separately.
    ADObject object(getString("_dn"));
    object.setGuid(guid());
    for (const auto& name : names)
        if (!copyAttribute(object, name))
            LOG(logger, DEBUG, "copy attribute %s not found", name.c_str());
    copyAttribute(object, "_SID");
    copyAttribute(object, "_server");
    return object;
}

bool ADObject::copyAttribute(const ADObject& target, std::string_view name) const {
    const ADAttribute* found = findValue(name);
    // The target is left untouched when there is no value, so no empty attribute appears in it.
    if (found) target[name] = *found;
    return found != nullptr;
}

void ADObject::merge(const ADObject& other) const {
    for (const auto& [name, attribute] : other) {
        if (equalNoCase(name, "_AttrHash")) {
            // The set drops duplicates and sorts: "b", "a" here and "a", "c" there become "a",
            // "b", "c". It holds copies, so merging an object with itself also works.
            std::set<std::string> united(attribute.begin(), attribute.end());
            ADAttribute& own = (*this)[name];
            united.insert(own.begin(), own.end());
            own = ADAttribute::Values(united.begin(), united.end());
        } else if (!hasValue(name)) {
            (*this)[name] = attribute;
        }
    }
}

bool ADObject::compareAttribute(const ADObject& other, std::string_view name,
                                bool otherwise) const {
    const ADAttribute* own = findValue(name);
    const ADAttribute* others = other.findValue(name);
    if (!own && !others) return otherwise;
    // A value on just one side gives false, whatever `otherwise` is.
    return own && others && *own->begin() == *others->begin();
}

// An unknown number counts as a change.
static bool usnChanged(std::string_view a, std::string_view b) {
    return a.empty() || b.empty() || a != b;
}

bool ADObject::adUsnChanged(const ADObject& other) const {
    // Needed because a null `other` would end the next line early, and an empty handle would then
    // give true instead of throwing.
    checkNotNull();
    return other.isNull() || usnChanged(getString("uSNChanged"), other.getString("uSNChanged"));
}

bool ADObject::extUsnChanged(const ADObject& other, bool direct) const {
    checkNotNull();
    if (other.isNull()) return true;
    // This object records the USN of each applied extension under a name that ends in the
    // extension's GUID.
    const auto applied = [](const std::string& guid) { return "_extendedObjUSN" + guid; };
    if (direct)
        return usnChanged(getString(applied(other.guid().toString())),
                          other.getString("uSNChanged"));
    // Without a list of extensions in `other` the answer is false. With one, a single GUID whose
    // recorded numbers differ, or are missing on either side, is enough for true.
    const ADAttribute* extensions = other.findValue("_ObjectExtended");
    return extensions && std::any_of(extensions->begin(), extensions->end(), [&](const auto& guid) {
               return usnChanged(getString(applied(guid)), other.getString(applied(guid)));
           });
}

std::string ADObject::toString() const {
    if (isNull()) return "(null ADObject)";
    return DN::extendedDN(guid(), sid(), dn());
}

void ADObject::dump(std::ostream& out) const {
    if (isNull()) {
        out << "null ADObject\n";
        return;
    }
    out << "ADObject: " << guid().toDN() << '\n'
        << "Acquired: " << timeToString(getAcquired()) << '\n'
        << "IsIndexed: " << (isIndexed() ? "Yes" : "No") << '\n';
    // Goes to the map directly, because `begin()` would read everything and so change the state
    // being shown. What is still unread appears through the form below, where attributes already
    // read may show up again.
    if (!m_impl->attributes.empty()) out << "Deserialized data:\n";
    for (const auto& [name, attribute] : m_impl->attributes) attribute.dump(out);
    if (m_impl->unread) sdump(out);
}

void ADObject::sdump(std::ostream& out) const {
    if (record().form)
        m_impl->form->dump(out);
    else
        out << "null ADSerializer\n";
}

void dump(const ADObjectList& objects, std::ostream& out) {
    size_t number = 0;
    for (const auto& object : objects) {
        out << ++number << ':';
        object.dump(out);
    }
}

void ADObjAssert(const ADObject& object, bool condition, const char* expression,
                 const std::source_location& where) {
    if (condition) return;
    std::ostringstream text;
    // Dumping can itself throw, for instance on damaged bytes. The text written so far is then
    // kept and the error added, so the failed assertion is still logged.
    try {
        object.dump(text);
    } catch (const std::exception& error) {
        text << "<" << error.what() << ">";
    }
    // The lines of the dump are joined with "; " to make one log message.
    LOG(logger, FATAL, "ADObjAssert: %s:%u assertion %s failed, obj = %s", where.file_name(),
        where.line(), expression, joinStrings(splitChar(text.str(), '\n'), "; ").c_str());
}

}  // namespace zorv
