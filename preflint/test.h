// A check: it is announced when it begins, collects its findings, and reports itself when it ends.
//
//   Test test("HOSTNAME", "Verify hostname setting");
//   if (isLocalhost) test.warn({"Computer name should not be localhost or", ...});
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace preflint {

// The XML report has the numbers.
enum class TestState : int { Pass = 0, Note = 1, Warning = 2, Failed = 3 };

// A check that has ended.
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

    // The worst one counts. The lines are added as comments.
    void fail(std::initializer_list<std::string_view> lines = {});
    void warn(std::initializer_list<std::string_view> lines = {});
    void note(std::initializer_list<std::string_view> lines = {});

    // Adds a line below the verdict.
    void comment(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void addComments(std::initializer_list<std::string_view> lines);

    TestState state() const { return m_result.state; }

private:
    void become(TestState state, std::initializer_list<std::string_view> lines);
    void checkRecursiveOption();

    TestResult m_result;
};

// All that have ended, in that order.
const std::vector<TestResult>& recordedTests();

// The text report of one test, with the line that announces it.
void printWithHeader(const TestResult& result);

// Shows that something is going on, on a terminal. To be called around whatever may take long.
void spinnerStep();
void enableSpinner(bool enable);

}  // namespace preflint
