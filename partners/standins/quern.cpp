// Stands in for the client API library. It knows the objects of partners/standins/directory_file.h
// by these attributes:
//
//   category        "Person", "Group", "Forest", "Domain", "Controller"; with an object of
//                   the category "Outage" the domain is out of reach
//   _UnixName, sAMAccountName, userPrincipalName, _Uid, objectGUID, objectSid
//   _AuditLevel     of a user; -1 when it is missing
//   password        of a user
//   domain          of a controller
//
// What was handed out and not given back is counted.

#include <atomic>
#include <cstring>
#include <map>

#include "partners/libquern.h"
#include "partners/standins/directory_file.h"

// Options live in a map because its nodes never move: the pointer that vxqGetOption gives out
// stays good until the session is closed, whatever other options are set later.
struct VxqSession {
    std::map<int, int32_t> options;
    // The outcome of the last call that went through handOutObject. Calls that don't go through it
    // leave the code as it was.
    int code = VXQ_CODE_SUCCESS;
};
// A copy of what the directory held, so it stays usable after its list, search or session is gone.
// `next` is the index of the attribute that vxqGetNextAttribute tells next.
struct VxqObject {
    DirectoryObject content;
    size_t next = 0;
};
// A snapshot taken when the list was made. `next` only grows, so a list can be walked once.
struct VxqObjectList {
    std::vector<DirectoryObject> objects;
    size_t next = 0;
};

// Has the contents of a list but another lifetime: a list deletes itself at its end, while a
// search lives until vxqLdapSearchClose.
struct VxqSearch : VxqObjectList {};

// C linkage and default visibility keep the plain name findable from outside the library. The
// count is back at its earlier value once everything handed out since has been given back.
extern "C" __attribute__((visibility("default"))) std::atomic<int> standinHandedOut;
std::atomic<int> standinHandedOut = 0;

namespace {

// The copy comes from strdup, so it must go back through vxqFreeString, which uses free and lowers
// the count.
char* handOut(const std::string& text) {
    ++standinHandedOut;
    return strdup(text.c_str());
}

// Counts the strings but not the array: two texts raise the count by 2 and take an array of 3
// pointers. The `()` zeroes the array, and the extra element stays null as the end mark that
// takeBack needs. No texts give an array with just that mark.
char** handOutAll(const std::vector<std::string>& texts) {
    char** copies = new char*[texts.size() + 1]();
    for (size_t i = 0; i < texts.size(); ++i) copies[i] = handOut(texts[i]);
    return copies;
}

// Undoes handOutAll. It reads up to the null mark, so `texts` must be an array from there and not
// null.
void takeBack(char** texts) {
    for (char** text = texts; *text; ++text) vxqFreeString(*text);
    delete[] texts;
}

// Hands out the first match only. When nothing was found, `*object` is left untouched and the
// session remembers the failure for vxqGetSessionCode.
int handOutObject(VxqSession* session, const std::vector<DirectoryObject>& found,
                  VxqObject** object) {
    session->code = found.empty() ? VXQ_CODE_NO_SUCH_OBJECT : VXQ_CODE_SUCCESS;
    if (found.empty()) return session->code;
    ++standinHandedOut;
    *object = new VxqObject{found.front()};
    return session->code;
}

// Finding nothing is a success that leaves `*list` untouched, so a caller must set it to null
// beforehand to notice an empty result.
int handOutList(const char* category, VxqObjectList** list) {
    const auto objects = findObjects({{"category", category}});
    if (objects.empty()) return VXQ_CODE_SUCCESS;
    ++standinHandedOut;
    *list = new VxqObjectList{objects};
    return VXQ_CODE_SUCCESS;
}

// The object of that category that has `name` as any of its names.
std::vector<DirectoryObject> findByName(const char* category, const char* name) {
    // The order decides when names clash: an object whose _UnixName matches wins over another one
    // whose userPrincipalName or sAMAccountName does.
    for (const char* attribute : {"_UnixName", "userPrincipalName", "sAMAccountName"})
        if (auto found = findObjects({{"category", category}, {attribute, name}}); !found.empty())
            return found;
    return {};
}

// Only "(attribute=value)".
std::vector<DirectoryObject> findByFilter(std::string filter) {
    const size_t equals = filter.find('=');
    std::string value;
    // Copies what lies between the equals sign and the closing parenthesis. An escape is a
    // backslash with two hex digits, hence the step of 3: for "(cn=a\2ab)" the loop visits indexes
    // 4, 5 and 8 and yields "a*b".
    for (size_t i = equals + 1; i + 1 < filter.size(); i += filter[i] == '\\' ? 3 : 1)
        value += filter[i] == '\\'
                     ? static_cast<char>(std::stoi(filter.substr(i + 1, 2), nullptr, 16))
                     : filter[i];
    // The first special character after the opening parenthesis must be the last character of the
    // filter. "(cn=*)" and "(&(a=b)(c=d))" fail this and find nothing, while an escaped star
    // passes, since its text holds no star.
    const bool isEquality = filter.find_first_of("*()", 1) == filter.size() - 1;
    return isEquality ? findObjects({{filter.substr(1, equals - 1), value}})
                      : std::vector<DirectoryObject>();
}

// Knows users by _UnixName only, and tells an unknown user from a wrong password by the code.
int checkPassword(const char* name, const char* password) {
    const auto users = findObjects({{"_UnixName", name}});
    if (users.empty()) return VXQ_CODE_INVALID_USER;
    return users.front().get("password") == password ? VXQ_CODE_SUCCESS : VXQ_CODE_INVALID_PASSWORD;
}

}  // namespace

int vxqGetMajorVersion() { return 1; }
int vxqGetMinorVersion() { return 21; }
void vxqShutdown() {}
// The byte 0xFF can't occur in UTF-8, so every code but one gives callers a text that isn't valid
// UTF-8.
const char* vxqGetVxqCodeStr(int code) {
    return code == VXQ_CODE_NO_SUCH_OBJECT ? "No such object" : "Failure\xFF";
}
const char* vxqGetErrSystemStr(int errorSystem) {
    return errorSystem == VXQ_ERR_SYS_LDAP ? "LDAP" : "";
}

// The version is checked before the directory, so a wrong major version is reported even when the
// server is out of reach. What was read is dropped, because only the success of reading matters
// here. `*session` is set on success only.
int vxqSessionOpen(int major, int, VxqSession** session) {
    std::vector<DirectoryObject> ignored;
    if (major != 1) return VXQ_CODE_BAD_VERSION;
    if (!readDirectory(ignored)) return VXQ_CODE_SERVER_UNREACHABLE;
    ++standinHandedOut;
    *session = new VxqSession;
    return VXQ_CODE_SUCCESS;
}
void vxqSessionClose(VxqSession* session) {
    --standinHandedOut;
    delete session;
}
// The value is copied as 32 bits, which is why any size but 4 is refused. Options are numbered
// from 1.
int vxqSetOption(VxqSession* session, int option, const void* value, int size) {
    if (option <= 0 || size != 4) return VXQ_CODE_BAD_OPTION;
    session->options[option] = *static_cast<const int32_t*>(value);
    return VXQ_CODE_SUCCESS;
}
// Gives a pointer into the session instead of a copy, so it isn't counted and mustn't be freed.
// There are no defaults: an option that was never set is a bad option.
int vxqGetOption(VxqSession* session, int option, const void** value) {
    const auto found = session->options.find(option);
    if (found == session->options.end()) return VXQ_CODE_BAD_OPTION;
    *value = &found->second;
    return VXQ_CODE_SUCCESS;
}
int vxqSetSessionID(VxqSession*, const char* id) {
    return *id ? VXQ_CODE_SUCCESS : VXQ_CODE_BAD_PARAM;
}
int vxqIsSessionConnected(VxqSession*) { return VXQ_CODE_SUCCESS; }
int vxqGetSessionCode(VxqSession* session) { return session->code; }

// Any type other than a group is looked up as a person.
int vxqLookupObjectByUnixId(VxqSession* session, int type, int id, VxqObject** object) {
    const char* category = type == VXQ_OBJTYPE_GROUP ? "Group" : "Person";
    return handOutObject(
        session, findObjects({{"category", category}, {"_Uid", std::to_string(id)}}), object);
}
int vxqLookupObjectByName(VxqSession* session, const char* category, const char* name,
                          VxqObject** object) {
    return handOutObject(session, findByName(category, name), object);
}
// Matches sAMAccountName alone, unlike vxqLookupObjectByName, which tries three attributes.
int vxqLookupObjectBySamUpnName(VxqSession* session, const char* category, const char* name,
                                const char*, VxqObject** object) {
    return handOutObject(session, findObjects({{"category", category}, {"sAMAccountName", name}}),
                         object);
}
int vxqLookupObjectByGuid(VxqSession* session, const char* guid, VxqObject** object) {
    return handOutObject(session, findObjects({{"objectGUID", guid}}), object);
}
int vxqLookupObjectBySid(VxqSession* session, const char* sid, VxqObject** object) {
    return handOutObject(session, findObjects({{"objectSid", sid}}), object);
}

// Rewinds first, so the same object can be walked again from its start.
int vxqGetFirstAttribute(VxqSession* session, VxqObject* object, char** name, int32_t* count) {
    object->next = 0;
    return vxqGetNextAttribute(session, object, name, count);
}
// Tells the name and the number of values, not the values themselves. The name must be freed by
// the caller. At the end the index stays put, so further calls keep answering that there is no
// more.
int vxqGetNextAttribute(VxqSession*, VxqObject* object, char** name, int32_t* count) {
    if (object->next == object->content.attributes.size()) return VXQ_CODE_NO_MORE;
    const auto& [attribute, values] = object->content.attributes[object->next++];
    *name = handOut(attribute);
    *count = static_cast<int32_t>(values.size());
    return VXQ_CODE_SUCCESS;
}
// An attribute without values still succeeds, with a count of 0 and an array that holds just the
// end mark. A missing one leaves both outputs untouched. The array goes back through
// vxqFreeStringList.
int vxqGetAttributeList(VxqSession*, VxqObject* object, const char* name, char*** values,
                        int32_t* count) {
    const auto* found = object->content.find(name);
    if (!found) return VXQ_CODE_NO_SUCH_ATTR;
    *values = handOutAll(*found);
    *count = static_cast<int32_t>(found->size());
    return VXQ_CODE_SUCCESS;
}
int vxqGetAttributeStr(VxqSession*, VxqObject* object, const char* name, char** value) {
    if (!object->content.find(name)) return VXQ_CODE_NO_SUCH_ATTR;
    *value = handOut(object->content.get(name));
    return VXQ_CODE_SUCCESS;
}
// Parses 64 bits and keeps the low 32, so "4294967295" becomes -1. Text that doesn't start with a
// number becomes 0.
int vxqGetAttributeInt(VxqSession*, VxqObject* object, const char* name, int32_t* value) {
    if (!object->content.find(name)) return VXQ_CODE_NO_SUCH_ATTR;
    *value = static_cast<int32_t>(atoll(object->content.get(name).c_str()));
    return VXQ_CODE_SUCCESS;
}
int vxqObjectListNext(VxqSession* session, VxqObjectList* list, VxqObject** object) {
    if (list->next < list->objects.size())
        return handOutObject(session, {list->objects[list->next++]}, object);
    // Reaching the end gives the list back, so the caller mustn't touch it afterwards. A list that
    // isn't walked to its end stays counted.
    --standinHandedOut;
    delete list;
    return VXQ_CODE_NO_MORE;
}

int vxqLdapFetch(VxqSession* session, const char*, const char*, const char* const*,
                 VxqObject** object) {
    if (!findObjects({{"category", "Outage"}}).empty()) return VXQ_CODE_NETWORK_ERROR;
    // The list has one object without attributes, so the fetch succeeds whatever was asked for,
    // and the object must be freed like any other.
    return handOutObject(session, {DirectoryObject()}, object);
}
// Only the filter matters. A filter that matches nothing still opens a search, which has to be
// closed.
int vxqLdapSearchOpen(VxqSession*, const char*, const char* filter, const char*, const char* const*,
                      int, int, int, VxqSearch** search) {
    ++standinHandedOut;
    *search = new VxqSearch{{findByFilter(filter)}};
    return VXQ_CODE_SUCCESS;
}
// The total of all matches, however many entries were already taken.
int vxqLdapSearchInfo(VxqSearch* search, int32_t* total) {
    *total = static_cast<int32_t>(search->objects.size());
    return VXQ_CODE_SUCCESS;
}
// Unlike vxqObjectListNext, the end leaves the search alive, and the session's code isn't changed.
int vxqLdapSearchNext(VxqSearch* search, VxqObject** entry) {
    if (search->next == search->objects.size()) return VXQ_CODE_NO_MORE;
    ++standinHandedOut;
    *entry = new VxqObject{search->objects[search->next++]};
    return VXQ_CODE_SUCCESS;
}
int vxqLdapSearchClose(VxqSearch* search) {
    --standinHandedOut;
    delete search;
    return VXQ_CODE_SUCCESS;
}

int vxqGetNetworkStatus(VxqSession*, int* status) {
    *status = 0;
    return VXQ_CODE_SUCCESS;
}
// Keys and values are parallel: element i of both belongs to the same domain. Two domains raise
// the count by 4, since the set itself isn't counted. Without domains `*rids` stays untouched.
int vxqGetDomainRids(VxqSession*, VxqKeyValueSet** rids) {
    std::vector<std::string> names, ids;
    for (const DirectoryObject& domain : findObjects({{"category", "Domain"}})) {
        names.push_back(domain.get("_UnixName"));
        ids.push_back(domain.get("objectSid"));
    }
    if (names.empty()) return VXQ_CODE_SUCCESS;
    *rids =
        new VxqKeyValueSet{static_cast<int32_t>(names.size()), handOutAll(names), handOutAll(ids)};
    return VXQ_CODE_SUCCESS;
}
int vxqNetworkChange(VxqSession*) { return VXQ_CODE_SUCCESS; }
int vxqPing(VxqSession*) { return VXQ_CODE_SUCCESS; }
int vxqGetKerberosName(VxqSession*, const char* name, int useSamName, char** principal) {
    const auto users = findByName("Person", name);
    if (users.empty()) return VXQ_CODE_NO_SUCH_OBJECT;
    *principal =
        handOut(users.front().get(useSamName ? "sAMAccountName" : "_UnixName") + "@CORP.TEST");
    return VXQ_CODE_SUCCESS;
}
int vxqGetAuditLevel(VxqSession*, const char* user, int* level) {
    const auto users = findObjects({{"_UnixName", user}});
    if (users.empty()) return VXQ_CODE_NO_SUCH_OBJECT;
    const std::string text = users.front().get("_AuditLevel");
    *level = text.empty() ? -1 : atoi(text.c_str());
    return VXQ_CODE_SUCCESS;
}

int vxqAuthValidateAccount(VxqSession*, const char* name, unsigned flags) {
    const bool isKnown = !findObjects({{"_UnixName", name}}).empty();
    if (!isKnown) return VXQ_CODE_INVALID_USER;
    // Every known user is locked for a caller that asks about lockout, and fine for one that
    // doesn't.
    return flags & VXQ_VALIDATE_ACCT_LOCKOUT ? VXQ_CODE_ACCOUNT_LOCKED : VXQ_CODE_SUCCESS;
}
int vxqAuthValidatePlainTextUserNonVXQ(VxqSession*, const char* name, const char* password) {
    return checkPassword(name, password);
}
// The object parameter is never set, not even on success.
int vxqAuthValidatePlainTextUser(VxqSession*, const char* name, const char* password, VxqObject**) {
    return checkPassword(name, password);
}
int vxqAuthValidateKerberosUser(VxqSession*, const void* token, int length, const char* service,
                                VxqObject**) {
    // The literal is four bytes long with its terminator, and has a zero inside, so it takes
    // memcmp to compare it. The length comes first to keep memcmp within the token.
    const bool isValid = length == 4 && !memcmp(token, "a\0b", 4) && !strcmp(service, "host");
    return isValid ? VXQ_CODE_SUCCESS : VXQ_CODE_LOGON_FAILURE;
}

// Finds the suffix anywhere in the name, so "CN=x,DC=corp,DC=test" is accepted too. The comparison
// is case-sensitive and allows no spaces.
int vxqDomainFromDN(const char* name, char** domain) {
    if (!strstr(name, "DC=corp,DC=test")) return VXQ_CODE_BAD_DATA;
    *domain = handOut("CORP.TEST");
    return VXQ_CODE_SUCCESS;
}
int vxqSystemHealthInfo(VxqSession*, int refresh, int* healthCode, int* errorSystem,
                        int* errorSystemCode, char** message) {
    *healthCode = refresh;
    *errorSystem = VXQ_ERR_SYS_LDAP;
    *errorSystemCode = 81;
    // Without a refresh there is no message, and `*message` keeps what the caller had put there.
    if (refresh) *message = handOut("Can't contact the server");
    return VXQ_CODE_SUCCESS;
}
int vxqGetForestList(VxqSession*, unsigned, VxqObjectList** forests) {
    return handOutList("Forest", forests);
}
int vxqGetDomainList(VxqSession*, unsigned, VxqObjectList** domains) {
    return handOutList("Domain", domains);
}
int vxqGetDCInfo(VxqSession* session, const char* controller, VxqObject** object) {
    return vxqLookupObjectByName(session, "Controller", controller, object);
}
int vxqGetDomainControllers(VxqSession*, const char* domain, unsigned, VxqStringSet** controllers) {
    std::vector<std::string> names;
    // Selects by the attribute "domain" alone, without asking for a category.
    for (const DirectoryObject& controller : findObjects({{"domain", domain}}))
        names.push_back(controller.get("_UnixName"));
    if (names.empty()) return VXQ_CODE_SUCCESS;
    *controllers = new VxqStringSet{static_cast<int32_t>(names.size()), handOutAll(names)};
    return VXQ_CODE_SUCCESS;
}

// The count drops with each call, so call it exactly once for each object handed out.
void vxqFreeObject(VxqObject* object) {
    --standinHandedOut;
    delete object;
}
void vxqFreeString(char* text) {
    --standinHandedOut;
    free(text);
}
void vxqFreeStringList(char** texts) { takeBack(texts); }
// The set itself was never counted, so only its strings lower the count.
void vxqFreeStringSet(VxqStringSet* set) {
    takeBack(set->texts);
    delete set;
}
void vxqFreeKeyValueSet(VxqKeyValueSet* set) {
    takeBack(set->keys);
    takeBack(set->values);
    delete set;
}
