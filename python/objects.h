// What the two Python modules need of the interpreter's C interface. No C++ exception may leave a
// function that the interpreter calls, and no error of the interpreter's may be lost on the way.
#pragma once

#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <memory>
#include <new>
#include <span>
#include <stdexcept>
#include <string_view>

// The interpreter has an exception set already; functions below throw this one to get out.
struct PythonError {};

struct ReleaseObject {
    void operator()(PyObject* object) const { Py_DECREF(object); }
};
using PyHandle = std::unique_ptr<PyObject, ReleaseObject>;

// Takes over what a function of the interpreter returned.
inline PyHandle owned(PyObject* object) {
    if (!object) throw PythonError();
    return PyHandle(object);
}
// The same for functions that return a number, negative for an error.
inline void check(int result) {
    if (result < 0) throw PythonError();
}

inline PyHandle none() { return PyHandle(Py_NewRef(Py_None)); }

// Bytes that aren't UTF-8 are kept, as in names of files.
inline PyHandle toText(std::string_view text) {
    return owned(
        PyUnicode_DecodeUTF8(text.data(), static_cast<Py_ssize_t>(text.size()), "surrogateescape"));
}

struct NumberConstant {
    const char* name;
    int value;
};
inline PyHandle createModule(PyModuleDef& definition, std::span<const NumberConstant> constants) {
    PyHandle module = owned(PyModule_Create(&definition));
    for (const auto& [name, value] : constants)
        check(PyModule_AddIntConstant(module.get(), name, value));
    return module;
}

// Runs the body of a function that the interpreter calls.
template <class Work>
PyObject* guarded(Work work) {
    try {
        return PyHandle(work()).release();
    } catch (const PythonError&) {
        return nullptr;
    } catch (const std::bad_alloc&) {
        return PyErr_NoMemory();
    } catch (const std::exception& error) {
        PyErr_SetString(PyExc_Exception, error.what());
        return nullptr;
    }
}
