#include "base/dns/message.h"

#include <arpa/inet.h>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"
#include "base/system/random_util.h"
#include "base/system/sockaddr.h"

namespace zorv {

namespace {

constexpr uint16_t CLASS_INTERNET = 1;
constexpr uint16_t RECURSION_DESIRED = 0x0100;
constexpr size_t HEADER_SIZE = 12;
constexpr size_t MAX_NAME = 253;
constexpr size_t MAX_LABEL = 63;
// A name has 127 labels at most, and each pointer should bring a new one.
constexpr int MAX_POINTERS = 127;

// Each id is drawn when it is needed: a stock of ids would be copied into every child process.
uint16_t randomId() { return readUint16LE(std::string_view(Generate(sizeof(uint16_t))).data()); }

[[noreturn]] void throwWrongLength(const std::string& name) {
    throw BadDataException(VS("a DNS record of %s has a wrong length", name.c_str()), 0);
}

uint8_t byteAt(std::string_view message, size_t offset) {
    if (offset >= message.size())
        throw NetBufException("getDnsName - Attempt to access past end of data", 3);
    return static_cast<uint8_t>(message[offset]);
}

void appendLabel(std::string& name, std::string_view label, LabelText form) {
    if (!name.empty()) name += '.';
    if (form == LabelText::plain) {
        name += label;
        return;
    }
    for (const char c : label) {
        if (c == '.' || c == '\\') {
            name += '\\';
            name += c;
        } else if (static_cast<uint8_t>(c) <= ' ' || c == '\x7f') {
            name += VS("\\%03d", c);
        } else {
            name += c;
        }
    }
}

}  // namespace

NetBuf encodeDnsQuestion(std::string_view name, DnsType type, bool recurse) {
    NetBuf question;
    question.setByteOrder(NetBuf::ByteOrder::big);
    question.putUint16(randomId());
    question.putUint16(recurse ? RECURSION_DESIRED : 0);
    for (const uint16_t count : {1, 0, 0, 0}) question.putUint16(count);
    question.putDNSName(name);
    question.putUint16(static_cast<uint16_t>(type));
    question.putUint16(CLASS_INTERNET);
    return question;
}

std::string GetDnsName(std::string_view message, size_t& offset, LabelText form) {
    std::string name;
    size_t size = 0;
    int pointers = 0;
    size_t at = offset;
    for (;;) {
        const uint8_t length = byteAt(message, at++);
        if (length >= 0xC0) {
            const size_t target = (length & 0x3F) << 8 | byteAt(message, at++);
            if (pointers == 0) offset = at;
            if (++pointers > MAX_POINTERS)
                throw BadDataException(VS("the DNS name '%s' never ends", name.c_str()), 0);
            at = target;
            continue;
        }
        if (length == 0) break;
        if (length > MAX_LABEL) {
            std::string label;
            appendLabel(label, message.substr(at, length), LabelText::escaped);
            throw BadDataException(
                VS("the length(%d) of label '%s' exceeds the DNS label size limit", length,
                   label.c_str()),
                0);
        }
        byteAt(message, at + length - 1);
        appendLabel(name, message.substr(at, length), form);
        at += length;
        size += length + 1;
        if (size > MAX_NAME + 1)
            throw BadDataException(
                VS("the length(%zu) of name '%s' exceeds the DNS name size limit", size - 1,
                   name.c_str()),
                0);
    }
    if (pointers == 0) offset = at;
    return name;
}

DnsMessage::DnsMessage(NetBuf reply) : m_reply(std::move(reply)) {
    m_reply.setByteOrder(NetBuf::ByteOrder::big);
    m_id = m_reply.getUint16();
    m_flags = m_reply.getUint16();
    if (!(m_flags & REPLY)) throw DADirException("DNS Header - Not a reply packet", 1);
    const size_t questions = m_reply.getUint16();
    const size_t answers = m_reply.getUint16();
    const size_t authority = m_reply.getUint16();
    const size_t additional = m_reply.getUint16();

    for (size_t i = 0; i < questions; ++i) skipQuestion();
    m_questionsEnd = m_reply.cursor();
    // The records of a truncated message may be cut anywhere.
    if (isTruncated()) return;
    m_answers = readRecords(answers);
    readRecords(authority);
    m_additional = readRecords(additional);
}

std::string DnsMessage::readName() {
    size_t offset = m_reply.cursor();
    std::string name = GetDnsName(m_reply.data(), offset);
    m_reply.setCursor(offset);
    return name;
}

void DnsMessage::skipQuestion() {
    readName();
    m_reply.getUint16();  // type
    m_reply.getUint16();  // class
}

std::vector<DnsMessage::Record> DnsMessage::readRecords(size_t count) {
    std::vector<Record> records;
    while (count-- > 0) {
        Record record;
        record.name = readName();
        record.type = static_cast<DnsType>(m_reply.getUint16());
        const uint16_t dnsClass = m_reply.getUint16();
        m_reply.getUint32();  // time to live
        const size_t size = m_reply.getUint16();
        const size_t end = m_reply.cursor() + size;
        switch (record.type) {
            case DnsType::A:
                if (size != sizeof(in_addr_t)) throwWrongLength(record.name);
                record.value = ipv4ToText(htonl(m_reply.getUint32()));
                break;
            case DnsType::SRV:
                record.priority = m_reply.getUint16();
                record.weight = m_reply.getUint16();
                record.port = m_reply.getUint16();
                record.value = readName();
                break;
            case DnsType::CNAME:
            case DnsType::PTR:
                record.value = readName();
                break;
            default:
                m_reply.getBytes(size);
        }
        if (m_reply.cursor() != end) throwWrongLength(record.name);
        if (dnsClass == CLASS_INTERNET) records.push_back(std::move(record));
    }
    return records;
}

bool DnsMessage::answers(const NetBuf& question) const {
    // A question has no compression pointers, so its bytes can be compared. Ignoring case is safe:
    // no label length, type or class that we send is a letter.
    return m_id == question.getUint16At(0) && m_questionsEnd == question.length() &&
           equalNoCase(m_reply.data().substr(HEADER_SIZE, m_questionsEnd - HEADER_SIZE),
                       question.data().substr(HEADER_SIZE));
}

Hostent DnsMessage::hostent() const {
    Hostent host;
    const auto addAlias = [&host](const std::string& name) {
        if (!listContains(host.aliases, name, Case::exact)) host.aliases.push_back(name);
    };
    for (const Record& record : m_answers) {
        switch (record.type) {
            case DnsType::A:
                addAlias(record.name);
                if (host.name.empty()) host.name = record.name;
                host.addresses.push_back(record.value);
                break;
            case DnsType::CNAME:
                addAlias(record.name);
                host.name = record.value;
                break;
            case DnsType::PTR:
                host.name = record.value;
                break;
            default:
                break;
        }
    }
    std::erase(host.aliases, host.name);
    return host;
}

SrvRecords DnsMessage::srvRecords() const {
    SrvRecords services;
    for (const Record& record : m_answers)
        if (record.type == DnsType::SRV)
            services.push_back({record.value, record.port, record.priority, record.weight, {}});
    for (const Record& record : m_additional) {
        if (record.type != DnsType::A) continue;
        for (SrvRecord& service : services)
            if (service.target == record.name) service.addresses.push_back(record.value);
    }
    return services;
}

}  // namespace zorv
