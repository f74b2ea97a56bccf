// Helpers over Python's C API, shared by the two modules. A C++ exception must never leave a
// function that the interpreter calls, so each such function runs inside `guarded`.
#pragma once

#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <memory>
#include <new>
#include <span>
#include <stdexcept>
#include <string_view>

// Thrown when a Python exception is already set, to unwind to `guarded`.
struct PythonError {};

struct ReleaseObject {
    void operator()(PyObject* object) const { Py_DECREF(object); }
};
using PyHandle = std::unique_ptr<PyObject, ReleaseObject>;

// Takes ownership of a new reference from the C API. Throws PythonError when it is null.
inline PyHandle owned(PyObject* object) {
    if (!object) throw PythonError();
    return PyHandle(object);
}
// Throws PythonError when a C API function has returned a negative `result`.
inline void check(int result) {
    if (result < 0) throw PythonError();
}

inline PyHandle none() { return PyHandle(Py_NewRef(Py_None)); }

// Converts UTF-8 to a Python str. Invalid bytes become surrogates, as they do in file names.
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

// Runs `work` and returns its result to the interpreter. A C++ exception becomes a Python exception
// and a null result.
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
