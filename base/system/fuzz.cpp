// The readers of this folder on whatever a peer may send. The first byte chooses one.

#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <string_view>

#include "base/foundation/exception.h"
#include "base/system/netaddr.h"
#include "base/system/netbuf.h"
#include "base/system/security_descriptor.h"

using namespace zorv;

namespace {

// Aborts instead of throwing, because the entry point swallows ZORVException and a broken rule
// must stop the fuzzer. Unlike `assert`, it also works when NDEBUG is defined.
void require(bool holds) {
    if (!holds) abort();
}

// The bytes say what is read of them.
void readMessage(std::string_view bytes) {
    NetBuf buffer(bytes);
    // The length picks the byte order, so both orders get tried without spending an input byte on
    // the choice.
    buffer.setByteOrder(bytes.size() % 2 ? NetBuf::ByteOrder::big : NetBuf::ByteOrder::little);
    size_t deferred = 0;
    // Has no exit of its own: it ends when a read beyond the data throws, which the entry point
    // catches.
    for (;;) {
        const size_t before = buffer.cursor();
        // The low four bits choose the read, so each byte value is a valid choice: 0x13 gives case
        // 3.
        switch (buffer.getUint8() % 16) {
            case 0:
                buffer.getUint16();
                break;
            case 1:
                buffer.getUint32();
                break;
            case 2:
                buffer.getUint64();
                break;
            case 3:
                buffer.getByteString(buffer.getUint8());
                break;
            case 4:
                buffer.getString();
                break;
            case 5:
                buffer.getGUID();
                break;
            case 6:
                buffer.getSID();
                break;
            case 7:
                // The count comes from the input and may be as large as 4294967295, far more than
                // the data can hold.
                buffer.getUnicode(buffer.getUint32());
                break;
            case 8:
                buffer.getUnicodeString();
                break;
            case 9:
                buffer.getSecBufferBytes(before);
                break;
            case 10:
                buffer.getSecBufferUnicode(0);
                break;
            case 11:
                buffer.getNdrUnicodeArray();
                break;
            case 12:
                buffer.getDeferredSID(before, deferred);
                break;
            case 13:
                buffer.getDeferredUnicodeString(before, deferred);
                break;
            case 14:
                // The remainder is taken before the shift, so the alignment is 1, 2, 4 or 8: a
                // byte of 6 gives 1 << 2 = 4.
                buffer.setAlignment(size_t{1} << buffer.getUint8() % 4);
                break;
            case 15:
                buffer.getUint32At(buffer.getUint32());
                break;
        }
        // Each round must move forward. A reader that set the cursor back could keep the loop
        // running forever.
        require(buffer.cursor() > before);
    }
}

void readDescriptor(std::string_view bytes) {
    auto descriptor = SecurityDescriptor::parse(bytes);
    // Whatever the parser accepts must be written back byte for byte.
    require(descriptor.marshal() == bytes);

    // Replacing the owner must leave the other parts as they were, also after another round of
    // writing and parsing.
    descriptor.setOwner(SID("S-1-5-18"));
    const auto changed = SecurityDescriptor::parse(descriptor.marshal());
    require(changed.getGroup() == descriptor.getGroup());
    require(changed.getDacl() == descriptor.getDacl());
    require(changed.getSacl() == descriptor.getSacl());
}

void readAddress(std::string_view text) { NetAddr().init(NetAddr::IPv4, text); }

// The first byte modulo 3 is the index, so 4 means `readDescriptor`. Adding or reordering entries
// changes what saved inputs test.
constexpr void (*READERS[])(std::string_view) = {readMessage, readDescriptor, readAddress};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    try {
        // An input of one byte gives the reader an empty view.
        READERS[data[0] % std::size(READERS)]({reinterpret_cast<const char*>(data + 1), size - 1});
    } catch (const ZORVException&) {
        // Refusing an input is an answer.
    }
    return 0;
}
