#include "nss/audit_context.h"

void InitAuditLevelContext(AuditContext& context, const AuditConfiguration& configuration) {
    context.configuration = &configuration;
    context.programName = configuration.programName;
    context.daemonName = "sxd";
    context.socketPath = configuration.sxdSocket;
    context.msgDefs = VSXPrivGetMsgTable();
    context.signSetting = configuration.signSetting;
    context.connectTimeout = configuration.connectTimeout;
    context.commTimeout = configuration.commTimeout;
    context.deadline = Deadline::after(LOOKUP_TIMEOUT);
    context.isDockerContainer = configuration.isDockerContainer;
    InitClientContext(context, configuration.logDestination, configuration.logLevel);
}

AuditContext::~AuditContext() {
    session.reset();
    StartSkein2Logging(*this);
}

void logNotes(const AuditContext& context) {
    if (context.configuration->areNotesLogged.exchange(true)) return;
    for (const Notes::Note& note : context.configuration->notes)
        LogBufferWrite2(context.log, note.level, note.unit, 0, note.function, "%s",
                        note.text.c_str());
}

LogBufferHandle OpenLog(const AuditConfiguration& configuration) {
    LogBufferHandle log = LogBufferNew({configuration.programName, configuration.logDestination,
                                        configuration.logLevel, "sxd", configuration.sxdSocket,
                                        VSXPrivGetMsgTable(), configuration.signSetting,
                                        configuration.connectTimeout, configuration.logTimeout});
    LogBufferStartLogging(log);
    return log;
}
