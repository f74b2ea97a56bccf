#include "base/system/random_util.h"

#include <sys/random.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "safe/clock.h"
#include "safe/text.h"

namespace zorv {
namespace {

LogCategory logger("util.random");

constexpr int DEFAULT_MIN_LENGTH = 15;
constexpr int DEFAULT_MAX_LENGTH = 21;

// The bits of the complexity pattern.
constexpr struct {
    int bit;
    int (*contains)(int);
    const char* name;
} KINDS[] = {
    {2, IsLowerChar, "Lower Case, "},
    {1, IsUpperChar, "Upper Case, "},
    {4, IsDigitChar, "Numeric, "},
    {8, IsPunctChar, "Non-Alpha "},
};

int kindsIn(std::string_view password, int wanted) {
    int found = 0;
    for (const auto& kind : KINDS)
        if ((wanted & kind.bit) && std::ranges::any_of(password, kind.contains)) found |= kind.bit;
    return found;
}

// From "!" to "|": no blank, and nothing that a keyboard may lack.
Shredder printableBytes(size_t size) {
    Shredder password = Generate(size);
    for (size_t i = 0; i < size; ++i) {
        char& byte = password.data()[i];
        byte = static_cast<char>('!' + std::abs(static_cast<signed char>(byte)) % 92);
    }
    return password;
}

}  // namespace

Shredder Generate(size_t size) {
    Shredder bytes(size, '\0');
    for (size_t done = 0; done < size;) {
        const ssize_t got = getrandom(bytes.data() + done, size - done, 0);
        if (got >= 0) {
            done += got;
        } else if (errno != EINTR) {
            const int error = errno;
            throw KerberosException(VS("Failed to generate random number: %s(rc=%d)",
                                       safeStrerror(error).c_str(), error),
                                    error);
        }
    }
    return bytes;
}

Shredder Printable(size_t size) {
    const int attempts = std::max(1, Props().getInt(PN::QUORAD_RANDOM_PASSWORD_GENERATE_TRY, 10));
    const int wanted = Props().getInt(PN::QUORAD_RANDOM_PASSWORD_COMPLEXITY_PATTERN, 7);
    Shredder password;
    int found = 0;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        password = printableBytes(size);
        found = kindsIn(password, wanted);
        if (found == wanted) return password;
    }
    std::string names;
    for (const auto& kind : KINDS)
        if (found & kind.bit) names += kind.name;
    LOG(logger, INFO,
        "Couldn't meet password requirements after %d random attempts. Return the password which "
        "meet the following complexity: %s",
        attempts, names.c_str());
    return password;
}

Shredder newPasswordSize(size_t size) {
    if (size != 0) return Printable(size);
    int shortest = Props().getInt(PN::QUORAD_RANDOM_PASSWORD_LENGTH_MIN, DEFAULT_MIN_LENGTH);
    int longest = Props().getInt(PN::QUORAD_RANDOM_PASSWORD_LENGTH_MAX, DEFAULT_MAX_LENGTH);
    if (shortest <= 0 || shortest > longest) {
        LOG(logger, INFO, "The setting of %s or %s is incorrect and fall back to default.",
            PN::QUORAD_RANDOM_PASSWORD_LENGTH_MIN, PN::QUORAD_RANDOM_PASSWORD_LENGTH_MAX);
        shortest = DEFAULT_MIN_LENGTH;
        longest = DEFAULT_MAX_LENGTH;
    }
    return Printable(shortest + wallSeconds() % (longest - shortest + 1));
}

Shredder newPassword() { return newPasswordSize(0); }

}  // namespace zorv
