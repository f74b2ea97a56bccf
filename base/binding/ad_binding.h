// A binding to a domain of Active Directory. It finds a controller, logs on there with Kerberos and
// protects what is exchanged.
//
// A connection that the controller has closed is replaced, and a read that loses an old connection
// is repeated once on a new one. A change that was sent, a later page of a search, and whatever ran
// out of time are never repeated: they throw what `isConnectionFailure` knows, and the next
// operation connects anew. Only when a new connection fails is the controller reported and another
// one taken, so callers don't call `reportFailure`.
//
//   ADBinding corp({.domain = "corp.example.com"}, getMachineCCacheName());
//   const ADObject ann = corp.fetch({.dn = "CN=Ann,DC=corp,DC=example,DC=com"});
//
// Threads may share it: one at a time has the connection.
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

namespace zorv {

using KerberosContextPtr = std::shared_ptr<const KerberosContext>;

// What all bindings to Active Directory can tell.
class ADBind : public virtual Binding {
public:
    // Whether it is one to a global catalog, which has a part of every object in the forest.
    virtual bool getFlags() const = 0;
    // In upper case.
    virtual std::string getDomain() const = 0;
    virtual std::string getSite() const = 0;
    // The cache that the tickets are in.
    virtual std::string getCCacheName() const = 0;
    virtual KerberosContextPtr getKerberosContext() const = 0;
};

struct ADTarget {
    // Empty or "$" for the domain of `server`, whichever that is.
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
    // None of these connects; the first operation does. They throw KerberosException.

    // As the owner of a credential cache, the user's own when the name is empty.
    ADBinding(const ADTarget& target, const std::string& ccacheName,
              KerberosContextPtr context = {});
    // As a user of the domain, or as "user@other.domain". The tickets are only in memory; the
    // password is forgotten when they are there.
    ADBinding(const ADTarget& target, const std::string& user, const Shredder& password);
    // With the tickets of another binding.
    ADBinding(const ADTarget& target, ADBinding& other);
    // The same, to the same domain or to the global catalog of its forest. If `other` was never
    // connected, it is asked for the name of that.
    ADBinding(ADBinding& other, bool globalCatalog);

    // Gets a new ticket-granting ticket when there is none that is valid. Without a callback the
    // logon then fails.
    void setGicCallback(GicCallbackFn callback);

    // In place of the connection before. Empty texts leave the choice as it was. Throws
    // BaseException INVALID_PASSWORD for a wrong password and INVALID_USER for an unknown user,
    // KerberosException when the logon failed for another reason, LDAPException when no controller
    // could be used, and BadDataException when the only one is of another domain.
    virtual void connect(const std::string& server = {}, const std::string& site = {},
                         Failover failover = Failover::yes);

    // Whether an operation that has to connect anew may go to another controller, as it does by
    // default.
    void setReconnectFailover(Failover failover) { m_reconnectFailover = failover; }

    bool getFlags() const override { return m_globalCatalog; }
    std::string getDomain() const override { return state().domain; }
    std::string getSite() const override { return state().site; }
    std::string getCCacheName() const override { return m_credentials.ccacheName; }
    KerberosContextPtr getKerberosContext() const override { return m_credentials.context; }

    // What the controller said at the last connect; 0 is Windows 2000, -1 that there was none.
    int getDCFunctionality() const { return state().dcFunctionality; }
    int getDomainFunctionality() const { return state().domainFunctionality; }
    int getForestFunctionality() const { return state().forestFunctionality; }
    bool isWin2000DomainLevel() const { return state().domainFunctionality == 0; }
    // Whether controllers of Windows NT may take part.
    bool isNTMixedDomain() const { return state().ntMixedDomain; }
    time_t getConnectTime() const { return state().connectTime; }
    // "10.1.2.3:389"; empty when there is no connection.
    std::string getPeerAddress() const { return state().peerAddress; }

    // For this connection and all that follow.
    void makeSDFlagsControl(SDFlags flags);
    SDFlags getSDFlags() const { return m_sdFlags; }

    // False for a controller that takes no changes or doesn't answer. Throws when its name can't be
    // looked up.
    bool isWritable() const;

    // These connect when there is no connection. Those that write throw LDAPException when the
    // controller takes no changes.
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

    // Makes sure that the connection is one to a controller that takes changes, and that this
    // thread gets its tickets there too. Throws NotFoundException when there is none, and as
    // `connect`.
    void connectToWritable();

    // Removes everything below an object, and then disables its account when told to. What is below
    // a computer's own entry is removed as that computer, which must be this one.
    void removeSubtree(const ADObject& top, bool disableTop);
    void disableAccount(const ADObject& account);

private:
    // A cache in memory, gone with the last binding that uses it.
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
        // The callback holds a password, which is forgotten when the tickets are there.
        bool isForgotten = false;
        // Whose tickets the cache held last, in case it vanishes.
        std::string owner{};
    };
    enum class Access { read, nextPage, write };
    // What is known against the controller that was used last.
    enum class Standing { good, timedOut, failed };

    static Credentials ownerOf(const std::string& ccacheName, KerberosContextPtr context);
    static Credentials userNamed(const std::string& user, const std::string& domain);
    static ADTarget targetBeside(ADBinding& other, bool globalCatalog);
    ADBinding(const ADTarget& target, Credentials credentials);

    State state() const;
    // For whoever holds the binding's lock.
    void setState(State state);
    Renewal renewal() const;
    void setRenewal(Renewal renewal);
    const Service& service() const;

    // The steps of `connect`.
    void connectToDomain(Failover failover);
    void connectAndAuthenticate(const ServerEntry& server);
    // Returns the domain of the controller.
    std::string connectToServer(const ServerEntry& server);
    ADObject fetchRootDse(const std::string& target);
    void kerbAuthenticate(const std::string& realm);
    bool readMixedMode();
    void setControls();
    // Without attributes, and without the filter that hides what replication conflicts have left.
    ADObjectList listEntries(const std::string& dn, Scope scope);

    // Returns whether the connection is a new one.
    bool ensureConnection();
    // Gives up the connection after its failure. Returns whether a new one may do better.
    bool dropConnection(const LDAPException& failure, bool wasNew);

    // Does something with the directory, connected.
    template <class Operation>
    auto run(Access access, const Operation& operation);

    const Credentials m_credentials;
    const bool m_globalCatalog;
    std::atomic<SDFlags> m_sdFlags{SD_DACL};
    std::atomic<Failover> m_reconnectFailover{Failover::yes};

    // Belongs to whoever holds the binding's lock.
    Standing m_standing = Standing::good;

    // For those who ask while another thread connects.
    mutable std::mutex m_stateMutex;
    State m_state;
    Renewal m_renewal;
};

// Whether the server is a controller of the domain.
bool ServerInDomain(const std::string& server, const std::string& domain);

}  // namespace zorv
