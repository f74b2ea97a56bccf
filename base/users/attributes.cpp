/*
 * Reads, copies, sorts and compares the attributes of directory objects. A const ADObject still
 * lets its attributes change, so const in these signatures does not promise an untouched object.
 * Reads through operator[] come after a check, because it would create a missing attribute.
 */
#include "base/users/attributes.h"

#include <algorithm>

#include "base/foundation/config_keys.h"

namespace zorv {

std::optional<int64_t> getInt64(const ADObject& object, std::string_view name) {
    if (!object.hasValue(name)) return std::nullopt;
    return object[name].toInt64();
}

ADAttribute::Values getValues(const ADObject& object, std::string_view name) {
    return object.attributeExists(name) ? object[name].getValues() : ADAttribute::Values();
}

std::string getUnixName(const ADObject& object) { return object.getString(PN::ZORV_UNIXNAME); }

bool copyAttrIfAbsent(const ADObject& target, const ADObject& source, std::string_view name) {
    return target.hasValue(name) || source.copyAttribute(target, name);
}

bool copyAttrsIfAbsent(const ADObject& target, const ADObject& source,
                       std::span<const std::string_view> names) {
    bool complete = true;
    // Using &= instead of && keeps copying after a failure, so the target gets whatever the source
    // can give.
    for (const std::string_view name : names) complete &= copyAttrIfAbsent(target, source, name);
    return complete;
}

void eraseAttrs(const ADObject& object, std::span<const std::string_view> names) {
    for (const std::string_view name : names) object.erase(name);
}

void sortUniqueValues(const ADObject& object, std::string_view name) {
    if (!object.hasValue(name)) return;
    ADAttribute::Values values = object[name].getValues();
    // std::unique drops only equal neighbours, so the sort must come first.
    std::ranges::sort(values);
    values.erase(std::unique(values.begin(), values.end()), values.end());
    object[name] = std::move(values);
}

bool hasValue(const ADObject& object, std::string_view name, std::string_view value) {
    return object.attributeExists(name) && listContains(object[name], value, Case::exact);
}

bool isUserObject(const ADObject& object) {
    const std::string category = object.category();
    return category == PN::AD_CATEGORY_PERSON || category == PN::AD_CATEGORY_COMPUTER;
}

void expireNoLaterThan(const ADObject& object, int64_t time) {
    const int64_t current = getInt64(object, PN::ZORV_OBJECTEXPIRETIME).value_or(0);
    // A value of 0 means that no expiry is set yet. With 100 stored, 50 replaces it and 200 does
    // not.
    if (current == 0 || time < current) object[PN::ZORV_OBJECTEXPIRETIME] = time;
}

bool lessByUnixName(const ADObject& a, const ADObject& b) {
    return getUnixName(a) < getUnixName(b);
}

// Two objects without a Unix name count as the same, since both names are empty.
bool sameUnixName(const ADObject& a, const ADObject& b) { return getUnixName(a) == getUnixName(b); }

}  // namespace zorv
