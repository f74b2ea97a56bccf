// Lets a test watch and change the searches of its process. It defines a function of the LDAP
// library, so only one file of a program may include it.
#pragma once

#include <dlfcn.h>
#include <ldap.h>

#include <atomic>

#include "base/foundation/slot.h"
#include "tests/directory/sample_accounts.h"

namespace zorv {

// Sees the filter of each search before it is sent, and may change the attributes that it asks for.
inline Slot<void(std::string_view, Texts&)> searchHook([](auto, auto&) {});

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

// Takes the place of the LDAP library's function, since the messages themselves are sealed.
extern "C" int ldap_search_ext(LDAP* ldap, const char* base, int scope, const char* filter,
                               char** attributes, int namesOnly, LDAPControl** serverControls,
                               LDAPControl** clientControls, timeval* limit, int sizeLimit,
                               int* id) {
    static const auto real =
        reinterpret_cast<decltype(&ldap_search_ext)>(dlsym(RTLD_NEXT, "ldap_search_ext"));
    zorv::Texts names;
    for (char** name = attributes; name && *name; ++name) names.push_back(*name);
    zorv::searchHook(filter ? filter : "", names);
    std::vector<char*> asked;
    for (std::string& name : names) asked.push_back(name.data());
    asked.push_back(nullptr);
    return real(ldap, base, scope, filter, names.empty() ? attributes : asked.data(), namesOnly,
                serverControls, clientControls, limit, sizeLimit, id);
}
