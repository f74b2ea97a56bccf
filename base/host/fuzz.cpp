// The editors of the system's files, and the readers of what Samba prints. The first byte of an
// input chooses one.

#include <cstdint>
#include <cstdlib>

#include "base/foundation/exception.h"
#include "base/host/nss_config.h"
#include "base/host/pam_config.h"
#include "base/host/samba_info.h"
#include "base/host/system_file.h"

using namespace zorv;

namespace {

// A second edit must change nothing.
Lines editTwice(const Lines& lines, const LineEditor& edit) {
    const Lines edited = edit(lines);
    if (edit(edited) != edited) abort();
    return edited;
}

void editPam(const Lines& lines) try {
    const Lines edited =
        editTwice(lines, [](Lines file) { return ProcessPAM_D_File(file, PamFileKind::service); });
    std::string restored = joinLines(restorePAMFile(edited, lines)),
                original = joinLines(restorePAMFile(lines, lines));
    // A count that has changed loses its leading zeros.
    std::erase(restored, '0');
    std::erase(original, '0');
    if (restored != original) abort();
} catch (const ConfFileException&) {
    // The file can't be edited.
}

void readSambaInfo(std::string_view output) {
    SambaInfo info;
    info.readVersion(output);
    info.readBuildInfo(output);
    try {
        info.readConfigInfo(output);
    } catch (const IOException&) {
        // The host is not joined.
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
    switch (data[0]) {
        case 'p':
            editPam(splitLines(input));
            break;
        case 'n':
            restoreNSSFile(editTwice(splitLines(input), DoNSSConfig));
            break;
        case 'c':
            editTwice(splitLines(input), DoNSCDConfig);
            break;
        default:
            readSambaInfo(input);
    }
    return 0;
}
