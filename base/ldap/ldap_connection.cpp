#include "base/ldap/ldap_connection.h"

#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

#include "base/foundation/exception.h"

namespace zorv {

namespace {

using std::chrono::nanoseconds;

timeval toTimeval(nanoseconds length) {
    // The library counts the milliseconds of a wait in an int.
    constexpr nanoseconds LONGEST = std::chrono::hours(24);
    const auto whole = std::chrono::ceil<std::chrono::microseconds>(std::min(length, LONGEST));
    return {whole.count() / 1'000'000, whole.count() % 1'000'000};
}

void setOption(LDAP* handle, int option, const void* value, const char* failure) {
    const int result = ldap_set_option(handle, option, value);
    if (result != LDAP_OPT_SUCCESS) throw LDAPException(failure, result);
}

std::vector<char*> namesOf(const AttributeList& attributes) {
    std::vector<char*> names;
    if (attributes.empty()) return names;
    for (const std::string& name : attributes) names.push_back(const_cast<char*>(name.c_str()));
    names.push_back(nullptr);
    return names;
}

uint64_t nextId() {
    static std::atomic<uint64_t> last;
    return ++last;
}

}  // namespace

LdapConnection::LdapConnection(const std::string& server, Transport transport, Deadline deadline)
    : m_id(nextId()),
      m_socket(server, transport, deadline),
      m_end(transport == Transport::udp ? deadline : Deadline::never()),
      m_handle(m_socket.createHandle(),
               [](LDAP* handle) { ldap_unbind_ext(handle, nullptr, nullptr); }) {
    const int version = LDAP_VERSION3;
    setOption(handle(), LDAP_OPT_PROTOCOL_VERSION, &version, "set version 3");
    setOption(handle(), LDAP_OPT_REFERRALS, LDAP_OPT_OFF, "set whether to chase referral");
    // Waits go on after a signal.
    setOption(handle(), LDAP_OPT_RESTART, LDAP_OPT_ON, "set restart");
    // Set these explicitly, since the host's ldap.conf may change their defaults.
    const int never = LDAP_DEREF_NEVER;
    const int unlimited = LDAP_NO_LIMIT;
    setOption(handle(), LDAP_OPT_DEREF, &never, "set whether to follow aliases");
    setOption(handle(), LDAP_OPT_TIMELIMIT, &unlimited, "set time limit");
}

LdapConnection::~LdapConnection() {
    // The unbind request is sent only when that needs no wait.
    m_socket.setDeadline(Deadline::after(nanoseconds(0)));
}

LdapMessage LdapConnection::receive(int id, int all, Deadline deadline, int& code) {
    deadline = std::min(deadline, m_end);
    LDAPMessage* message = nullptr;
    int type;
    do {
        timeval wait = toTimeval(deadline.remaining());
        type = ldap_result(handle(), id, all, &wait, &message);
    } while (type == 0 && !deadline.hasPassed());
    code = LDAP_SUCCESS;
    if (type == 0) {
        ldap_abandon_ext(handle(), id, nullptr, nullptr);
        code = LDAP_TIMEOUT;
    } else if (type < 0) {
        ldap_get_option(handle(), LDAP_OPT_RESULT_CODE, &code);
    }
    return LdapMessage(message);
}

LdapConnection::SearchEnd LdapConnection::search(const SearchRequest& request, nanoseconds timeout,
                                                 LDAPControl** controls,
                                                 const std::function<void(LdapEntry&)>& read) {
    setDeadline(Deadline::after(timeout));
    std::vector<char*> names = namesOf(request.attributes);
    timeval timeLimit = toTimeval(timeout);
    int id;
    int code = ldap_search_ext(handle(), request.base.c_str(), static_cast<int>(request.scope),
                               request.filter.c_str(), names.empty() ? nullptr : names.data(), 0,
                               controls, nullptr, &timeLimit, request.sizeLimit, &id);
    if (code != LDAP_SUCCESS) return {code, "search", nullptr};

    // Before the bind nobody knows who answers, and an answer could go on for ever.
    const bool isOneObject = request.scope == Scope::base;
    const Deadline end = Deadline::after(timeout);
    for (bool hasEntry = false;;) {
        const LdapMessage message =
            receive(id, LDAP_MSG_ONE, isOneObject ? end : Deadline::after(timeout), code);
        if (!message) return {code, code == LDAP_TIMEOUT ? "time out" : "search result", nullptr};
        switch (const int type = ldap_msgtype(message.get())) {
            case LDAP_RES_SEARCH_ENTRY:
                if (isOneObject && std::exchange(hasEntry, true)) {
                    ldap_abandon_ext(handle(), id, nullptr, nullptr);
                    return {LDAP_DECODING_ERROR, "several entries for one object", nullptr};
                }
                try {
                    LdapEntry entry(handle(), message.get());
                    read(entry);
                } catch (...) {
                    ldap_abandon_ext(handle(), id, nullptr, nullptr);
                    throw;
                }
                break;
            case LDAP_RES_SEARCH_REFERENCE:
                if (!isOneObject || !end.hasPassed()) break;
                ldap_abandon_ext(handle(), id, nullptr, nullptr);
                return {LDAP_TIMEOUT, "time out", nullptr};
            case LDAP_RES_SEARCH_RESULT: {
                LDAPControl** received = nullptr;
                const int parsed = ldap_parse_result(handle(), message.get(), &code, nullptr,
                                                     nullptr, nullptr, &received, 0);
                return {parsed != LDAP_SUCCESS ? parsed : code, "ldap search",
                        LdapControls(received)};
            }
            default:
                return {type, "bad data", nullptr};
        }
    }
}

std::string LdapConnection::describe(std::string_view task, int& code) const {
    if (code == LDAP_SERVER_DOWN && m_socket.timedOut()) code = LDAP_TIMEOUT;
    std::string text = std::string(task) + " : " + ldap_err2string(code);
    if (const std::string said = textOption(LDAP_OPT_DIAGNOSTIC_MESSAGE); !said.empty())
        text += " : " + said;
    if (const std::string matched = textOption(LDAP_OPT_MATCHED_DN); !matched.empty())
        text += " matched " + matched;
    for (const std::string& problem : {m_problem, m_socket.problem()})
        if (!problem.empty()) text += " : " + problem;
    return text;
}

std::string LdapConnection::textOption(int option) const {
    char* text = nullptr;
    ldap_get_option(handle(), option, &text);
    const LdapMemory<char> release(text);
    return text ? text : "";
}

}  // namespace zorv
