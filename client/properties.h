// The agent configuration, and files in its syntax, as the local RPC clients read it. Values are
// evaluated when they are asked for: "$NAME" stands for a join setting (JOINNAME, SITE, DOMAIN,
// ZONE), an environment variable or another property, and "file:/path" for the lines of that file.
// Keys are case-sensitive; of two equal ones the later wins.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr const char* AGENT_CONFIGURATION = "/etc/velmorix/velmorix.conf";

enum CPropsStatus : int {
    CPROPS_SUCCESS = 0,
    CPROPS_OUT_OF_MEMORY = 300,
    CPROPS_NOT_ABSOLUTE = 301,
    CPROPS_NO_PERMISSION = 302,
    CPROPS_MISSING = 303,
    CPROPS_SYSTEM_ERROR = 304,
    CPROPS_NOT_TRUSTED = 305,
};

// For messages; null for a status without a text.
const char* CPropsErr2Str(int status);

// One thread at a time. Each reading sets the status; with a failure it gives what it gives for a
// key that is missing.
class CProperties final {
public:
    // Nothing when the key is missing.
    std::optional<std::string> GetProperty(std::string_view key, CPropsStatus& status);
    // Decimal, "0x10" or "010"; what follows the number is ignored.
    int32_t GetPropertyInt(std::string_view key, int32_t otherwise, CPropsStatus& status);
    // Seconds. A number without a letter has the unit `unit`, like `otherwise`; the letters are
    // s, m, h, d, w, M and y. Negative when it is too large for the result.
    int32_t GetPropertyTime(std::string_view key, char unit, int32_t otherwise,
                            CPropsStatus& status);
    bool GetPropertyBool(std::string_view key, bool otherwise, CPropsStatus& status);

    // The items between commas and white space; variables are left as they stand.
    std::vector<std::string> GetValueList(std::string_view key, CPropsStatus& status);
    // `defaultList` is searched when the key is missing. With wildcards "*" matches any characters
    // and an item that begins with "!" excludes what it matches.
    bool IsStringInPropertyList(std::string_view key, std::string_view text,
                                std::string_view defaultList, bool wildcards, CPropsStatus& status);
    // The list holds numbers and ranges ("5, 100 - 199").
    bool IsIntegerInPropertyList(std::string_view key, int32_t number, std::string_view defaultList,
                                 CPropsStatus& status);

    // The keys that begin with `prefix`, the latest first.
    std::vector<std::string> GetPropertyKeys(std::string_view prefix, CPropsStatus& status) const;

    // In memory only.
    void SetProperty(std::string_view key, std::string_view value, CPropsStatus& status);

    // Adds the lines of a text in the file's syntax. With prefixes, only the keys that begin with
    // one of them.
    void parse(std::string_view text, std::span<const std::string_view> prefixes,
               CPropsStatus& status);

private:
    struct Property {
        std::string name;
        std::string rawValue;
        // How reading the file that the value names went. Its lines are the value from then on.
        std::optional<CPropsStatus> includeStatus;
        // Stops values that refer to themselves.
        bool isBeingEvaluated = false;
    };

    Property* MatchKey(std::string_view key);
    std::optional<std::string> value(std::string_view key, CPropsStatus& status);
    std::string evaluate(std::string_view rawValue, CPropsStatus& status);
    std::optional<std::string> variable(std::string_view name, CPropsStatus& status);
    CPropsStatus readInclude(Property& property);
    std::string rawList(std::string_view key, std::string_view defaultList, CPropsStatus& status);

    std::vector<Property> m_properties;
};
using CPropertiesHandle = std::shared_ptr<CProperties>;

// Null, with the status, when the file can't be read or could have been changed by other users.
// With prefixes, only the keys that begin with one of them are kept.
CPropertiesHandle LoadProperties(std::string_view path, CPropsStatus& status,
                                 std::span<const std::string_view> prefixes = {});
// Reads any regular file.
CPropertiesHandle LoadPropertiesWithoutSecurity(std::string_view path, CPropsStatus& status,
                                                std::span<const std::string_view> prefixes = {});
