// One attribute of a directory object: a name with its values, in order. A value is text or bytes.
#pragma once

#include <concepts>
#include <ctime>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace zorv {

// Whether the attribute `name` holds a password, a hash or a ticket. The values of such attributes
// are never shown in a log or a dump.
bool isSecretAttribute(std::string_view name);

class ADAttribute final {
public:
    using Values = std::vector<std::string>;
    using value_type = Values::value_type;
    using const_iterator = Values::const_iterator;

    // Where values come from. Values from the `program` are dirty: they still have to be written to
    // the directory. Values that are not `serialized` make the object's serialized form stale.
    enum class From { program, directory, serialized };

    ADAttribute() = default;
    // An attribute with `text` as its only value, or without values when `text` is empty.
    ADAttribute(std::string text);
    ADAttribute(std::string_view text) : ADAttribute(std::string(text)) {}
    ADAttribute(const char* text) : ADAttribute(std::string(text)) {}
    // An attribute with one value: "TRUE" or "FALSE" for a bool, else the number in decimal.
    template <std::integral Number>
    ADAttribute(Number number) : ADAttribute(toText(number)) {}
    ADAttribute(Values values);

    ADAttribute(const ADAttribute&) = default;
    ADAttribute(ADAttribute&&) = default;
    // Replaces the values with those of `other` and marks the attribute dirty. The name stays.
    ADAttribute& operator=(ADAttribute other);

    static ADAttribute withName(std::string_view name);
    // The attribute's name, spelt as the object stores it.
    const std::string& name() const { return m_name; }

    // Adds a value, even an empty one.
    void addVal(std::string value, From from = From::program);
    // Splits `list` at its commas and adds each piece, trimmed. Empty pieces are left out.
    void addCList(std::string_view list, From from = From::program);
    // Adds `text` as a value, unless it is empty.
    ADAttribute& operator+=(std::string_view text);
    ADAttribute& operator+=(const Values& values);
    const_iterator erase(const_iterator value);
    void clear();

    const Values& getValues() const { return m_values; }
    const_iterator begin() const { return m_values.begin(); }
    const_iterator end() const { return m_values.end(); }
    size_t size() const { return m_values.size(); }
    bool empty() const { return m_values.empty(); }

    // The first value. This and the conversions below throw SystemException when there is no value.
    operator const std::string&() const { return first(); }
    // The first value as a number; 0 when it doesn't begin with one. `toUInt` also reads
    // hexadecimal ("0x10") and octal ("010"), so use `getUnixId` for uids and gids.
    int toInt() const;
    unsigned toUInt() const;
    int64_t toInt64() const;
    // Whether the first value is "TRUE", in any case.
    bool toBool() const;
    // The first value as a generalized time, such as "20201221130500.0Z". Throws SystemException
    // for any other text and for a time before 1970.
    time_t toTime() const;
    // The first value as seconds since 1970.
    time_t toUnixTime() const { return toInt64(); }

    // Attributes are equal when they have the same values in the same order. Names are ignored.
    friend bool operator==(const ADAttribute& a, const ADAttribute& b) {
        return a.m_values == b.m_values;
    }

    // Whether the program has changed the values since the object was read.
    bool isDirty() const { return m_dirty; }
    void setClean() { m_dirty = false; }
    // Whether the values are the same as in the object's serialized form.
    bool isSerialClean() const { return m_serialClean; }
    void setSerialClean(bool clean) { m_serialClean = clean; }
    // Whether values are missing because the directory sent only one range of them.
    bool truncated() const { return m_truncated; }
    void truncated(bool truncated) { m_truncated = truncated; }

    // Writes one line with the name, the marks "d" (dirty) and "s" (serial-clean), and the values.
    void dump(std::ostream& out) const;

private:
    template <std::integral Number>
    static std::string toText(Number number) {
        if constexpr (std::is_same_v<Number, bool>)
            return number ? "TRUE" : "FALSE";
        else
            return std::to_string(number);
    }
    const std::string& first() const;
    void mark(From from);

    std::string m_name;
    Values m_values;
    bool m_dirty = false;
    bool m_serialClean = false;
    bool m_truncated = false;
};

}  // namespace zorv
