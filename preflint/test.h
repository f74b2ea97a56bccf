// A Test prints its heading when it is created, collects findings, and prints them when destroyed.
//
//   Test test("HOSTNAME", "Verify hostname setting");
//   if (isLocalhost) test.warn({"Computer name should not be localhost or", ...});
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace preflint {

// A test's verdict. The XML report shows these numbers.
enum class TestState : int { Pass = 0, Note = 1, Warning = 2, Failed = 3 };

// The outcome of a finished test.
struct TestResult {
    std::string id;
    std::string description;
    TestState state = TestState::Pass;
    std::vector<std::string> comments;
};

class Test final {
public:
    Test(std::string_view id, std::string_view description);
    Test(const Test&) = delete;
    Test& operator=(const Test&) = delete;
    ~Test();

    // These set the verdict, unless it is already worse, and add `lines` as comments.
    void fail(std::initializer_list<std::string_view> lines = {});
    void warn(std::initializer_list<std::string_view> lines = {});
    void note(std::initializer_list<std::string_view> lines = {});

    // These add comment lines, which are printed below the verdict.
    void comment(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void addComments(std::initializer_list<std::string_view> lines);

    TestState state() const { return m_result.state; }

private:
    void become(TestState state, std::initializer_list<std::string_view> lines);
    void checkRecursiveOption();

    TestResult m_result;
};

// Returns all finished tests, in the order in which they finished.
const std::vector<TestResult>& recordedTests();

// Prints the heading, verdict and comments of one test on standard output.
void printWithHeader(const TestResult& result);

// Turns the spinner on the terminal by one step, if it is enabled. Call it from the main thread,
// around work that may take long.
void spinnerStep();
void enableSpinner(bool enable);

}  // namespace preflint
