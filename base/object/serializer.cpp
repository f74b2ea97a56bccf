#include "base/object/serializer.h"

#include <algorithm>
#include <cstring>
#include <ostream>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "base/object/dictionary.h"

namespace zorv {

namespace {

constexpr size_t ACQUIRED = 0;
constexpr size_t GUID = 4;
constexpr size_t USN = 20;
constexpr size_t FLAGS = 28;
constexpr size_t COUNT = 32;
constexpr size_t TABLE = 36;

constexpr uint32_t INDEXED = 1;
// In a length, this bit marks a position in the dictionary. In a value count it means "no values".
constexpr uint32_t HIGH_BIT = 0x80000000;

[[noreturn]] void throwDamaged(const char* what, size_t value, size_t size) {
    throw BadDataException(
        VS("Bad %s value %zu in serialized object, size:%zu. Potential cache "
           "corruption or shared library and agent version mismatch.",
           what, value, size));
}

void appendNumber(std::string& bytes, size_t number) {
    bytes.resize(bytes.size() + 4);
    writeUint32LE(bytes.data() + bytes.size() - 4, static_cast<uint32_t>(number));
}

void appendText(std::string& bytes, std::string_view text) {
    if (const int position = getDictionary()[text]; position >= 0) {
        appendNumber(bytes, position | HIGH_BIT);
    } else {
        appendNumber(bytes, text.size());
        bytes += text;
    }
}

}  // namespace

// Reads one item after the other, and throws instead of reading past the end of the bytes.
class ADSerializer::Reader final {
public:
    Reader(const std::string& bytes, size_t position) : m_bytes(bytes), m_position(position) {
        if (position > bytes.size()) throwDamaged("offset", position, bytes.size());
    }

    size_t position() const { return m_position; }

    std::string_view blob(size_t length) {
        if (length > m_bytes.size() - m_position) throwDamaged("length", length, m_bytes.size());
        const std::string_view blob(m_bytes.data() + m_position, length);
        m_position += length;
        return blob;
    }

    uint32_t number() { return readUint32LE(blob(4).data()); }

    std::string_view text() {
        const uint32_t length = number();
        if (!(length & HIGH_BIT)) return blob(length);
        const auto names = getDictionaryNames();
        const size_t position = length & ~HIGH_BIT;
        if (position >= names.size()) throwDamaged("index", position, names.size());
        return names[position];
    }

    size_t valueCount() {
        const uint32_t count = number();
        return count & HIGH_BIT ? 0 : count;
    }

private:
    const std::string& m_bytes;
    size_t m_position;
};

ADSerializer::ADSerializer(std::string bytes) : m_bytes(std::move(bytes)) {
    Reader(m_bytes, 0).blob(TABLE);
}

void ADSerializer::test() const {
    const size_t count = readUint32LE(&m_bytes[COUNT]);
    Reader reader(m_bytes, TABLE + 4 * count);
    for (size_t i = 0; i < count; ++i) {
        if (offset(i) != reader.position()) throwDamaged("offset", offset(i), m_bytes.size());
        reader.text();
        for (size_t values = reader.valueCount(); values > 0; --values) reader.text();
    }
    if (reader.position() != m_bytes.size())
        throwDamaged("offset", reader.position(), m_bytes.size());
    m_tested = true;
}

ADSerializer::ADSerializer(const Header& header, const ADAttributeMap& attributes)
    : m_tested(true) {
    std::vector<const ADAttribute*> sorted;
    size_t longest = TABLE;
    for (const auto& [name, attribute] : attributes) {
        sorted.push_back(&attribute);
        longest += 12 + name.size();
        for (const auto& value : attribute) longest += 4 + value.size();
    }
    if (longest >= HIGH_BIT)
        throw BadDataException(VS("An object of %zu bytes is too large to be stored", longest));
    std::sort(sorted.begin(), sorted.end(),
              [](const ADAttribute* a, const ADAttribute* b) { return a->name() < b->name(); });

    m_bytes.reserve(longest);
    m_bytes.resize(TABLE + 4 * sorted.size());
    writeUint32LE(&m_bytes[COUNT], static_cast<uint32_t>(sorted.size()));
    setHeader(header);
    size_t entry = TABLE;
    for (const ADAttribute* attribute : sorted) {
        writeUint32LE(&m_bytes[entry], static_cast<uint32_t>(m_bytes.size()));
        entry += 4;
        appendText(m_bytes, attribute->name());
        appendNumber(m_bytes, attribute->size());
        for (const auto& value : *attribute) appendText(m_bytes, value);
    }
}

ADSerializer::Header ADSerializer::header() const {
    const char* bytes = m_bytes.data();
    return {.acquired = readUint32LE(bytes + ACQUIRED),
            .guid = Guid::fromRawString({bytes + GUID, Guid::SIZE}),
            .usn = static_cast<int64_t>(readUint32LE(bytes + USN) |
                                        uint64_t{readUint32LE(bytes + USN + 4)} << 32),
            .indexed = (readUint32LE(bytes + FLAGS) & INDEXED) != 0};
}

void ADSerializer::setHeader(const Header& header) {
    char* bytes = m_bytes.data();
    writeUint32LE(bytes + ACQUIRED, static_cast<uint32_t>(header.acquired));
    memcpy(bytes + GUID, header.guid.value().data(), Guid::SIZE);
    writeUint32LE(bytes + USN, static_cast<uint32_t>(header.usn));
    writeUint32LE(bytes + USN + 4, static_cast<uint32_t>(header.usn >> 32));
    writeUint32LE(bytes + FLAGS, header.indexed ? INDEXED : 0);
}

size_t ADSerializer::size() const {
    if (!m_tested) test();
    return readUint32LE(&m_bytes[COUNT]);
}

size_t ADSerializer::offset(size_t position) const {
    return readUint32LE(&m_bytes[TABLE + 4 * position]);
}

ADSerializer::Reader ADSerializer::at(size_t position) const {
    return Reader(m_bytes, offset(position));
}

std::optional<size_t> ADSerializer::find(std::string_view name) const {
    // Most names differ in length, which spares the call. Each cached fetch comes here many times.
    for (size_t i = 0; i < size(); ++i)
        if (const std::string_view text = at(i).text();
            text.size() == name.size() && equalNoCase(text, name))
            return i;
    return std::nullopt;
}

std::string_view ADSerializer::name(size_t position) const { return at(position).text(); }

size_t ADSerializer::valueCount(size_t position) const {
    Reader reader = at(position);
    reader.text();
    return reader.valueCount();
}

ADAttribute ADSerializer::attribute(size_t position) const {
    Reader reader = at(position);
    ADAttribute attribute = ADAttribute::withName(reader.text());
    for (size_t values = reader.valueCount(); values > 0; --values)
        attribute.addVal(std::string(reader.text()), ADAttribute::From::serialized);
    attribute.setSerialClean(true);
    return attribute;
}

void ADSerializer::erase(size_t position) {
    const size_t count = size();
    const size_t begin = offset(position);
    const size_t end = position + 1 < count ? offset(position + 1) : m_bytes.size();
    m_bytes.erase(begin, end - begin);
    m_bytes.erase(TABLE + 4 * position, 4);
    writeUint32LE(&m_bytes[COUNT], static_cast<uint32_t>(count - 1));
    for (size_t i = 0; i + 1 < count; ++i) {
        const size_t moved = i < position ? 4 : 4 + end - begin;
        writeUint32LE(&m_bytes[TABLE + 4 * i], static_cast<uint32_t>(offset(i) - moved));
    }
}

void ADSerializer::dump(std::ostream& out) const {
    const Header header = this->header();
    out << "Serialized Data\n"
        << "  ADOHeader:\n"
        << "    m_acquired: " << header.acquired << '\n'
        << "    m_guid: " << header.guid.toString() << '\n'
        << "    m_usn: " << header.usn << '\n'
        << "    isIndexed: " << header.indexed << '\n';
    for (size_t i = 0; i < size(); ++i) attribute(i).dump(out << "  ");
}

}  // namespace zorv
