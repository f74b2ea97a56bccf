// The attributes that one read through the caching binding asks for, and whether a cached copy can
// supply them.
//
// DN values are cached in the form in which they were read. A copy that was read with extended DNs
// says so in "_ExtendedDNs", and serves both kinds of request.
#pragma once

#include "base/cache/attribute_lists.h"
#include "base/cache/cache_ops.h"

namespace zorv {

class WantedAttributes final {
public:
    // Refers to `names`, which must outlive it.
    WantedAttributes(const AttributeList& names, ExtendedDN extendedDNs, CacheOps ops);
    WantedAttributes(const WantedAttributes&) = delete;
    WantedAttributes& operator=(const WantedAttributes&) = delete;

    const AttributeList& names() const { return m_names; }
    unsigned listId() const { return m_listId; }
    ExtendedDN extendedDNs() const { return m_extendedDNs; }

    // Whether the copy was read as this request would read it.
    bool areIn(const ADObject& cached) const;
    // Whether the copy will do when the directory can't be asked.
    bool areCoveredBy(const ADObject& cached) const;

    // Records in an object from the directory how it was read.
    void mark(const ADObject& fresh) const;
    // Brings the DN values of a cached copy into the wanted form, flags its truncated attributes
    // again, and returns the copy.
    const ADObject& adapt(const ADObject& cached) const;

private:
    bool hasWantedForm(const ADObject& cached) const;

    const AttributeList m_merged;
    const AttributeList& m_names;
    const unsigned m_listId;
    const ExtendedDN m_extendedDNs;
};

// Records that the object now has all values of the attribute. Returns the names of the attributes
// that a cached copy needs in order to know the same.
std::vector<std::string> markAsWhole(const ADObject& object, const std::string& name);

bool isExtendedDN(std::string_view value);
// Reduces the attribute's extended DNs to plain ones. That is no change to send to the directory.
void stripExtendedDNs(ADAttribute& attribute);

}  // namespace zorv
