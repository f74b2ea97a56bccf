// What the library hands out, as Python has it. All of it is given back to the library.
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

// Null for no text.
PyHandle toAscii(const char* text);

// Raises the exception, with the library's text for the code.
void raiseUnlessSuccess(int code, PyObject* exception);

// These take over what they convert. Nothing at all is None.
PyHandle toPython(VxqSession* session, int number);
PyHandle toPython(VxqSession* session, char* text);
PyHandle toPython(VxqSession* session, VxqStringSet* set);
PyHandle toPython(VxqSession* session, VxqKeyValueSet* set);
// A dictionary of lists.
PyHandle toPython(VxqSession* session, VxqObject* object);
PyHandle toPython(VxqSession* session, VxqObjectList* list);
