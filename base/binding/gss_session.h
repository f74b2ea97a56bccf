// A GSS-API security context with a Kerberos service, as its initiator. Both sides first exchange
// tokens to authenticate each other, and can then sign or seal messages.
#pragma once

#include <gssapi/gssapi_krb5.h>

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/foundation/shredder.h"

namespace zorv {

enum class Protection { none, sign, seal };

// Owns a buffer that the GSS library allocates.
class GssBuffer final {
public:
    GssBuffer() = default;
    GssBuffer(const GssBuffer&) = delete;
    GssBuffer& operator=(const GssBuffer&) = delete;
    ~GssBuffer() { reset(); }

    std::string_view view() const {
        return {static_cast<const char*>(m_buffer.value), m_buffer.length};
    }
    gss_buffer_t out() {
        reset();
        return &m_buffer;
    }

private:
    void reset() {
        OM_uint32 minor;
        gss_release_buffer(&minor, &m_buffer);
    }

    gss_buffer_desc m_buffer{};
};

// The layout of tokens. The DCE style of RPC has a third token while the context is set up, and
// keeps a message apart from its security header.
enum class GssStyle { plain, dce };

// All operations throw KerberosException. A session belongs to one thread at a time.
class GssSession final {
public:
    // Authenticates as the owner of `cache`, which must already hold the ticket for `service`:
    // GSS-API uses Kerberos contexts of its own, which lack our KDC locator.
    GssSession(krb5_ccache cache, const std::string& service, Protection protection,
               GssStyle style = GssStyle::plain);

    // Uses only tickets of these enctypes, whatever krb5.conf says. Call it before `proceed`; an
    // empty list lifts the restriction.
    void setAllowableEtypes(std::vector<krb5_enctype> enctypes);

    // Takes the service's last token in `received` (empty at first), and puts the next token into
    // `send`, which may be empty at the end. Also throws when the service has not authenticated
    // itself, or has not granted the requested protection.
    void proceed(std::string_view received, GssBuffer& send);
    bool isEstablished() const { return m_isEstablished; }

    // The session key: the service's subkey, if it sent one.
    Shredder getCryptoKey() const;

    // These protect a message and check a received one. `unwrap` accepts only the service's next
    // message: it refuses one that was changed, is repeated, or follows a lost one. With
    // `Protection::seal` it also refuses a message that is only signed.
    void wrap(std::string_view clear, Protection protection, GssBuffer& packet) const;
    void unwrap(std::string_view packet, Protection protection, GssBuffer& clear) const;
    // How many bytes of clear text fit into a wrapped packet of `packetSize` bytes.
    size_t capacityOf(size_t packetSize, Protection protection) const;

    // Signs a message that travels in the clear, and checks such a signature.
    std::string getMIC(std::string_view message) const;
    void verifyMIC(std::string_view message, std::string_view mic) const;

    // For `GssStyle::dce`: `sealInPlace` encrypts `message` in place and returns its security
    // header; `unsealInPlace` decrypts it with that header.
    std::string sealInPlace(std::span<char> message) const;
    void unsealInPlace(std::span<char> message, std::string header) const;

private:
    template <class Handle, auto release>
    struct Release {
        using pointer = Handle;
        void operator()(Handle handle) const {
            OM_uint32 minor;
            release(&minor, &handle);
        }
    };
    static OM_uint32 deleteContext(OM_uint32* minor, gss_ctx_id_t* context) {
        return gss_delete_sec_context(minor, context, nullptr);
    }
    template <class Handle, auto release>
    using Owned = std::unique_ptr<std::remove_pointer_t<Handle>, Release<Handle, release>>;

    Owned<gss_name_t, gss_release_name> m_service;
    Owned<gss_cred_id_t, gss_release_cred> m_credential;
    Owned<gss_ctx_id_t, deleteContext> m_context;
    const OM_uint32 m_flags;
    bool m_isEstablished = false;
};

}  // namespace zorv
