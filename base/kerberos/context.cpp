#include "base/kerberos/context.h"

#include <mutex>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/error_status.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/profile.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.wrap");
LogCategory traceLogger("krb5.trace");

// Where to cut the library's messages about the key that it makes from a user's password. The rest
// of these messages, which is text that the key encrypts or a part of the key's hash, would let
// readers of the log try passwords without asking a KDC.
constexpr struct {
    std::string_view message, cutAt;
} PASSWORD_TRACES[] = {{"Encrypted timestamp", ": plain"}, {"AS key ", "/"}};

std::string withoutPasswordTraces(std::string_view message) {
    for (const auto& trace : PASSWORD_TRACES)
        if (const size_t start = message.find(trace.message); start != message.npos)
            message = message.substr(0, message.find(trace.cutAt, start));
    return std::string(message);
}

void vxq_krb5_trace_cb(krb5_context, const krb5_trace_info* info, void*) {
    // `info` is null when the callback is removed.
    if (!info || !traceLogger.isLevelEnabled(Logger::DEBUG)) return;
    if (Props().getBool(PN::KRB5_LOGGING_ENABLED, true))
        LOG(traceLogger, DEBUG, "%s", withoutPasswordTraces(info->message).c_str());
}

// The library calls this hook after every exchange with a KDC, and requires it to return `code`
// unchanged after a failure.
krb5_error_code noteOutcome(krb5_context context, void* status, krb5_error_code code,
                            const krb5_data*, const krb5_data*, const krb5_data* reply,
                            krb5_data**) {
    if (code == KRB5_KDC_UNREACH) reportUnreachableKdcs();
    krb5_error* error = nullptr;
    if (code || krb5_rd_error(context, reply, &error)) return code;
    if (const auto sent = extendedErrorStatus(textOf(error->e_data)))
        *static_cast<int32_t*>(status) = *sent;
    krb5_free_error(context, error);
    return 0;
}

std::string defaultRealm(krb5_context context) {
    char* realm = nullptr;
    if (krb5_get_default_realm(context, &realm)) return {};
    std::string text = realm;
    krb5_free_default_realm(context, realm);
    return text;
}

}  // namespace

struct KerberosContext::State {
    // Takes over the context.
    explicit State(krb5_context owned) : context(owned) {
        krb5_set_trace_callback(context, vxq_krb5_trace_cb, nullptr);
        krb5_set_kdc_recv_hook(context, noteOutcome, &lastStatus);
    }
    State(const State&) = delete;
    State& operator=(const State&) = delete;
    ~State() { krb5_free_context(context); }

    const krb5_context context;
    int32_t lastStatus = 0;
    GicCallbackFn gicCallback;
    // Held while the context is copied.
    std::mutex mutex;
};

KerberosContext::KerberosContext(std::unique_ptr<State> state) : m_state(std::move(state)) {}
KerberosContext::KerberosContext(KerberosContext&&) noexcept = default;
KerberosContext& KerberosContext::operator=(KerberosContext&&) noexcept = default;
KerberosContext::~KerberosContext() = default;

KerberosContext::KerberosContext() {
    const ProfilePtr profile = makeProfile();
    krb5_context context = nullptr;
    if (const auto code = krb5_init_context_profile(profile.get(), 0, &context))
        throw KerberosException(KerbMessage(code, "init context"), code);
    m_state = std::make_unique<State>(context);
    profileUpdate();
}

void KerberosContext::profileUpdate() {
    const krb5_context context = m_state->context;
    if (defaultRealm(context).empty()) {
        const std::string domain = upper(loadSettingWithDefault("domain", ""));
        if (domain.empty())
            LOG(logger, TRACE, "No default realm set while init kerberos context.");
        else
            krb5_set_default_realm(context, domain.c_str());
    }
    krb5_allow_weak_crypto(
        context, Props().getBool(PN::KRB5_ALLOW_WEAK_CRYPTO, defaults::KRB5_ALLOW_WEAK_CRYPTO));
    // An empty list leaves the choice to the library.
    EnctypeList enctypes = readKrb5EncListFromConf();
    enctypes.push_back(0);
    krb5_set_default_tgs_enctypes(context, enctypes.data());
}

KerberosContext KerberosContext::clone() const {
    const std::lock_guard hold(m_state->mutex);
    krb5_context copy = nullptr;
    if (const auto code = krb5_copy_context(m_state->context, &copy)) {
        const std::string reason = KerbMessage(code, "copy context");
        LOG(logger, INFO, "Failed to copy kerberos context (rc=%d), reason=%s", code,
            reason.c_str());
        throw KerberosException(reason, code);
    }
    auto state = std::make_unique<State>(copy);
    state->gicCallback = m_state->gicCallback;
    // `krb5_copy_context` doesn't copy the default realm.
    if (const std::string realm = defaultRealm(m_state->context); !realm.empty())
        krb5_set_default_realm(copy, realm.c_str());
    return KerberosContext(std::move(state));
}

KerberosContext::operator krb5_context() const { return m_state->context; }

void KerberosContext::setGicCallback(GicCallbackFn callback) {
    m_state->gicCallback = std::move(callback);
}
const GicCallbackFn& KerberosContext::gicCallback() const { return m_state->gicCallback; }

int32_t KerberosContext::lastStatus() const { return m_state->lastStatus; }
void KerberosContext::clearLastStatus() { m_state->lastStatus = 0; }

}  // namespace zorv
