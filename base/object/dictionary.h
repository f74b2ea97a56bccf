// The dictionary: the texts that directory objects repeat most, such as attribute names, object
// classes and frequent values. Serialized objects in files and messages hold the positions of these
// texts, so no entry may be moved, changed or removed.
#pragma once

#include <span>
#include <string_view>
#include <unordered_map>

#include "base/foundation/text.h"

namespace zorv {

// The texts of the dictionary, in the order of their positions.
std::span<const std::string_view> getDictionaryNames();

// Identifies this exact list. Objects that were written with another version can't be read.
constexpr int getDictionaryVersion() { return 135207; }

// Finds texts in a list by position, and positions by text.
class StringArray final {
public:
    // `texts` must outlive the array. With `Case::ignored`, the last of several texts that differ
    // only in case is found.
    StringArray(std::span<const std::string_view> texts, Case match);

    // The position of `text`, or -1 when the list doesn't have it.
    int operator[](std::string_view text) const;
    // The text at `position`; empty for a position outside the list.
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

// The dictionary. `getDictionary` compares texts exactly, `getLcDictionary` ignores case.
const StringArray& getDictionary();
const StringArray& getLcDictionary();

}  // namespace zorv
