// A binding to a domain of Active Directory. It finds a controller, binds there with Kerberos, and
// signs or seals the traffic.
//
//   ADBinding corp({.domain = "corp.example.com"}, getMachineCCacheName());
//   const ADObject ann = corp.fetch({.dn = "CN=Ann,DC=corp,DC=example,DC=com"});
//
// A connection that the controller has closed is replaced, and a read that loses an old connection
// is repeated once on a new one. A change that was sent, a later page of a search, and an operation
// that timed out are never repeated: they throw an exception for which `isConnectionFailure` is
// true, and the next operation reconnects. When a new connection fails, the binding reports the
// controller and takes another one, so callers don't call `reportFailure`.
//
// Threads may share a binding. Each operation holds the connection until it is done.
#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <memory>
#include <mutex>
#include <string>

#include "base/binding/controller_walk.h"
#include "base/foundation/shredder.h"
#include "base/kerberos/context.h"
#include "base/ldap/ldap_binding.h"
#include "safe/clock.h"

namespace zorv {

using KerberosContextPtr = std::shared_ptr<const KerberosContext>;

// The interface of all bindings to Active Directory.
class ADBind : public virtual Binding {
public:
    // Despite its name: whether this is a binding to a global catalog, which has some attributes of
    // every object in the forest.
    virtual bool getFlags() const = 0;
    // The DNS name of the domain, in upper case.
    virtual std::string getDomain() const = 0;
    virtual std::string getSite() const = 0;
    // The name of the credential cache that the binding uses.
    virtual std::string getCCacheName() const = 0;
    virtual KerberosContextPtr getKerberosContext() const = 0;
};

// What an ADBinding connects to.
struct ADTarget {
    // The DNS name of the domain. Empty or "$" means whichever domain `server` belongs to.
    std::string domain;
    bool globalCatalog = false;
    // The controller to try first.
    std::string server{};
    std::string site{};
};

// Which parts of security descriptors are read and written; SECURITY_INFORMATION in [MS-ADTS].
enum SDFlags : uint8_t { SD_OWNER = 1, SD_GROUP = 2, SD_DACL = 4, SD_SACL = 8 };
constexpr SDFlags operator|(SDFlags a, SDFlags b) {
    return static_cast<SDFlags>(static_cast<unsigned>(a) | b);
}

class ADBinding : public ADBind, public LDAPBinding {
public:
    // The constructors don't connect; the first operation does. They throw KerberosException.

    // Binds with the tickets in a credential cache. An empty name means the user's default cache.
    ADBinding(const ADTarget& target, const std::string& ccacheName,
              KerberosContextPtr context = {});
    // Binds as `user` of the target's domain, or as "user@other.domain". The tickets are kept in
    // memory only, and the password is forgotten once they have been obtained.
    ADBinding(const ADTarget& target, const std::string& user, const Shredder& password);
    // Binds to `target` with the tickets of `other`.
    ADBinding(const ADTarget& target, ADBinding& other);
    // Binds with the tickets of `other`, to its domain or to the global catalog of its forest. When
    // `other` was never connected, it connects to learn the forest's name.
    ADBinding(ADBinding& other, bool globalCatalog);

    // Sets the callback that gets a new TGT when the cache has no valid one. Without a callback the
    // bind fails then.
    void setGicCallback(GicCallbackFn callback);

    // Connects and binds, replacing any earlier connection. An empty `server` or `site` keeps the
    // earlier choice. Throws BaseException with INVALID_PASSWORD for a wrong password and
    // INVALID_USER for an unknown user, KerberosException when the bind failed for another reason,
    // LDAPException when no controller could be used, and without failover BadDataException when
    // `server` belongs to another domain.
    virtual void connect(const std::string& server = {}, const std::string& site = {},
                         Failover failover = Failover::yes);

    // Sets whether an operation that has to reconnect may go to another controller. By default it
    // may.
    void setReconnectFailover(Failover failover) { m_reconnectFailover = failover; }

    bool getFlags() const override { return m_globalCatalog; }
    std::string getDomain() const override { return state().domain; }
    std::string getSite() const override { return state().site; }
    std::string getCCacheName() const override { return m_credentials.ccacheName; }
    KerberosContextPtr getKerberosContext() const override { return m_credentials.context; }

    // The functional levels that the controller named at the last connect. 0 is Windows 2000; -1
    // means that the binding was never connected.
    int getDCFunctionality() const { return state().dcFunctionality; }
    int getDomainFunctionality() const { return state().domainFunctionality; }
    int getForestFunctionality() const { return state().forestFunctionality; }
    bool isWin2000DomainLevel() const { return state().domainFunctionality == 0; }
    // Whether the domain is in mixed mode, in which it may have Windows NT controllers.
    bool isNTMixedDomain() const { return state().ntMixedDomain; }
    time_t getConnectTime() const { return state().connectTime; }
    // The controller's address, such as "10.1.2.3:389"; empty when there is no connection.
    std::string getPeerAddress() const { return state().peerAddress; }

    // Chooses the parts of security descriptors to read and write, for this connection and later
    // ones.
    void makeSDFlagsControl(SDFlags flags);
    SDFlags getSDFlags() const { return m_sdFlags; }

    // Whether the controller is up and writable. Throws when DNS could not be asked for its name.
    bool isWritable() const;

    // These connect when there is no connection. The writing operations throw LDAPException when
    // the controller is read-only.
    ADObject fetch(const FetchRequest& request) override;
    ADObjectList search(const SearchRequest& request) override;
    ADObjectList children(const ADObject& parent, const AttributeList& attributes) override;
    void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) override;
    void getAttributeValues(const ADObject& object, const std::string& name,
                            ExtendedDN extendedDNs) override;
    void add(const ADObject& object) override;
    void rename(const ADObject& object, const std::string& newName) override;
    void update(const ADObject& object, Modification modification) override;
    void remove(const ADObject& object, TreeDelete treeDelete) override;
    void move(const ADObject& object, const std::string& newParent) override;

    void disconnect() override;

    // Makes sure that the binding is connected to a writable controller. When it has to choose one,
    // it also pins this thread's KDC to it. Throws NotFoundException when there is none, and
    // otherwise as `connect` does.
    void connectToWritable();

    // Removes everything below `top`, and with `disableTop` then disables top's account. When `top`
    // is a computer, it must be this host: the entries are removed with the machine's credentials.
    void removeSubtree(const ADObject& top, bool disableTop);
    // Sets the "disabled" bit in the account's userAccountControl, unless it is set already.
    void disableAccount(const ADObject& account);

private:
    // A credential cache in memory, which is destroyed with the last binding that uses it.
    struct OwnCache;
    // Shared by bindings that log on as the same user.
    struct Credentials {
        KerberosContextPtr context;
        std::string ccacheName;
        std::shared_ptr<const OwnCache> ownCache{};
    };
    struct State {
        std::string domain;
        std::string site;
        std::string forest{};
        std::string peerAddress{};
        time_t connectTime = 0;
        int dcFunctionality = -1;
        int domainFunctionality = -1;
        int forestFunctionality = -1;
        bool ntMixedDomain = false;
    };
    // How a binding gets new tickets.
    struct Renewal {
        GicCallbackFn callback{};
        // Whether the callback holds a password, and is therefore dropped once there are tickets.
        bool isForgotten = false;
        // The principal whose tickets the cache held last, in case the cache vanishes.
        std::string owner{};
    };
    enum class Access { read, nextPage, write };
    // How the last operation on the current controller ended.
    enum class Standing { good, timedOut, failed };

    static Credentials ownerOf(const std::string& ccacheName, KerberosContextPtr context);
    static Credentials userNamed(const std::string& user, const std::string& domain);
    static ADTarget targetBeside(ADBinding& other, bool globalCatalog);
    ADBinding(const ADTarget& target, Credentials credentials);

    State state() const;
    // The caller holds `m_mutex`.
    void setState(State state);
    Renewal renewal() const;
    void setRenewal(Renewal renewal);
    const Service& service() const;

    // The steps of `connect`.
    void connectToDomain(Failover failover);
    void connectAndAuthenticate(const ServerEntry& server);
    // Opens the connection and reads the root DSE. Returns the controller's domain.
    std::string connectToServer(const ServerEntry& server);
    ADObject fetchRootDse(const std::string& target);
    void kerbAuthenticate(const std::string& realm);
    bool readMixedMode();
    void setControls();
    // Lists entries without their attributes. Unlike `search`, it includes replication conflicts.
    ADObjectList listEntries(const std::string& dn, Scope scope);

    // Connects unless there is a working connection. Returns whether the connection is new.
    bool ensureConnection();
    // Closes the connection after `failure`. Returns whether a new connection may do better.
    bool dropConnection(const LDAPException& failure, bool wasNew);

    // Runs `operation` on a working connection, and repeats a read that lost an old connection.
    template <class Operation>
    auto run(Access access, const Operation& operation);

    const Credentials m_credentials;
    const bool m_globalCatalog;
    std::atomic<SDFlags> m_sdFlags{SD_DACL};
    std::atomic<Failover> m_reconnectFailover{Failover::yes};

    // Guarded by `m_mutex`.
    Standing m_standing = Standing::good;
    // When a controller that finds our clocks to differ is next compared with another one.
    Clock::Monotonic m_nextTimeCheck{};

    // Guards the two members below, which other threads read while an operation holds `m_mutex`.
    mutable std::mutex m_stateMutex;
    State m_state;
    Renewal m_renewal;
};

// Whether `server` is up and is a controller of `domain`. Throws when DNS could not be asked for
// its name.
bool ServerInDomain(const std::string& server, const std::string& domain);

}  // namespace zorv
