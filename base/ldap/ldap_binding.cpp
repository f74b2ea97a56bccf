#include "base/ldap/ldap_binding.h"

#include <ldap.h>

#include <string_view>

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/ldap_connection.h"

namespace zorv {

namespace {

LogCategory libraryLogger("external.openldap");

// Routes the LDAP library's debug output into our log. That setting holds for the whole process.
void configureLibraryLog() {
    if (!Props().getBool(PN::OPENLDAP_LOGGING_ENABLED, false)) return;
    initLdapLibrary();
    constexpr int EVERYTHING = -1;
    const int level = Props().getInt(PN::OPENLDAP_LOGGING_LEVEL, EVERYTHING);
    const BER_LOG_PRINT_FN print = [](const char* text) { LOG(libraryLogger, DEBUG, "%s", text); };
    ldap_set_option(nullptr, LDAP_OPT_DEBUG_LEVEL, &level);
    ber_set_option(nullptr, LBER_OPT_LOG_PRINT_FN, reinterpret_cast<const void*>(print));
    ber_set_option(nullptr, LBER_OPT_DEBUG_LEVEL, &level);
}

}  // namespace

LDAPBinding::Timeout LDAPBinding::fromSeconds(int64_t seconds) {
    return seconds < 0 ? NO_TIMEOUT : std::chrono::seconds(seconds);
}

LDAPBinding::LDAPBinding() {
    const int64_t seconds = Props().getTime(PN::QUORAD_LDAP_TIMEOUT, 's', 7);
    m_timeout = fromSeconds(seconds);
    m_searchTimeout = fromSeconds(
        Props().getTime(PN::QUORAD_LDAP_TIMEOUT_SEARCH, 's', seconds < 0 ? seconds : 2 * seconds));
    configureLibraryLog();
}

LDAPBinding::~LDAPBinding() = default;

void LDAPBinding::openConnection(const std::string& server) {
    const int64_t seconds =
        Props().getTime(PN::QUORAD_LDAP_SOCKET_TIMEOUT, 's', defaults::QUORAD_LDAP_SOCKET_TIMEOUT);
    const Lock hold(m_mutex);
    connect(server, Transport::tcp, Deadline::after(fromSeconds(seconds)));
    setServer(server);
}

void LDAPBinding::connect(const std::string& server, Transport transport, Deadline deadline) {
    const Lock hold(m_mutex);
    disconnect();
    m_connection = std::make_unique<LdapConnection>(server, transport, deadline);
}

void LDAPBinding::disconnect() {
    const Lock hold(m_mutex);
    m_connection.reset();
}

bool LDAPBinding::isConnected() const {
    const Lock hold(m_mutex);
    return m_connection != nullptr;
}

int LDAPBinding::getPort() const {
    const Lock hold(m_mutex);
    return m_connection ? m_connection->port() : -1;
}

std::string LDAPBinding::getServer() const {
    const std::lock_guard hold(m_nameMutex);
    return m_server;
}

void LDAPBinding::setServer(const std::string& name) {
    const std::lock_guard hold(m_nameMutex);
    m_server = name;
}

LdapConnection& LDAPBinding::connection(std::string_view task) {
    if (!m_connection)
        throw LDAPException(
            std::string(task) + " : " + ldap_err2string(LDAP_SERVER_DOWN) + " : not connected",
            LDAP_SERVER_DOWN);
    return *m_connection;
}

void LDAPBinding::fail(std::string_view task, int code, const std::source_location& where) {
    const bool lost = code == LDAP_SERVER_DOWN || code == LDAP_CONNECT_ERROR;
    const std::string text = connection(task).describe(task, code);
    if (lost) m_connection.reset();
    if (code == LDAP_NO_SUCH_OBJECT) throw LDAPNoSuchObjectException(text, code, where);
    throw LDAPException(text, code, where);
}

ExtendedTimeoutLock::ExtendedTimeoutLock(LDAPBinding& binding)
    : m_binding(binding),
      m_hold(binding.m_mutex),
      m_timeout(binding.m_timeout),
      m_searchTimeout(binding.m_searchTimeout) {
    const auto twice = [](LDAPBinding::Timeout timeout) {
        return timeout > LDAPBinding::NO_TIMEOUT / 2 ? LDAPBinding::NO_TIMEOUT : 2 * timeout;
    };
    binding.m_timeout = twice(m_timeout);
    binding.m_searchTimeout = twice(m_searchTimeout);
}

ExtendedTimeoutLock::~ExtendedTimeoutLock() {
    m_binding.m_timeout = m_timeout;
    m_binding.m_searchTimeout = m_searchTimeout;
}

}  // namespace zorv
