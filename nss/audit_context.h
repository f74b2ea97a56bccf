// What one look-up works with: the configuration, a log, and the time it has.
#pragma once

#include "client/client_context.h"
#include "nss/audit_configuration.h"

// A look-up waits no longer than this for the audit daemon, whatever it waits for.
constexpr std::chrono::seconds LOOKUP_TIMEOUT{60};

struct AuditContext : ClientContext {
    // Sends the log records. They wait until the look-up is over, so that the log's connection
    // takes neither the last free descriptor nor the time that the look-up needs.
    ~AuditContext();

    const AuditConfiguration* configuration = nullptr;
};

// The configuration must outlive the context. The time starts now.
void InitAuditLevelContext(AuditContext& context, const AuditConfiguration& configuration);

// Logs what was noted while the configuration was read. Only the first call does.
void logNotes(const AuditContext& context);

// A log for work that is no look-up, already sending.
LogBufferHandle OpenLog(const AuditConfiguration& configuration);

// Log records of a function that has a `context`, in a file that defines its UNIT.
#define SX_DEBUG(...) \
    LogBufferWrite2(context.log, CLOG_LEVEL_DEBUG, UNIT, __LINE__, __func__, __VA_ARGS__)
#define SX_TRACE(...) \
    LogBufferWrite2(context.log, CLOG_LEVEL_TRACE, UNIT, __LINE__, __func__, __VA_ARGS__)
