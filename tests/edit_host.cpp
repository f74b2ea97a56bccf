// Edits the host's PAM and name-service files, or with "restore" undoes that. Tests run it under
// strace to let single system calls fail.

#include <cstdio>
#include <string_view>

#include "base/foundation/properties.h"
#include "base/host/auto_edit.h"

int main(int argc, char** argv) try {
    zorv::Props().setProperty("quorad.autoedit.nscd", "true");
    if (argc > 1 && std::string_view(argv[1]) == "restore") return zorv::restoreConfig2() != 0;
    zorv::applyConfig2();
    return 0;
} catch (const std::exception& e) {
    fprintf(stderr, "edit_host: %s\n", e.what());
    return 1;
}
