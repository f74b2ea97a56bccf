// Stands in for a card vendor's PKCS#11 module. It passes all work on to SoftHSM, and tells on
// standard error with which rights and variables it was loaded, and each time that it gets a PIN.

#include <dlfcn.h>
#include <p11-kit/pkcs11.h>
#include <unistd.h>

#include <cstdio>

static CK_C_Login cardsLogin;

static CK_RV login(CK_SESSION_HANDLE session, CK_USER_TYPE user, CK_BYTE* pin, CK_ULONG size) {
    fputs("C_Login\n", stderr);
    return cardsLogin(session, user, pin, size);
}

extern "C" __attribute__((visibility("default"))) CK_RV C_GetFunctionList(CK_FUNCTION_LIST** list) {
    uid_t real, effective, saved;
    getresuid(&real, &effective, &saved);
    fprintf(stderr, "loaded by %u %u %u with", real, effective, saved);
    for (char** variable = environ; *variable; ++variable) fprintf(stderr, " %s", *variable);
    fputs("\n", stderr);

    void* card = dlopen("/usr/lib/softhsm/libsofthsm2.so", RTLD_NOW);
    if (const CK_RV result =
            reinterpret_cast<CK_C_GetFunctionList>(dlsym(card, "C_GetFunctionList"))(list))
        return result;
    static CK_FUNCTION_LIST functions = **list;
    cardsLogin = functions.C_Login;
    functions.C_Login = login;
    *list = &functions;
    return CKR_OK;
}
