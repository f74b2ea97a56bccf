// What a look-up of a user says to the audit daemon, and hears from it.
#pragma once

#include "client/message.h"

inline MsgHandle question() {
    MsgStatus status;
    MsgHandle message = MsgNew(sxd::NSSGetPasswdDataByName2, VSXPrivGetMsgTable(), status);
    MsgWriteString(message, "administrator");
    MsgWriteBool(message, false);
    MsgComplete(message);
    return message;
}

inline MsgHandle answer() {
    MsgStatus status;
    MsgHandle message = MsgNew(sxd::NSSGetPasswdDataByName2, VSXPrivGetMsgTable(), status);
    MsgWriteBool(message, true);
    for (const char* text : {"administrator", "x"}) MsgWriteString(message, text);
    for (const uint32_t id : {10000, 10000}) MsgWriteUInt32(message, id);
    for (const char* text : {"The administrator", "/home/administrator", "/bin/bash"})
        MsgWriteString(message, text);
    MsgComplete(message);
    return message;
}
