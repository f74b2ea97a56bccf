// The audit-trail events that the log knows how to write.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace zorv {

struct AuditTrailEventDef {
    int category;
    // The event's id, which is unique within its category.
    uint32_t id;
    size_t paramCount;
    // The event's text. Each "%s" stands for one parameter; no other conversions are replaced.
    std::string_view format;
    const char* description;
};

// Returns the number of a category, or 0 for an unknown name.
int auditTrailCategoryNumber(std::string_view name);
// Returns the definition of an event, or null when the category has no such event.
const AuditTrailEventDef* findAuditTrailEventDef(int category, uint32_t id);

}  // namespace zorv
