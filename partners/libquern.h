// The interface of the client API library, which asks the agent daemon about users, groups and the
// domain. Programs link /opt/velmora/lib64/libquern.so; 32-bit programs load
// /opt/velmora/lib/libquern.so.
//
// Functions that can fail return a VXQ_CODE. All texts are UTF-8. Results belong to the caller, who
// releases them with the vxqFree functions. The library never calls `getpwnam` or its kin, because
// the NSS module calls the library from inside them.
#pragma once

#include <cstdint>

#define CONSTANT(name, value) name = value,
enum VxqConstant : int {
#include "partners/libquern_constants.def"
};
#undef CONSTANT

struct VxqSession;
struct VxqObject;
struct VxqObjectList;
struct VxqSearch;

// The network status while the agent is still finding out whether it reaches the domain.
constexpr int VXQ_NETWORK_UNSETTLED = 1;
// The search scope that covers the base and everything below it.
constexpr int VXQ_SEARCH_SUBTREE = 2;

struct VxqStringSet {
    int32_t count;
    char** texts;
};
struct VxqKeyValueSet {
    int32_t count;
    char** keys;
    char** values;
};

#pragma GCC visibility push(default)
extern "C" {
int vxqGetMajorVersion();
int vxqGetMinorVersion();
void vxqShutdown();
// These return the text of a code. The library owns the text, so the caller does not free it.
const char* vxqGetVxqCodeStr(int code);
const char* vxqGetErrSystemStr(int errorSystem);

// Opens a session. `major` and `minor` are the version of this interface that the caller expects.
int vxqSessionOpen(int major, int minor, VxqSession** session);
void vxqSessionClose(VxqSession* session);
// These set and get a VXQ_OPT option. The value is an int32_t and `size` is its size. The pointer
// from vxqGetOption belongs to the session.
int vxqSetOption(VxqSession* session, int option, const void* value, int size);
int vxqGetOption(VxqSession* session, int option, const void** value);
int vxqSetSessionID(VxqSession* session, const char* id);
int vxqIsSessionConnected(VxqSession* session);
int vxqGetSessionCode(VxqSession* session);

int vxqLookupObjectByUnixId(VxqSession* session, int type, int id, VxqObject** object);
int vxqLookupObjectByName(VxqSession* session, const char* category, const char* name,
                          VxqObject** object);
int vxqLookupObjectBySamUpnName(VxqSession* session, const char* category, const char* name,
                                const char* userCategory, VxqObject** object);
int vxqLookupObjectByGuid(VxqSession* session, const char* guid, VxqObject** object);
int vxqLookupObjectBySid(VxqSession* session, const char* sid, VxqObject** object);

// These iterate over an object's attribute names, until the result is not 0. `count` receives the
// attribute's number of values.
int vxqGetFirstAttribute(VxqSession* session, VxqObject* object, char** name, int32_t* count);
int vxqGetNextAttribute(VxqSession* session, VxqObject* object, char** name, int32_t* count);
int vxqGetAttributeList(VxqSession* session, VxqObject* object, const char* name, char*** values,
                        int32_t* count);
// These give the first value of the attribute `name`.
int vxqGetAttributeStr(VxqSession* session, VxqObject* object, const char* name, char** value);
int vxqGetAttributeInt(VxqSession* session, VxqObject* object, const char* name, int32_t* value);
// Gives the next object of `list`. At the end the result is not 0, and the list is freed.
int vxqObjectListNext(VxqSession* session, VxqObjectList* list, VxqObject** object);

// The vxqLdap functions query the directory itself, not the daemon's cache. `attributes` is a
// null-terminated list; an empty list asks for all attributes.
int vxqLdapFetch(VxqSession* session, const char* base, const char* filter,
                 const char* const* attributes, VxqObject** object);
// Starts a search. A null `server` or `base` means that of the joined domain, and a limit of 0
// means no limit.
int vxqLdapSearchOpen(VxqSession* session, const char* base, const char* filter, const char* server,
                      const char* const* attributes, int scope, int sizeLimit, int timeLimit,
                      VxqSearch** search);
// Gives the number of entries found. Returns VXQ_CODE_SEARCH_IN_PROGRESS when more may follow.
int vxqLdapSearchInfo(VxqSearch* search, int32_t* total);
// Gives the next entry. Returns VXQ_CODE_NO_MORE after the last entry.
int vxqLdapSearchNext(VxqSearch* search, VxqObject** entry);
int vxqLdapSearchClose(VxqSearch* search);

int vxqGetNetworkStatus(VxqSession* session, int* status);
int vxqGetDomainRids(VxqSession* session, VxqKeyValueSet** rids);
int vxqNetworkChange(VxqSession* session);
int vxqPing(VxqSession* session);
int vxqGetKerberosName(VxqSession* session, const char* name, int useSamName, char** principal);
// Gives the audit level of `user`: -1 not set, 0 audit if possible, 1 no audit, 2 audit required, 3
// use the system rights.
int vxqGetAuditLevel(VxqSession* session, const char* user, int* level);

int vxqAuthValidateAccount(VxqSession* session, const char* name, unsigned flags);
int vxqAuthValidatePlainTextUserNonVXQ(VxqSession* session, const char* name, const char* password);
// These two also give the user's object in `*user`, unless `user` is null.
int vxqAuthValidatePlainTextUser(VxqSession* session, const char* name, const char* password,
                                 VxqObject** user);
int vxqAuthValidateKerberosUser(VxqSession* session, const void* token, int length,
                                const char* service, VxqObject** user);

int vxqDomainFromDN(const char* name, char** domain);
// Gives the agent's health. `*message` stays null when there is no message.
int vxqSystemHealthInfo(VxqSession* session, int refresh, int* healthCode, int* errorSystem,
                        int* errorSystemCode, char** message);
// These may succeed and leave their result null.
int vxqGetForestList(VxqSession* session, unsigned flags, VxqObjectList** forests);
int vxqGetDomainList(VxqSession* session, unsigned flags, VxqObjectList** domains);
int vxqGetDCInfo(VxqSession* session, const char* controller, VxqObject** object);
int vxqGetDomainControllers(VxqSession* session, const char* domain, unsigned flags,
                            VxqStringSet** controllers);

void vxqFreeObject(VxqObject* object);
void vxqFreeString(char* text);
void vxqFreeStringList(char** texts);
void vxqFreeStringSet(VxqStringSet* set);
void vxqFreeKeyValueSet(VxqKeyValueSet* set);
}
#pragma GCC visibility pop
