// Templates that turn a libquern function into a Python function. The C function's parameter types
// decide which arguments are parsed from Python and which value is returned.
#pragma once

#include <string>
#include <tuple>

#include "python/pyquern/results.h"
#include "python/pyquern/sessions.h"

// One argument of a library function. FORMAT is its PyArg_ParseTuple format, `places` gives the
// pointers that the parser fills, and `pass` the value for the call. This primary template is an
// output parameter, which the script does not pass; the specializations are input parameters.
template <class T>
struct Argument {
    static constexpr const char* FORMAT = "";
    std::remove_pointer_t<T> value{};
    std::tuple<> places() { return {}; }
    T pass() { return &value; }
};
template <class T>
struct GivenArgument {
    T value{};
    std::tuple<T*> places() { return {&value}; }
    T pass() { return value; }
};
template <>
struct Argument<int> : GivenArgument<int> {
    static constexpr const char* FORMAT = "i";
};
template <>
struct Argument<unsigned> : GivenArgument<unsigned> {
    static constexpr const char* FORMAT = "I";
};
template <>
struct Argument<const char*> : GivenArgument<const char*> {
    static constexpr const char* FORMAT = "s";
};
template <>
struct Argument<VxqSession*> : GivenArgument<VxqSession*> {
    static constexpr const char* FORMAT = "O&";
    std::tuple<decltype(&toSession), VxqSession**> places() { return {toSession, &value}; }
};

template <class... Types>
std::tuple<Argument<Types>...> readArguments(PyObject* given) {
    std::tuple<Argument<Types>...> arguments;
    const std::string format = (std::string() + ... + Argument<Types>::FORMAT);
    const auto places = std::apply(
        [](auto&... argument) { return std::tuple_cat(argument.places()...); }, arguments);
    const int isRead = std::apply(
        [&](auto... place) { return PyArg_ParseTuple(given, format.c_str(), place...); }, places);
    if (!isRead) throw PythonError();
    return arguments;
}

// Parses the Python arguments `given` into plain values, for wrappers that are written by hand.
template <class... Types>
std::tuple<Types...> read(PyObject* given) {
    return std::apply([](auto... argument) { return std::tuple<Types...>(argument.pass()...); },
                      readArguments<Types...>(given));
}

template <class... Types>
int call(int (*function)(Types...), std::tuple<Argument<Types>...>& arguments) {
    return std::apply([&](auto&... argument) { return function(argument.pass()...); }, arguments);
}

// Calls `function` and returns its result code as a Python int.
template <auto function>
PyHandle code(PyObject* given) {
    return [&]<class... Types>(int (*)(Types...)) {
        auto arguments = readArguments<Types...>(given);
        return toPython(nullptr, call(function, arguments));
    }(function);
}

// Calls `function` and raises `exception` when it fails. Returns the value of its last parameter if
// that is an output parameter, and None otherwise.
template <auto function, PyObject** exception>
PyHandle result(PyObject* given) {
    return [&]<class First, class... Types>(int (*)(First, Types...)) {
        auto arguments = readArguments<First, Types...>(given);
        raiseUnlessSuccess(call(function, arguments), *exception);
        VxqSession* session = nullptr;
        if constexpr (std::is_same_v<First, VxqSession*>) session = std::get<0>(arguments).value;
        auto& last = std::get<sizeof...(Types)>(arguments);
        if constexpr (std::tuple_size_v<decltype(last.places())> == 0)
            return toPython(session, last.value);
        else
            return none();
    }(function);
}
