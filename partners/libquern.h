// The client API library: it asks the agent daemon about users, groups and the domain. Programs
// link it as /opt/velmora/lib64/libquern.so; 32-bit ones load /opt/velmora/lib/libquern.so.
//
// Functions that can fail return a VXQ_CODE. Texts go in and out as UTF-8. What a function hands
// out belongs to the caller, who gives it back with one of the vxqFree functions. The library never
// looks users up through the C library, since it is itself asked for them there.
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
// The scope of a search for everything below its base.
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
// These two belong to the library.
const char* vxqGetVxqCodeStr(int code);
const char* vxqGetErrSystemStr(int errorSystem);

// The version is that of the interface which the caller knows.
int vxqSessionOpen(int major, int minor, VxqSession** session);
void vxqSessionClose(VxqSession* session);
// An option's value is an int32_t; its size goes with it. The value read belongs to the session.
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

// Walk over the names until the code isn't 0; `count` gets the number of values.
int vxqGetFirstAttribute(VxqSession* session, VxqObject* object, char** name, int32_t* count);
int vxqGetNextAttribute(VxqSession* session, VxqObject* object, char** name, int32_t* count);
int vxqGetAttributeList(VxqSession* session, VxqObject* object, const char* name, char*** values,
                        int32_t* count);
// The first value.
int vxqGetAttributeStr(VxqSession* session, VxqObject* object, const char* name, char** value);
int vxqGetAttributeInt(VxqSession* session, VxqObject* object, const char* name, int32_t* value);
// The next object, until the code isn't 0. That also gives the list back.
int vxqObjectListNext(VxqSession* session, VxqObjectList* list, VxqObject** object);

// These ask the directory itself. `attributes` ends with a null; an empty list gets them all.
int vxqLdapFetch(VxqSession* session, const char* base, const char* filter,
                 const char* const* attributes, VxqObject** object);
// A null server or base is the joined domain's, and a limit of 0 is none.
int vxqLdapSearchOpen(VxqSession* session, const char* base, const char* filter, const char* server,
                      const char* const* attributes, int scope, int sizeLimit, int timeLimit,
                      VxqSearch** search);
// The number of entries; VXQ_CODE_SEARCH_IN_PROGRESS when more may come.
int vxqLdapSearchInfo(VxqSearch* search, int32_t* total);
// VXQ_CODE_NO_MORE after the last entry.
int vxqLdapSearchNext(VxqSearch* search, VxqObject** entry);
int vxqLdapSearchClose(VxqSearch* search);

int vxqGetNetworkStatus(VxqSession* session, int* status);
int vxqGetDomainRids(VxqSession* session, VxqKeyValueSet** rids);
int vxqNetworkChange(VxqSession* session);
int vxqPing(VxqSession* session);
int vxqGetKerberosName(VxqSession* session, const char* name, int useSamName, char** principal);
// -1 not set, 0 audit if possible, 1 no audit, 2 audit required, 3 as the system's rights say.
int vxqGetAuditLevel(VxqSession* session, const char* user, int* level);

int vxqAuthValidateAccount(VxqSession* session, const char* name, unsigned flags);
int vxqAuthValidatePlainTextUserNonVXQ(VxqSession* session, const char* name, const char* password);
// `user` may be null in these two.
int vxqAuthValidatePlainTextUser(VxqSession* session, const char* name, const char* password,
                                 VxqObject** user);
int vxqAuthValidateKerberosUser(VxqSession* session, const void* token, int length,
                                const char* service, VxqObject** user);

int vxqDomainFromDN(const char* name, char** domain);
// `message` may stay null.
int vxqSystemHealthInfo(VxqSession* session, int refresh, int* healthCode, int* errorSystem,
                        int* errorSystemCode, char** message);
// These may succeed without a result.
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
