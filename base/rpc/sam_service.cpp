#include "base/rpc/sam_service.h"

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/locate/discovery.h"
#include "base/rpc/rpc_error.h"
#include "base/rpc/smb_session.h"

namespace zorv {

namespace {

LogCategory logger("smb.rpc.rpcwrap");
LogCategory traceLogger("net.trace");

constexpr size_t PASSWORD_BLOCK_SIZE = 516, VERIFIER_SIZE = 16;

void checkSize(const char* name, const std::string& block, size_t expected) {
    if (block.size() != expected)
        throwRpcError(VS("RPCParams: %s is the wrong size (expected=%zu) (actual=%zu)", name,
                         expected, block.size()),
                      ntstatus::INVALID_PARAMETER);
}

// Each controller is asked whether it is up, since the change itself is not sent a second time.
std::string findController(std::string_view domain, Deadline deadline) {
    const std::string server = getDCForDomain(
        domain, ServiceType::smb, GETDC_FLAGS_WRITABLE | GETDC_FLAGS_DONT_READ_CACHE, {}, deadline);
    if (server.empty()) {
        LOG(logger, WARN, "Failed to get domain info for %s", std::string(domain).c_str());
        throwRpcError("No suitable SMB servers found.", winerror::NO_LOGON_SERVERS);
    }
    return server;
}

}  // namespace

void SamChgPwdUserParams::checkSizes() const {
    checkSize("ntNewPassword", ntNewPassword, PASSWORD_BLOCK_SIZE);
    checkSize("ntVerifier", ntVerifier, VERIFIER_SIZE);
    if (lmNewPassword.empty()) return;
    checkSize("lmNewPassword", lmNewPassword, PASSWORD_BLOCK_SIZE);
    checkSize("lmVerifier", lmVerifier, VERIFIER_SIZE);
}

uint32_t SamChangePasswordUser(const SamChgPwdUserParams& change, std::string_view domain,
                               Deadline deadline) {
    change.checkSizes();
    // An empty domain must not default to the joined domain, which may have another account of that
    // name.
    if (domain.empty())
        throwRpcError("Missing domain while getting writable DC", winerror::INVALID_PARAMETER);
    const std::string server = findController(domain, deadline);
    SamSession session(RPCParams::initFromAgent(server, domain), deadline);
    const uint32_t status = session.sam().changePasswordUser(server, change);
    LOG(traceLogger, TRACE, "O:SamChangePasswordUser ntStatus=0x%x", status);
    return status;
}

}  // namespace zorv
