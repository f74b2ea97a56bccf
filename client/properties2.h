// The audit configuration, and files in its syntax. Keys have no case; of two equal ones the later
// wins. Quotes keep white space and commas, and a value list may stand in a file of its own
// ("file:/path").
//
// Any number of threads may read; loading and changing need the store to themselves. There is no
// lock in it, so a process that forks meanwhile is safe.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Functions that can fail give 0 or a negative errno value, through `status` where they have
// another result: -ENOENT, -EPERM, -ENOMEM, -EINVAL, -EIO, and -ECANCELED for a file that other
// users could have changed.
class CProperties2 final {
public:
    struct Property {
        std::string name;
        // As the getters give it; nothing when the line holds the key alone.
        std::optional<std::string> value;
        // The same before escapes and quotes are removed; lists are read from it.
        std::optional<std::string> internalValue;
    };

    // With `expandVariables`, "$NAME" in a value is replaced by the join setting (JOINNAME, SITE,
    // DOMAIN, ZONE), environment variable or property of that name. Without, it stays, and a second
    // "$" marks its end.
    explicit CProperties2(bool expandVariables = false);
    CProperties2(const CProperties2&) = delete;
    CProperties2& operator=(const CProperties2&) = delete;
    ~CProperties2();

    // Replaces what was loaded before. A file that other users could have changed leaves the store
    // empty, so that the defaults of all keys hold.
    int loadFromFile(const std::string& path);
    // Adds to what is there.
    int loadFromText(std::string_view text);
    bool isLoaded() const { return m_loaded; }
    size_t size() const { return m_properties.size(); }
    // A line for each property, for looking into.
    std::string dump() const;

    std::optional<std::string> getProperty(std::string_view name) const;
    std::string getPropertyWithDefault(std::string_view name, std::string_view otherwise) const;
    // Leading digits count; a value without any is 0.
    int32_t getInt(std::string_view name, int32_t otherwise) const;
    // The same, also hexadecimal ("0x1F") and octal ("017").
    uint32_t getUInt(std::string_view name, uint32_t otherwise) const;
    bool getBool(std::string_view name, bool otherwise) const;
    // Seconds; a number without a letter has the unit `unit`, like `otherwise`. -1 stays -1.
    int32_t getTime(std::string_view name, char unit, int32_t otherwise, int& status) const;

    // The items of the property, or of `otherwise` when it has no value or names a file that is
    // refused. The status tells of the refusal. Files are read anew each time.
    std::vector<std::string> getValueList(std::string_view name, std::string_view otherwise,
                                          int& status) const;
    bool isStringInPropertyList(std::string_view name, std::string_view text,
                                std::string_view otherwise, int& status) const;
    // The properties whose names are longer than `prefix` and begin with it; all for an empty one.
    // The latest comes first.
    std::vector<Property> getPropertyList(std::string_view prefix) const;

    int setProperty(std::string_view name, std::string_view value);
    int setPropertyInternal(std::string_view name, std::string_view internalValue);
    // The items as one value.
    int setValueList(std::string_view name, const std::vector<std::string>& items);
    // Whether there was one.
    bool deleteProperty(std::string_view name);
    bool delPropertySet(std::string_view prefix);
    // Brings the file up to date in one step; comments, order, owner and mode stay. Other savers of
    // the same file wait.
    int saveProperty(const std::string& path) const;

private:
    // In the order of loading.
    std::vector<Property> m_properties;
    bool m_expandVariables;
    bool m_loaded = false;
    int m_traceDescriptor = -1;
    int m_traceLevel = 0;
};
