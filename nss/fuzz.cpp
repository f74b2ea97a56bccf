// The first byte chooses the reader that gets the rest.

#include <cstdlib>

#include "nss/local_passwd.h"
#include "nss/sxd_query.h"
#include "nss/user_list.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view bytes(reinterpret_cast<const char*>(data + 1), size - 1);
    Notes notes;
    MsgStatus status;
    std::optional<UserProfile> user;
    switch (data[0]) {
        case 'l':
            user = getnext(bytes);
            if (user && (user->name + user->gecos + user->shell).find(':') != std::string::npos)
                abort();
            break;
        case 'u':
            parseUserProperty(bytes, use_sysrights, notes);
            break;
        case 'r':
            readReply(MsgNewFromData(ShreddedBytes(bytes), VSXPrivGetMsgTable(), status), user);
            break;
    }
    return 0;
}
