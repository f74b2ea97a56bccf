// Security providers. A provider takes part in the bind of one RPC client, then protects each
// request and verifies each response, all in their order.
//
// A protected PDU is the header, the stub, zeros up to a multiple of 8, the trailer and a token.
// Providers throw RPCException, and what their mechanism throws; none can be used after that.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/rpc/pdu.h"

namespace zorv {

enum class AuthType : uint8_t { none = 0, spnego = 9, ntlm = 10, kerberos = 16, schannel = 68 };
enum class AuthLevel : uint8_t { integrity = 5, privacy = 6 };

// The level that a configuration key names: `integrity` for 5, `otherwise` when it isn't set.
AuthLevel configuredAuthLevel(std::string_view key, AuthLevel otherwise = AuthLevel::privacy);

// The next PDU of a bind: `bind`, `alterContext`, or `auth3`, which is the last and has no answer.
struct BindStep {
    PduType type;
    std::string verifier{};
};

// This class itself is the provider that authenticates nothing.
class RpcSec {
public:
    RpcSec() = default;
    RpcSec(const RpcSec&) = delete;
    RpcSec& operator=(const RpcSec&) = delete;
    virtual ~RpcSec() = default;

    AuthType authType() const { return m_type; }
    const char* name() const;

    // Takes the verifier of the server's last answer, none at first. Returns nothing when the bind
    // is complete.
    std::optional<BindStep> initBindContext(std::string_view verifier);

    // By how many bytes `encode` makes a request grow, at most.
    size_t overhead() const;
    void encode(std::string& request);
    // Verifies and decrypts a response where it stands, and returns its stub. `authLength` is from
    // its header.
    std::string_view decode(std::string& response, size_t authLength);

protected:
    // The sizes that a token can have.
    struct TokenSizes {
        size_t least;
        size_t most;
    };

    RpcSec(AuthType type, AuthLevel level) : m_type(type), m_level(level) {}

    bool isSealing() const { return m_level == AuthLevel::privacy; }
    // The step that sends this token.
    BindStep makeStep(PduType type, std::string_view token) const;
    // Checks the trailer of the server's verifier in a bind, and returns the token behind it.
    std::string_view processAuthHeader(std::string_view verifier) const;

private:
    // The first step, and the one that follows each answer of the server.
    virtual BindStep startBind() { return {PduType::bind}; }
    virtual std::optional<BindStep> continueBind(std::string_view /*verifier*/) {
        return std::nullopt;
    }

    virtual TokenSizes tokenSizes() const { return {}; }
    // `pdu` reaches to the end of the trailer, and `stub` is the stub in it with its padding. The
    // header gives the largest size for the token that `protect` returns.
    virtual std::string protect(std::string_view /*pdu*/, std::span<char> /*stub*/) { return {}; }
    virtual void verify(std::string_view /*pdu*/, std::span<char> /*stub*/,
                        std::string_view /*token*/) {}

    std::string makeTrailer(size_t padLength) const;
    // Returns the length of the padding.
    size_t checkTrailer(std::string_view trailer, size_t stubSize) const;

    const AuthType m_type = AuthType::none;
    const AuthLevel m_level = AuthLevel::privacy;
    enum class BindState { idle, running, ended } m_bindState = BindState::idle;
};

}  // namespace zorv
