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

// Whether the attribute holds a password, a hash or a ticket. Values of these are never shown, in
// no log and no dump.
bool isSecretAttribute(std::string_view name);

class ADAttribute final {
public:
    using Values = std::vector<std::string>;
    using value_type = Values::value_type;
    using const_iterator = Values::const_iterator;

    // Where values come from. What the program changed still has to go to the directory; what isn't
    // in the object's serialized form makes that stale.
    enum class From { program, directory, serialized };

    ADAttribute() = default;
    // One value; none for an empty text.
    ADAttribute(std::string text);
    ADAttribute(std::string_view text) : ADAttribute(std::string(text)) {}
    ADAttribute(const char* text) : ADAttribute(std::string(text)) {}
    // "TRUE" or "FALSE", or the decimal text.
    template <std::integral Number>
    ADAttribute(Number number) : ADAttribute(toText(number)) {}
    ADAttribute(Values values);

    ADAttribute(const ADAttribute&) = default;
    ADAttribute(ADAttribute&&) = default;
    // Takes over the values only, as the program's change; the name stays.
    ADAttribute& operator=(ADAttribute other);

    static ADAttribute withName(std::string_view name);
    // As the object stores it.
    const std::string& name() const { return m_name; }

    void addVal(std::string value, From from = From::program);
    // The pieces between commas, trimmed; empty ones are left out.
    void addCList(std::string_view list, From from = From::program);
    // An empty text adds nothing.
    ADAttribute& operator+=(std::string_view text);
    ADAttribute& operator+=(const Values& values);
    const_iterator erase(const_iterator value);
    void clear();

    const Values& getValues() const { return m_values; }
    const_iterator begin() const { return m_values.begin(); }
    const_iterator end() const { return m_values.end(); }
    size_t size() const { return m_values.size(); }
    bool empty() const { return m_values.empty(); }

    // The first value. These throw SystemException when there is none.
    operator const std::string&() const { return first(); }
    // A text that begins with no number reads as 0. `toUInt` also takes "0x10" and "010".
    int toInt() const;
    unsigned toUInt() const;
    int64_t toInt64() const;
    // Whether it is "TRUE", in any case.
    bool toBool() const;
    // Reads "20201221130500.0Z"; anything else, or a time before 1970, throws as well.
    time_t toTime() const;
    // Reads seconds since 1970.
    time_t toUnixTime() const { return toInt64(); }

    // The same values in the same order, whatever the name.
    friend bool operator==(const ADAttribute& a, const ADAttribute& b) {
        return a.m_values == b.m_values;
    }

    // Changed by the program since the object was read.
    bool isDirty() const { return m_dirty; }
    void setClean() { m_dirty = false; }
    // The same as in the object's serialized form.
    bool isSerialClean() const { return m_serialClean; }
    void setSerialClean(bool clean) { m_serialClean = clean; }
    // Some values are missing: the directory sent a part of them.
    bool truncated() const { return m_truncated; }
    void truncated(bool truncated) { m_truncated = truncated; }

    // One line: the name, its marks and the values.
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
