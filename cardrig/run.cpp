#include "cardrig/run.h"

#include <cstdio>

#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/locate/startup.h"
#include "cardrig/agent_session.h"
#include "cardrig/dump.h"
#include "cardrig/exceptions.h"
#include "cardrig/packages.h"
#include "cardrig/support.h"

namespace smartcard {
namespace {

zorv::LogCategory logger("redhat.cardrig");

int fail(int status, const std::exception& error, const char* heading = "") {
    fprintf(stderr, "%s%s\n", heading, error.what());
    return status;
}

int reportStatus(PamStatus status) {
    if (status == PamStatus::inconsistent)
        puts(
            "Cannot determine Velmora Smart Card status. Make sure that Velmora is installed "
            "correctly, and that this computer is joined to a domain correctly, or contact system "
            "administrator.");
    else
        printf("Velmora Smart Card support is %s.\n",
               status == PamStatus::enabled ? "enabled" : "disabled");
    return static_cast<int>(status);
}

int changeStatus(PamStatus status, PamStatus wanted, int osRelease) {
    if (status == wanted) return EXIT_DONE;
    // A configuration that is only partly enabled is disabled first.
    const bool isDisabled = status == PamStatus::disabled || changeStatusWrapper(false, osRelease);
    const bool isDone =
        isDisabled && (wanted == PamStatus::disabled || changeStatusWrapper(true, osRelease));
    return isDone ? EXIT_DONE : EXIT_OTHER_ERROR;
}

int logOn(const Options& options, const std::string& modulePath, RootHelper& helper) {
    const bool isByName = options.mode == Mode::altpkinit;
    if (isByName && !options.unixName) return EXIT_DONE;
    const char* heading = isByName ? "" : "Exception during pkinit: \n";
    zorv::startLocating();
    try {
        const SmartCardManager manager(modulePath);
        if (isByName)
            altpkinit(manager, helper, *options.unixName, options.logon);
        else
            pkinit(manager, helper, options.logon);
        return EXIT_DONE;
    } catch (const VXQ::OfflineLogon& e) {
        return isByName ? fail(EXIT_UNREACHABLE, e) : EXIT_DONE;
    } catch (const VXQ::Exception& e) {
        return fail(isUnreachable(e.code) ? EXIT_UNREACHABLE : EXIT_OTHER_ERROR, e);
    } catch (const PkinitException& e) {
        return e.code == KRB5KDC_ERR_KEY_EXP ? fail(EXIT_PASSWORD_EXPIRED, e, heading)
                                             : fail(EXIT_OTHER_ERROR, e);
    } catch (const Exception& e) {
        return fail(isByName ? EXIT_OTHER_ERROR : EXIT_CARD_ERROR, e, heading);
    }
}

int runMode(const Options& options, int osRelease, RootHelper& helper) {
    const PamStatus status = doStatus(osRelease);
    if (options.mode == Mode::enable) return changeStatus(status, PamStatus::enabled, osRelease);
    if (options.mode == Mode::disable) return changeStatus(status, PamStatus::disabled, osRelease);
    if (options.mode == Mode::status || status != PamStatus::enabled) return reportStatus(status);
    const std::string modulePath = verifyPKCS11Module(osRelease);
    if (options.mode != Mode::dump) return logOn(options, modulePath, helper);
    SCDump(SmartCardManager(modulePath), DirectoryNames::lookUp);
    return EXIT_DONE;
}

}  // namespace

int run(const Options& options, RunLock& lock, RootHelper& helper) try {
    // Loads the configuration, and with it the log level.
    zorv::Props();
    const int osRelease = osMajorRelease();
    if (!checkPackages(osRelease)) return EXIT_USAGE;
    if (options.mode == Mode::none) {
        printUsage();
        return EXIT_USAGE;
    }
    if (!lock.isOpen()) {
        LOG(logger, DEBUG, "Failed to create lock file");
        return EXIT_NO_LOCK_FILE;
    }
    const bool changesFiles = options.mode == Mode::enable || options.mode == Mode::disable;
    if (!lock.take(changesFiles ? RunLock::Kind::exclusive : RunLock::Kind::shared))
        return EXIT_LOCK_BUSY;
    return runMode(options, osRelease, helper);
} catch (const std::exception& e) {
    return fail(EXIT_OTHER_ERROR, e);
}

}  // namespace smartcard
