#include "nss/sxd_query.h"

namespace {

constexpr const char* UNIT = "../../lib/vsxfw//nssQueryDaemon";

template <class WriteItems>
int ask(const AuditContext& context, uint16_t type, MsgHandle& reply, WriteItems writeItems) {
    MsgStatus built;
    const MsgHandle request = MsgNew(type, context.msgDefs, built);
    writeItems(request);
    if (MsgComplete(request) != MSG_SUCCESS) return -1;
    SessionStatus sent;
    reply = SessionSend(context.session, request, context.deadline, sent);
    return sent;
}

template <class Text>
bool readText(const MsgHandle& reply, Text& text) {
    std::string_view read;
    if (MsgReadString(reply, read) != MSG_SUCCESS) return false;
    text.assign(read);
    return true;
}

}  // namespace

int nSSQuerySxdByName(const AuditContext& context, std::string_view name, bool isLocalOnly,
                      MsgHandle& reply) {
    return ask(context, sxd::NSSGetPasswdDataByName2, reply, [&](const MsgHandle& request) {
        MsgWriteString(request, name);
        MsgWriteBool(request, isLocalOnly);
    });
}

int nSSQuerySxdByUid(const AuditContext& context, uid_t uid, bool isLocalOnly, MsgHandle& reply) {
    return ask(context, sxd::NSSGetPasswdDataByUID2, reply, [&](const MsgHandle& request) {
        MsgWriteUInt32(request, uid);
        MsgWriteBool(request, isLocalOnly);
    });
}

int nSSQueryDaemonByName(const AuditContext& context, std::string_view name, MsgHandle& reply) {
    return ask(context, sxd::NSSGetPasswdDataByName, reply,
               [&](const MsgHandle& request) { MsgWriteString(request, name); });
}

int nSSQueryDaemonByUid(const AuditContext& context, uid_t uid, MsgHandle& reply) {
    return ask(context, sxd::NSSGetPasswdDataByUID, reply,
               [&](const MsgHandle& request) { MsgWriteUInt32(request, uid); });
}

bool readReply(const MsgHandle& reply, std::optional<UserProfile>& user) {
    user.reset();
    bool isFound;
    if (MsgReadBool(reply, isFound) != MSG_SUCCESS) return false;
    if (!isFound) return true;
    UserProfile read;
    const bool isWhole = readText(reply, read.name) && readText(reply, read.password) &&
                         MsgReadUInt32(reply, read.uid) == MSG_SUCCESS &&
                         MsgReadUInt32(reply, read.gid) == MSG_SUCCESS &&
                         readText(reply, read.gecos) && readText(reply, read.homeDirectory) &&
                         readText(reply, read.shell);
    if (isWhole) user = std::move(read);
    return isWhole;
}

bool PingSxd(AuditContext& context) {
    SX_DEBUG("sx nss: Pinging");
    OpenSKEIN2Session(context);
    MsgHandle reply;
    const int status = ask(context, sxd::SXPing, reply, [](const MsgHandle&) {});
    if (status != SESSION_SUCCESS)
        SX_DEBUG("NssPing failed with session error %d:%s", status, SessionErr2Str(status));
    return status == SESSION_SUCCESS;
}
