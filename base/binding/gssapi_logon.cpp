#include "base/binding/gssapi_logon.h"

#include <algorithm>
#include <cstdint>

#include "base/binding/protected_stream.h"
#include "base/foundation/bytes.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/enctypes.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.ldap");

// The security layers of RFC 4752. The server offers a set of them, and the client chooses one.
enum LayerBit : uint8_t { LAYER_NONE = 1, LAYER_SIGN = 2, LAYER_SEAL = 4 };

constexpr struct Level {
    SecurityLayer security;
    const char* name;
    // The protection to request from GSS-API.
    Protection protection;
    // The set of layers that are accepted.
    uint8_t layers;
} LEVELS[] = {
    {SecurityLayer::disabled, "No Security Layer", Protection::none, LAYER_NONE},
    {SecurityLayer::allowed, "Allow Privacy Integrity", Protection::seal,
     LAYER_SEAL | LAYER_SIGN | LAYER_NONE},
    {SecurityLayer::required, "Require Privacy", Protection::seal, LAYER_SEAL},
    {SecurityLayer::signOnly, "Integrity Only", Protection::sign, LAYER_SIGN},
};

const Level& levelOf(SecurityLayer security) {
    return *std::ranges::find(LEVELS, security, &Level::security);
}

// Sends one bind request and returns the server's token. The result code must be `expected`.
std::string exchange(LdapConnection& connection, std::string_view token,
                     std::chrono::nanoseconds timeout, int expected) {
    const Deadline deadline = Deadline::after(timeout);
    connection.setDeadline(deadline);
    LDAP* const handle = connection.handle();
    berval credentials{token.size(), const_cast<char*>(token.data())};
    int id;
    int code = ldap_sasl_bind(handle, nullptr, "GSSAPI", &credentials, nullptr, nullptr, &id);
    LdapMessage answer;
    if (code == LDAP_SUCCESS) answer = connection.receive(id, LDAP_MSG_ALL, deadline, code);

    berval* received = nullptr;
    if (answer) code = ldap_parse_sasl_bind_result(handle, answer.get(), &received, 0);
    const std::unique_ptr<berval, LdapRelease<ber_bvfree>> release(received);
    if (answer && code == LDAP_SUCCESS) {
        const int parsed =
            ldap_parse_result(handle, answer.get(), &code, nullptr, nullptr, nullptr, nullptr, 0);
        if (parsed != LDAP_SUCCESS) code = parsed;
    }
    if (code != expected) {
        // Success too early is a failure as well: the server hasn't authenticated itself yet.
        const std::string text = connection.describe("ldap_sasl_bind", code);
        throw LDAPException(text, code == LDAP_SUCCESS ? LDAP_PROTOCOL_ERROR : code);
    }
    return received ? std::string(received->bv_val, received->bv_len) : "";
}

}  // namespace

uint8_t chooseLayer(SecurityLayer security, uint8_t offered) {
    for (const uint8_t layer : {LAYER_SEAL, LAYER_SIGN, LAYER_NONE})
        if (offered & levelOf(security).layers & layer) return layer;
    return 0;
}

void logonWithGssapi(LdapConnection& connection, krb5_ccache cache, const std::string& service,
                     SecurityLayer security, std::chrono::nanoseconds timeout) {
    const Level& level = levelOf(security);
    auto session = std::make_unique<GssSession>(cache, service, level.protection);
    // GSS-API would look for the ticket by the enctypes of the host's krb5.conf.
    session->setAllowableEtypes(readKrb5EncListFromConf());
    std::string answer;
    GssBuffer token;
    do {
        session->proceed(answer, token);
        answer = exchange(connection, token.view(), timeout, LDAP_SASL_BIND_IN_PROGRESS);
    } while (!session->isEstablished());

    // The offer is one byte with the server's layers, and three with the largest packet it takes.
    session->unwrap(answer, Protection::none, token);
    if (token.view().size() != 4)
        throw LDAPException("the server's offer of security layers is malformed",
                            LDAP_DECODING_ERROR);
    const uint32_t offer = readUint32BE(token.view().data());
    const uint8_t offered = offer >> 24;
    const uint8_t layer = chooseLayer(security, offered);
    if (layer == 0)
        throw LDAPException(VS("There's no appropriate security layer (server has -%d; we need - "
                               "%s.",
                               offered, level.name),
                            LDAP_LOCAL_ERROR);
    uint32_t ownPacket = 0;
    if (layer != LAYER_NONE)
        ownPacket = std::clamp<uint32_t>(Props().getInt(PN::QUORAD_LDAP_SASL_MAXBUFSIZE, 65536),
                                         4096, LARGEST_PACKET);
    char choice[4];
    writeUint32BE(choice, uint32_t{layer} << 24 | ownPacket);
    session->wrap({choice, sizeof choice}, Protection::none, token);
    exchange(connection, token.view(), timeout, LDAP_SUCCESS);
    LOG(logger, DEBUG, "get_my_ssfcap: Rrequest security level %s; we selected %d layer",
        level.name, layer);
    if (layer != LAYER_NONE)
        protectStream(connection, std::move(session),
                      layer == LAYER_SEAL ? Protection::seal : Protection::sign,
                      offer & LARGEST_PACKET);
}

}  // namespace zorv
