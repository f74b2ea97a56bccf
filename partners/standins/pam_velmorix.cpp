// The agent's PAM module with one user, "ann", whose password is "ann's". Like the real one it has
// no opinion on other users, and with the argument "deny" it refuses its own.

#include <cstring>

// Declared here, since the headers of libpam are in no package that the build needs.
struct pam_handle_t;
extern "C" int pam_get_user(pam_handle_t*, const char** user, const char* prompt);
extern "C" int pam_get_authtok(pam_handle_t*, int item, const char** password, const char* prompt);

namespace {

enum PamResult : int {
    PAM_SUCCESS = 0,
    PAM_AUTH_ERR = 7,
    PAM_USER_UNKNOWN = 10,
    PAM_IGNORE = 25,
};
constexpr int PAM_AUTHTOK = 6;

// Answers for all users but ann, and for ann where a rule says "deny". Otherwise PAM_SUCCESS.
int checkUser(pam_handle_t* pam, int argc, const char** argv) {
    const bool denies = argc > 0 && strcmp(argv[0], "deny") == 0;
    const char* user = nullptr;
    if (pam_get_user(pam, &user, nullptr) != PAM_SUCCESS || strcmp(user, "ann") != 0)
        return denies ? PAM_IGNORE : PAM_USER_UNKNOWN;
    return denies ? PAM_AUTH_ERR : PAM_SUCCESS;
}

}  // namespace

#define ENTRY extern "C" __attribute__((visibility("default"))) int

// Takes the place of libpam's function in a program that preloads this library. There a wrong
// password is refused at once instead of after two seconds.
ENTRY pam_fail_delay(pam_handle_t*, unsigned) { return PAM_SUCCESS; }

ENTRY pam_sm_authenticate(pam_handle_t* pam, int, int argc, const char** argv) {
    if (const int result = checkUser(pam, argc, argv)) return result;
    const char* password = nullptr;
    if (pam_get_authtok(pam, PAM_AUTHTOK, &password, nullptr) != PAM_SUCCESS) return PAM_AUTH_ERR;
    return strcmp(password, "ann's") == 0 ? PAM_SUCCESS : PAM_AUTH_ERR;
}
ENTRY pam_sm_setcred(pam_handle_t*, int, int, const char**) { return PAM_IGNORE; }
ENTRY pam_sm_acct_mgmt(pam_handle_t* pam, int, int argc, const char** argv) {
    return checkUser(pam, argc, argv);
}
ENTRY pam_sm_open_session(pam_handle_t*, int, int, const char**) { return PAM_SUCCESS; }
ENTRY pam_sm_close_session(pam_handle_t*, int, int, const char**) { return PAM_SUCCESS; }
ENTRY pam_sm_chauthtok(pam_handle_t* pam, int, int argc, const char** argv) {
    return checkUser(pam, argc, argv);
}
