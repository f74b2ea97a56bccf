// A conversation with a Kerberos service over GSS-API: first the tokens by which both sides prove
// who they are, then messages that nobody else can change or read.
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

// Memory of the GSS library.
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

// How tokens are laid out. DCE/RPC has a third token while the context is set up, and keeps a
// message apart from what protects it.
enum class GssStyle { plain, dce };

// All operations throw KerberosException. A session belongs to one thread at a time.
class GssSession final {
public:
    // Acts as the owner of `cache`, which must hold the ticket for `service`: GSS-API works in
    // Kerberos contexts of its own, which find no controllers.
    GssSession(krb5_ccache cache, const std::string& service, Protection protection,
               GssStyle style = GssStyle::plain);

    // Uses only tickets of these enctypes, whatever krb5.conf says. Call it before `proceed`; an
    // empty list lifts the restriction.
    void setAllowableEtypes(std::vector<krb5_enctype> enctypes);

    // Takes the service's last token, none at first, and gives the one to send next. That may be
    // empty at the end. Throws also when the service has not proved who it is, or has not granted
    // the protection that was asked for.
    void proceed(std::string_view received, GssBuffer& send);
    bool isEstablished() const { return m_isEstablished; }

    // The key that both sides have agreed on: the service's subkey if it sent one.
    Shredder getCryptoKey() const;

    // What is received must be the next message of the service: one that is repeated, or follows a
    // lost one, is refused like one that was changed. With `Protection::seal` it must be sealed.
    void wrap(std::string_view clear, Protection protection, GssBuffer& packet) const;
    void unwrap(std::string_view packet, Protection protection, GssBuffer& clear) const;
    // How much fits into a packet of that size.
    size_t capacityOf(size_t packetSize, Protection protection) const;

    // Signs a message that travels in the clear, and checks such a signature.
    std::string getMIC(std::string_view message) const;
    void verifyMIC(std::string_view message, std::string_view mic) const;

    // For `GssStyle::dce`: encrypts a message where it stands and returns the header that goes with
    // it, and the reverse.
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
