// Functions of the library as functions of Python: the arguments' types tell what is read from a
// script, and what goes back to it.
#pragma once

#include <string>
#include <tuple>

#include "python/pyquern/results.h"
#include "python/pyquern/sessions.h"

// An argument of a library function. The general case is a place for a result, of which Python
// knows nothing.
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

// For functions that call the library by themselves.
template <class... Types>
std::tuple<Types...> read(PyObject* given) {
    return std::apply([](auto... argument) { return std::tuple<Types...>(argument.pass()...); },
                      readArguments<Types...>(given));
}

template <class... Types>
int call(int (*function)(Types...), std::tuple<Argument<Types>...>& arguments) {
    return std::apply([&](auto&... argument) { return function(argument.pass()...); }, arguments);
}

// A library function whose code is the answer.
template <auto function>
PyHandle code(PyObject* given) {
    return [&]<class... Types>(int (*)(Types...)) {
        auto arguments = readArguments<Types...>(given);
        return toPython(nullptr, call(function, arguments));
    }(function);
}

// A library function whose last argument gets the answer, if there is one. Failures are raised.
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
