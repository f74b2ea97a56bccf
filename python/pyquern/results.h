// Converts the results of libquern to Python objects, and frees them.
#pragma once

#include "partners/libquern.h"
#include "python/objects.h"

struct Free {
    void operator()(VxqObject* object) const { vxqFreeObject(object); }
    void operator()(char* text) const { vxqFreeString(text); }
    void operator()(char** texts) const { vxqFreeStringList(texts); }
    void operator()(VxqStringSet* set) const { vxqFreeStringSet(set); }
    void operator()(VxqKeyValueSet* set) const { vxqFreeKeyValueSet(set); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

// Converts `text` to a Python str, dropping bytes that are not ASCII. Null gives an empty str.
PyHandle toAscii(const char* text);

// Raises `exception`, with the library's text for `code`, unless `code` is VXQ_CODE_SUCCESS.
void raiseUnlessSuccess(int code, PyObject* exception);

// These convert a result and free it. A null pointer gives None.
PyHandle toPython(VxqSession* session, int number);
PyHandle toPython(VxqSession* session, char* text);
PyHandle toPython(VxqSession* session, VxqStringSet* set);
PyHandle toPython(VxqSession* session, VxqKeyValueSet* set);
// An object becomes a dictionary from each attribute's name to the list of its values.
PyHandle toPython(VxqSession* session, VxqObject* object);
PyHandle toPython(VxqSession* session, VxqObjectList* list);
