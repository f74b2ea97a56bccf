#include "cardrig/options.h"

#include <getopt.h>

#include <cstdio>
#include <string_view>

namespace smartcard {
namespace {

constexpr char SHORT_OPTIONS[] = "edksDScraEK";
constexpr option LONG_OPTIONS[] = {{"pkinit", no_argument, nullptr, 'k'},
                                   {"altpkinit", no_argument, nullptr, 'a'},
                                   {"no-eku", no_argument, nullptr, 'E'},
                                   {"check-kdc-eku", no_argument, nullptr, 'K'},
                                   {}};

// There is one mode and one switch at most, and -K stands after the mode.
bool mayFollow(int letter, const Options& given) {
    if (given.logon.kdcUsage == KdcUsage::kdc) return false;
    return letter == 'k' || letter == 'a' ? given.mode == Mode::none : !given.logon.noEku;
}

std::optional<std::string> nameIn(const char* argument) {
    if (!argument || std::string_view(argument) == "-E" || std::string_view(argument) == "-K")
        return std::nullopt;
    return argument;
}

}  // namespace

void printUsage() {
    puts(
        "usage: cardrig [mode option] \n"
        "valid mode options:\n"
        "  -k, --pkinit [user principal] [-E, --no-eku] [-K, --check-kdc-eku]\n"
        "  -a, --altpkinit [unixname] [-E, --no-eku] [-K, --check-kdc-eku]");
}

std::optional<Options> parseOptions(int argc, char** argv) {
    Options given;
    for (int letter;
         (letter = getopt_long(argc, argv, SHORT_OPTIONS, LONG_OPTIONS, nullptr)) != -1;) {
        const bool isKnown =
            std::string_view("kaEK").find(static_cast<char>(letter)) != std::string_view::npos;
        if (!isKnown || !mayFollow(letter, given)) {
            if (isKnown) fputs("Must specify only one option.\n", stderr);
            printUsage();
            return std::nullopt;
        }
        if (letter == 'k') given.mode = Mode::pkinit;
        if (letter == 'E') given.logon.noEku = true;
        if (letter == 'K') given.logon.kdcUsage = KdcUsage::kdc;
        if (letter == 'a') {
            given.mode = Mode::altpkinit;
            given.unixName = nameIn(optind < argc ? argv[optind] : nullptr);
        }
    }
    return given;
}

}  // namespace smartcard
