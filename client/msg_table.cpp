#include "client/msg_table.h"

#include <algorithm>

namespace {

#define MESSAGE(type, flag, name) {type, flag, #name},
constexpr MsgDefinitionEntry QUORAD_MESSAGES[] = {
#include "client/quorad_messages.def"
};
constexpr MsgDefinitionEntry SXD_MESSAGES[] = {
#include "client/sxd_messages.def"
};
#undef MESSAGE

static_assert(std::ranges::is_sorted(QUORAD_MESSAGES, {}, &MsgDefinitionEntry::msgType));
static_assert(std::ranges::is_sorted(SXD_MESSAGES, {}, &MsgDefinitionEntry::msgType));

constexpr struct {
    uint16_t first, last;
    uint32_t category;
} CATEGORIES[] = {
    {0, 9, 0x100000},       {100, 199, 0x100005},   {200, 299, 0x100007},   {500, 699, 0x100008},
    {700, 799, 0x10000A},   {800, 899, 0x10000B},   {900, 999, 0x100003},   {1100, 1199, 0x100006},
    {1200, 1299, 0x100002}, {1300, 1399, 0x100009}, {1400, 1499, 0x100004},
};

const MsgDefinitionEntry* find(MsgDefinitionHandle table, uint16_t type) {
    const auto row = std::ranges::lower_bound(table, type, {}, &MsgDefinitionEntry::msgType);
    return row != table.end() && row->msgType == type ? &*row : nullptr;
}

bool hasFlag(MsgDefinitionHandle table, uint16_t type, MsgFlag flag) {
    const MsgDefinitionEntry* row = find(table, type);
    return row && (row->msgFlag & flag) == flag;
}

}  // namespace

MsgDefinitionHandle GetMsgTable() { return QUORAD_MESSAGES; }
MsgDefinitionHandle VSXPrivGetMsgTable() { return SXD_MESSAGES; }

const char* MsgTableGetMsgTypeName(MsgDefinitionHandle table, uint16_t type) {
    const MsgDefinitionEntry* row = find(table, type);
    return row ? row->msgName : nullptr;
}

bool MsgTableHasSensitiveData(MsgDefinitionHandle table, uint16_t type) {
    return hasFlag(table, type, NR_SENS);
}

bool MsgTableGetAuthRequired(MsgDefinitionHandle table, uint16_t type) {
    return hasFlag(table, type, AUTH_REQ);
}

bool MsgTableGetDoAsync(MsgDefinitionHandle table, uint16_t type) {
    return hasFlag(table, type, DO_ASYNC);
}

uint32_t GetMsgTypeCategory(uint16_t type) {
    for (const auto& row : CATEGORIES)
        if (type >= row.first && type <= row.last) return row.category;
    return 0;
}
