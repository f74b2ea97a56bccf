// The Python module "pyskein", with which scripts query and control the agent daemon.

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/object/object.h"
#include "base/system/host_names.h"
#include "python/objects.h"
#include "python/pyskein/quorad_status.h"
#include "python/pyskein/refresh_object.h"

using namespace zorv;

namespace {

// The one session of the process. The interpreter calls one function at a time.
std::unique_ptr<LocalRpcSession> theSession;

LocalRpcSession& session() {
    if (!theSession) throw std::runtime_error("no session yet");
    return *theSession;
}

// Parses a function's arguments. An empty entry in `names` makes that argument positional only.
template <size_t count, class... Places>
void parse(PyObject* arguments, PyObject* keywords, const char* format,
           const char* const (&names)[count], Places... places) {
    if (!PyArg_ParseTupleAndKeywords(arguments, keywords, format, const_cast<char**>(names),
                                     places...))
        throw PythonError();
}

PyHandle createSession(PyObject* arguments, PyObject* keywords) {
    int connectNow = false, authenticate = false;
    parse(arguments, keywords, "|pp", {"connectNow", "authProcess", nullptr}, &connectNow,
          &authenticate);
    if (theSession) throw std::runtime_error("session already exists");
    const std::string directory = Props().getProperty(PN::ZORVD_SOCKET, "/var/velmorix/daemon");
    theSession = std::make_unique<LocalRpcSession>(directory, connectNow, authenticate);
    return none();
}

PyHandle closeSession(PyObject* arguments, PyObject* keywords) {
    parse(arguments, keywords, "", {nullptr});
    theSession.reset();
    return none();
}

std::string zoneName() {
    const std::string schema = loadSetting("schema");
    if (schema == "NULL") return schema;
    return schema == "NULL_AUTO" ? "Auto Zone" : DN::canonicalFromDN(loadSetting("zonename"));
}

std::string currentDC(LocalRpcSession& session) {
    try {
        return session.getCurrentDC();
    } catch (const std::exception&) {
        // The entry "Velmorix mode" already says why the daemon does not answer.
        return "<unavailable>";
    }
}

PyHandle kestrin(PyObject* arguments, PyObject* keywords) {
    parse(arguments, keywords, "", {nullptr});
    const std::pair<const char*, std::string> entries[] = {
        {"Velmorix mode", QuoradStatusToString(GetQuoradStatus(session()))},
        {"Local host name", shortLocalHostName()},
        {"Joined to domain", loadSetting("domain")},
        {"Joined as", loadSetting("host")},
        {"Pre-win2K name", loadSetting("prew2k.host")},
        {"Current DC", currentDC(session())},
        // A host whose subnet belongs to no site has no such setting.
        {"Preferred site", loadSettingWithDefault("site", "")},
        {"Zone", zoneName()},
    };
    PyHandle result = owned(PyDict_New());
    for (const auto& [name, value] : entries)
        check(PyDict_SetItemString(result.get(), name, toText(value).get()));
    return result;
}

PyHandle buildPyDict(const ZorvObj& user) {
    const ADObject object = user.getObject();
    object.checkNotNull();
    PyHandle result = owned(PyDict_New());
    for (const auto& [name, attribute] : object) {
        const PyHandle values = owned(PyList_New(0));
        for (const std::string& value : attribute)
            check(PyList_Append(values.get(), toText(value).get()));
        check(PyDict_SetItem(result.get(), toText(name).get(), values.get()));
    }
    return result;
}

std::shared_ptr<ZorvObj> findUser(PyObject* user, int flags) {
    if (PyLong_Check(user)) {
        const unsigned long uid = PyLong_AsUnsignedLong(user);
        if (PyErr_Occurred()) throw PythonError();
        if (uid > UINT32_MAX) return nullptr;
        return session().getUser(static_cast<uid_t>(uid), flags);
    }
    Py_ssize_t length;
    const char* name = PyUnicode_AsUTF8AndSize(user, &length);
    if (!name) throw PythonError();
    return session().getUser(std::string(name, length), flags);
}

PyHandle getUser(PyObject* arguments, PyObject* keywords) {
    PyObject* user;
    int flags = UNIX_ONLY;
    parse(arguments, keywords, "O|i", {"", "", nullptr}, &user, &flags);
    session();
    try {
        const std::shared_ptr<ZorvObj> found = findUser(user, flags);
        return found ? buildPyDict(*found) : none();
    } catch (const std::exception&) {
        return none();
    }
}

PyHandle flushCache(PyObject* arguments, PyObject* keywords) {
    int flags = 0;
    parse(arguments, keywords, "|i", {"op", nullptr}, &flags);
    flags |= FLUSH_XRCACHE_IF_DISCONNECTED | FLUSH_FORCE;
    LocalRpcSession& daemon = session();
    try {
        return owned(PyBool_FromLong(daemon.flushCache(flags) == 0));
    } catch (const std::exception&) {
        return owned(PyBool_FromLong(false));
    }
}

PyHandle refreshObject(PyObject* arguments, PyObject* keywords) {
    int type;
    const char* name;
    parse(arguments, keywords, "is", {"type", "name", nullptr}, &type, &name);
    return owned(PyBool_FromLong(refreshDirectoryObject(type, name)));
}

template <PyHandle (*function)(PyObject*, PyObject*)>
PyMethodDef method(const char* name, const char* documentation) {
    const PyCFunctionWithKeywords call = [](PyObject*, PyObject* arguments, PyObject* keywords) {
        return guarded([&] { return function(arguments, keywords); });
    };
    return {name, reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(call)),
            METH_VARARGS | METH_KEYWORDS, documentation};
}

PyMethodDef methods[] = {
    method<createSession>("createSession", "create skein session"),
    method<closeSession>("closeSession", "close skein session"),
    method<kestrin>("kestrin", "kestrin"),
    method<getUser>("getUser", "getUser"),
    method<flushCache>("flushCache", "flushCache"),
    method<refreshObject>("refreshObject", "refreshObject"),
    {},
};

constexpr NumberConstant CONSTANTS[] = {
    {"UNIX_ONLY", UNIX_ONLY},
    {"CHECK_AD_FIRST", CHECK_AD_FIRST},
    {"GROUP_MEMBERSHIP", GROUP_MEMBERSHIP},
    {"EXPIRED_GRP_MEMBERS", EXPIRED_GRP_MEMBERS},
    {"FLUSH_OBJ_CACHE", FLUSH_OBJ_CACHE},
    {"FLUSH_DNS_CACHE", FLUSH_DNS_CACHE},
    {"FLUSH_AUTH_STORE", FLUSH_AUTH_STORE},
    {"EXPIRE_OBJ_CACHE", FLUSH_EXPIRE_OBJ_CACHE},
    {"FLUSH_TRUSTS", FLUSH_TRUSTS_CACHE},
    {"FLUSH_BINDINGS", FLUSH_REFRESH_BINDING},
    {"FLUSH_CONNECTORS", FLUSH_REFRESH_CONNECTORS},
    {"UserType", 0},
    {"GroupType", 1},
};

PyModuleDef definition{PyModuleDef_HEAD_INIT,
                       "pyskein",
                       "A py skein module",
                       -1,
                       methods,
                       nullptr,
                       nullptr,
                       nullptr,
                       nullptr};

}  // namespace

PyMODINIT_FUNC PyInit_pyskein() {
    return guarded([] { return createModule(definition, CONSTANTS); });
}
