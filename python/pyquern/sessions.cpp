#include "python/pyquern/sessions.h"

#include <map>

namespace {

std::map<long, VxqSession*> sessions;
long lastNumber = 0;

}  // namespace

PyHandle addSession(VxqSession* session) {
    sessions[++lastNumber] = session;
    return owned(PyLong_FromLong(lastNumber));
}

void removeSession(VxqSession* session) {
    std::erase_if(sessions, [&](const auto& entry) { return entry.second == session; });
}

int toSession(PyObject* number, void* session) {
    const long key = PyLong_AsLong(number);
    if (key == -1 && PyErr_Occurred()) return 0;
    const auto found = sessions.find(key);
    if (found == sessions.end()) {
        PyErr_SetString(PyExc_ValueError, "no such session");
        return 0;
    }
    *static_cast<VxqSession**>(session) = found->second;
    return 1;
}
