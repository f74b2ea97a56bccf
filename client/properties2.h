// The audit configuration, and files in its syntax. Keys have no case; of two equal ones the later
// wins. How values are quoted stands in client/value_text.h; a list may stand in a file of its own
// ("file:/path").
//
// Any number of threads may read; loading and changing need the store to themselves. There is no
// lock in it, so a process that forks meanwhile is safe.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <source_location>
#include <string>
#include <string_view>
#include <vector>

constexpr const char* AUDIT_CONFIGURATION = "/etc/velmorta/velmorta.conf";

// Functions that can fail give 0 or a negative errno value, through `status` where they have
// another result. -ECANCELED is a file that other users could have changed.
class CProperties2 final {
public:
    struct Property {
        std::string name;
        // As the getters give it; nothing when the line holds the key alone.
        std::optional<std::string> value;
        // The same before escapes and quotes are removed. Lists are read from it.
        std::optional<std::string> internalValue;
    };

    // With `expandVariables`, "$NAME" in a value is replaced by the join setting (JOINNAME, SITE,
    // DOMAIN, ZONE), environment variable or property of that name. Without, it stays, and a second
    // "$" marks its end.
    explicit CProperties2(bool expandVariables = false);
    CProperties2(const CProperties2&) = delete;
    CProperties2& operator=(const CProperties2&) = delete;
    ~CProperties2();

    // Replaces what was loaded before. A file that other users could have changed counts as an
    // empty one, so that the defaults of all keys hold; after any other failure the store is as it
    // was.
    int loadFromFile(const std::string& path);
    // Adds to what is there.
    int loadFromText(std::string_view text);
    bool isLoaded() const { return m_isLoaded; }
    size_t size() const { return m_properties.size(); }
    // A line for each property, the latest first.
    std::string dump() const;

    // Texts belong to the store and hold until it changes.
    std::optional<std::string_view> getProperty(std::string_view name) const;
    std::string_view getPropertyWithDefault(std::string_view name,
                                            std::string_view otherwise) const;
    // Leading digits count; a value without any is 0.
    int32_t getInt(std::string_view name, int32_t otherwise) const;
    // The same, also hexadecimal ("0x1F") and octal ("017").
    uint32_t getUInt(std::string_view name, uint32_t otherwise) const;
    bool getBool(std::string_view name, bool otherwise) const;
    // Seconds. A number without a letter has the unit `unit`, like `otherwise`. -1 stays -1.
    int32_t getTime(std::string_view name, char unit, int32_t otherwise, int& status) const;

    // The items of the property, or of `otherwise` when it has no value or names a file that is
    // refused, which the status tells. Files are read anew each time.
    std::vector<std::string> getValueList(std::string_view name, std::string_view otherwise,
                                          int& status) const;
    bool isStringInPropertyList(std::string_view name, std::string_view text,
                                std::string_view otherwise, int& status) const;
    // The properties whose names begin with `prefix` and are longer, the latest first.
    std::vector<Property> getPropertyList(std::string_view prefix) const;

    int setProperty(std::string_view name, std::string_view value);
    // Of a property that exists.
    int setPropertyInternal(std::string_view name, std::string_view internalValue);
    int setValueList(std::string_view name, const std::vector<std::string>& items);
    // Whether there was one.
    bool deleteProperty(std::string_view name);
    bool delPropertySet(std::string_view prefix);
    // Brings an existing file up to date in one step. Its comments, order, owner and mode stay.
    // Another one who saves it is waited for, for a second.
    int saveProperty(const std::string& path) const;

private:
    struct KeyOrder {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const;
    };

    template <class IsUnwanted>
    bool eraseIf(IsUnwanted isUnwanted);
    const Property* find(std::string_view name) const;
    void put(Property property);
    Property parseProperty(std::string name, std::optional<std::string_view> text) const;
    std::string processVariables(std::string_view text) const;
    std::string variable(std::string_view name) const;
    std::string lineFor(const Property& property) const;
    std::string updatedFile(std::string_view content) const;
    bool readList(std::string_view name, std::string_view text, std::vector<std::string>& items,
                  int& status) const;
    void trace(int level, const char* operation, std::initializer_list<std::string_view> pieces,
               std::source_location place = std::source_location::current()) const;

    // In the order of loading.
    std::vector<Property> m_properties;
    // Where each key stands in `m_properties`.
    std::map<std::string, size_t, KeyOrder> m_positions;
    bool m_expandVariables;
    bool m_isLoaded = false;
    int m_traceDescriptor = -1;
    int m_traceLevel = 0;
};
