/*
 * Sends the daemon one request over a session opened for this call alone and turns the reply into
 * a bool. `refreshDirectoryObject` prepares the context, starts logging and opens the session, in
 * that order, then builds and sends the message. `isRefreshed` then reads the reply field by
 * field.
 */
#include "python/pyskein/refresh_object.h"

#include <stdexcept>

#include "client/client_context.h"

// Works only where a variable named `context` is in scope, hence the parameter of that name in
// `isRefreshed`.
#define LOG(...) LogBufferWrite(context.log, CLOG_LEVEL_ERROR, __VA_ARGS__)

namespace {

bool isRefreshed(const ClientContext& context, const MsgHandle& reply) {
    int32_t failure;
    std::vector<std::string_view> ignored;
    MsgStatus status = MsgReadInt32(reply, failure);
    // A nonzero number is the daemon's own report of failure, so it returns without a log line.
    // After 0 the string set must be readable too; its content is dropped.
    if (status == MSG_SUCCESS && failure != 0) return false;
    if (status == MSG_SUCCESS) status = MsgReadStringSet(reply, ignored);
    if (status != MSG_SUCCESS) LOG("Failure while reading message: %s", MsgErr2Str(status));
    return status == MSG_SUCCESS;
}

}  // namespace

bool refreshDirectoryObject(int type, std::string_view name) {
    ClientContext context;
    InitClientContext(context, nullptr, "pyskein2", "file /var/log/velmora_client.log", "pyskein2",
                      "info");
    StartSkein2Logging(context);
    if (!OpenSKEIN2Session(context)) throw std::runtime_error("failed to open SKEIN2 session");

    MsgStatus built;
    const MsgHandle request = MsgNew(quorad::ZoneRefreshObject, context.msgDefs, built);
    MsgWriteInt32(request, type);
    MsgWriteString(request, name);
    MsgWriteUInt32(request, 3);
    built = MsgComplete(request);
    if (built != MSG_SUCCESS) {
        LOG("Failed to complete message: %s", MsgErr2Str(built));
        return false;
    }
    SessionStatus sent;
    const MsgHandle reply = SessionSend(context.session, request,
                                        withinTimeout(context.deadline, context.commTimeout), sent);
    if (sent != SESSION_SUCCESS) {
        LOG("Failed to send message: %s, MsgType: %d.", SessionErr2Str(sent),
            quorad::ZoneRefreshObject);
        return false;
    }
    return isRefreshed(context, reply);
}
