// The first byte chooses the reader that gets the rest.

#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>

#include "client/properties.h"
#include "client/properties2.h"
#include "client/server.h"
#include "client/value_text.h"

namespace {

void readMessage(std::string_view bytes) {
    MsgStatus status;
    const MsgHandle message = MsgNewFromData(ShreddedBytes(bytes), GetMsgTable(), status);
    Msg2String(message);
    bool flag;
    int32_t number;
    uint32_t unsignedNumber;
    std::string_view text;
    std::vector<std::string_view> texts;
    std::vector<std::pair<std::string_view, std::string_view>> pairs;
    MsgTag tag;
    while (MsgPeekData(message, tag) == MSG_SUCCESS && tag != MSG_TAG_END) {
        const bool isRead = MsgReadBool(message, flag) == MSG_SUCCESS ||
                            MsgReadInt32(message, number) == MSG_SUCCESS ||
                            MsgReadUInt32(message, unsignedNumber) == MSG_SUCCESS ||
                            MsgReadStringSet(message, texts) == MSG_SUCCESS ||
                            MsgReadKeyValueSet(message, pairs) == MSG_SUCCESS ||
                            MsgReadTagged(message, tag, text) == MSG_SUCCESS;
        // What was accepted as a message can be read to its end.
        if (!isRead) abort();
    }
}

void serveClient(std::string_view bytes) {
    int pair[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, pair) != 0) abort();
    send(pair[0], bytes.data(), bytes.size(), MSG_DONTWAIT);
    shutdown(pair[0], SHUT_WR);
    SessionStatus status;
    const auto session = SessionAccept(pair[1], pair[1], Deadline::never(), GetMsgTable(),
                                       SKEIN2_MSG_SIGNING_ALLOWED, status);
    while (SessionRecv(session, Deadline::never(), status) || status == SESSION_WILL_RETRY) {
    }
    close(pair[0]);
    close(pair[1]);
}

void readAgentConfiguration(std::string_view text) {
    CProperties properties;
    CPropsStatus status;
    properties.parse(text, {}, status);
    for (const std::string& key : properties.GetPropertyKeys("", status)) {
        properties.GetProperty(key, status);
        properties.GetPropertyTime(key, 's', 1, status);
        properties.GetValueList(key, status);
        properties.IsStringInPropertyList(key, "value", "", true, status);
        properties.IsIntegerInPropertyList(key, 5, "", status);
    }
}

void readAuditConfiguration(std::string_view text) {
    for (const bool expandVariables : {false, true}) {
        CProperties2 properties(expandVariables);
        properties.loadFromText(text);
        int status;
        for (const auto& property : properties.getPropertyList("")) {
            properties.getTime(property.name, 's', 1, status);
            properties.getUInt(property.name, 1);
            properties.getValueList(property.name, "", status);
        }
    }
    // Whatever a value is, it can be written so that it is read back.
    CProperties2 properties;
    properties.loadFromText("key: " + VFWEscapeValue(text));
    if (properties.getProperty("key") != text) abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr void (*READERS[])(std::string_view) = {
        readMessage, serveClient, readAgentConfiguration, readAuditConfiguration};
    if (size == 0) return 0;
    READERS[data[0] % std::size(READERS)]({reinterpret_cast<const char*>(data + 1), size - 1});
    return 0;
}
