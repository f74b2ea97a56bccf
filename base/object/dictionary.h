// The texts that directory objects repeat most: attribute names, object classes, frequent values.
// Serialized objects hold their numbers instead, in files and in messages, so the list is fixed:
// no entry may move, change or go.
#pragma once

#include <span>
#include <string_view>
#include <unordered_map>

#include "base/foundation/text.h"

namespace zorv {

// By position.
std::span<const std::string_view> getDictionaryNames();

// Tells this list from every other; what was written with another one can't be read.
constexpr int getDictionaryVersion() { return 135207; }

// Finds texts in a list by position, and positions by text.
class StringArray final {
public:
    // Of texts that differ only in case, the last one is found when case is ignored.
    StringArray(std::span<const std::string_view> texts, Case match);

    // -1 when the list doesn't have the text.
    int operator[](std::string_view text) const;
    // Empty for a position outside the list.
    std::string_view operator[](int position) const {
        return position >= 0 && position < size() ? m_texts[position] : std::string_view();
    }
    int size() const { return static_cast<int>(m_texts.size()); }

private:
    struct Hash {
        size_t operator()(std::string_view text) const;
    };
    struct Equal {
        Case match;
        bool operator()(std::string_view a, std::string_view b) const {
            return match == Case::exact ? a == b : equalNoCase(a, b);
        }
    };

    std::span<const std::string_view> m_texts;
    size_t m_longest = 0;
    std::unordered_map<std::string_view, int, Hash, Equal> m_positions;
};

// The dictionary, for exact texts and for names in any case.
const StringArray& getDictionary();
const StringArray& getLcDictionary();

}  // namespace zorv
