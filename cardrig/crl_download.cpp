/*
 * Writes a certificate as PEM under STORE and then starts get_crl on that file. Both steps share
 * one try block, so a failed write starts nothing and the caller simply carries on.
 */
#include "cardrig/crl_download.h"

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/path.h"
#include "base/foundation/text.h"
#include "base/system/command.h"
#include "safe/replace_file.h"

namespace smartcard {
namespace {

using namespace zorv;

LogCategory logger("smartcard.pkinit");

constexpr char STORE[] = "/var/velmora/net/certs";
constexpr mode_t DEFAULT_FILEMODE = 0755;

// Returns the path of the PEM file.
std::string writeToAsynch(const Certificate& certificate) {
    if (!Path::exists(STORE)) Path::createDirectories(STORE, DEFAULT_FILEMODE);
    // The hash of the subject names the file, so a certificate with the same subject replaces the
    // earlier one instead of adding a file. The certificate must not be an empty object.
    const std::string path =
        VS("%s/asynch_%lu.pem", STORE, X509_subject_name_hash(certificate.getX509()));
    if (const int error = replaceFile(path, certificate.toPem(), {.mode = 0644}))
        throwSystemError("Cannot write " + path, error);
    return path;
}

}  // namespace

void initiateAsynchCRLDownload(const Certificate& certificate) {
    try {
        const std::string path = writeToAsynch(certificate);
        LOG(logger, INFO, "%s(): pemf [%s]", __func__, path.c_str());
        CmdExec({"/usr/share/velmorix/sbin/get_crl", path, "", "1"}, SpawnMode::start);
    } catch (const std::exception& e) {
        LOG(logger, INFO, "The revocation list is not downloaded: %s", e.what());
    }
}

}  // namespace smartcard
