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

// One question of the Internet class, ready to be sent, with an id that can't be guessed. Throws
// BadDataException when `name` or one of its labels is too long.
NetBuf encodeDnsQuestion(std::string_view name, DnsType type, bool recurse);

// How the characters of a label come out: as they are, or as `dig` shows them, with a backslash in
// front of dots and backslashes and "\DDD" for blanks and control characters.
enum class LabelText : bool { plain, escaped };

// Reads the name at `offset` of a message, which moves behind it, and follows its pointers. Throws
// NetBufException when the name runs out of the message, and BadDataException when it is none.
std::string GetDnsName(std::string_view message, size_t& offset,
                       LabelText form = LabelText::escaped);

// A server's answer.
class DnsMessage final {
public:
    // Throws NetBufException, BadDataException, or DADirException when it is no reply.
    explicit DnsMessage(NetBuf reply);

    uint16_t id() const { return m_id; }
    int responseCode() const { return m_flags & 0xF; }
    // The records don't fit into a datagram; this message has none.
    bool isTruncated() const { return m_flags & TRUNCATED; }
    // Whether the id and the question are those of `question`.
    bool answers(const NetBuf& question) const;

    // The name at the end of a chain of aliases, those on the way, and the addresses. For a
    // question about an address its name.
    Hostent hostent() const;
    // The service records, with the addresses that came with them.
    SrvRecords srvRecords() const;

private:
    enum Flags : uint16_t { REPLY = 0x8000, TRUNCATED = 0x0200 };

    struct Record {
        std::string name;
        DnsType type;
        // The name or the dotted address that it holds; the other numbers are those of a service.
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
