// The bytes of a directory object, as the object caches keep them and the agent sends them:
//
//   offset  size
//        0     4  time of acquisition, seconds since 1970
//        4    16  GUID
//       20     8  update sequence number
//       28     4  bit 0: entered in the cache's indexes
//       32     4  N, the number of attributes
//       36   4 N  where each attribute begins, from the start of the bytes
//                 the attributes, one after the other, in the order of their names' bytes:
//                 name, number of values (32 bits), values
//
// Names and values are 32 bits for the length and then the text, or, when the dictionary has the
// text, just its position there with the top bit set. Numbers are little-endian.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/foundation/guid.h"
#include "base/object/object.h"

namespace zorv {

class ADSerializer final {
public:
    struct Header {
        time_t acquired = 0;
        Guid guid;
        int64_t usn = 0;
        bool indexed = false;
    };

    // Throws BadDataException when the bytes are too short for a header.
    explicit ADSerializer(std::string bytes);
    ADSerializer(const Header& header, const ADAttributeMap& attributes);

    const std::string& get() const { return m_bytes; }
    Header header() const;
    void setHeader(const Header& header);

    // Attributes are addressed by their position. The first call of `size` or `find` checks every
    // offset, length and count in the bytes, and throws BadDataException with what is wrong. After
    // that no access fails.
    size_t size() const;
    std::optional<size_t> find(std::string_view name) const;
    std::string_view name(size_t position) const;
    size_t valueCount(size_t position) const;
    ADAttribute attribute(size_t position) const;
    // Removes the attribute from the bytes. The attributes behind it move up by one position.
    void erase(size_t position);

    void dump(std::ostream& out) const;

private:
    class Reader;
    Reader at(size_t position) const;
    size_t offset(size_t position) const;
    void test() const;

    std::string m_bytes;
    mutable bool m_tested = false;
};

}  // namespace zorv
