// A binding to a domain that looks after its own connection. An operation connects when there is no
// connection, and is tried once more when the connection fails under it. When no controller can be
// had, the binding goes into disconnected mode: every operation then fails at once, with an
// exception that `isConnectionFailure` knows, until `tryReconnect` succeeds.
//
// No operation is tried more than twice for one reason: the ADBinding inside repeats a read that
// lost its connection, and this class a change that did, and whatever ran out of time. Only the
// ADBinding reports controllers as failed, when a fresh connection to one fails.
//
// Threads may share it. Asking for its state never waits for an operation.
#pragma once

#include <atomic>
#include <chrono>
#include <ctime>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/binding/ad_binding.h"
#include "base/foundation/mutex.h"
#include "safe/clock.h"

namespace zorv {

// Whether the server went away or did not answer in time.
bool isRetryableLdapFailure(const std::exception& error);

// Where `Binding::rename` and `move` take an object.
std::string dnAfterRename(const ADObject& object, const std::string& newName);
std::string dnAfterMove(const ADObject& object, const std::string& newParent);

class ADHealingBinding : public ADBind {
public:
    // Neither connects.
    ADHealingBinding(const ADTarget& target, const std::string& ccacheName,
                     KerberosContextPtr context);
    // A connection of its own to the server of `other`, with the same tickets.
    ADHealingBinding(const std::string& domain, const ADHealingBinding& other);

    std::string getServer() const override;
    // Whether it is a binding to a global catalog.
    bool getFlags() const override { return m_isGlobalCatalog; }
    std::string getDomain() const override;
    std::string getSite() const override;
    std::string getCCacheName() const override;
    KerberosContextPtr getKerberosContext() const override;
    // "10.1.2.3:389"; empty when there is no connection.
    std::string getServerAddress() const;
    // When the last connection was made, in seconds since 1970; 0 before the first.
    time_t getConnectTime() const;
    // The domain's functional level; -1 before the first connection.
    int getDomainFunctionality() const;
    // Whether the functional level is that of Windows 2000.
    bool isBaseDomainLevel() const;
    bool isMixedDomain() const;

    // Whether there is a connection right now.
    bool isConnected() const override { return m_state == State::connected; }
    // False only in disconnected mode.
    bool isAvailable() const { return m_state != State::disconnected; }
    bool hasConnected() const { return m_everConnected; }
    // Connects if the binding never has, and returns `isAvailable`. Never throws.
    bool checkConnection();
    // Whether "quorad.binding.dc.failover.delay" lets a connect go to another controller now.
    bool allowDCFailover() const;

    // In place of the connection before; success ends disconnected mode. Empty texts leave the
    // choice as it was. Throws as `ADBinding::connect`.
    void connect(const std::string& server = {}, const std::string& site = {});
    // In disconnected mode, tries to connect. Failures of Kerberos and LDAP are logged.
    void tryReconnect(const std::string& server = {}, const std::string& site = {});
    // Closes the connection and ends disconnected mode: the next operation connects.
    void disconnect();
    // Goes into disconnected mode.
    void unexpectedDisconnect(std::string_view reason);
    // Throws in disconnected mode.
    void unexpectedDisconnectCheck() const;
    // Closes a connection that has been unused for longer than "quorad.binding.idle.time".
    void age();

    // Gets a new ticket-granting ticket when a connect finds none, also after `setBinding`.
    void setGicCallback(GicCallbackFn callback);
    // The controller that the next connect tries first.
    void setServer(const std::string& name);
    // Disconnects, and is a binding to that domain from now on.
    void setDomain(const std::string& domain);
    // Goes on with a binding that the caller has connected. Disconnected mode does not end.
    void setBinding(std::shared_ptr<ADBinding> binding);
    // The same, unless a paged search is open in this process. Returns whether it was done.
    bool setBindingUnlessSearching(std::shared_ptr<ADBinding> binding);

    ADObject fetch(const FetchRequest& request) override;
    ADObjectList search(const SearchRequest& request) override;
    ADObjectList children(const ADObject& parent, const AttributeList& attributes) override;
    PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request) override;
    // A search whose connection is lost after its first page ends with an exception.
    void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) override;
    // Adds all values of the attribute to the object.
    void getAttributeValues(const ADObject& object, const std::string& name,
                            ExtendedDN extendedDNs);

    // A repeated change that finds the work of its first attempt done succeeds.
    void add(const ADObject& object) override;
    void rename(const ADObject& object, const std::string& newName) override;
    void update(const ADObject& object, Modification modification) override;
    void remove(const ADObject& object, TreeDelete treeDelete) override;
    virtual void move(const ADObject& object, const std::string& newParent);

protected:
    // `beforeConnect` runs under no lock, and its exception is the connect's failure.
    // `afterReconnect` runs under no lock when a connect has ended disconnected mode.
    virtual void beforeConnect() {}
    virtual void afterReconnect() {}
    virtual void connectFailed(const std::exception&) {}

    // Connects unless there is a connection. A failure leads into disconnected mode.
    void ensureConnected();
    std::shared_ptr<ADBinding> held() const;

private:
    enum class State { closed, connected, disconnected };
    enum class Access { read, write };
    enum class Attempt { first, repeated };
    using Time = std::optional<Clock::Monotonic>;

    explicit ADHealingBinding(std::shared_ptr<ADBinding> binding);

    template <class Operation>
    auto run(Access access, const char* name, std::string_view subject, const Operation& operation);
    template <class Operation>
    auto attempt(Attempt which, const Operation& operation);
    template <class Change, class Check>
    void change(const char* name, const ADObject& object, const Change& send, const Check& isDone);

    // These want `m_opLock` held.
    void connectLocked(const std::string& server, const std::string& site);
    void close(State next);
    void replaceHeld(std::shared_ptr<ADBinding> binding);

    void countDisconnect() const;
    void noteUse();
    void noteFailure();
    void noteClosed();
    void forgetTimes();
    const char* gcSuffix() const { return m_isGlobalCatalog ? "(GC)" : ""; }

    const bool m_isGlobalCatalog;
    const std::chrono::seconds m_idleTime;
    std::atomic<State> m_state{State::closed};
    std::atomic<bool> m_everConnected{false};

    // Held for one exchange with the controller, and while the connection changes.
    Mutex m_opLock;

    // Guards what follows. Nothing waits under it.
    mutable std::mutex m_bindingLock;
    std::shared_ptr<ADBinding> m_binding;
    GicCallbackFn m_gicCallback;
    // When the connection was last used; nothing since it was closed on purpose.
    Time m_lastUse;
    // The first failure since the connection last worked.
    Time m_firstFailure;
};

}  // namespace zorv
