#include "base/binding/protected_stream.h"

#include <lber.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>

#include "base/foundation/bytes.h"
#include "base/foundation/exception.h"

namespace zorv {

namespace {

constexpr size_t LENGTH_SIZE = 4;

class ProtectedStream final {
public:
    ProtectedStream(LdapConnection& connection, std::unique_ptr<GssSession> session,
                    Protection protection, size_t capacity)
        : m_connection(connection),
          m_session(std::move(session)),
          m_protection(protection),
          m_capacity(capacity) {}

    // The callbacks that the LDAP library calls.
    static Sockbuf_IO functions;

private:
    static ProtectedStream& self(Sockbuf_IO_Desc* layer) {
        return *static_cast<ProtectedStream*>(layer->sbiod_pvt);
    }
    static int setup(Sockbuf_IO_Desc* layer, void* stream) {
        layer->sbiod_pvt = stream;
        return 0;
    }
    static int remove(Sockbuf_IO_Desc* layer) {
        delete &self(layer);
        return 0;
    }
    static int close(Sockbuf_IO_Desc*) { return 0; }
    static int control(Sockbuf_IO_Desc* layer, int option, void* argument) {
        if (option == LBER_SB_OPT_DATA_READY && !self(layer).m_unread.empty()) return 1;
        return LBER_SBIOD_CTRL_NEXT(layer, option, argument);
    }
    static ber_slen_t read(Sockbuf_IO_Desc* layer, void* to, ber_len_t size) {
        ProtectedStream& stream = self(layer);
        return stream.guard([&] { return stream.receive(layer, static_cast<char*>(to), size); });
    }
    static ber_slen_t write(Sockbuf_IO_Desc* layer, void* from, ber_len_t size) {
        ProtectedStream& stream = self(layer);
        return stream.guard([&] {
            return stream.transmit(layer, {static_cast<const char*>(from), size});
        });
    }
    // Turns an exception into an I/O error, since nothing may be thrown through the library.
    template <class Transfer>
    ber_slen_t guard(const Transfer& transfer) {
        try {
            return transfer();
        } catch (const std::exception& e) {
            m_connection.setProblem(e.what());
            errno = EIO;
            return -1;
        }
    }

    ber_slen_t receive(Sockbuf_IO_Desc* layer, char* to, size_t size) {
        while (m_unread.empty()) {
            const ber_slen_t received = LBER_SBIOD_READ_NEXT(layer, m_packet.data() + m_received,
                                                             m_packet.size() - m_received);
            if (received <= 0) return received;
            m_received += static_cast<size_t>(received);
            if (m_received == m_packet.size()) takePacket();
        }
        const size_t taken = std::min(size, m_unread.size());
        memcpy(to, m_unread.data(), taken);
        m_unread.remove_prefix(taken);
        return static_cast<ber_slen_t>(taken);
    }

    // Called when the length of a packet has arrived, and again when all of the packet has.
    void takePacket() {
        if (m_packet.size() == LENGTH_SIZE) {
            const size_t length = readUint32BE(m_packet.data());
            if (length == 0 || length > LARGEST_PACKET)
                throw BadDataException("the server sent a packet of " + std::to_string(length) +
                                       " bytes");
            m_packet.resize(LENGTH_SIZE + length);
            return;
        }
        m_session->unwrap(std::string_view(m_packet).substr(LENGTH_SIZE), m_protection, m_clear);
        m_unread = m_clear.view();
        m_packet.resize(LENGTH_SIZE);
        m_received = 0;
    }

    ber_slen_t transmit(Sockbuf_IO_Desc* layer, std::string_view text) {
        text = text.substr(0, m_capacity);
        GssBuffer wrapped;
        m_session->wrap(text, m_protection, wrapped);
        std::string packet(LENGTH_SIZE, '\0');
        writeUint32BE(packet.data(), static_cast<uint32_t>(wrapped.view().size()));
        packet += wrapped.view();
        for (size_t sent = 0; sent < packet.size();) {
            const ber_slen_t written =
                LBER_SBIOD_WRITE_NEXT(layer, packet.data() + sent, packet.size() - sent);
            if (written <= 0) return written;
            sent += static_cast<size_t>(written);
        }
        return static_cast<ber_slen_t>(text.size());
    }

    LdapConnection& m_connection;
    const std::unique_ptr<GssSession> m_session;
    const Protection m_protection;
    // The most bytes of clear text that one outgoing packet can hold.
    const size_t m_capacity;

    std::string m_packet = std::string(LENGTH_SIZE, '\0');
    size_t m_received = 0;
    GssBuffer m_clear;
    std::string_view m_unread;
};

Sockbuf_IO ProtectedStream::functions{setup, remove, control, read, write, close};

}  // namespace

void protectStream(LdapConnection& connection, std::unique_ptr<GssSession> session,
                   Protection protection, size_t serverPacket) {
    const size_t capacity = session->capacityOf(serverPacket, protection);
    if (capacity == 0)
        throw LDAPException("the server takes no protected packets", LDAP_LOCAL_ERROR);
    auto stream =
        std::make_unique<ProtectedStream>(connection, std::move(session), protection, capacity);
    Sockbuf* buffer = nullptr;
    ldap_get_option(connection.handle(), LDAP_OPT_SOCKBUF, &buffer);
    ber_sockbuf_add_io(buffer, &ProtectedStream::functions, LBER_SBIOD_LEVEL_APPLICATION,
                       stream.release());
}

}  // namespace zorv
