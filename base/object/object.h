// A directory object, such as a user, a group or a computer: a GUID and named attributes.
//
//   ADObject user("CN=Ann,DC=example,DC=com");
//   user["mail"] = "ann@example.com";
//   for (const std::string& group : user["memberOf"]) ...
//
// Names of attributes are compared without regard to case.
//
// An ADObject is a handle. Copies share the object, and `const` applies to the handle alone. One
// thread at a time may use the object, since even reading changes it. On a handle without an
// object, everything but `isNull`, `toString` and `dump` throws SystemException.
#pragma once

#include <cstdint>
#include <ctime>
#include <iosfwd>
#include <map>
#include <memory>
#include <source_location>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/guid.h"
#include "base/foundation/sid.h"
#include "base/foundation/text.h"
#include "base/object/attribute.h"

namespace zorv {

class ZorvCache;
struct ADObjectImpl;

// References to attributes stay valid until the attribute is erased.
using ADAttributeMap = std::map<std::string, ADAttribute, StringCaseLessThan>;

class ADObject final {
public:
    // A new object without attributes, acquired now.
    ADObject();
    // A new object with this DN. An extended DN, "<GUID=...>;<SID=...>;CN=...", also sets the GUID
    // and the SID; BadDataException or BaseException is thrown when these are malformed.
    explicit ADObject(std::string_view dn);
    // A handle without an object, which stands for "not found".
    ADObject(std::nullptr_t) {}

    // Makes an object from `bytes` that `getSerialized` wrote; `cache` is the cache that held them.
    // Attributes are read only when they are used. When the bytes are damaged, this call or the
    // first use of an attribute throws BadDataException.
    static ADObject fromSerialized(std::string bytes, ZorvCache* cache = nullptr);
    // The object's serialized form, valid until the object changes. It is rebuilt only when an
    // attribute has changed.
    const std::string& getSerialized() const;
    // Reads all attributes from the serialized form, as iterating does. `release` then frees it.
    void deSerialize(bool release = false) const;

    // Whether there is no object, or the object has neither attributes nor a serialized form.
    bool isNull() const;
    // Throws SystemException when the handle has no object.
    void checkNotNull() const { record(); }

    // The attribute `name`. A missing attribute is created without values, so use the getters or
    // `attributeExists` to only look.
    ADAttribute& operator[](std::string_view name) const;
    // Whether the object has the attribute `name`; with `withValue`, whether that has a value.
    bool attributeExists(std::string_view name, bool withValue = false) const;
    bool hasValue(std::string_view name) const { return attributeExists(name, true); }
    // Removes the attribute `name`. Returns whether it existed.
    bool erase(std::string_view name) const;
    // These iterate over all attributes in the order of their names.
    ADAttributeMap::iterator begin() const;
    ADAttributeMap::iterator end() const;

    // The first value of the attribute `name`, or `otherwise` when it has no value.
    std::string getString(std::string_view name, std::string_view otherwise = {}) const;
    int getInt(std::string_view name, int otherwise) const;
    unsigned getUInt(std::string_view name, unsigned otherwise) const;
    bool getBool(std::string_view name, bool otherwise) const;
    // `getTime` also returns `otherwise` for a malformed time.
    time_t getTime(std::string_view name, time_t otherwise) const;
    time_t getUnixTime(std::string_view name, time_t otherwise) const;

    // The distinguished name. Throws SystemException when the object has none.
    std::string dn() const;
    // The object's category: "Person", "Group", "Computer", "_zone", "automount" and so on. Empty
    // when it is unknown.
    std::string category() const;
    // The object's SID; empty when it has none. Throws BaseException when the SID is malformed.
    SID sid() const;
    void setSID(std::string_view text) const;

    const Guid& guid() const;
    void setGuid(const Guid& guid) const;
    // The update sequence number (USN) of the object's last change; 0 when it is unknown.
    int64_t getUsn() const;
    void setUsn(int64_t usn) const;
    // When the object was read from the directory, in seconds since 1970.
    time_t getAcquired() const;
    void setAcquired(time_t time) const;
    void setExpireTime(time_t time) const;
    // Whether the cache has entered the object in its indexes.
    bool isIndexed() const;
    void setIndexed(bool indexed) const;
    // The cache that the object came from, or null. The object does not own it.
    ZorvCache* getCache() const;
    void setCache(ZorvCache* cache) const;
    // Whether this is a negative cache entry, which says that the directory has no such object.
    bool isNegative() const;

    // An independent copy of the whole object.
    ADObject clone() const;
    // A new object with this object's DN, GUID, SID and server, and with the attributes `names`.
    ADObject copy(const std::vector<std::string>& names) const;
    // Copies the values of the attribute `name` to `target`. Returns false when there are none.
    bool copyAttribute(const ADObject& target, std::string_view name) const;
    // Copies from `other` the attributes that have no value in this object, and unites the
    // "_AttrHash" values of both.
    void merge(const ADObject& other) const;

    // Whether the attribute `name` has the same first value in both objects; `otherwise` when it
    // has a value in neither.
    bool compareAttribute(const ADObject& other, std::string_view name, bool otherwise) const;
    // Whether the two objects differ in "uSNChanged". Also true when `other` is null or one of the
    // numbers is missing.
    bool adUsnChanged(const ADObject& other) const;
    // Whether an extension object has changed since it was applied to this object. With `direct`,
    // `other` is the extension object. Otherwise `other` is an extended object, and the USNs of all
    // its extensions are compared with this object's. True when `other` is null.
    bool extUsnChanged(const ADObject& other, bool direct) const;

    // The extended DN: "<GUID=...>;<SID=...>;CN=...".
    std::string toString() const;
    // Writes the whole object for people to read. The values of secret attributes are left out.
    void dump(std::ostream& out) const;
    // Like `dump`, for the serialized form that the object was read from or last written to.
    void sdump(std::ostream& out) const;

private:
    ADObjectImpl& record() const;
    // The attribute `name`; null when it is missing or has no value.
    const ADAttribute* findValue(std::string_view name) const;

    std::shared_ptr<ADObjectImpl> m_impl;
};

// Whether a look-up found something: `object` is neither null nor a negative entry.
inline bool isUsable(const ADObject& object) { return !object.isNull() && !object.isNegative(); }

using ADObjectList = std::vector<ADObject>;
void dump(const ADObjectList& objects, std::ostream& out);

// Logs `expression` and the object at level FATAL when `condition` is false. The program goes on.
void ADObjAssert(const ADObject& object, bool condition, const char* expression,
                 const std::source_location& where = std::source_location::current());

}  // namespace zorv
