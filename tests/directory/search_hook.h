// Lets a test watch and change the searches of its process, and gives them a limit of Windows
// controllers: a search without paging returns at most 1,000 entries. The file defines functions of
// the LDAP library, so only one file of a program may include it.
#pragma once

#include <dlfcn.h>
#include <ldap.h>

#include <atomic>
#include <limits>
#include <utility>

#include "base/foundation/slot.h"
#include "tests/directory/sample_accounts.h"

namespace zorv {

// Sees the filter of each search before it is sent, and may change the attributes that it asks for.
inline Slot<void(std::string_view, Texts&)> searchHook([](auto, auto&) {});

// Decides what a search may see: it may change the filter, or return the code with which the search
// ends at once.
inline Slot<int(LDAP*, std::string_view base, int scope, std::string& filter)> visibilityHook(
    [](auto, auto, auto, auto&) { return LDAP_SUCCESS; });

constexpr int NO_ENTRY_LIMIT = std::numeric_limits<int>::max();
// How many entries the calling thread's search may still return; negative when it had more.
inline thread_local int entriesLeft = NO_ENTRY_LIMIT;

template <class Function>
Function* libraryFunction(Function&, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// Makes the controller send `size` values of the attribute at a time, and counts the requests.
// Samba never cuts an answer by itself, but gives the range that it is asked for.
inline void answerInRanges(const std::string& attribute, int size, std::atomic<int>& requests) {
    searchHook.fill([attribute, size, &requests](std::string_view, Texts& names) {
        for (std::string& name : names) {
            if (name != attribute && !name.starts_with(attribute + ";range=")) continue;
            const int64_t first = stringToInt64(name.substr(name.find('=') + 1));
            name = VS("%s;range=%ld-%ld", attribute.c_str(), first, first + size - 1);
            ++requests;
        }
    });
}

}  // namespace zorv

// These take the place of the LDAP library's functions, since the messages themselves are sealed.

extern "C" int ldap_search_ext(LDAP* ldap, const char* base, int scope, const char* filter,
                               char** attributes, int namesOnly, LDAPControl** serverControls,
                               LDAPControl** clientControls, timeval* limit, int sizeLimit,
                               int* id) {
    static const auto real = zorv::libraryFunction(ldap_search_ext, "ldap_search_ext");
    zorv::Texts names;
    for (char** name = attributes; name && *name; ++name) names.push_back(*name);
    std::string visible = filter ? filter : "";
    zorv::searchHook(visible, names);
    const int code = zorv::visibilityHook(ldap, base ? base : "", scope, visible);
    if (code != LDAP_SUCCESS) return code;
    std::vector<char*> asked;
    for (std::string& name : names) asked.push_back(name.data());
    asked.push_back(nullptr);
    const bool isPaged = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, serverControls, nullptr);
    zorv::entriesLeft = isPaged ? zorv::NO_ENTRY_LIMIT : 1000;
    return real(ldap, base, scope, visible.c_str(), names.empty() ? attributes : asked.data(),
                namesOnly, serverControls, clientControls, limit, sizeLimit, id);
}

extern "C" int ldap_result(LDAP* ldap, int id, int all, timeval* limit, LDAPMessage** message) {
    static const auto real = zorv::libraryFunction(ldap_result, "ldap_result");
    for (;;) {
        const int type = real(ldap, id, all, limit, message);
        if (type != LDAP_RES_SEARCH_ENTRY || --zorv::entriesLeft >= 0) return type;
        ldap_msgfree(*message);
    }
}

extern "C" int ldap_parse_result(LDAP* ldap, LDAPMessage* message, int* code, char** matched,
                                 char** text, char*** referrals, LDAPControl*** controls,
                                 int release) {
    static const auto real = zorv::libraryFunction(ldap_parse_result, "ldap_parse_result");
    const int result = real(ldap, message, code, matched, text, referrals, controls, release);
    if (std::exchange(zorv::entriesLeft, zorv::NO_ENTRY_LIMIT) < 0) *code = LDAP_SIZELIMIT_EXCEEDED;
    return result;
}
