// The C library's host look-ups, answered by our own resolver: libldap, libkrb5 and the other
// libraries of the program see the same hosts, servers and failover as we do. IPv4 only.
//
// They run before `main` and while the program ends, and throw nothing.

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <optional>
#include <string>

#include "base/dns/lookup.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/system/fbbufctrl.h"
#include "base/system/sockaddr.h"

// C linkage gives the functions the plain names that other libraries call, and default visibility
// keeps those names exported even in a build that hides its symbols.
#define EXPORTED extern "C" __attribute__((visibility("default")))

using namespace zorv;

namespace {

LogCategory logger("dns.addrinfo.cache");

// Looks the host up; null when it has no address. Sets `status` to an `h_errno` code.
HostentPtr find(std::string_view key, LookupBy by, RouteCheck routeCheck, int& status) {
    // The callers are C functions, which no exception may cross. Each failure to get an answer
    // becomes TRY_AGAIN, while a host without addresses counts as not found.
    try {
        HostentPtr host = IntegratedLookup(key, by, routeCheck);
        const bool found = hasAddresses(host);
        status = found ? NETDB_SUCCESS : HOST_NOT_FOUND;
        return found ? host : nullptr;
    } catch (const std::exception&) {
        status = TRY_AGAIN;
        return nullptr;
    }
}

// Copies `host` into `result`, using the caller's buffer. Returns false when that is too small.
bool fillHostent(const Hostent& host, char* buffer, size_t size, hostent& result) {
    try {
        // The lists, names and addresses all lie in the caller's buffer, so `result` is valid as
        // long as that buffer is. Running out of room raises an exception, which ends the copying;
        // `result` may then be half filled and must not be used.
        FBBufCtrl room(buffer, size, alignof(char*));
        // One entry more than asked for, to hold the null that ends the list: three addresses take
        // four pointers.
        const auto allocateList = [&room](size_t entries) {
            return static_cast<char**>(room.fAlloc((entries + 1) * sizeof(char*)));
        };
        result.h_name = room.fStrdup(host.name);
        result.h_addrtype = AF_INET;
        result.h_length = sizeof(in_addr);
        char** next = result.h_addr_list = allocateList(host.addresses.size());
        for (const std::string& text : host.addresses) {
            // `inet_addr` yields network byte order, which is what a hostent has to contain.
            const in_addr_t address = inet_addr(text.c_str());
            *next++ = static_cast<char*>(
                room.bCopy({reinterpret_cast<const char*>(&address), sizeof address}));
        }
        *next = nullptr;
        next = result.h_aliases = allocateList(host.aliases.size());
        // Only the characters of the aliases follow, and they need no alignment. The binary
        // addresses must have been placed before this.
        room.setBackAlign(1);
        for (const std::string& alias : host.aliases) *next++ = room.bStrdup(alias);
        *next = nullptr;
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

// Returns 0, or -1 with a null `*result`. The status then tells whether the look-up failed or the
// buffer was too small.
int findInto(std::string_view key, LookupBy by, hostent* host, char* buffer, size_t size,
             hostent** result, int* status) {
    *result = nullptr;
    const HostentPtr found = find(key, by, RouteCheck::no, *status);
    if (!found) return -1;
    if (!fillHostent(*found, buffer, size, *host)) {
        *status = NETDB_INTERNAL;
        // ERANGE together with NETDB_INTERNAL tells the caller that a larger buffer will help.
        errno = ERANGE;
        return -1;
    }
    *result = host;
    return 0;
}

// The result of the functions that take no buffer. It is valid until the thread's next call.
struct ThreadResult {
    // The pointers in here lead into `buffer`, so the two have to live equally long.
    hostent host;
    char buffer[4096];
};

// Sets `h_errno` on success too, and passes `host` through. NETDB_INTERNAL can only come from a
// result that did not fit, as `findInto` sets it nowhere else.
hostent* finish(const char* function, hostent* host, int status) {
    h_errno = status;
    if (!host && status == NETDB_INTERNAL)
        LOG(logger, WARN,
            "%s() internal error, the result is larger than the hard limit of %zu bytes. As the "
            "result could be from /etc/hosts, DNS or local hostname/IP, the error could be due to "
            "a "
            "long entry in the /etc/hosts file.",
            function, sizeof ThreadResult::buffer);
    return host;
}

// The port of a service, in network order, and the socket type that goes with it.
struct Service {
    in_port_t port = 0;
    // Zero means that the caller accepts any type.
    int socketType;
};

// Fills `service` from a port number or service name. Returns 0 or an EAI code.
int findService(const char* name, Service& service) {
    // Without a service the port stays 0 and the socket type stays as the caller gave it.
    if (!name) return 0;
    // True when the leading digits reach the end of the text, so "389" is a number and "3com" is a
    // name.
    if (name[strspn(name, "0123456789")] == '\0') {
        const auto port = parseNumber<uint16_t>(name);
        // "65536" doesn't fit the type and is refused in the same way as "0". Neither is tried as
        // a name.
        if (!port || *port == 0) return EAI_NONAME;
        service.port = htons(*port);
        return 0;
    }
    for (const int type : {SOCK_STREAM, SOCK_DGRAM}) {
        // With no type given both protocols are tried, stream first. A given type other than
        // SOCK_STREAM is looked up under udp.
        const bool wanted =
            service.socketType == 0 || (service.socketType == SOCK_STREAM) == (type == SOCK_STREAM);
        servent entry;
        servent* found = nullptr;
        char buffer[1024];
        if (!wanted ||
            getservbyname_r(name, type == SOCK_STREAM ? "tcp" : "udp", &entry, buffer,
                            sizeof buffer, &found) != 0 ||
            !found)
            continue;
        // The database already gives the port in network order, so it isn't converted as the
        // number above is. Copying it is also all that is needed from `entry`, whose texts lie in
        // the local buffer.
        service.port = static_cast<in_port_t>(found->s_port);
        // The protocol that knew the name settles the open type: "tftp", registered for udp alone,
        // becomes SOCK_DGRAM.
        if (service.socketType == 0) service.socketType = type;
        return 0;
    }
    return EAI_SERVICE;
}

// Allocates a list entry in front of `next`; null when there is no memory. Entry and address are
// one block, as in the C library, so that its `freeaddrinfo` and ours can both release it.
addrinfo* makeEntry(const Service& service, in_addr_t address, addrinfo* next) {
    struct Entry {
        addrinfo info;
        sockaddr_in address;
    };
    // The zeros matter: `ai_canonname` must be null for `freeaddrinfo` unless `addHost` sets it.
    auto* entry = static_cast<Entry*>(calloc(1, sizeof(Entry)));
    if (!entry) return nullptr;
    entry->address.sin_family = AF_INET;
    entry->address.sin_port = service.port;
    entry->address.sin_addr.s_addr = address;
    entry->info.ai_family = AF_INET;
    entry->info.ai_socktype = service.socketType;
    entry->info.ai_addrlen = sizeof entry->address;
    entry->info.ai_addr = reinterpret_cast<sockaddr*>(&entry->address);
    entry->info.ai_next = next;
    // `info` is the first member, so this pointer is also the start of the block and can be passed
    // to `free`.
    return &entry->info;
}

// These return 0 or an EAI code.
int addNumericHost(const char* node, const Service& service, addrinfo*& list) {
    const in_addr_t address = inet_addr(node);
    // Also the way out for IPv6 text such as "::1".
    if (address == INADDR_NONE) return EAI_NONAME;
    list = makeEntry(service, address, nullptr);
    return list ? 0 : EAI_MEMORY;
}

int addHost(const char* node, const Service& service, bool withName, addrinfo*& list) {
    int status;
    // Only this path asks for the route check; the hostent functions and `getnameinfo` go without
    // it.
    const HostentPtr host = find(node, LookupBy::name, RouteCheck::yes, status);
    if (!host) return status == TRY_AGAIN ? EAI_AGAIN : EAI_NONAME;
    for (const std::string& address : host->addresses) {
        addrinfo* entry = makeEntry(service, inet_addr(address.c_str()), list);
        if (!entry) return EAI_MEMORY;
        // `list` is complete after each step, so `getaddrinfo` can release what exists when a
        // later allocation fails. The address added last comes first.
        list = entry;
    }
    if (!withName) return 0;
    // The list can't be empty here, because `find` returns no host without addresses. The name
    // goes to the first entry only, as a copy that `freeaddrinfo` releases.
    list->ai_canonname = strdup(host->name.c_str());
    return list->ai_canonname ? 0 : EAI_MEMORY;
}

int makeList(const char* node, const char* serviceName, const addrinfo& hints, addrinfo*& list) {
    if (hints.ai_family != AF_UNSPEC && hints.ai_family != AF_INET) return EAI_NODATA;
    Service service{0, hints.ai_socktype};
    // An unknown service or a bad port fails here, before any host is looked up.
    if (const int error = findService(serviceName, service)) return error;
    if (!node)
        return addNumericHost(hints.ai_flags & AI_PASSIVE ? "0.0.0.0" : "127.0.0.1", service, list);
    // With AI_NUMERICHOST a host name is an error and causes no look-up.
    if (hints.ai_flags & AI_NUMERICHOST) return addNumericHost(node, service, list);
    return addHost(node, service, hints.ai_flags & AI_CANONNAME, list);
}

// Copies `text` into the caller's buffer. Returns 0 or EAI_OVERFLOW.
int copyText(const std::string& text, char* buffer, socklen_t size) {
    // The terminating zero needs room as well: a text of 7 characters fits a buffer of 8, one of 8
    // does not.
    if (text.size() >= size) return EAI_OVERFLOW;
    memcpy(buffer, text.c_str(), text.size() + 1);
    return 0;
}

std::string serviceName(in_port_t port, int flags) {
    if (flags & NI_NUMERICSERV) return std::to_string(ntohs(port));
    servent entry;
    servent* found = nullptr;
    char buffer[1024];
    getservbyport_r(port, flags & NI_DGRAM ? "udp" : "tcp", &entry, buffer, sizeof buffer, &found);
    // The name lies in the local buffer and is copied into the returned string before that goes
    // away.
    return found ? found->s_name : "";
}

// The host part of `getnameinfo`; nothing when NI_NAMEREQD is set and the address has no name.
std::optional<std::string> hostName(const SockAddr& address, int flags) {
    // Serves both as the key of the look-up and as the answer when the address has no name.
    const std::string numeric = address.toString();
    if (flags & NI_NUMERICHOST) return numeric;
    int status;
    const HostentPtr host = find(numeric, LookupBy::address, RouteCheck::no, status);
    if (!host && flags & NI_NAMEREQD) return std::nullopt;
    if (!host) return numeric;
    // With NI_NOFQDN "one.example.test" becomes "one".
    return flags & NI_NOFQDN ? substringBefore(host->name, ".") : host->name;
}

}  // namespace

EXPORTED int getaddrinfo(const char* node, const char* service, const addrinfo* hints,
                         addrinfo** result) {
    addrinfo* list = nullptr;
    // Null hints act like zeroed ones: any family, any socket type, no flags.
    const int error = makeList(node, service, hints ? *hints : addrinfo{}, list);
    if (error != 0) {
        LOG(logger, DEBUG, "getaddrinfo failed to lookup %s rc=%d", node ? node : "", error);
        // `makeList` may fail with entries already made, for example when the canonical name can't
        // be copied. The caller gets a null list along with the error.
        freeaddrinfo(list);
        list = nullptr;
    }
    *result = list;
    return error;
}

EXPORTED void freeaddrinfo(addrinfo* list) noexcept {
    while (list) {
        // Must be read before the entry is released.
        addrinfo* next = list->ai_next;
        free(list->ai_canonname);
        free(list);
        list = next;
    }
}

EXPORTED int gethostbyname_r(const char* name, hostent* host, char* buffer, size_t size,
                             hostent** result, int* status) {
    return findInto(name, LookupBy::name, host, buffer, size, result, status);
}

EXPORTED hostent* gethostbyname(const char* name) {
    // `gethostbyaddr` has a result of its own, so a call to one function doesn't overwrite what
    // the other returned.
    static thread_local ThreadResult mine;
    hostent* result;
    int status;
    gethostbyname_r(name, &mine.host, mine.buffer, sizeof mine.buffer, &result, &status);
    return finish("gethostbyname", result, status);
}

EXPORTED int gethostbyaddr_r(const void* address, socklen_t addressSize, int type, hostent* host,
                             char* buffer, size_t size, hostent** result, int* status) {
    if (type != AF_INET || addressSize != sizeof(in_addr)) {
        *result = nullptr;
        *status = HOST_NOT_FOUND;
        return -1;
    }
    in_addr_t numeric;
    // The caller's pointer may be unaligned, so the bytes are copied and not read through a cast.
    memcpy(&numeric, address, sizeof numeric);
    return findInto(ipv4ToText(numeric), LookupBy::address, host, buffer, size, result, status);
}

EXPORTED hostent* gethostbyaddr(const void* address, socklen_t addressSize, int type) {
    static thread_local ThreadResult mine;
    hostent* result;
    int status;
    gethostbyaddr_r(address, addressSize, type, &mine.host, mine.buffer, sizeof mine.buffer,
                    &result, &status);
    return finish("gethostbyaddr", result, status);
}

EXPORTED int getnameinfo(const sockaddr* address, socklen_t addressSize, char* host,
                         socklen_t hostSize, char* service, socklen_t serviceSize, int flags) {
    // The length is compared with the size that the family requires before `SockAddr` reads the
    // address.
    const bool whole = (address->sa_family == AF_INET && addressSize >= sizeof(sockaddr_in)) ||
                       (address->sa_family == AF_INET6 && addressSize >= sizeof(sockaddr_in6));
    if (!whole) return EAI_FAMILY;
    if (!host && !service) return EAI_NONAME;
    try {
        const SockAddr peer(*address);
        // The service is written first, so it is filled in even when the host then fails with
        // EAI_NONAME.
        if (service)
            if (const int error = copyText(serviceName(peer.port(), flags), service, serviceSize))
                return error;
        if (!host) return 0;
        const std::optional<std::string> name = hostName(peer, flags);
        return name ? copyText(*name, host, hostSize) : EAI_NONAME;
    } catch (const std::exception&) {
        return EAI_MEMORY;
    }
}
