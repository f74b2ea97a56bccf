// The interface for reading and writing directory objects. A Binding stands for one server
// (LDAPBinding), for a whole domain (ADBinding), or for a cache in front of them.
//
// All operations throw LDAPException on failure, with the server's result code or a code of the
// LDAP library (LDAP_TIMEOUT, LDAP_SERVER_DOWN ...). `isConnectionFailure` tells whether the reason
// was that no server could be reached.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/object/object.h"

namespace zorv {

// The attributes to read. An empty list asks for all attributes, "1.1" for none.
using AttributeList = std::vector<std::string>;

inline constexpr char ANY_OBJECT[] = "(objectclass=*)";

// How deep a search goes below its base. The numbers are those of LDAP.
enum class Scope : int { base = 0, oneLevel = 1, subtree = 2 };

// Whether values that are DNs keep the GUID and SID that the server may put in front of them.
enum class ExtendedDN { strip, keep };

struct FetchRequest {
    // The empty DN is the server's own entry, the root DSE.
    std::string dn{};
    AttributeList attributes{};
    std::string filter = ANY_OBJECT;
    ExtendedDN extendedDNs = ExtendedDN::strip;
};

struct SearchRequest {
    std::string filter = ANY_OBJECT;
    // An empty base is the server's domain, or on a global catalog the whole forest.
    std::string base{};
    AttributeList attributes{};
    Scope scope = Scope::subtree;
    // The most objects to return; 0 means no limit.
    int sizeLimit = 0;
    ExtendedDN extendedDNs = ExtendedDN::strip;
    // Whether to fetch the answer page by page. Without paging, an answer that exceeds the server's
    // own size limit is an error.
    bool paged = false;
};

// What `update` does with the values of each changed attribute. `replaceOrRemove` replaces them,
// and removes an attribute that has no values left.
enum class Modification : int { replaceOrRemove = -1, add = 0, remove = 1, replace = 2 };

enum class TreeDelete { no, yes };

class PagedObjectListImpl;
using PagedObjectList = std::shared_ptr<PagedObjectListImpl>;

class Binding : public std::enable_shared_from_this<Binding> {
public:
    virtual ~Binding() = default;

    virtual std::string getServer() const = 0;
    virtual bool isConnected() const = 0;

    // The reading operations throw LDAPNoSuchObjectException when the DN or the base doesn't exist.

    // The object at `request.dn`; null when it doesn't match the filter.
    virtual ADObject fetch(const FetchRequest& request) = 0;
    virtual ADObjectList search(const SearchRequest& request) = 0;
    virtual ADObjectList children(const ADObject& parent, const AttributeList& attributes) = 0;

    // The writing operations throw LDAPReferralException when another server has to make the
    // change. The exception's text is that server's URL.

    // Creates the entry with all attributes that have values, except our own ("_" in front).
    virtual void add(const ADObject& object) = 0;
    // Gives the entry a new RDN. `newName` must be escaped as in a DN; without "CN=" or "OU=" it is
    // taken as a CN. `object` keeps its old DN.
    virtual void rename(const ADObject& object, const std::string& newName) = 0;
    // Sends the object's dirty attributes, and marks them clean.
    virtual void update(const ADObject& object, Modification modification) = 0;
    virtual void remove(const ADObject& object, TreeDelete treeDelete) = 0;

    // Starts a paged search and fetches its first page. The binding must be owned by a shared_ptr,
    // because the search keeps it alive.
    virtual PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request) = 0;
    // Fetches the next page. A page size of 0 ends the search on the server.
    virtual void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) = 0;
};

}  // namespace zorv
