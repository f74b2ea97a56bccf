// The Python module "pyquern": the client API library for scripts, function by function. Values go
// in and out as plain Python ones, and failures come as exceptions, or as codes where a code is the
// answer.

#include "python/pyquern/arguments.h"

namespace {

PyHandle GetMajorVersion(PyObject* given) {
    read<>(given);
    return toPython(nullptr, vxqGetMajorVersion());
}

PyHandle GetMinorVersion(PyObject* given) {
    read<>(given);
    return toPython(nullptr, vxqGetMinorVersion());
}

PyHandle Shutdown(PyObject* given) {
    read<>(given);
    vxqShutdown();
    return none();
}

PyHandle GetVxqCodeStr(PyObject* given) {
    const auto [code] = read<int>(given);
    return toAscii(vxqGetVxqCodeStr(code));
}

PyHandle GetErrSystemStr(PyObject* given) {
    const auto [errorSystem] = read<int>(given);
    return toAscii(vxqGetErrSystemStr(errorSystem));
}

PyHandle openSession(int major, int minor) {
    VxqSession* session = nullptr;
    raiseUnlessSuccess(vxqSessionOpen(major, minor, &session), PyExc_ConnectionError);
    return addSession(session);
}

PyHandle OpenSession(PyObject* given) {
    read<>(given);
    return openSession(1, 21);
}

PyHandle SessionOpen(PyObject* given) {
    const auto [major, minor] = read<int, int>(given);
    return openSession(major, minor);
}

PyHandle SessionClose(PyObject* given) {
    const auto [session] = read<VxqSession*>(given);
    removeSession(session);
    vxqSessionClose(session);
    return none();
}

PyHandle SetOption(PyObject* given) {
    const auto [session, option, value] = read<VxqSession*, int, int>(given);
    const int code = vxqSetOption(session, option, &value, sizeof value);
    raiseUnlessSuccess(code, PyExc_ValueError);
    return none();
}

PyHandle GetOption(PyObject* given) {
    const auto [session, option] = read<VxqSession*, int>(given);
    const void* value = nullptr;
    raiseUnlessSuccess(vxqGetOption(session, option, &value), PyExc_NameError);
    return toPython(session, *static_cast<const int32_t*>(value));
}

PyHandle AuthValidatePlainTextUser(PyObject* given) {
    const auto [session, name, password] = read<VxqSession*, const char*, const char*>(given);
    return toPython(session, vxqAuthValidatePlainTextUser(session, name, password, nullptr));
}

// The arguments are the session, the token as bytes, and the service's name.
PyHandle AuthValidateKerberosUser(PyObject* given) {
    VxqSession* session;
    const char *token, *service;
    Py_ssize_t length;
    if (!PyArg_ParseTuple(given, "O&y#s", toSession, &session, &token, &length, &service))
        throw PythonError();
    if (length > INT_MAX) throw std::length_error("the token is too long");
    return toPython(session, vxqAuthValidateKerberosUser(session, token, static_cast<int>(length),
                                                         service, nullptr));
}

PyHandle SystemHealthInfo(PyObject* given) {
    const auto [session, refresh] = read<VxqSession*, int>(given);
    int healthCode = 0, errorSystem = 0, errorSystemCode = 0;
    char* message = nullptr;
    const int code = vxqSystemHealthInfo(session, refresh, &healthCode, &errorSystem,
                                         &errorSystemCode, &message);
    const Owned<char> owner(message);
    PyHandle result =
        owned(Py_BuildValue("{sisisisi}", "return_code", code, "health_code", healthCode,
                            "error_system", errorSystem, "error_system_code", errorSystemCode));
    if (message) check(PyDict_SetItemString(result.get(), "error_message", toText(message).get()));
    return result;
}

template <PyHandle (*function)(PyObject*)>
PyMethodDef method(const char* name, const char* documentation) {
    const PyCFunction call = [](PyObject*, PyObject* given) {
        return guarded([&] { return function(given); });
    };
    return {name, call, METH_VARARGS, documentation};
}

PyMethodDef methods[] = {
    method<GetMajorVersion>("GetMajorVersion", "Return the QUERN library's major version number."),
    method<GetMinorVersion>("GetMinorVersion", "Return the QUERN library's minor version number."),
    method<Shutdown>(
        "Shutdown",
        "Do housekeeping in preparaton for exiting a program that is using the QUERN library."),
    method<GetVxqCodeStr>("GetVxqCodeStr", "Return a string associated with a vxqCode."),
    method<GetErrSystemStr>("GetErrSystemStr", "Return a string that names a subsystem."),
    method<OpenSession>("OpenSession", "Create a session with the Halvard daemon."),
    method<SessionOpen>("SessionOpen", "Create a session with the Halvard daemon."),
    method<SessionClose>(
        "SessionClose",
        "Disconnect from the daemon and free all resources associated with the session."),
    method<SetOption>("SetOption", "Set an option."),
    method<GetOption>("GetOption", "Get an option's current setting."),
    method<result<vxqSetSessionID, &PyExc_NameError>>("SetSessionID",
                                                      "Set a session-specific ID string."),
    method<code<vxqIsSessionConnected>>("IsSessionConnected",
                                        "Check whether a session is connected to the server."),
    method<code<vxqGetSessionCode>>("GetSessionCode",
                                    "Get the vxqCode from the last session transaction."),
    method<result<vxqLookupObjectByUnixId, &PyExc_LookupError>>(
        "LookupObjectByUnixId", "Look up a user or group by Unix ID."),
    method<result<vxqLookupObjectByName, &PyExc_LookupError>>("LookupObjectByName",
                                                              "Look up a user or group by name."),
    method<result<vxqLookupObjectBySamUpnName, &PyExc_LookupError>>(
        "LookupObjectBySamUpnName",
        "Look up a user or group by sAMAccountName or userPrincipleName."),
    method<result<vxqLookupObjectByGuid, &PyExc_LookupError>>("LookupObjectByGuid",
                                                              "Look up a user or group by GUID."),
    method<result<vxqLookupObjectBySid, &PyExc_LookupError>>("LookupObjectBySid",
                                                             "Look up a user or group by SID."),
    method<result<vxqGetDomainRids, &PyExc_LookupError>>(
        "GetDomainRids",
        "Get the domain map of all of the accessible domains with their coresponding RID "
        "information."),
    method<result<vxqNetworkChange, &PyExc_RuntimeError>>(
        "NetworkChange", "Notify quorad that there was a network change on the system."),
    method<code<vxqPing>>("Ping", "Test connection to quorad."),
    method<result<vxqGetKerberosName, &PyExc_LookupError>>(
        "GetKerberosName", "Get the kerberos principal name of a user."),
    method<code<vxqAuthValidateAccount>>(
        "AuthValidateAccount",
        "Check a user account to see if any logon restrictions currently apply."),
    method<code<vxqAuthValidatePlainTextUserNonVXQ>>("AuthValidatePlainTextUserNonVXQ",
                                                     " Validate a non-VXQ managed user by quorad."),
    method<AuthValidatePlainTextUser>("AuthValidatePlainTextUser",
                                      "Validate a user and password using Kerberos."),
    method<AuthValidateKerberosUser>("AuthValidateKerberosUser",
                                     "Pass-through validation of a user using Kerberos."),
    method<result<vxqDomainFromDN, &PyExc_LookupError>>(
        "DomainFromDN",
        "Return the AD Domain name from the distinguished name or canonical name in upper case."),
    method<SystemHealthInfo>("SystemHealthInfo",
                             "Return information about Halvard's system health."),
    method<result<vxqGetForestList, &PyExc_LookupError>>(
        "GetForestList", "Get the trusted forest information list."),
    method<result<vxqGetDomainList, &PyExc_LookupError>>("GetDomainList",
                                                         "Get the trusted domain information."),
    method<result<vxqGetDCInfo, &PyExc_LookupError>>("GetDCInfo",
                                                     "Get Information about a specific DC"),
    method<result<vxqGetDomainControllers, &PyExc_LookupError>>(
        "GetDomainControllers", "Get a list of domain controllers for specific domain."),
    method<result<vxqGetAuditLevel, &PyExc_LookupError>>("GetAuditLevel",
                                                         "Get audit level of a user."),
    {},
};

constexpr NumberConstant CONSTANTS[] = {
#define CONSTANT(name, value) {#name, value},
#include "partners/libquern_constants.def"
#undef CONSTANT
};

constexpr const char* CATEGORIES[][2] = {
    {"VXQ_AD_CATEGORY_GROUP", "Group"},
    {"VXQ_AD_CATEGORY_USER", "Person"},
    {"VXQ_AD_CATEGORY_COMPUTER", "Computer"},
    {"VXQ_AD_CATEGORY_CONTAINER", "Container"},
    {"VXQ_AD_CATEGORY_ORGUNIT", "Organizational-Unit"},
    {"VXQ_AD_CATEGORY_SCP", "Service-Connection-Point"},
    {"VXQ_AD_CATEGORY_CLASS_STORE", "Class-Store"},
    {"VXQ_AD_CATEGORY_FSP", "Foreign-Security-Principal"},
    {"VXQ_AD_CATEGORY_ANY", ""},
};

PyModuleDef definition{PyModuleDef_HEAD_INIT,
                       "pyquern",
                       "A Python interface module to Velmora Halvard",
                       -1,
                       methods,
                       nullptr,
                       nullptr,
                       nullptr,
                       nullptr};

}  // namespace

PyMODINIT_FUNC PyInit_pyquern() {
    return guarded([] {
        PyHandle module = createModule(definition, CONSTANTS);
        for (const auto& [name, text] : CATEGORIES)
            check(PyModule_AddStringConstant(module.get(), name, text));
        return module;
    });
}
