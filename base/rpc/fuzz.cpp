// The readers of what RPC servers send. The first byte of an input chooses a reader of stubs, or a
// security provider; for that the rest is the PDUs of a bind and a call, one behind the other.

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "base/foundation/bytes.h"
#include "base/rpc/netlogon_stubs.h"
#include "base/rpc/rpc_client.h"
#include "base/rpc/rpc_sec_channel.h"
#include "base/rpc/rpc_sec_ntlm.h"
#include "base/rpc/test_transport.h"

using namespace zorv;

namespace {

std::deque<std::string> splitPdus(std::string_view bytes) {
    constexpr size_t HEADER_SIZE = 16, FRAG_LENGTH_AT = 8;
    std::deque<std::string> pdus;
    while (bytes.size() >= HEADER_SIZE) {
        const size_t size = std::max<size_t>(readUint16LE(&bytes[FRAG_LENGTH_AT]), 1);
        bytes.remove_prefix(pdus.emplace_back(bytes.substr(0, size)).size());
    }
    return pdus;
}

void call(std::unique_ptr<RpcSec> provider, std::string_view answers) {
    RPCClient client(std::make_unique<ScriptedTransport>(splitPdus(answers)), std::move(provider));
    client.bindEndPoint("NETLOGON");
    client.transaction(0, "request");
    // Nobody without the key can make a response that passes.
    if (client.authType() != AuthType::none) abort();
}

void read(char reader, std::string_view input) {
    const Shredder key(16, 'k');
    switch (reader) {
        case 'k':
            return void(readUserSessionKey(input));
        case 'g':
            return void(readGenericValidation(input, LogonCall::samLogonEx, "Kerberos"));
        case 'd':
            return void(readDomainControllerInfo(input));
        case 't':
            return void(readDomainTrusts(input));
        case 'n':
            return call(std::make_unique<RpcSecNtlm>(NtlmIdentity{.user = "a", .ntHash = key}),
                        input);
        case 's':
            return call(std::make_unique<RpcSecChannel>("CORP", "A", key, AuthLevel::privacy),
                        input);
        default:
            return call(std::make_unique<RpcSec>(), input);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    try {
        read(input.front(), input.substr(1));
    } catch (const RPCException& e) {
        // Callers would take that for success.
        if (e.rc() == 0) abort();
    } catch (const ZORVException&) {
    }
    return 0;
}
