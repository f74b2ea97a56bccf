#include "base/kerberos/addresses.h"

#include <memory>
#include <string>
#include <vector>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/kdc_servers.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.wrap");

struct Address {
    krb5_addrtype type;
    std::string bytes;
};

std::vector<Address> parseAddress(const std::string& text) {
    constexpr std::string_view NETBIOS = "netbios:";
    constexpr size_t NETBIOS_LENGTH = 16;
    std::vector<Address> addresses;
    if (text.starts_with(NETBIOS)) {
        std::string name = text.substr(NETBIOS.size());
        if (!name.empty() && name.size() <= NETBIOS_LENGTH) {
            name.resize(NETBIOS_LENGTH, ' ');
            addresses.push_back({ADDRTYPE_NETBIOS, name});
        }
    } else {
        for (const in_addr_t address : ResolveName(text))
            addresses.push_back(
                {ADDRTYPE_INET, {reinterpret_cast<const char*>(&address), sizeof address}});
    }
    if (addresses.empty()) LOG(logger, DEBUG, "Skipping address '%s'", text.c_str());
    return addresses;
}

}  // namespace

KerberosAddresses localAddressesWithExtra(krb5_context context, std::string_view extra) {
    KerberosAddresses local(context);
    checkKerberos(krb5_os_localaddr(context, local.out()), "krb5_os_localaddr");
    std::vector<krb5_address*> all;
    for (krb5_address** address = local; *address; ++address) all.push_back(*address);

    std::vector<Address> added;
    for (const std::string& entry : tokenize(extra, ", "))
        for (Address& address : parseAddress(entry)) added.push_back(std::move(address));
    std::vector<krb5_address> records;
    records.reserve(added.size());
    for (Address& address : added) {
        records.push_back({KV5M_ADDRESS, address.type, static_cast<unsigned>(address.bytes.size()),
                           reinterpret_cast<krb5_octet*>(address.bytes.data())});
        all.push_back(&records.back());
    }
    all.push_back(nullptr);

    KerberosAddresses copy(context);
    checkKerberos(krb5_copy_addresses(context, all.data(), copy.out()), "krb5_copy_addresses");
    return copy;
}

}  // namespace zorv
