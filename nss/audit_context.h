// The context of one look-up: the configuration, a log, a session and a deadline.
#pragma once

#include "client/client_context.h"
#include "nss/audit_configuration.h"

// The longest that one look-up waits for the audit daemon, all its exchanges together.
constexpr std::chrono::seconds LOOKUP_TIMEOUT{60};

struct AuditContext : ClientContext {
    // Sends the log records. They are held back until the look-up is over, so that the log's
    // connection does not use up the process's last free descriptor or the look-up's time.
    ~AuditContext();

    const AuditConfiguration* configuration = nullptr;
};

// Sets up `context` and starts its LOOKUP_TIMEOUT. `configuration` must outlive the context.
void InitAuditLevelContext(AuditContext& context, const AuditConfiguration& configuration);

// Logs the records that were kept while the configuration was read. Later calls with the same
// configuration do nothing.
void logNotes(const AuditContext& context);

// Returns a log buffer, already forwarding to the audit daemon, for work outside a look-up.
LogBufferHandle OpenLog(const AuditConfiguration& configuration);

// These log a record. They need a variable `context` and a constant UNIT, the record's source name.
#define SX_DEBUG(...) \
    LogBufferWrite2(context.log, CLOG_LEVEL_DEBUG, UNIT, __LINE__, __func__, __VA_ARGS__)
#define SX_TRACE(...) \
    LogBufferWrite2(context.log, CLOG_LEVEL_TRACE, UNIT, __LINE__, __func__, __VA_ARGS__)
