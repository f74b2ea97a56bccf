// The local RPC clients' reader for the agent configuration and other files in its syntax. Keys are
// case-sensitive, and of two lines with the same key the later one counts.
//
// A value is evaluated when it is read. "$NAME" is replaced by the join variable (JOINNAME, SITE,
// DOMAIN, ZONE), else the environment variable, else the property of that name. A value
// "file:/path" is replaced by the lines of that file.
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

// Returns the text of a CPropsStatus, or null for a status that has none.
const char* CPropsErr2Str(int status);

// The properties of one file. Only one thread may use them at a time. Every getter sets `status`;
// after a failure it returns the same as for a missing key.
class CProperties final {
public:
    // Returns the evaluated value of `key`, or nothing when the key is missing.
    std::optional<std::string> GetProperty(std::string_view key, CPropsStatus& status);
    // Reads a decimal, hexadecimal ("0x10") or octal ("010") number, ignoring any text after it.
    // Returns `otherwise` when the value is no number or does not fit.
    int32_t GetPropertyInt(std::string_view key, int32_t otherwise, CPropsStatus& status);
    // Reads a duration such as "5m" and returns it in seconds, or -1 when that does not fit. The
    // unit letters are s, m, h, d, w, M and y; `unit` applies to a number without a letter and to
    // `otherwise`.
    int32_t GetPropertyTime(std::string_view key, char unit, int32_t otherwise,
                            CPropsStatus& status);
    // Reads "true", "yes", "y", "1" or "false", "no", "n", "0", in any case. Other values give
    // `otherwise`.
    bool GetPropertyBool(std::string_view key, bool otherwise, CPropsStatus& status);

    // Splits the value at commas and white space. Variables in it are not replaced.
    std::vector<std::string> GetValueList(std::string_view key, CPropsStatus& status);
    // Returns whether `text` is an item of the list under `key`, or of `defaultList` when the key
    // is missing. With `wildcards`, "*" in an item matches any characters, an item that begins with
    // "!" excludes what it matches, and the first matching item decides.
    bool IsStringInPropertyList(std::string_view key, std::string_view text,
                                std::string_view defaultList, bool wildcards, CPropsStatus& status);
    // Returns whether `number` is in a list of numbers and ranges, such as "5, 100 - 199".
    bool IsIntegerInPropertyList(std::string_view key, int32_t number, std::string_view defaultList,
                                 CPropsStatus& status);

    // Returns the keys that begin with `prefix`, the last one added first.
    std::vector<std::string> GetPropertyKeys(std::string_view prefix, CPropsStatus& status) const;

    // Sets a property in memory. The file is not changed.
    void SetProperty(std::string_view key, std::string_view value, CPropsStatus& status);

    // Adds the properties of `text`, which has the file's syntax. When `prefixes` is not empty,
    // only keys that begin with one of them are added.
    void parse(std::string_view text, std::span<const std::string_view> prefixes,
               CPropsStatus& status);

private:
    struct Property {
        std::string name;
        std::string rawValue;
        // For a "file:" value, the result of reading that file; empty until it was tried. After a
        // success `rawValue` holds the file's items.
        std::optional<CPropsStatus> includeStatus;
        // Stops the recursion when a value refers to itself.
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

// Loads the file at `path`. Returns null and sets `status` when the file can't be read or users
// other than root could have changed it. When `prefixes` is not empty, only keys that begin with
// one of them are kept.
CPropertiesHandle LoadProperties(std::string_view path, CPropsStatus& status,
                                 std::span<const std::string_view> prefixes = {});
// Like LoadProperties, but accepts any regular file, whatever its owner and mode.
CPropertiesHandle LoadPropertiesWithoutSecurity(std::string_view path, CPropsStatus& status,
                                                std::span<const std::string_view> prefixes = {});
