#include "base/binding/gss_session.h"

#include "base/foundation/exception.h"

namespace zorv {

namespace {

gss_buffer_desc bufferOf(std::string_view bytes) {
    return {bytes.size(), const_cast<char*>(bytes.data())};
}

std::string statusText(OM_uint32 status, int type) {
    std::string text;
    OM_uint32 minor = 0, more = 0;
    do {
        GssBuffer line;
        if (GSS_ERROR(gss_display_status(&minor, status, type, GSS_C_NO_OID, &more, line.out())))
            break;
        if (!text.empty()) text += ' ';
        text += line.view();
    } while (more);
    return text;
}

// `minor` is set by the call whose result is `major`.
void check(OM_uint32 major, const OM_uint32& minor) {
    if (!GSS_ERROR(major)) return;
    throw KerberosException("GSSAPI Error: " + statusText(major, GSS_C_GSS_CODE) + " (" +
                                statusText(minor, GSS_C_MECH_CODE) + ")",
                            static_cast<int>(minor));
}

OM_uint32 flagsFor(Protection protection) {
    OM_uint32 flags = GSS_C_MUTUAL_FLAG | GSS_C_REPLAY_FLAG | GSS_C_SEQUENCE_FLAG;
    if (protection != Protection::none) flags |= GSS_C_INTEG_FLAG;
    if (protection == Protection::seal) flags |= GSS_C_CONF_FLAG;
    return flags;
}

}  // namespace

GssSession::GssSession(krb5_ccache cache, const std::string& service, Protection protection)
    : m_flags(flagsFor(protection)) {
    OM_uint32 minor = 0;
    gss_buffer_desc text = bufferOf(service);
    gss_name_t name = nullptr;
    check(gss_import_name(&minor, &text, GSS_KRB5_NT_PRINCIPAL_NAME, &name), minor);
    m_service.reset(name);
    gss_cred_id_t credential = nullptr;
    check(gss_krb5_import_cred(&minor, cache, nullptr, nullptr, &credential), minor);
    m_credential.reset(credential);
}

void GssSession::proceed(std::string_view received, GssBuffer& send) {
    OM_uint32 minor = 0;
    gss_buffer_desc token = bufferOf(received);
    gss_ctx_id_t context = m_context.release();
    const OM_uint32 major = gss_init_sec_context(
        &minor, m_credential.get(), &context, m_service.get(), GSS_C_NO_OID, m_flags, 0,
        GSS_C_NO_CHANNEL_BINDINGS, &token, nullptr, send.out(), nullptr, nullptr);
    m_context.reset(context);
    check(major, minor);
    m_isEstablished = major == GSS_S_COMPLETE;
    // The session outlives the tickets.
    if (m_isEstablished) m_credential.reset();
}

void GssSession::wrap(std::string_view clear, Protection protection, GssBuffer& packet) const {
    OM_uint32 minor = 0;
    gss_buffer_desc input = bufferOf(clear);
    check(gss_wrap(&minor, m_context.get(), protection == Protection::seal, GSS_C_QOP_DEFAULT,
                   &input, nullptr, packet.out()),
          minor);
}

void GssSession::unwrap(std::string_view packet, GssBuffer& clear) const {
    OM_uint32 minor = 0;
    gss_buffer_desc input = bufferOf(packet);
    check(gss_unwrap(&minor, m_context.get(), &input, clear.out(), nullptr, nullptr), minor);
}

size_t GssSession::capacityOf(size_t packetSize, Protection protection) const {
    OM_uint32 minor = 0, capacity = 0;
    check(gss_wrap_size_limit(&minor, m_context.get(), protection == Protection::seal,
                              GSS_C_QOP_DEFAULT, static_cast<OM_uint32>(packetSize), &capacity),
          minor);
    return capacity;
}

}  // namespace zorv
