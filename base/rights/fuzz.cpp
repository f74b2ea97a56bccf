// The readers of the application data in an authorization store. The first byte of an input chooses
// one. What a text reader accepts must survive being written and read again.

#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <string_view>

#include "base/foundation/exception.h"
#include "base/rights/app_data.h"

using namespace zorv::sam;

namespace {

template <auto read>
void readOnly(std::string_view data) {
    read(data);
}

template <auto read, auto write>
void roundTrip(std::string_view data) {
    const auto record = read(data);
    if (read(write(record)) != record) abort();
}

// Of commands and assignments, the writers drop an empty group, an empty type and extreme times.
constexpr void (*READERS[])(std::string_view) = {
    roundTrip<readStoreTimes, writeStoreTimes>,
    roundTrip<readRole, writeRole>,
    roundTrip<readPamRight, writePamRight>,
    readOnly<readCommandRight>,
    readOnly<readAssignment>,
    roundTrip<readComputerRole, writeComputerRole>,
    roundTrip<readStoreFlag, writeStoreFlag>,
    roundTrip<readRoleBinary, writeRoleBinary>,
    roundTrip<readPamRightBinary, writePamRightBinary>,
    readOnly<readCommandRightBinary>,
    readOnly<readAssignmentBinary>,
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    try {
        READERS[data[0] % std::size(READERS)]({reinterpret_cast<const char*>(data) + 1, size - 1});
    } catch (const zorv::BadDataException&) {
    }
    return 0;
}
