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

// Reads the level from the configuration key `key`. The value 5 means `integrity`, and `otherwise`
// is the default.
AuthLevel configuredAuthLevel(std::string_view key, AuthLevel otherwise = AuthLevel::privacy);

// The next PDU of a bind: `bind`, `alterContext`, or `auth3`, which is the last and has no answer.
struct BindStep {
    PduType type;
    std::string verifier{};
};

// The base class of all providers. Used by itself, it authenticates and protects nothing.
class RpcSec {
public:
    RpcSec() = default;
    RpcSec(const RpcSec&) = delete;
    RpcSec& operator=(const RpcSec&) = delete;
    virtual ~RpcSec() = default;

    AuthType authType() const { return m_type; }
    const char* name() const;

    // Returns the next step of the bind, or nothing when the bind is complete. `verifier` comes
    // from the server's last answer, and is empty in the first step.
    std::optional<BindStep> initBindContext(std::string_view verifier);

    // The most bytes that `encode` adds to a request.
    size_t overhead() const;
    void encode(std::string& request);
    // Verifies and decrypts a response in place, and returns its stub. `authLength` comes from the
    // response's header.
    std::string_view decode(std::string& response, size_t authLength);

protected:
    // The sizes that a token can have.
    struct TokenSizes {
        size_t least;
        size_t most;
    };

    RpcSec(AuthType type, AuthLevel level) : m_type(type), m_level(level) {}

    bool isSealing() const { return m_level == AuthLevel::privacy; }
    // Returns a bind step whose verifier carries `token`.
    BindStep makeStep(PduType type, std::string_view token) const;
    // Checks the trailer of the server's verifier in a bind, and returns the token behind it.
    std::string_view processAuthHeader(std::string_view verifier) const;

private:
    // Return the first step of the bind, and the step that follows each answer of the server.
    virtual BindStep startBind() { return {PduType::bind}; }
    virtual std::optional<BindStep> continueBind(std::string_view /*verifier*/) {
        return std::nullopt;
    }

    virtual TokenSizes tokenSizes() const { return {}; }
    // `protect` signs or seals a request and returns its token; `verify` checks a response. `pdu`
    // reaches to the end of the trailer, and `stub` is the padded stub inside it. The header gives
    // the largest size for the token that `protect` returns.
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
