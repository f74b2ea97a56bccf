// The audit-trail events that the log knows how to write.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace zorv {

struct AuditTrailEventDef {
    int category;
    // Unique within the category.
    uint32_t id;
    size_t paramCount;
    // Each "%s" is a parameter; nothing else is replaced.
    std::string_view format;
    const char* description;
};

// 0 when there is no such category.
int auditTrailCategoryNumber(std::string_view name);
// Null when the category has no such event.
const AuditTrailEventDef* findAuditTrailEventDef(int category, uint32_t id);

}  // namespace zorv
