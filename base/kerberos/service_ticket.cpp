// How service tickets get into a cache, also when its ticket-granting ticket has run out.

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/user_ccache.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5cache");

// The errors that a new TGT cures. KDCs already report a TGT as expired shortly before its end.
constexpr krb5_error_code TGT_ERRORS[] = {
    KRB5KRB_AP_ERR_TKT_EXPIRED,
    KRB5KDC_ERR_TGT_REVOKED,
    KRB5_FCC_NOFILE,
    KRB5_CC_NOTFOUND,
    KRB5_CC_FORMAT,
    KRB5_CCACHE_BADVNO,
    // The KDC no longer has the key of the TGT.
    KRB5KRB_AP_ERR_BADKEYVER,
    KRB5KRB_AP_ERR_BAD_INTEGRITY,
};

struct TicketAnswer {
    krb5_error_code code;
    // The library's call that has failed.
    const char* step;
    KerberosCreds ticket;

    bool callsForNewTgt(const KerberosContext& context) const {
        return context.gicCallback() && std::ranges::count(TGT_ERRORS, code) > 0;
    }
    KerberosCreds take() {
        checkKerberos(code, step);
        return std::move(ticket);
    }
};

TicketAnswer askForTicket(const KerberosContext& context, krb5_ccache cache,
                          krb5_principal service) {
    KerberosPrincipal client(context);
    if (const auto code = krb5_cc_get_principal(context, cache, client.out()))
        return {code, "krb5_cc_get_principal", KerberosCreds(context)};
    krb5_creds wanted{};
    wanted.client = client;
    wanted.server = service;
    krb5_creds* ticket = nullptr;
    const krb5_error_code code =
        withKdcFailover([&] { return krb5_get_credentials(context, 0, cache, &wanted, &ticket); });
    return {code, "krb5_get_credentials",
            code ? KerberosCreds(context) : takeCreds(context, ticket)};
}

// Others who use the cache see the old tickets or the new one, never an empty cache.
void replaceContent(krb5_context context, const std::string& cacheName, const krb5_creds& tgt) {
    const KerberosCCacheHolder cache = resolveCCache(context, cacheName);
    if (const auto path = fileOfCCache(context, cache)) {
        // Another user may have created the file. That user must neither get the ticket nor lose
        // the file.
        if (struct stat status; lstat(path->c_str(), &status) == 0 && status.st_uid != geteuid())
            throw BaseException("Cannot renew the tickets in " + *path + ": it is another user's",
                                result::PERMISSION_ERROR);
        const CCacheOwner owner{geteuid(), getegid(), unparsePrincipal(context, tgt.client)};
        return storeUserCredentials(context, "FILE:" + *path, owner, tgt);
    }
    MemoryCCache fresh(context, tgt.client);
    fresh.store(tgt);
    std::move(fresh).moveTo(cache);
}

// The library takes the first ticket-granting ticket that it finds, so the old one has to go.
void renewTgt(KerberosContext& context, const std::string& cacheName,
              const std::string& lastOwner) {
    std::string owner = GetUPN(context, cacheName);
    if (owner.empty()) owner = lastOwner;
    if (owner.empty() && settingExists("domain")) owner = getComputerPrincipal();
    if (owner.empty()) checkKerberos(KRB5_FCC_NOFILE, "krb5_cc_get_principal");
    LOG(logger, DEBUG, "Requesting TGT using GIC callback for princ %s.", owner.c_str());
    KerberosCreds tgt(context);
    checkKerberos(context.gicCallback()(context, tgt, parsePrincipal(context, owner)),
                  "get initial credentials");
    replaceContent(context, cacheName, *tgt);
}

}  // namespace

KerberosCreds getServiceTicket(KerberosContext& context, krb5_ccache cache,
                               krb5_principal service) {
    TicketAnswer answer = askForTicket(context, cache, service);
    if (!answer.callsForNewTgt(context)) return answer.take();
    const std::string type = krb5_cc_get_type(context, cache);
    renewTgt(context, type + ":" + krb5_cc_get_name(context, cache), {});
    return askForTicket(context, cache, service).take();
}

OpenCCache openWithServiceTicket(KerberosContext& context, const std::string& cacheName,
                                 krb5_principal service, const std::string& lastOwner) {
    for (bool isRenewed = false;; isRenewed = true) {
        OpenCCache cache = openCCache(context, cacheName, CCacheUse::addTickets);
        TicketAnswer answer = askForTicket(context, cache, service);
        if (isRenewed || !answer.callsForNewTgt(context)) {
            checkKerberos(answer.code, answer.step);
            return cache;
        }
        renewTgt(context, cacheName, lastOwner);
    }
}

}  // namespace zorv
