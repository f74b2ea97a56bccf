/*
 * Runs the initiator's side of a Kerberos security context and reports GSS failures as
 * KerberosException. The constructor imports the service's name and the credential, proceed
 * exchanges tokens until the context is established, and only then can the other methods protect
 * messages. Received messages are held to more than the library's error status: one out of order
 * is refused too, as is a merely signed one where sealing is required. The message methods are
 * const, yet they advance sequence numbers inside the context, so messages must be unwrapped in
 * the order in which they were protected.
 */
#include "base/binding/gss_session.h"

#include <gssapi/gssapi_ext.h>

#include <iterator>

#include "base/foundation/exception.h"

namespace zorv {

namespace {

// Borrows the bytes, which must outlive the GSS call. The cast is needed because the C structure
// has no const pointer.
gss_buffer_desc bufferOf(std::string_view bytes) {
    return {bytes.size(), const_cast<char*>(bytes.data())};
}

std::string statusText(OM_uint32 status, int type) {
    std::string text;
    OM_uint32 minor = 0, more = 0;
    // One status can have several messages, and the library keeps its place among them in more. If
    // it can't describe the status, the text gathered so far is used, so that reporting an error
    // raises no other.
    do {
        GssBuffer line;
        if (GSS_ERROR(gss_display_status(&minor, status, type, GSS_C_NO_OID, &more, line.out())))
            break;
        if (!text.empty()) text += ' ';
        text += line.view();
    } while (more);
    return text;
}

// Throws when `major` is an error. `minor` is a reference, because the call that gives `major` sets
// it.
void check(OM_uint32 major, const OM_uint32& minor) {
    if (!GSS_ERROR(major)) return;
    // The minor status carries the Kerberos error code, which callers compare with e.rc(). Those
    // codes are negative, so the cast matters: 2529638936 becomes -1765328360, which is
    // KRB5KDC_ERR_PREAUTH_FAILED.
    throw KerberosException("GSSAPI Error: " + statusText(major, GSS_C_GSS_CODE) + " (" +
                                statusText(minor, GSS_C_MECH_CODE) + ")",
                            static_cast<int>(minor));
}

// Also throws for a repeated or reordered message, which GSS-API only notes in its status.
void checkReceived(OM_uint32 major, const OM_uint32& minor) {
    check(major, minor);
    if (major != GSS_S_COMPLETE)
        throw KerberosException("GSSAPI Error: " + statusText(major, GSS_C_GSS_CODE),
                                KRB5KRB_AP_ERR_BADORDER);
}

void requireSealed(bool isSealed) {
    if (!isSealed)
        throw KerberosException("GSSAPI Error: A message that must be sealed was only signed",
                                KRB5KRB_AP_ERR_MODIFIED);
}

OM_uint32 flagsFor(Protection protection, GssStyle style) {
    // Replay and sequence detection make the library note repeated and reordered messages, which
    // checkReceived relies on. Sealing asks for integrity as well.
    OM_uint32 flags = GSS_C_MUTUAL_FLAG | GSS_C_REPLAY_FLAG | GSS_C_SEQUENCE_FLAG;
    if (protection != Protection::none) flags |= GSS_C_INTEG_FLAG;
    if (protection == Protection::seal) flags |= GSS_C_CONF_FLAG;
    if (style == GssStyle::dce) flags |= GSS_C_DCE_STYLE;
    return flags;
}

}  // namespace

GssSession::GssSession(krb5_ccache cache, const std::string& service, Protection protection,
                       GssStyle style)
    : m_flags(flagsFor(protection, style)) {
    OM_uint32 minor = 0;
    gss_buffer_desc text = bufferOf(service);
    gss_name_t name = nullptr;
    check(gss_import_name(&minor, &text, GSS_KRB5_NT_PRINCIPAL_NAME, &name), minor);
    m_service.reset(name);
    gss_cred_id_t credential = nullptr;
    check(gss_krb5_import_cred(&minor, cache, nullptr, nullptr, &credential), minor);
    m_credential.reset(credential);
    // Without this option the library always asks for sealing, and the controller then fails to
    // sign its DCE/RPC responses.
    if (style == GssStyle::dce)
        check(
            gss_set_cred_option(&minor, &credential, GSS_KRB5_CRED_NO_CI_FLAGS_X, GSS_C_NO_BUFFER),
            minor);
}

void GssSession::setAllowableEtypes(std::vector<krb5_enctype> enctypes) {
    OM_uint32 minor = 0;
    check(gss_krb5_set_allowable_enctypes(&minor, m_credential.get(),
                                          static_cast<OM_uint32>(enctypes.size()),
                                          enctypes.empty() ? nullptr : enctypes.data()),
          minor);
}

void GssSession::proceed(std::string_view received, GssBuffer& send) {
    OM_uint32 minor = 0, granted = 0;
    gss_buffer_desc token = bufferOf(received);
    // The library may create, replace or delete the context, so ownership is given up for the
    // call. It is taken back before the check, so that a half-built context is freed if the check
    // throws.
    gss_ctx_id_t context = m_context.release();
    const OM_uint32 major = gss_init_sec_context(
        &minor, m_credential.get(), &context, m_service.get(), GSS_C_NO_OID, m_flags, 0,
        GSS_C_NO_CHANNEL_BINDINGS, &token, nullptr, send.out(), &granted, nullptr);
    m_context.reset(context);
    check(major, minor);
    // The service still has to answer the token in send.
    if (major != GSS_S_COMPLETE) return;
    // The library can succeed while granting less than was asked. With sealing, m_flags is 62 in
    // the plain style; if confidentiality (16) is missing, the masked value is 46 and the session
    // is refused.
    if ((granted & m_flags) != m_flags)
        throw KerberosException("GSSAPI Error: The protection that was asked for is not granted",
                                KRB5KRB_AP_ERR_METHOD);
    m_isEstablished = true;
    // An established session no longer needs the tickets.
    m_credential.reset();
}

Shredder GssSession::getCryptoKey() const {
    OM_uint32 minor = 0;
    gss_buffer_set_t found = nullptr;
    check(
        gss_inquire_sec_context_by_oid(&minor, m_context.get(), GSS_C_INQ_SSPI_SESSION_KEY, &found),
        minor);
    // Takes ownership at once, so that the set is released even if copying the key throws.
    const Owned<gss_buffer_set_t, gss_release_buffer_set> release(found);
    const gss_buffer_desc& bytes = found->elements[0];
    Shredder key(std::string_view(static_cast<const char*>(bytes.value), bytes.length));
    // Wipes the library's copy of the key before its memory is released.
    explicit_bzero(bytes.value, bytes.length);
    return key;
}

void GssSession::wrap(std::string_view clear, Protection protection, GssBuffer& packet) const {
    OM_uint32 minor = 0;
    gss_buffer_desc input = bufferOf(clear);
    // Anything but seal gives a packet that is signed and readable, even Protection::none. The
    // exchange about security layers in logonWithGssapi uses that.
    check(gss_wrap(&minor, m_context.get(), protection == Protection::seal, GSS_C_QOP_DEFAULT,
                   &input, nullptr, packet.out()),
          minor);
}

void GssSession::unwrap(std::string_view packet, Protection protection, GssBuffer& clear) const {
    OM_uint32 minor = 0;
    gss_buffer_desc input = bufferOf(packet);
    int isSealed = 0;
    checkReceived(gss_unwrap(&minor, m_context.get(), &input, clear.out(), &isSealed, nullptr),
                  minor);
    // The output buffer is already filled when this throws, so the caller must not use it then.
    if (protection == Protection::seal) requireSealed(isSealed);
}

size_t GssSession::capacityOf(size_t packetSize, Protection protection) const {
    OM_uint32 minor = 0, capacity = 0;
    // The protection must be the one that wrap will get, because sealing and signing add different
    // amounts to a message.
    check(gss_wrap_size_limit(&minor, m_context.get(), protection == Protection::seal,
                              GSS_C_QOP_DEFAULT, static_cast<OM_uint32>(packetSize), &capacity),
          minor);
    return capacity;
}

std::string GssSession::getMIC(std::string_view message) const {
    OM_uint32 minor = 0;
    gss_buffer_desc input = bufferOf(message);
    GssBuffer mic;
    check(gss_get_mic(&minor, m_context.get(), GSS_C_QOP_DEFAULT, &input, mic.out()), minor);
    // Copies the signature, since the buffer frees the library's memory on return.
    return std::string(mic.view());
}

void GssSession::verifyMIC(std::string_view message, std::string_view mic) const {
    OM_uint32 minor = 0;
    gss_buffer_desc input = bufferOf(message), token = bufferOf(mic);
    // A signature can be checked once: a second check counts as a repeated message and throws.
    checkReceived(gss_verify_mic(&minor, m_context.get(), &input, &token, nullptr), minor);
}

std::string GssSession::sealInPlace(std::span<char> message) const {
    OM_uint32 minor = 0;
    gss_iov_buffer_desc parts[] = {{GSS_IOV_BUFFER_TYPE_HEADER, {}},
                                   {GSS_IOV_BUFFER_TYPE_DATA, {message.size(), message.data()}}};
    // The first call only computes the header's length; the second encrypts the data and writes
    // the header into the string sized for it. There is no part for padding or a trailer, so
    // everything that sealing adds must fit into the header, as the DCE style provides.
    check(gss_wrap_iov_length(&minor, m_context.get(), true, GSS_C_QOP_DEFAULT, nullptr, parts,
                              std::size(parts)),
          minor);
    std::string header(parts[0].buffer.length, '\0');
    parts[0].buffer.value = header.data();
    check(gss_wrap_iov(&minor, m_context.get(), true, GSS_C_QOP_DEFAULT, nullptr, parts,
                       std::size(parts)),
          minor);
    return header;
}

// The header is a copy because the library gets a writable pointer to it.
void GssSession::unsealInPlace(std::span<char> message, std::string header) const {
    OM_uint32 minor = 0;
    gss_iov_buffer_desc parts[] = {{GSS_IOV_BUFFER_TYPE_HEADER, {header.size(), header.data()}},
                                   {GSS_IOV_BUFFER_TYPE_DATA, {message.size(), message.data()}}};
    int isSealed = 0;
    checkReceived(
        gss_unwrap_iov(&minor, m_context.get(), &isSealed, nullptr, parts, std::size(parts)),
        minor);
    // By now the message has been changed in place, so its content must be dropped if this throws.
    requireSealed(isSealed);
}

}  // namespace zorv
