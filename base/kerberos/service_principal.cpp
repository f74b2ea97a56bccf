#include "base/kerberos/service_principal.h"

#include <dlfcn.h>
#include <stdlib.h>
#include <unistd.h>

#include <climits>

#include "partners/joinnames.h"

namespace zorv {

namespace {

constexpr const char* LIBRARY = "/opt/velmora/lib64/libjoinnames.so";

// Null when the library isn't installed. It stays loaded.
template <class Function>
Function* joinNamesFunction(const char* name) {
    void* library = dlopen(LIBRARY, RTLD_LAZY);
    return library ? reinterpret_cast<Function*>(dlsym(library, name)) : nullptr;
}

std::string joinedName() {
    const auto ask = joinNamesFunction<decltype(velmorix_joined_names)>("velmorix_joined_names");
    if (!ask) return {};
    char* name = nullptr;
    ask(&name, 0);
    const std::string copy = name ? name : "";
    free(name);
    return copy;
}

std::string localName() {
    char name[HOST_NAME_MAX + 1];
    return gethostname(name, sizeof name) == 0 ? name : "localhost";
}

}  // namespace

KerberosPrincipal servicePrincipal(krb5_context context, const std::string& service,
                                   const std::string& host) {
    const std::string serviceName = service.empty() ? "host" : service;
    const std::string local = localName();
    const std::string joined = joinedName();
    std::string target = host.empty() || host == "localhost" ? local : host;
    const bool isThisHost = !joined.empty() && (target == local || target == joined);
    if (isThisHost) target = joined;

    if (const auto convert = joinNamesFunction<decltype(velmorix_sname_to_principal2)>(
            "velmorix_sname_to_principal2")) {
        char name[1024] = {};
        const krb5_error_code code =
            convert(target.c_str(), serviceName.c_str(), KRB5_NT_SRV_HST, name, sizeof name - 1);
        if (code == 0) {
            KerberosPrincipal principal = parsePrincipal(context, name);
            principal->type = KRB5_NT_SRV_HST;
            return principal;
        }
        if (code != KRB5_ERR_BAD_HOSTNAME && code != KRB5_ERR_NO_SERVICE)
            checkKerberos(code, "velmorix_sname_to_principal2");
    }

    // KRB5_NT_UNKNOWN skips DNS, which may know this host under another name than the domain does.
    KerberosPrincipal principal(context);
    checkKerberos(
        krb5_sname_to_principal(context, target.c_str(), serviceName.c_str(),
                                isThisHost ? KRB5_NT_UNKNOWN : KRB5_NT_SRV_HST, principal.out()),
        "krb5_sname_to_principal");
    principal->type = KRB5_NT_SRV_HST;
    return principal;
}

}  // namespace zorv
