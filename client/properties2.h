// The reader and writer for the audit configuration and other files in its syntax. Keys are
// case-insensitive, and of two lines with the same key the later one counts. client/value_text.h
// has the quoting rules. A list can be kept in a file of its own, with the value "file:/path".
//
// Any number of threads may read a store at once, but loading and changing need exclusive access.
// The store has no lock, so it is safe to fork while another thread reads it.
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

// A store of properties. Functions that can fail return 0 or a negative errno value, or put it in
// `status` when they return something else. -ECANCELED means that a file was refused because users
// other than root could have changed it.
class CProperties2 final {
public:
    struct Property {
        std::string name;
        // The value that the getters return; nothing when the line holds only the key.
        std::optional<std::string> value;
        // The value with its escapes and quotes still in it. Lists are split from this form.
        std::optional<std::string> internalValue;
    };

    // With `expandVariables`, "$NAME" in a value is replaced by the join variable (JOINNAME, SITE,
    // DOMAIN, ZONE), else the environment variable, else the property of that name. Without it, the
    // reference is kept and a second "$" is inserted to mark its end: "$NAME$".
    explicit CProperties2(bool expandVariables = false);
    CProperties2(const CProperties2&) = delete;
    CProperties2& operator=(const CProperties2&) = delete;
    ~CProperties2();

    // Replaces all properties by those of the file. A refused file (-ECANCELED) counts as empty, so
    // that every key has its default. Any other failure to read the file leaves the store
    // unchanged.
    int loadFromFile(const std::string& path);
    // Adds the properties of `text` to those in the store.
    int loadFromText(std::string_view text);
    bool isLoaded() const { return m_isLoaded; }
    size_t size() const { return m_properties.size(); }
    // Returns one line for each property, the last one added first, and then one for each join
    // variable.
    std::string dump() const;

    // These return the value of the property `name`. The view is valid until the store changes.
    std::optional<std::string_view> getProperty(std::string_view name) const;
    std::string_view getPropertyWithDefault(std::string_view name,
                                            std::string_view otherwise) const;
    // Reads the decimal number at the start of the value; a value without digits gives 0. Returns
    // `otherwise` when the value is missing or empty.
    int32_t getInt(std::string_view name, int32_t otherwise) const;
    // Like `getInt`, but also reads hexadecimal ("0x1F") and octal ("017") numbers.
    uint32_t getUInt(std::string_view name, uint32_t otherwise) const;
    // Reads "true", "yes", "1" or "false", "no", "0", in any case. Other values give `otherwise`.
    bool getBool(std::string_view name, bool otherwise) const;
    // Reads a duration such as "5m" and returns it in seconds. `unit` applies to a number without a
    // letter and to `otherwise`. -1 is returned as -1; other negative numbers give the default and
    // -EINVAL.
    int32_t getTime(std::string_view name, char unit, int32_t otherwise, int& status) const;

    // Returns the items of the list `name`. The list `otherwise` is used when the property has no
    // value, or names a file that is missing or refused; `status` then holds the file's error. List
    // files are read on every call.
    std::vector<std::string> getValueList(std::string_view name, std::string_view otherwise,
                                          int& status) const;
    bool isStringInPropertyList(std::string_view name, std::string_view text,
                                std::string_view otherwise, int& status) const;
    // Returns the properties whose names begin with `prefix` (case counts) and are longer than it,
    // the last one added first.
    std::vector<Property> getPropertyList(std::string_view prefix) const;

    // The setters change the store in memory; `saveProperty` writes it to a file.
    int setProperty(std::string_view name, std::string_view value);
    // Replaces only the internal value. Returns -ENOENT when there is no such property.
    int setPropertyInternal(std::string_view name, std::string_view internalValue);
    int setValueList(std::string_view name, const std::vector<std::string>& items);
    // These remove the property `name`, or all properties that begin with `prefix`. They return
    // whether any was removed.
    bool deleteProperty(std::string_view name);
    bool delPropertySet(std::string_view prefix);
    // Writes the store into the existing file `path`, which is replaced atomically and keeps its
    // comments, order of lines, owner and mode. Waits up to a second for the lock file `path` +
    // ".lock", and returns -EINVAL when it stays locked.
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

    // The properties, in the order in which they were added.
    std::vector<Property> m_properties;
    // The index of each key in `m_properties`.
    std::map<std::string, size_t, KeyOrder> m_positions;
    bool m_expandVariables;
    bool m_isLoaded = false;
    int m_traceDescriptor = -1;
    int m_traceLevel = 0;
};
