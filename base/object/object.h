// What the directory knows of a user, a group, a computer and so on: a GUID and named attributes.
//
//   ADObject user("CN=Ann,DC=example,DC=com");
//   user["mail"] = "ann@example.com";
//   for (const std::string& group : user["memberOf"]) ...
//
// Names of attributes are compared without regard to case.
//
// An ADObject is a handle. Copies share the object, `const` holds for the handle alone, and one
// thread at a time may use the object. Without an object ("not found") everything but `isNull`,
// `toString` and `dump` throws SystemException.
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
    // A new object, acquired now.
    ADObject();
    // The same for a DN or for an extended one, "<GUID=...>;<SID=...>;CN=...", which also gives
    // GUID and SID. Throws BadDataException or BaseException when these are malformed.
    explicit ADObject(std::string_view dn);
    // No object.
    ADObject(std::nullptr_t) {}

    // The object that `getSerialized` of another one wrote; `cache` is where it was found. When the
    // bytes are damaged, this or the first look at an attribute throws BadDataException with the
    // reason.
    static ADObject fromSerialized(std::string bytes, ZorvCache* cache = nullptr);
    // The object as bytes, valid until it changes. Attributes stay as they are, and those not yet
    // looked at stay unread when there was no change.
    const std::string& getSerialized() const;
    // Reads all attributes at once, as walking over them does; `release` also gives back the bytes.
    void deSerialize(bool release = false) const;

    // No object, or one that knows nothing.
    bool isNull() const;
    void checkNotNull() const { record(); }

    // The attribute, made without values when there is none.
    ADAttribute& operator[](std::string_view name) const;
    bool attributeExists(std::string_view name, bool withValue = false) const;
    // Returns whether there was one.
    bool erase(std::string_view name) const;
    // In the order of the names.
    ADAttributeMap::iterator begin() const;
    ADAttributeMap::iterator end() const;

    // The first value, or `otherwise` when there is none.
    std::string getString(std::string_view name, std::string_view otherwise = {}) const;
    int getInt(std::string_view name, int otherwise) const;
    unsigned getUInt(std::string_view name, unsigned otherwise) const;
    bool getBool(std::string_view name, bool otherwise) const;
    // The same for a malformed time.
    time_t getTime(std::string_view name, time_t otherwise) const;
    time_t getUnixTime(std::string_view name, time_t otherwise) const;

    // Throws SystemException when the object has no DN.
    std::string dn() const;
    // "Person", "Group", "Computer", "_zone", "automount" ...; empty when unknown.
    std::string category() const;
    // Empty when the object has none. Throws BaseException when it is malformed.
    SID sid() const;
    void setSID(std::string_view text) const;

    const Guid& guid() const;
    void setGuid(const Guid& guid) const;
    // The directory's number of the object's last change, 0 when unknown.
    int64_t getUsn() const;
    void setUsn(int64_t usn) const;
    time_t getAcquired() const;
    void setAcquired(time_t time) const;
    void setExpireTime(time_t time) const;
    // Whether the cache has entered the object in its indexes.
    bool isIndexed() const;
    void setIndexed(bool indexed) const;
    ZorvCache* getCache() const;
    void setCache(ZorvCache* cache) const;
    // Stands for the answer that the directory has no such object.
    bool isNegative() const;

    // A new object with everything that this one has.
    ADObject clone() const;
    // A new object with DN, GUID, SID, server and these attributes.
    ADObject copy(const std::vector<std::string>& names) const;
    // Returns false when there is no value to copy.
    bool copyAttribute(const ADObject& target, std::string_view name) const;
    // Takes over what only `other` has, and unites the "_AttrHash" values of both.
    void merge(const ADObject& other) const;

    // Whether the first values are the same; `otherwise` when neither object has one.
    bool compareAttribute(const ADObject& other, std::string_view name, bool otherwise) const;
    // Whether `other` is another state of this object, or nothing.
    bool adUsnChanged(const ADObject& other) const;
    // Whether the extension object `other`, or one that extends `other` too, changed since it was
    // applied to this object.
    bool extUsnChanged(const ADObject& other, bool direct) const;

    // "<GUID=...>;<SID=...>;CN=..."
    std::string toString() const;
    // All that is known, for people to read. Secrets are left out.
    void dump(std::ostream& out) const;
    // The same of the bytes that the object was read from or last written to.
    void sdump(std::ostream& out) const;

private:
    ADObjectImpl& record() const;
    // Null when there is no value.
    const ADAttribute* findValue(std::string_view name) const;

    std::shared_ptr<ADObjectImpl> m_impl;
};

// Whether a look-up found something: `object` is neither null nor a negative entry.
inline bool isUsable(const ADObject& object) { return !object.isNull() && !object.isNegative(); }

using ADObjectList = std::vector<ADObject>;
void dump(const ADObjectList& objects, std::ostream& out);

// Logs the object when a condition that should always hold doesn't; the program goes on.
void ADObjAssert(const ADObject& object, bool condition, const char* expression,
                 const std::source_location& where = std::source_location::current());

}  // namespace zorv
