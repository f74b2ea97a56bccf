// DNS messages, RFC 1035.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/dns/records.h"
#include "base/system/netbuf.h"

namespace zorv {

enum class DnsType : uint16_t { A = 1, CNAME = 5, PTR = 12, SRV = 33 };

// Encodes a query with one question of the Internet class and a random id. Throws BadDataException
// when `name` or one of its labels is too long.
NetBuf encodeDnsQuestion(std::string_view name, DnsType type, bool recurse);

// How the characters of a label are returned: as they are, or escaped as `dig` shows them, with a
// backslash before dots and backslashes, and "\DDD" for blanks and control characters.
enum class LabelText : bool { plain, escaped };

// Reads the name at `offset` of `message`, following compression pointers, and moves `offset`
// behind it. Throws NetBufException when the name runs past the end of the message, and
// BadDataException when it is malformed.
std::string GetDnsName(std::string_view message, size_t& offset,
                       LabelText form = LabelText::escaped);

// A parsed reply of a DNS server.
class DnsMessage final {
public:
    // Throws NetBufException or BadDataException when the message is malformed, and DADirException
    // when it is no reply.
    explicit DnsMessage(NetBuf reply);

    uint16_t id() const { return m_id; }
    int responseCode() const { return m_flags & 0xF; }
    // Whether the answer didn't fit into a datagram. No records are read from such a message.
    bool isTruncated() const { return m_flags & TRUNCATED; }
    // Whether this is the reply to `question`: it has the same id and the same question.
    bool answers(const NetBuf& question) const;

    // The host that the answer describes: the name at the end of the CNAME chain, the aliases on
    // the way, and the addresses. For a PTR question it has only the name.
    Hostent hostent() const;
    // The SRV records, each with the addresses that the additional section has for its target.
    SrvRecords srvRecords() const;

private:
    enum Flags : uint16_t { REPLY = 0x8000, TRUNCATED = 0x0200 };

    struct Record {
        std::string name;
        DnsType type;
        // The name or the dotted address in the record's data. The numbers below are for SRV
        // records.
        std::string value;
        uint16_t priority = 0;
        uint16_t weight = 0;
        uint16_t port = 0;
    };

    void skipQuestion();
    std::vector<Record> readRecords(size_t count);
    std::string readName();

    NetBuf m_reply;
    uint16_t m_id;
    uint16_t m_flags;
    size_t m_questionsEnd = 0;
    std::vector<Record> m_answers;
    std::vector<Record> m_additional;
};

}  // namespace zorv
