#include "base/foundation/sid.h"

#include <openssl/evp.h>

#include <algorithm>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "safe/text.h"

namespace zorv {

namespace {

LogCategory logger("util.sid");

// The binary form: revision, number of sub-authorities, six bytes of authority (big-endian), then
// the sub-authorities, four bytes each (little-endian).
constexpr size_t COUNT_OFFSET = 1;
constexpr size_t AUTHORITY_OFFSET = 2;
constexpr size_t HEADER_SIZE = 8;
constexpr uint64_t MAX_AUTHORITY = (uint64_t{1} << 48) - 1;

// Accounts of domains and hosts are S-1-5-21-...
constexpr uint64_t NT_AUTHORITY = 5;
constexpr uint32_t ACCOUNTS = 21;

constexpr std::string_view EXTENDED_PREFIX = "<SID=";

// The well-known SIDs. Each stands between two blanks, so that a search matches whole SIDs only.
constexpr std::string_view WELL_KNOWN =
    " S-1-0 S-1-0-0 S-1-1 S-1-1-0 S-1-2 S-1-2-0 S-1-2-1 S-1-3 S-1-3-0 S-1-3-1 S-1-3-2 S-1-3-3"
    " S-1-3-4 S-1-4 S-1-5 S-1-5-1 S-1-5-2 S-1-5-3 S-1-5-4 S-1-5-6 S-1-5-7 S-1-5-8 S-1-5-9"
    " S-1-5-10 S-1-5-11 S-1-5-12 S-1-5-13 S-1-5-14 S-1-5-15 S-1-5-18 S-1-5-19 S-1-5-20"
    " S-1-5-21-0-0-0-496 S-1-5-21-0-0-0-497 S-1-5-33 S-1-5-65-1 S-1-5-83-0 S-1-5-84-0-0-0-0-0"
    " S-1-5-113 S-1-5-114 S-1-5-1000 S-1-15-2-1 S-1-5-80 S-1-5-80-0 S-1-18-1 S-1-18-2 ";
constexpr std::string_view WELL_KNOWN_PREFIXES[] = {WELL_KNOWN_SID::BUILTIN_PREFIX,
                                                    WELL_KNOWN_SID::LOGON_SESSION_PREFIX};

[[noreturn]] void refuse(std::string_view why, std::string_view text) {
    throw BaseException(std::string(why) + std::string(text), result::BAD_DATA);
}

SID requireBinary(std::string_view bytes) {
    if (auto sid = SID::fromBinary(bytes)) return *sid;
    refuse("SID cannot be extracted", "");
}

// "\01\05\00..."
SID fromEscapedString(std::string_view text) {
    std::string digits(text);
    std::erase(digits, '\\');
    if (!isHex(digits) || hexToLdapEscaped(digits) != text) refuse("Bad escaped SID: ", text);
    return requireBinary(hexToBytes(digits));
}

// Accepts only base64 that ends with "==", as that of an account's SID does. Other texts that begin
// with "A" are names.
SID fromB64String(std::string_view text) {
    std::string base64(text);
    std::erase_if(base64, [](char c) { return IsSpaceChar(c); });
    if (base64.size() < 4 || base64.find('=') != base64.size() - 2)
        refuse("Base 64 SID must start with a 'A' and end with '=='", "");
    std::string bytes(base64.size(), '\0');
    const int size = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                                     reinterpret_cast<const unsigned char*>(base64.data()),
                                     static_cast<int>(base64.size()));
    // The last character holds two bits of the SID. Its other four land in the padding's byte.
    if (size < 0 || bytes[size - 2] != 0) refuse("Base 64 conversion failed", "");
    bytes.resize(size - 2);
    return requireBinary(bytes);
}

uint64_t numberOf(std::string_view part, uint64_t max, std::string_view text) {
    const auto number = parseNumber<uint64_t>(part);
    if (!number || *number > max) refuse("Bad number in SID: ", text);
    return *number;
}

}  // namespace

SID::SID(std::string_view text) {
    try {
        if (text.starts_with("S-")) {
            *this = fromMSString(text);
        } else if (text.find(EXTENDED_PREFIX) != std::string_view::npos) {
            *this = fromExtendedDN(text);
        } else if (text.starts_with('\\')) {
            *this = fromEscapedString(text);
        } else if (text.starts_with('A')) {
            *this = fromB64String(text);
        } else if (text.starts_with('\1')) {
            *this = requireBinary(text);
        } else if (!text.empty() && text.find("<GUID=") == std::string_view::npos) {
            LOG(logger, ERROR, "Bad SID string: %s", printableOrHex(text).c_str());
        }
    } catch (const BaseException& exception) {
        LOG(logger, DEBUG, "SID(): Invalid SID string: %s %s", printableOrHex(text).c_str(),
            exception.what());
    }
}

SID SID::fromMSString(std::string_view text) {
    SID sid;
    if (text.empty()) {
        LOG(logger, WARN, "Empty sid string supplied for MS style SID string");
        return sid;
    }
    if (text.size() < 5) refuse(VS("Sid too short: (%zu) ", text.size()), text);
    if (!text.starts_with("S-")) refuse("Bad SID prefix: ", text);

    auto parts = splitChar(text.substr(2), '-');
    // A text that ends with the authority means its sub-authority 0.
    if (parts.size() == 2) parts.push_back("0");
    const auto revision = parseNumber<uint8_t>(parts[0]);
    if (revision != 1 && parts[0] != WELL_KNOWN_SID::FAKE_SID_REVISION)
        refuse("Unknown SID revision: ", text);
    if (parts.size() < 2) refuse("Bad number in SID: ", text);
    if (parts.size() - 2 > MAX_SUB_AUTHORITIES) refuse("Too many SID sub-authorities: ", text);

    sid.m_binary.resize(HEADER_SIZE + 4 * (parts.size() - 2));
    char* binary = sid.m_binary.data();
    binary[0] = static_cast<char>(*revision);
    binary[COUNT_OFFSET] = static_cast<char>(parts.size() - 2);
    const uint64_t authority = numberOf(parts[1], MAX_AUTHORITY, text);
    writeUint16BE(binary + AUTHORITY_OFFSET, static_cast<uint16_t>(authority >> 32));
    writeUint32BE(binary + AUTHORITY_OFFSET + 2, static_cast<uint32_t>(authority));
    for (size_t i = 2; i < parts.size(); ++i)
        writeUint32LE(binary + HEADER_SIZE + 4 * (i - 2),
                      static_cast<uint32_t>(numberOf(parts[i], UINT32_MAX, text)));
    return sid;
}

SID SID::fromExtendedDN(std::string_view text) {
    const size_t start = text.find(EXTENDED_PREFIX);
    const size_t end = text.find('>', start);
    if (start == std::string_view::npos || end == std::string_view::npos)
        refuse("SID: Bad extended DN: ", text);
    const std::string_view digits = text.substr(start, end - start).substr(EXTENDED_PREFIX.size());
    if (!isHex(digits)) refuse("SID: Bad extended DN: ", text);
    return requireBinary(hexToBytes(digits));
}

std::optional<SID> SID::fromBinary(std::string_view bytes) {
    if (bytes.size() < HEADER_SIZE) return std::nullopt;
    const size_t count = static_cast<uint8_t>(bytes[COUNT_OFFSET]);
    const size_t size = HEADER_SIZE + 4 * count;
    if (count > MAX_SUB_AUTHORITIES || bytes.size() < size) return std::nullopt;
    SID sid;
    sid.m_binary = bytes.substr(0, size);
    return sid;
}

std::string SID::toMSString() const {
    if (empty()) return "<NULL>";
    std::string text = VS("S-%u-%llu", revision(), static_cast<unsigned long long>(authority()));
    for (size_t i = 0; i < subAuthorityCount(); ++i) text += "-" + std::to_string(subAuthority(i));
    return text;
}

std::string SID::toDN() const { return std::string(EXTENDED_PREFIX) + toHex(m_binary) + ">"; }

std::string SID::toEscapedString() const {
    requireValue();
    return hexToLdapEscaped(toHex(m_binary));
}

void SID::requireValue() const {
    if (empty()) throw BadDataException("SID is Null", 0);
}

unsigned SID::revision() const { return static_cast<uint8_t>(m_binary[0]); }

uint64_t SID::authority() const {
    const char* start = m_binary.data() + AUTHORITY_OFFSET;
    return uint64_t{readUint16BE(start)} << 32 | readUint32BE(start + 2);
}

size_t SID::subAuthorityCount() const { return static_cast<uint8_t>(m_binary[COUNT_OFFSET]); }

uint32_t SID::subAuthority(size_t index) const {
    requireValue();
    return index < subAuthorityCount() ? readUint32LE(m_binary.data() + HEADER_SIZE + 4 * index)
                                       : 0;
}

void SID::setSubAuthority(size_t index, uint32_t value) {
    requireValue();
    if (index >= MAX_SUB_AUTHORITIES)
        refuse("setSubAuthority index must be less than ", std::to_string(MAX_SUB_AUTHORITIES));
    if (index >= subAuthorityCount()) {
        m_binary.resize(HEADER_SIZE + 4 * (index + 1));
        m_binary[COUNT_OFFSET] = static_cast<char>(index + 1);
    }
    writeUint32LE(m_binary.data() + HEADER_SIZE + 4 * index, value);
}

bool SID::isWellKnown() const {
    const std::string text = toMSString();
    const auto isPrefix = [&](std::string_view prefix) { return text.starts_with(prefix); };
    return std::ranges::any_of(WELL_KNOWN_PREFIXES, isPrefix) ||
           WELL_KNOWN.find(" " + text + " ") != std::string_view::npos;
}

bool SID::hasDomainPrefix() const {
    return !empty() && revision() == 1 && authority() == NT_AUTHORITY &&
           subAuthority(0) == ACCOUNTS;
}

SID SID::domainSID() const {
    requireValue();
    SID domain;
    if (hasDomainPrefix() && subAuthorityCount() > 3) {
        domain.m_binary = m_binary.substr(0, m_binary.size() - 4);
        --domain.m_binary[COUNT_OFFSET];
    }
    return domain;
}

}  // namespace zorv
