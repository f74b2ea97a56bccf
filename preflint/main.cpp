// Says whether this host is ready to join a domain.

#include <sys/stat.h>

#include <cstdio>
#include <filesystem>

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/kerberos/profile.h"
#include "base/locate/startup.h"
#include "preflint/ad_group.h"
#include "preflint/diagnostics.h"
#include "preflint/net_group.h"
#include "preflint/options.h"
#include "preflint/os_group.h"
#include "preflint/scripts.h"
#include "preflint/settings.h"
#include "preflint/startup_failure.h"
#include "preflint/test.h"
#include "preflint/work_directory.h"
#include "preflint/xml_report.h"

namespace preflint {
namespace {

// 1 is absent because the option parser itself returns it for usage errors, and `precheckMain`
// passes that on.
enum ExitCode : int { SUCCESS = 0, WARNINGS = 2, FATALS = 3, SYSTEM_ERROR = 4 };

// Points the base library's setting files at `directory`, so that the host's own are left alone.
void moveDataDirectory(const std::string& directory) {
    try {
        // The directory has to be switched before it is created, since `createDataDir` takes no
        // path of its own.
        chgDataDir(directory);
        createDataDir();
    } catch (const ZORVException&) {
        throw StartupFailure("cannot create temp dir: " + directory, SYSTEM_ERROR);
    }
}

void initKerberos() {
    PrecheckSettings& run = settings();
    // Without this the base library would move a malformed krb5.conf aside, and preflint must not
    // change the host.
    Props().setProperty(PN::KRB5_CONFFILE_NAME, "");
    avoidMalformedKrb5Conf();
    try {
        run.kerberosContext = std::make_unique<KerberosContext>();
        // The realm is the domain in capitals, so corp.test becomes CORP.TEST. The context must
        // already be in `settings()` here, as the call works on the stored one.
        krb5_set_default_realm(*run.kerberosContext, upper(run.domain).c_str());
    } catch (const KerberosException& e) {
        throw StartupFailure(
            std::string("Failed to initialize Kerberos context during check. ") + e.what(), FATALS);
    }
}

void writePayload() {
    try {
        writePayloadFiles();
    } catch (const ZORVException& e) {
        throw StartupFailure(std::string("Make Payload Files Error: ") + e.what(), SYSTEM_ERROR);
    }
}

void chooseOutput() {
    PrecheckSettings& run = settings();
    // A path of "-" sends the XML to stdout. The spinner then stays off, as it does with --verbose
    // or when stdout is no terminal, so that it can't mix with other output. The log file is
    // opened in all cases but --verbose.
    const bool xmlOnly = run.xmlPath == "-";
    run.deferReport = run.verbose || xmlOnly;
    enableSpinner(!run.deferReport && isatty(STDOUT_FILENO));
    if (!run.verbose) openDiagnosticsLog(run.workDirectory + "log");
}

void runGroups() {
    PrecheckSettings& run = settings();
    hostDiagnostics();
    if (run.runOs) runOsGroup();
    // The order of the conditions matters: the net group runs only when chosen, and the ad group
    // only when the net group returned true. With -t net the net group still runs, and the
    // function returns after it.
    if (!run.runNet || !runNetGroup() || !run.runAd) return;
    try {
        runAdGroup();
    } catch (const BadDataException& e) {
        Test test("ADDC", "Check domain");
        test.fail({"Failed to find Domain Controller in DNS.", e.what()});
    }
}

void printSummary() {
    const PrecheckSettings& run = settings();
    if (run.fatalCount > 0)
        printf("%d serious %s encountered during check. %s must be fixed before proceeding\n",
               run.fatalCount, run.fatalCount == 1 ? "issue was" : "issues were",
               run.fatalCount == 1 ? "This" : "These");
    if (run.warningCount > 0)
        printf("%d %s encountered during check. We recommend checking %s before proceeding\n",
               run.warningCount, run.warningCount == 1 ? "warning was" : "warnings were",
               run.warningCount == 1 ? "this" : "these");
    if (!run.serverName.empty())
        puts(
            "Note: You specified a server name on the command line. You must specify this on the "
            "trelk command\n"
            "   and in the Velmora configuration file once you have installed Velmora Halvard");
}

// Fatal findings outrank a report that couldn't be written, and that outranks warnings. Two fatals
// and a failed write give 3, one warning and a failed write give 4, and one warning alone gives 2.
int report() {
    const PrecheckSettings& run = settings();
    enableSpinner(false);
    const bool written = finishReport();
    // Leaves before the summary, because stdout must hold nothing but the XML. The findings don't
    // affect the exit code in this mode.
    if (run.xmlPath == "-") return written ? SUCCESS : SYSTEM_ERROR;
    printSummary();
    if (run.fatalCount > 0) return FATALS;
    if (!written) return SYSTEM_ERROR;
    return run.warningCount > 0 ? WARNINGS : SUCCESS;
}

int precheckMain(int argc, char** argv) {
    PrecheckSettings& run = settings();
    if (const auto exitCode = parseOptions(argc, argv)) return *exitCode;
    umask(022);
    // Resolves a relative path now, so that a later change of the current directory can't move the
    // report. "-" is left alone because it means stdout.
    if (!run.xmlPath.empty() && run.xmlPath != "-")
        run.xmlPath = std::filesystem::absolute(run.xmlPath);

    // The object lives until this function returns, so it outlasts the groups and the report. It
    // is also destroyed when an exception leaves the function, because `main` catches them all.
    // The paths below are joined to `workDirectory` without a separator, so that text must end in
    // a slash.
    const WorkDirectory directory;
    moveDataDirectory(run.workDirectory + "preflint_var/");
    startLocating();
    initKerberos();
    // Gives the tested domain an entry with nothing in it yet. With -t os alone the domain may be
    // empty, and the key is then the empty text.
    run.domainControllers[run.domain] = {};
    writePayload();
    chooseOutput();
    diagLine("%s\n\n", versionLine().c_str());
    runGroups();
    return report();
}

}  // namespace
}  // namespace preflint

int main(int argc, char** argv) {
    try {
        return preflint::precheckMain(argc, argv);
    } catch (const preflint::StartupFailure& e) {
        // A startup failure brings its own exit code. The other two handlers fall through to the
        // last line and end with 3.
        fprintf(stderr, "%s\n", e.what());
        return e.exitCode();
    } catch (const std::exception& e) {
        fprintf(stderr, "Error: %s\n", e.what());
    } catch (...) {
        fputs("Error: Unknown exception\n", stderr);
    }
    return preflint::FATALS;
}
