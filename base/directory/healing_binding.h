// A binding to a domain that manages its own connection. An operation connects when there is no
// connection, and is repeated once when the connection fails during it. When no controller can be
// reached, the binding goes into disconnected mode: until `tryReconnect` succeeds, every operation
// fails at once with an exception for which `isConnectionFailure` is true.
//
// The work is split so that nothing is repeated twice for one reason. The inner ADBinding repeats a
// read that lost its connection. This class repeats a change that lost its connection, and any
// operation that timed out. Only the ADBinding reports a controller as failed, when a new
// connection to it fails.
//
// The class is thread-safe. Asking for its state never waits for a running operation.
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

// Return the DN that the object has after `Binding::rename` and after `move`.
std::string dnAfterRename(const ADObject& object, const std::string& newName);
std::string dnAfterMove(const ADObject& object, const std::string& newParent);

class ADHealingBinding : public ADBind {
public:
    // Creates a binding without connecting it.
    ADHealingBinding(const ADTarget& target, const std::string& ccacheName,
                     KerberosContextPtr context);
    // Creates an unconnected binding with the same server and credential cache as `other`.
    ADHealingBinding(const std::string& domain, const ADHealingBinding& other);

    std::string getServer() const override;
    // Whether it is a binding to a global catalog.
    bool getFlags() const override { return m_isGlobalCatalog; }
    std::string getDomain() const override;
    std::string getSite() const override;
    std::string getCCacheName() const override;
    KerberosContextPtr getKerberosContext() const override;
    // The controller's address, such as "10.1.2.3:389"; empty when there is no connection.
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
    // Whether operations are attempted, which is false only in disconnected mode.
    bool isAvailable() const { return m_state != State::disconnected; }
    bool hasConnected() const { return m_everConnected; }
    // Connects if the binding never has, and returns `isAvailable`. Never throws.
    bool checkConnection();
    // Whether "quorad.binding.dc.failover.delay" lets a connect go to another controller now.
    bool allowDCFailover() const;

    // Makes a new connection, replacing the current one; success ends disconnected mode. An empty
    // `server` or `site` keeps the previous choice. Throws as `ADBinding::connect` does.
    void connect(const std::string& server = {}, const std::string& site = {});
    // Tries to connect if the binding is in disconnected mode. Kerberos and LDAP failures are
    // logged, not thrown.
    void tryReconnect(const std::string& server = {}, const std::string& site = {});
    // Closes the connection and ends disconnected mode: the next operation connects.
    void disconnect();
    // Goes into disconnected mode.
    void unexpectedDisconnect(std::string_view reason);
    // Throws LDAPException (LDAP_SERVER_DOWN) if the binding is in disconnected mode.
    void unexpectedDisconnectCheck() const;
    // Closes a connection that has been unused for longer than "quorad.binding.idle.time".
    void age();

    // Sets the callback that gets a new TGT when a connect finds none. It stays in force after
    // `setBinding`.
    void setGicCallback(GicCallbackFn callback);
    // Sets the controller that the next connect tries first.
    void setServer(const std::string& name);
    // Disconnects, and makes this a binding to `domain`.
    void setDomain(const std::string& domain);
    // Replaces the inner ADBinding by `binding`, which the caller has connected. This doesn't end
    // disconnected mode.
    void setBinding(std::shared_ptr<ADBinding> binding);
    // Calls `setBinding` unless a paged search is open in this process. Returns whether it did.
    bool setBindingUnlessSearching(std::shared_ptr<ADBinding> binding);

    ADObject fetch(const FetchRequest& request) override;
    ADObjectList search(const SearchRequest& request) override;
    ADObjectList children(const ADObject& parent, const AttributeList& attributes) override;
    PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request) override;
    // Reads the next page. Throws when the connection was lost after the first page, since no other
    // connection can continue the search.
    void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) override;
    // Adds all values of the attribute to the object.
    void getAttributeValues(const ADObject& object, const std::string& name,
                            ExtendedDN extendedDNs);

    // Changes. When a change is repeated and its first attempt turns out to have taken effect, it
    // succeeds.
    void add(const ADObject& object) override;
    void rename(const ADObject& object, const std::string& newName) override;
    void update(const ADObject& object, Modification modification) override;
    void remove(const ADObject& object, TreeDelete treeDelete) override;
    virtual void move(const ADObject& object, const std::string& newParent);

protected:
    // Hooks for the derived class. `beforeConnect` runs before each connect, and an exception from
    // it fails the connect. `afterReconnect` runs when a connect has ended disconnected mode. Both
    // run under no lock.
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

    // The caller of these functions must hold `m_opLock`.
    void connectLocked(const std::string& server, const std::string& site);
    void close(State next);
    void replaceHeld(std::shared_ptr<ADBinding> binding);

    void warnIfClocksDiffer(const std::exception& connectError);
    void countDisconnect() const;
    void noteUse();
    void noteFailure();
    void noteClosed();
    void forgetTimes();
    const char* gcSuffix() const { return m_isGlobalCatalog ? "(GC)" : ""; }
    // The name under which an exception reports this binding's domain (outages.h).
    std::string outageName() const;

    const bool m_isGlobalCatalog;
    const std::chrono::seconds m_idleTime;
    std::atomic<State> m_state{State::closed};
    std::atomic<bool> m_everConnected{false};
    std::atomic<Clock::Monotonic> m_nextClockWarning{};

    // Held for one exchange with the controller, and while the connection changes.
    Mutex m_opLock;

    // Guards the members below. It is never held during a wait.
    mutable std::mutex m_bindingLock;
    std::shared_ptr<ADBinding> m_binding;
    GicCallbackFn m_gicCallback;
    // When the connection was last used; unset after `disconnect`.
    Time m_lastUse;
    // The time of the first failure since the connection last worked.
    Time m_firstFailure;
};

}  // namespace zorv
