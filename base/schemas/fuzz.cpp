// The readers of zone data and of the name service's filters. The first byte of an input chooses
// one; each line of the rest is an item.

#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <string_view>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/schemas/netgroup_triple.h"
#include "base/schemas/slots.h"
#include "base/schemas/test_zone_data.h"
#include "base/zones/name_policy.h"
#include "base/zones/zone_objects.h"

using namespace zorv;

namespace {

VXQSchema& schema() {
    static auto& schema = *new VXQSchema(standardSchema(6));
    return schema;
}

void readExtension(const char* category, const ADAttribute::Values& items) {
    const ADObject extension = extensionWith("", items);
    const ADObject target = objectOf(category);
    target["postalAddress"] = items;
    target["_FakeObject"] = true;
    schema().applyExtension(extension, target);
    schema().getTargetDN(extension);
    schema().packZORVData4Target(target);
    squashRoot(target);
    attributeSanityCheck(target);
    if (target.getString("_UnixName").find_first_of(":\n") != std::string::npos) abort();
    schema().makeExtendedObject(target, nullptr);
}

void readZone(const ADAttribute::Values& items) {
    const ADObject zone = zoneWith(items);
    schema().loadZoneSettings(zone);
    // What was accepted once is accepted again.
    const std::string map = schema().getZoneDomainIdMap(zone);
    if (schema().getZoneDomainIdMap(zoneWith({"sid2iddomainmap:" + map})) != map) abort();
    schema().makeExtendedObject(zone, nullptr);
    zone["displayName"] = items.front();
    createSchema(makeSchemaSpec(zone.getString("_Schema"), zone), TEST_ZONE_DN, 2);
}

void readTriple(std::string_view text) {
    const auto triple = parseTriple(text);
    if (triple && parseTriple(makeTriple(*triple)) != triple) abort();
}

// The first byte chooses the map ('a' is the first one), the rest of the first line is the key, and
// the remainder is the entry's text. No parser may throw.
void readNisEntry(const std::string& input) noexcept {
    if (input.empty()) return;
    const NisMap& map = allNisMaps()[static_cast<uint8_t>(input[0] - 'a') % allNisMaps().size()];
    const std::string key = substringBefore(input.substr(1), "\n");
    const std::string text = input.substr(std::min(key.size() + 2, input.size()));
    const ADObject entry = parsedNisEntry(map.category, key, text);
    for (const std::string& triple : entry["_ngrTriples"])
        if (makeTriple(parseTriple(triple).value()) != triple) abort();
}

// Whatever is sought, the filter has the parentheses of its three tests and no others.
void seekNisValue(const std::string& value) {
    const std::string filter = schema().findByNssKeyValueFilter("key", {{"_ngrTriples", value}},
                                                                "NisNetgroup", Case::exact);
    std::string parentheses;
    for (size_t i = 0; i < filter.size(); i += filter[i] == '\\' ? 2 : 1)
        if (filter[i] == '(' || filter[i] == ')') parentheses += filter[i];
    if (parentheses != "(()()(()))") abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static std::once_flag started;
    std::call_once(started, [] {
        shutdownLogging();
        createADNetgroupsSlot().fill([](const ADObject&, CacheOps) {});
    });
    if (size == 0) return 0;
    const std::string input(reinterpret_cast<const char*>(data) + 1, size - 1);
    const auto items = splitChar(input, '\n');
    try {
        switch (data[0]) {
            case 'c':
                readExtension("Computer", items);
                break;
            case 'l':
                readExtension("LocalGroup", items);
                break;
            case 'z':
                readZone(items);
                break;
            case 't':
                readTriple(input);
                seekNisValue(input);
                break;
            case 'n':
                readNisEntry(input);
                break;
            case 'f':
                schema().transformSchemaSearchFilter("_Uid", input, {"netmask"});
                break;
            default:
                readExtension("Person", items);
        }
    } catch (const ZORVException&) {
    }
    return 0;
}
