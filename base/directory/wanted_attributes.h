// The attributes that one read through the caching binding asks for, and whether a cached copy can
// supply them.
//
// DN values are cached in the form in which they were read. A copy that was read with extended DNs
// records that in "_ExtendedDNs", and can serve requests for both plain and extended DNs.
#pragma once

#include "base/cache/attribute_lists.h"
#include "base/cache/cache_ops.h"

namespace zorv {

class WantedAttributes final {
public:
    // Keeps a reference to `names`, which must outlive this object.
    WantedAttributes(const AttributeList& names, ExtendedDN extendedDNs, CacheOps ops);
    WantedAttributes(const WantedAttributes&) = delete;
    WantedAttributes& operator=(const WantedAttributes&) = delete;

    const AttributeList& names() const { return m_names; }
    unsigned listId() const { return m_listId; }
    ExtendedDN extendedDNs() const { return m_extendedDNs; }

    // Whether the copy was read with a matching attribute list and has the wanted form of DNs.
    bool areIn(const ADObject& cached) const;
    // Whether the copy has the wanted attributes, whichever lists it was read with. This weaker
    // test is enough when the directory can't be asked.
    bool areCoveredBy(const ADObject& cached) const;

    // Records in an object that has just been read which list and which form of DNs it was read
    // with, and which attributes are truncated.
    void mark(const ADObject& fresh) const;
    // Converts the DN values of a cached copy to the wanted form, restores the flags of its
    // truncated attributes, and returns the copy.
    const ADObject& adapt(const ADObject& cached) const;

private:
    bool hasWantedForm(const ADObject& cached) const;

    const AttributeList m_merged;
    const AttributeList& m_names;
    const unsigned m_listId;
    const ExtendedDN m_extendedDNs;
};

// Records that the object now has all values of the attribute `name`. Returns the names of the
// attributes that must be copied into the cached copy to record the same there.
std::vector<std::string> markAsWhole(const ADObject& object, const std::string& name);

bool isExtendedDN(std::string_view value);
// Reduces the attribute's extended DNs to plain DNs, without marking the attribute as changed.
void stripExtendedDNs(ADAttribute& attribute);

}  // namespace zorv
