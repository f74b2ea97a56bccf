// What can be done in a directory. Whoever reads and writes directory objects takes a Binding; it
// stands for one server (LDAPBinding), a whole domain, or a cache before them.
//
// Everything here throws LDAPException, with the server's result code or one of the LDAP library's
// (LDAP_TIMEOUT, LDAP_SERVER_DOWN ...), when it didn't work. `isConnectionFailure` tells whether
// that was for want of a server.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/object/object.h"

namespace zorv {

// None stands for all attributes, "1.1" for no attribute.
using AttributeList = std::vector<std::string>;

inline constexpr char ANY_OBJECT[] = "(objectclass=*)";

// As LDAP counts them.
enum class Scope : int { base = 0, oneLevel = 1, subtree = 2 };

// Whether DNs among the values lose the GUID and SID that the server may put in front.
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
    // Empty: the server's domain, on a global catalog the whole forest.
    std::string base{};
    AttributeList attributes{};
    Scope scope = Scope::subtree;
    // More objects than this are left out; 0 is no limit.
    int sizeLimit = 0;
    ExtendedDN extendedDNs = ExtendedDN::strip;
    // Fetches the answer in as many pages as the server makes of it. Without that, an answer which
    // is more than the server gives at once is an error.
    bool paged = false;
};

// What becomes of the values in the directory. `replaceOrRemove` removes attributes that have no
// value left in the object.
enum class Modification : int { replaceOrRemove = -1, add = 0, remove = 1, replace = 2 };

enum class TreeDelete { no, yes };

class PagedObjectListImpl;
using PagedObjectList = std::shared_ptr<PagedObjectListImpl>;

class Binding : public std::enable_shared_from_this<Binding> {
public:
    virtual ~Binding() = default;

    virtual std::string getServer() const = 0;
    virtual bool isConnected() const = 0;

    // These read. They throw LDAPNoSuchObjectException when nothing is at the DN or the base.

    // No object when the filter doesn't match it.
    virtual ADObject fetch(const FetchRequest& request) = 0;
    virtual ADObjectList search(const SearchRequest& request) = 0;
    virtual ADObjectList children(const ADObject& parent, const AttributeList& attributes) = 0;

    // These write. Where another server has to do that, they throw LDAPReferralException with its
    // URL as the text.

    virtual void add(const ADObject& object) = 0;
    // `newName` stands as in a DN, with escapes; without a type it is a CN. The object keeps its
    // old DN.
    virtual void rename(const ADObject& object, const std::string& newName) = 0;
    // Sends what the program has changed in the object.
    virtual void update(const ADObject& object, Modification modification) = 0;
    virtual void remove(const ADObject& object, TreeDelete treeDelete) = 0;

    // Starts a search that is read page by page, and fetches the first one. The binding must be
    // owned by a shared_ptr; the search keeps it.
    virtual PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request) = 0;
    // Fetches the next page. A page size of 0 ends the search on the server.
    virtual void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) = 0;
};

}  // namespace zorv
