// Serialized objects come from files and from the agent: they are read, changed and written again.

#include <cstdint>
#include <cstdlib>

#include "base/foundation/exception.h"
#include "base/object/object.h"

using namespace zorv;

static void require(bool condition) {
    if (!condition) abort();
}

static void expectSame(const ADObject& a, const ADObject& b) {
    // Since the counts are equal, it is enough to look up each name of `a` in `b`; a name found
    // only in `b` would make the counts differ.
    require(std::distance(a.begin(), a.end()) == std::distance(b.begin(), b.end()));
    for (const auto& [name, attribute] : a)
        require(b.attributeExists(name) && b[name] == attribute);
}

// Each byte of the script changes an attribute, or just reads one.
static void change(const ADObject& object, std::string_view script) {
    constexpr const char* NAMES[] = {"cn", "OBJECTCLASS", "_dn", "uSNChanged", "a", ""};
    for (const unsigned char step : script) {
        // A step of 10 picks name 10 / 8 % 6 = 1, "OBJECTCLASS", and action 10 % 8 = 2, which
        // clears that attribute.
        const char* name = NAMES[step / 8 % std::size(NAMES)];
        switch (step % 8) {
            case 0:
                object[name] = "user";
                break;
            case 1:
                object[name] += "a longer value that is in no dictionary";
                break;
            case 2:
                object[name].clear();
                break;
            case 3:
                object.erase(name);
                require(!object.attributeExists(name));
                break;
            case 4:
                object.getString(name);
                break;
            case 5:
                object.deSerialize(step & 128);
                break;
            case 6:
                object.getSerialized();
                break;
            case 7:
                // The key passed here lives inside the map entry that goes away, so `erase` must
                // be done with the name before it drops the entry.
                if (object.begin() != object.end()) object.erase(object.begin()->first);
        }
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // How many bytes of changes stand before the object.
    if (size == 0 || data[0] % 16u >= size) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    // A first byte of 19 gives 19 % 16 = 3 script bytes, at 1 to 3, and the object starts at byte
    // 4.
    const std::string_view script = input.substr(1, data[0] % 16);
    const std::string bytes(input.substr(1 + script.size()));
    ADObject object = nullptr;
    try {
        object = ADObject::fromSerialized(bytes);
        // Damage may show only at the first look-up, so one is made inside the `try`, where
        // rejected bytes just end the run.
        object.attributeExists("cn");
    } catch (const BadDataException&) {
        return 0;
    }
    // No attribute has been changed yet, so the bytes come back with at most their header
    // rewritten.
    require(object.getSerialized().size() == bytes.size());
    change(object, script);
    expectSame(object, ADObject::fromSerialized(object.clone().getSerialized()));
    return 0;
}
