#include "base/zones/schema_registry.h"

#include <algorithm>
#include <limits>
#include <map>

#include "base/foundation/exception.h"
#include "base/foundation/snapshot.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

using Makers = std::map<std::string, SchemaMaker, std::less<>>;

Snapshot<Makers>& makers() {
    static auto& makers = *new Snapshot<Makers>(Makers());
    return makers;
}

bool hasVersions(std::string_view name) {
    return name != NULL_SCHEMA && name != AUTO_SCHEMA && name != GENERIC_SCHEMA;
}

int versionIn(std::string_view text) {
    return static_cast<int>(
        std::clamp<int64_t>(stringToInt64(text), 0, std::numeric_limits<int>::max()));
}

}  // namespace

void registerSchema(std::string_view name, SchemaMaker maker) {
    makers().update([&](Makers& all) { all[std::string(name)] = std::move(maker); });
}

ExtSchemaPtr createSchema(std::string_view spec, const std::string& zoneDN, int level) {
    const size_t colon = spec.find(':');
    const std::string_view name = spec.substr(0, colon);
    if (name == RETIRED_SCHEMA) return nullptr;

    const auto known = makers().get();
    const auto maker = known->find(name);
    if (maker == known->end() || (colon != spec.npos && !hasVersions(name)))
        throw BadDataException(
            VS("Unknown schema \"%s\".  Check your velmorix.conf file.\n"
               "Possible schema values are\n\t%s\n\t%s\n",
               std::string(spec).c_str(), STANDARD_SCHEMA, RFC_2307_SCHEMA));
    return maker->second(colon == spec.npos ? 0 : versionIn(spec.substr(colon + 1)), zoneDN, level);
}

}  // namespace zorv
