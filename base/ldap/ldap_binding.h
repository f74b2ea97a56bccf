// A binding to one server over LDAP.
//
//   LDAPBinding server;
//   server.openConnection("dc1.example.com");
//   const ADObject rootDse = server.fetch({});
//
// Threads may share a binding. Each operation holds the connection until it is done.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <source_location>
#include <string>

#include "base/foundation/mutex.h"
#include "base/ldap/binding.h"

struct ldap;

namespace zorv {

class LdapConnection;
class LdapEntry;
struct SearchProgress;
enum class Transport;

class LDAPBinding : public virtual Binding {
public:
    using Timeout = std::chrono::nanoseconds;
    static constexpr Timeout NO_TIMEOUT = Timeout::max();

    // Makes an unconnected binding with the time-outs of `quorad.ldap.timeout` and
    // `quorad.ldap.timeout.search`.
    LDAPBinding();
    ~LDAPBinding() override;
    LDAPBinding(const LDAPBinding&) = delete;
    LDAPBinding& operator=(const LDAPBinding&) = delete;

    // Connects to "host" or "host:port", replacing any earlier connection. The new connection is
    // anonymous.
    void openConnection(const std::string& server);
    // Binds with a password, which travels in the clear. Throws LDAPException on failure, and also
    // for an empty password, which servers would accept as an anonymous bind.
    void simpleBind(const std::string& userDN, std::string_view password);
    virtual void disconnect();
    // Whether there is a connection. A lost connection is not reopened automatically, since the new
    // one would be anonymous.
    bool isConnected() const override;

    std::string getServer() const override;
    // Sets the name that `getServer` returns, for a server that was connected to by its address.
    void setServer(const std::string& name);
    // The server's port; -1 when there is no connection.
    int getPort() const;

    // How long an operation other than a search may take.
    void setTimeout(Timeout timeout) { m_timeout = timeout; }
    Timeout getTimeout() const { return m_timeout; }
    // How long a search may wait for the next object of its answer.
    void setSearchTimeout(Timeout timeout) { m_searchTimeout = timeout; }
    Timeout getSearchTimeout() const { return m_searchTimeout; }

    ADObject fetch(const FetchRequest& request) override;
    ADObjectList search(const SearchRequest& request) override;
    ADObjectList children(const ADObject& parent, const AttributeList& attributes) override;
    PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request) override;
    void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) override;
    // Adds all values of the attribute `name` to `object`, reading them range by range. After an
    // exception the object is unchanged.
    virtual void getAttributeValues(const ADObject& object, const std::string& name,
                                    ExtendedDN extendedDNs);

    void add(const ADObject& object) override;
    void rename(const ADObject& object, const std::string& newName) override;
    void update(const ADObject& object, Modification modification) override;
    void remove(const ADObject& object, TreeDelete treeDelete) override;
    // Moves the entry below `newParent`. `object` keeps its old DN.
    virtual void move(const ADObject& object, const std::string& newParent);

protected:
    // Converts a configured number of seconds, where -1 means no limit.
    static Timeout fromSeconds(int64_t seconds);

    // Opens a connection, replacing any earlier one.
    void connect(const std::string& server, Transport transport, Deadline deadline);
    // The open connection. Throws LDAPException, with `task` in its text, when there is none.
    LdapConnection& connection(std::string_view task);
    // Throws LDAPException when the connection on which the search was started is gone.
    void checkConnectionOf(const SearchProgress& search);
    // Throws the LDAPException for `code`, with the server's diagnostic message. When the
    // connection is lost, it is also closed.
    [[noreturn]] void fail(std::string_view task, int code,
                           const std::source_location& where = std::source_location::current());

    // Held for the whole of every operation.
    mutable Mutex m_mutex;
    // The base of searches whose own base is empty.
    std::string m_defaultNamingContext;

private:
    friend class ExtendedTimeoutLock;

    // Reads the next page, or the whole answer when there is no page size.
    ADObjectList readPage(SearchRequest request, std::optional<unsigned> pageSize,
                          SearchProgress& progress);
    // Reads the entries at or right below `request.base`.
    ADObjectList readEntries(const std::string& task, SearchRequest request);
    ADObject makeObject(LdapEntry& entry, ExtendedDN extendedDNs) const;
    // Sends a change and waits for its result. `call` names the library function in messages.
    void change(const std::string& task, const char* call, const std::string& dn,
                const std::function<int(ldap*, int* id)>& send);

    std::unique_ptr<LdapConnection> m_connection;
    std::atomic<Timeout> m_timeout;
    std::atomic<Timeout> m_searchTimeout;

    // Guards `m_server`, which other threads read while an operation holds `m_mutex`.
    mutable std::mutex m_nameMutex;
    std::string m_server;
};

// Locks a binding and doubles its time-outs until the end of the scope, for the second attempt of
// an operation.
class ExtendedTimeoutLock final {
public:
    explicit ExtendedTimeoutLock(LDAPBinding& binding);
    ~ExtendedTimeoutLock();
    ExtendedTimeoutLock(const ExtendedTimeoutLock&) = delete;
    ExtendedTimeoutLock& operator=(const ExtendedTimeoutLock&) = delete;

private:
    LDAPBinding& m_binding;
    const Lock m_hold;
    const LDAPBinding::Timeout m_timeout;
    const LDAPBinding::Timeout m_searchTimeout;
};

}  // namespace zorv
