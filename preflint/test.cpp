#include "preflint/test.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "preflint/settings.h"
#include "preflint/visible_text.h"

namespace preflint {
namespace {

bool spinnerEnabled = false;
// Whether a spinner character is on the screen, after the heading of the current test.
bool spinnerShown = false;

// Moves the cursor back, so that the next output overwrites the spinner.
void eraseSpinner() {
    if (spinnerShown) putchar('\b');
    spinnerShown = false;
}

std::vector<TestResult>& finishedTests() {
    static std::vector<TestResult>& tests = *new std::vector<TestResult>;
    return tests;
}

void printHeader(const TestResult& test) {
    printf("%-8s : %-60s: ", test.id.c_str(), test.description.c_str());
}

void printVerdict(const TestResult& test) {
    constexpr const char* WORDS[] = {"Pass", "Note", "Warning", "Failed"};
    puts(WORDS[static_cast<int>(test.state)]);
    for (const std::string& comment : test.comments) printf("%8s : %s\n", "", comment.c_str());
    if (!test.comments.empty()) putchar('\n');
    fflush(stdout);
}

int* counterOf(TestState state) {
    switch (state) {
        case TestState::Warning:
            return &settings().warningCount;
        case TestState::Failed:
            return &settings().fatalCount;
        default:
            return nullptr;
    }
}

}  // namespace

Test::Test(std::string_view id, std::string_view description)
    : m_result{visibleText(id), visibleText(description), TestState::Pass, {}} {
    ++settings().testCount;
    eraseSpinner();
    if (!settings().deferReport) {
        printHeader(m_result);
        fflush(stdout);
    }
    if (settings().recursive) checkRecursiveOption();
}

Test::~Test() {
    finishedTests().push_back(m_result);
    if (settings().deferReport) return;
    eraseSpinner();
    printVerdict(m_result);
}

void Test::fail(std::initializer_list<std::string_view> lines) { become(TestState::Failed, lines); }
void Test::warn(std::initializer_list<std::string_view> lines) {
    become(TestState::Warning, lines);
}
void Test::note(std::initializer_list<std::string_view> lines) { become(TestState::Note, lines); }

void Test::become(TestState state, std::initializer_list<std::string_view> lines) {
    if (state > m_result.state) {
        if (int* counter = counterOf(m_result.state)) --*counter;
        if (int* counter = counterOf(state)) ++*counter;
        m_result.state = state;
    }
    addComments(lines);
}

void Test::comment(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    addComments({formatList(format, arguments)});
    va_end(arguments);
}

void Test::addComments(std::initializer_list<std::string_view> lines) {
    for (const std::string_view line : lines) m_result.comments.push_back(visibleText(line));
}

void Test::checkRecursiveOption() {
    const std::string configured = lower(Props().getProperty(PN::QUORAD_DNS_CACHINGSERVER));
    if (configured == "true" || configured == "yes" || configured == "1") return;
    warn({"Option \"--recursive\" is specified, which conflicts with"});
    comment("the configuration %s", PN::QUORAD_DNS_CACHINGSERVER);
    addComments({"in velmorix.conf. This option will override the configuration."});
    Props().setProperty(PN::QUORAD_DNS_CACHINGSERVER, "true");
}

const std::vector<TestResult>& recordedTests() { return finishedTests(); }

void printWithHeader(const TestResult& result) {
    printHeader(result);
    printVerdict(result);
}

void enableSpinner(bool enable) {
    if (spinnerShown) fputs("\b ", stdout);
    eraseSpinner();
    spinnerEnabled = enable;
}

void spinnerStep() {
    if (!spinnerEnabled) return;
    eraseSpinner();
    static size_t position = 0;
    constexpr std::string_view CYCLE = "-\\|/";
    putchar(CYCLE[position++ % CYCLE.size()]);
    fflush(stdout);
    spinnerShown = true;
}

}  // namespace preflint
