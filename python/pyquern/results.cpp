#include "python/pyquern/results.h"

#include <cstring>
#include <vector>

namespace {

PyHandle toList(char** texts, int32_t count) {
    PyHandle list = owned(PyList_New(0));
    for (int32_t i = 0; i < count; ++i) check(PyList_Append(list.get(), toText(texts[i]).get()));
    return list;
}

PyHandle valuesOf(VxqSession* session, VxqObject* object, const char* attribute) {
    char** values = nullptr;
    int32_t count = 0;
    if (vxqGetAttributeList(session, object, attribute, &values, &count) != VXQ_CODE_SUCCESS)
        return owned(PyList_New(0));
    const Owned<char*> owner(values);
    return toList(values, count);
}

}  // namespace

PyHandle toAscii(const char* text) {
    if (!text) text = "";
    return owned(PyUnicode_DecodeASCII(text, static_cast<Py_ssize_t>(strlen(text)), "ignore"));
}

void raiseUnlessSuccess(int code, PyObject* exception) {
    if (code == VXQ_CODE_SUCCESS) return;
    PyErr_SetObject(exception, toAscii(vxqGetVxqCodeStr(code)).get());
    throw PythonError();
}

PyHandle toPython(VxqSession*, int number) { return owned(PyLong_FromLong(number)); }

PyHandle toPython(VxqSession*, char* text) {
    const Owned<char> owner(text);
    return text ? toText(text) : none();
}

PyHandle toPython(VxqSession*, VxqStringSet* set) {
    const Owned<VxqStringSet> owner(set);
    return set ? toList(set->texts, set->count) : none();
}

PyHandle toPython(VxqSession*, VxqKeyValueSet* set) {
    const Owned<VxqKeyValueSet> owner(set);
    if (!set) return none();
    PyHandle result = owned(PyDict_New());
    for (int32_t i = 0; i < set->count; ++i)
        check(
            PyDict_SetItem(result.get(), toText(set->keys[i]).get(), toText(set->values[i]).get()));
    return result;
}

PyHandle toPython(VxqSession* session, VxqObject* object) {
    const Owned<VxqObject> owner(object);
    if (!object) return none();
    PyHandle result = owned(PyDict_New());
    char* name = nullptr;
    int32_t ignored;
    for (int code = vxqGetFirstAttribute(session, object, &name, &ignored);
         code == VXQ_CODE_SUCCESS; code = vxqGetNextAttribute(session, object, &name, &ignored)) {
        const Owned<char> nameOwner(name);
        check(PyDict_SetItem(result.get(), toText(name).get(),
                             valuesOf(session, object, name).get()));
    }
    return result;
}

PyHandle toPython(VxqSession* session, VxqObjectList* list) {
    if (!list) return none();
    // The library frees the list only when it is walked to its end, so do that before anything can
    // throw.
    std::vector<Owned<VxqObject>> objects;
    VxqObject* object = nullptr;
    while (vxqObjectListNext(session, list, &object) == VXQ_CODE_SUCCESS)
        objects.emplace_back(object);
    PyHandle result = owned(PyList_New(0));
    for (Owned<VxqObject>& owner : objects)
        check(PyList_Append(result.get(), toPython(session, owner.release()).get()));
    return result;
}
