#include "nss/user_list.h"

#include <algorithm>

#include "nss/user_profile.h"
#include "safe/text.h"

namespace {

constexpr const char* UNIT = "../../lib/vsxfw//sx_auditlevel";

int stringToUserType(std::string_view text) {
    constexpr std::string_view TYPES[] = {"localuser", "aduser"};
    for (int type = 1; type <= 2; ++type)
        if (SafeEqualNoCase(text, TYPES[type - 1])) return type;
    return 0;
}

// The pieces between colons, without blanks.
std::vector<std::string> fieldsOf(std::string_view entry) {
    std::vector<std::string> fields(1);
    for (const char c : entry) {
        if (c == ':')
            fields.emplace_back();
        else if (c != ' ')
            fields.back() += c;
    }
    return fields;
}

}  // namespace

const UserProperty* UserList::find(std::string_view user) const {
    const auto entry = std::ranges::find(entries, user, &UserProperty::name);
    return entry == entries.end() ? nullptr : &*entry;
}

const UserProperty* UserList::find(uid_t uid) const {
    const auto entry = std::ranges::find(entries, uid, &UserProperty::uid);
    return entry == entries.end() ? nullptr : &*entry;
}

UserProperty parseUserProperty(std::string_view entry, AuditLevel standard, Notes& notes) {
    std::vector<std::string> fields = fieldsOf(entry);
    const size_t count = fields.size();
    fields.resize(4);
    UserProperty user{{}, parseId(fields[0]), VSXStringToAuditLevel(fields[1]).value_or(standard)};
    if (!user.uid) user.name = fields[0];
    // A colon at the end of the entry begins no further field.
    const bool hasUidField = count > 3 || !fields[2].empty();
    if (hasUidField) user.uid = parseId(fields[2]);
    if (count > 4 || (hasUidField && !user.uid))
        notes.add(CLOG_LEVEL_DEBUG, UNIT, __func__, "WARN: invalid list entry format>>> %.*s",
                  static_cast<int>(entry.size()), entry.data());
    notes.add(CLOG_LEVEL_TRACE, UNIT, __func__, "parsed user property: <%s>:%s:%ld:%d",
              user.name.c_str(), VSXAuditLevelToString(user.auditLevel),
              user.uid ? static_cast<long>(*user.uid) : -1L,
              count > 3 ? stringToUserType(fields[3]) : 1);
    return user;
}
