/*
 * Reads and writes "name:value" items and finds the attribute in which an object keeps them. The
 * object's category selects that attribute, a lookup gives null when it has no value, and the
 * readers by name scan whatever the lookup returned.
 */
#include "base/schemas/items.h"

#include <vector>

#include "base/cache/categories.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

Item splitItem(std::string_view text) {
    const size_t colon = text.find(':');
    if (colon == text.npos) return {text, text};
    // Only the first colon separates, so "a:b:c" gives the name "a" and the value "b:c". Both
    // parts are views into `text` and must not outlive its characters.
    return {text.substr(0, colon), text.substr(colon + 1)};
}

std::string makeItem(std::string_view name, std::string_view value) {
    return std::string(name).append(":").append(value);
}

const char* cramAttributeName(const ADObject& object) {
    return object.category() == ZORV_ZONE_CATEGORY ? PN::AD_DESCRIPTION : PN::AD_KEYWORDS;
}

const ADAttribute* fetchCramAttribute(const ADObject& object) {
    const char* name = cramAttributeName(object);
    if (object.hasValue(name)) return &object[name];
    LOG(logger, TRACE, "Missing extension attribute %s for %s", name,
        object.getString(PN::ZORV_DN).c_str());
    return nullptr;
}

const ADAttribute* fetchTargetCramAttribute(const ADObject& object) {
    if (object.category() != AD_COMPUTER_CATEGORY) return nullptr;
    if (object.hasValue(PN::AD_POSTALADDRESS)) return &object[PN::AD_POSTALADDRESS];
    LOG(logger, TRACE, "Missing target cram attribute %s for %s", PN::AD_POSTALADDRESS,
        object.getString(PN::ZORV_DN).c_str());
    return nullptr;
}

std::string fetchCramValues(const ADObject& object, std::string_view name) {
    std::vector<std::string_view> values;
    // An item without a colon counts under its whole text: for the name "x", the items "x" and
    // "x:1" give "x,1". `values` holds views, so the attribute must not change before the join.
    if (const ADAttribute* items = fetchCramAttribute(object))
        for (const std::string& text : *items)
            if (const Item item = splitItem(text); item.name == name) values.push_back(item.value);
    return joinStrings(values, ",");
}

}  // namespace zorv
