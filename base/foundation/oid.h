// An ASN.1 object identifier as GSS-API passes it: the DER encoding without tag and length.
#pragma once

#include <string>
#include <string_view>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"

namespace zorv {

class Oid final {
public:
    static constexpr size_t MAX_SIZE = 64;

    Oid() = default;
    // Throws BadDataException when `encoded`, which may come from a peer, is longer than MAX_SIZE.
    explicit Oid(std::string_view encoded) : m_encoded(encoded) {
        if (encoded.size() > MAX_SIZE) throw BadDataException("Object identifier is too long", 0);
    }

    std::string_view encoded() const { return m_encoded; }
    // Whether the identifier is empty or consists of zero bytes.
    bool isNull() const { return isAllZero(m_encoded); }

    friend bool operator==(const Oid&, const Oid&) = default;

private:
    std::string m_encoded;
};

}  // namespace zorv
