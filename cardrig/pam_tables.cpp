#include "cardrig/pam_tables.h"

#include <filesystem>

namespace smartcard {
namespace {

// clang-format off
// Stock rules.
constexpr char INCLUDE_SYSTEM_AUTH[] = "auth include system-auth";
constexpr char AGENT_AUTH[] = "auth sufficient pam_velmorix.so";
constexpr char DENY[] = "auth required pam_deny.so";
constexpr char STOCK_CARD[] = "auth [success=done ignore=ignore default=die] pam_pkcs11.so ";

// Rules of the blocks.
constexpr char CARD[] = "auth [success=ok new_authtok_reqd=ok ignore=ignore authinfo_unavail=1 default=die] pam_velmora_pkcs11.so ";
constexpr char PKINIT[] = "auth [success=done ignore=done default=die] pam_velmorix.so pkinit";
constexpr char WIPE[] = "auth [success=ignore default=ignore] pam_velmorix.so wipe_sc_ref";
constexpr char CHECK_USER[] = "auth [success=ignore default=2] pam_velmorix.so check_smartcard_user";
constexpr char SKIP_OTHER_SERVICES[] = "auth [success=4 default=ignore] pam_succeed_if.so debug service notin gdm-smartcard:ctxscard:gnome-screensaver:kscreensaver:xscreensaver use_uid";
constexpr char IF_SCREEN_SAVER[] = "auth [success=ignore default=1] pam_succeed_if.so debug service in gnome-screensaver:kscreensaver:xscreensaver use_uid";
constexpr char IF_GDM_PASSWORD[] = "auth [success=ignore default=1] pam_succeed_if.so debug service in gdm-password use_uid";
constexpr char RESET_FOR_GDM_PASSWORD[] = "auth [success=ignore ignore=reset default=ignore] pam_succeed_if.so debug service in gdm-password use_uid";
constexpr char AGENT_AUTH_WITH_PASSWORD[] = "auth sufficient pam_velmorix.so try_first_pass";
// clang-format on

std::vector<PAMLine> rules(std::initializer_list<std::string> texts) {
    return {texts.begin(), texts.end()};
}

StockLine stock(std::string_view text) { return {PAMLine(text)}; }

PAMLine cardWithDebug() { return PAMLine(CARD + std::string("debug")); }

PAMHelper gdm() {
    return {"/etc/pam.d/gdm",
            {stock(INCLUDE_SYSTEM_AUTH)},
            {{{cardWithDebug(), PAMLine(PKINIT), PAMLine(WIPE)}, PAMLine(INCLUDE_SYSTEM_AUTH)}}};
}

PAMHelper systemAuth() {
    return {
        "/etc/pam.d/system-auth", {stock(AGENT_AUTH)}, {{{}, PAMLine(AGENT_AUTH_WITH_PASSWORD)}}};
}

PAMHelper passwordAuth() {
    return {"/etc/pam.d/password-auth",
            {stock(AGENT_AUTH)},
            {{rules({IF_GDM_PASSWORD, WIPE, RESET_FOR_GDM_PASSWORD}),
              PAMLine(AGENT_AUTH_WITH_PASSWORD)}}};
}

PAMHelper smartcardAuth(int osRelease) {
    const std::string cardArguments =
        osRelease == 6 ? "wait_for_card card_only" : "nodebug wait_for_card";
    const std::string firstUserId = osRelease == 6 ? "500" : "1000";
    const PAMBlob card{
        rules({SKIP_OTHER_SERVICES, IF_SCREEN_SAVER, CHECK_USER}), PAMLine(CARD + cardArguments),
        rules({PKINIT, AGENT_AUTH_WITH_PASSWORD, "auth requisite pam_velmorix.so deny"})};
    PAMBlob password{
        rules({"auth required pam_env.so", "auth sufficient pam_fprintd.so",
               "auth sufficient pam_unix.so nullok try_first_pass",
               "auth requisite pam_succeed_if.so uid >= " + firstUserId + " quiet"}),
        PAMLine(DENY),
        rules({"account sufficient pam_velmorix.so", "account requisite pam_velmorix.so deny",
               "session required pam_velmorix.so homedir",
               "password sufficient pam_velmorix.so try_first_pass",
               "password requisite pam_velmorix.so deny"})};
    std::vector<StockLine> stockLines;
    if (osRelease == 6 || osRelease == 7)
        stockLines = {{.rule = PAMLine(STOCK_CARD + cardArguments), .anyControl = true},
                      stock(DENY)};
    else
        password.after.emplace_back("-session optional pam_systemd.so");
    return {"/etc/pam.d/smartcard-auth", stockLines, {card, password}};
}

PAMHelper screenSaver(const char* path, int osRelease) {
    const PAMBlob blob = osRelease == 5
                             ? PAMBlob{{PAMLine(CHECK_USER), cardWithDebug(), PAMLine(PKINIT)},
                                       PAMLine(INCLUDE_SYSTEM_AUTH)}
                             : PAMBlob{{}, PAMLine("auth include smartcard-auth")};
    return {path, {stock(INCLUDE_SYSTEM_AUTH)}, {blob}};
}

}  // namespace

std::vector<PAMHelper> activePamSet(int osRelease) {
    std::vector<PAMHelper> files = osRelease == 5
                                       ? std::vector{gdm(), systemAuth()}
                                       : std::vector{smartcardAuth(osRelease), passwordAuth()};
    std::error_code ignored;
    for (const char* path : {"/etc/pam.d/gnome-screensaver", "/etc/pam.d/kscreensaver"})
        if (std::filesystem::exists(path, ignored)) files.push_back(screenSaver(path, osRelease));
    return files;
}

}  // namespace smartcard
