// A binding to one server over LDAP.
//
//   LDAPBinding server;
//   server.openConnection("dc1.example.com");
//   const ADObject rootDse = server.fetch({});
//
// Threads may share it: one at a time has the connection, for the whole of its operation.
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

    // Not connected. The time-outs are those of the configuration.
    LDAPBinding();
    ~LDAPBinding() override;
    LDAPBinding(const LDAPBinding&) = delete;
    LDAPBinding& operator=(const LDAPBinding&) = delete;

    // Connects to "host" or "host:port", in place of the connection before. Nobody is logged on
    // then.
    void openConnection(const std::string& server);
    // Logs on with a password, which travels in the clear. Throws LDAPException, also for an empty
    // password, with which servers let anybody in as nobody.
    void simpleBind(const std::string& userDN, std::string_view password);
    virtual void disconnect();
    // False also after the connection was lost. It doesn't come back by itself, since nobody would
    // be logged on any more.
    bool isConnected() const override;

    std::string getServer() const override;
    // For a server that is known by another name than the one it was connected to by.
    void setServer(const std::string& name);
    // -1 when there is no connection.
    int getPort() const;

    // How long an operation may take.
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
    // Adds all values of an attribute to the object, however few the server gives at a time. After
    // an exception the object is as it was.
    virtual void getAttributeValues(const ADObject& object, const std::string& name,
                                    ExtendedDN extendedDNs);

    void add(const ADObject& object) override;
    void rename(const ADObject& object, const std::string& newName) override;
    void update(const ADObject& object, Modification modification) override;
    void remove(const ADObject& object, TreeDelete treeDelete) override;
    // Gives the object another parent. It keeps its old DN.
    virtual void move(const ADObject& object, const std::string& newParent);

protected:
    // Of the configuration, where -1 is no limit.
    static Timeout fromSeconds(int64_t seconds);

    // In place of the connection before.
    void connect(const std::string& server, Transport transport, Deadline deadline);
    // Throws when there is none. `task` is what it was wanted for.
    LdapConnection& connection(std::string_view task);
    // Throws when the connection is gone on which the search was started.
    void checkConnectionOf(const SearchProgress& search);
    // Throws what the server or the library has to say. A lost connection is given up.
    [[noreturn]] void fail(std::string_view task, int code,
                           const std::source_location& where = std::source_location::current());

    // Held for the whole of every operation.
    mutable Mutex m_mutex;
    // The base of searches that name none.
    std::string m_defaultNamingContext;

private:
    friend class ExtendedTimeoutLock;

    // Reads the next page, or the whole answer when there is no page size.
    ADObjectList readPage(SearchRequest request, std::optional<unsigned> pageSize,
                          SearchProgress& progress);
    // Reads the entries at or right below `request.base`.
    ADObjectList readEntries(const std::string& task, SearchRequest request);
    ADObject makeObject(LdapEntry& entry, ExtendedDN extendedDNs) const;
    // Sends a change and waits for its result. `call` is the library's name for it.
    void change(const std::string& task, const char* call, const std::string& dn,
                const std::function<int(ldap*, int* id)>& send);

    std::unique_ptr<LdapConnection> m_connection;
    std::atomic<Timeout> m_timeout;
    std::atomic<Timeout> m_searchTimeout;

    // Guards the name, which is wanted while another thread has the connection.
    mutable std::mutex m_nameMutex;
    std::string m_server;
};

// Keeps the binding to this thread and doubles its time-outs, for the second attempt of an
// operation.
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
