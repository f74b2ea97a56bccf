// A binding to one server over LDAP.
//
//   LDAPBinding server;
//   server.openConnection("dc1.example.com");
//   const ADObject rootDse = server.fetch({});
//
// Threads may share it: one at a time has the connection, for the whole of its operation.
#pragma once

#include <ldap.h>

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "base/foundation/mutex.h"
#include "base/ldap/binding.h"

namespace zorv {

class LDAPBinding : public virtual Binding {
public:
    // Not connected. The time-outs are those of the configuration.
    LDAPBinding();
    ~LDAPBinding() override;
    LDAPBinding(const LDAPBinding&) = delete;
    LDAPBinding& operator=(const LDAPBinding&) = delete;

    // Connects to "host" or "host:port", in place of the connection before. Nobody is logged on
    // then.
    void openConnection(const std::string& server);
    virtual void disconnect();
    // False also after the connection was lost. It doesn't come back by itself, since the next one
    // would be nobody's.
    bool isConnected() const override;

    std::string getServer() const override;
    // Names the server where it was connected to by another name, or by its address.
    void setServer(const std::string& name);
    // -1 when there is no connection.
    int getPort() const;

    // How long an operation may take, and how long a search may wait for the next part of its
    // answer. NO_TIMEOUT is no limit.
    static constexpr auto NO_TIMEOUT = std::chrono::nanoseconds::max();
    void setTimeout(std::chrono::nanoseconds timeout);
    void setSearchTimeout(std::chrono::nanoseconds timeout);

    ADObject fetch(const FetchRequest& request) override;
    ADObjectList search(const SearchRequest& request) override;
    ADObjectList children(const ADObject& parent, const AttributeList& attributes) override;
    PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request) override;
    void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) override;
    // Adds all values of one attribute to the object, however many the server gives at a time.
    virtual void getAttributeValues(const ADObject& object, const std::string& name,
                                    ExtendedDN extendedDNs = ExtendedDN::strip);

    void add(const ADObject& object) override;
    void rename(const ADObject& object, const std::string& newName) override;
    void update(const ADObject& object, Modification modification) override;
    void remove(const ADObject& object, TreeDelete treeDelete) override;
    // Gives the object another parent. It keeps its old DN.
    virtual void move(const ADObject& object, const std::string& newParent);

private:
    Mutex m_mutex;
};

}  // namespace zorv
