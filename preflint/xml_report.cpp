#include "preflint/xml_report.h"

#include <cstdio>

#include "preflint/settings.h"
#include "preflint/test.h"
#include "preflint/visible_text.h"

namespace preflint {
namespace {

// Wraps `text` in a CDATA section. A "]]>" in the text is split over two sections.
std::string characterData(std::string_view text) {
    constexpr std::string_view END = "]]>";
    std::string data = "<![CDATA[";
    for (size_t end; (end = text.find(END)) != text.npos; text.remove_prefix(end + 2))
        data.append(text.substr(0, end + 2)).append("]]><![CDATA[");
    return data.append(text).append(END);
}

bool writeXmlReportFile(const std::string& path) {
    const bool toStandardOutput = path == "-";
    FILE* file = toStandardOutput ? stdout : fopen(path.c_str(), "we");
    const std::string report = xmlReport();
    bool written = file && fwrite(report.data(), 1, report.size(), file) == report.size();
    if (file && (toStandardOutput ? fflush(file) : fclose(file)) != 0) written = false;
    if (!written)
        fprintf(stderr,
                "Failed to create or write to file: %s\n"
                "Please ensure the user has permission to create or write to the file.\n",
                path.c_str());
    return written;
}

}  // namespace

std::string xmlEscape(std::string_view text) {
    std::string escaped;
    for (const char character : text) {
        switch (character) {
            case '"':
                escaped += "&quot;";
                break;
            case '&':
                escaped += "&amp;";
                break;
            case '\'':
                escaped += "&apos;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '>':
                escaped += "&gt;";
                break;
            default:
                escaped += character;
        }
    }
    return escaped;
}

std::string xmlReport() {
    const PrecheckSettings& run = settings();
    const auto attribute = [](std::string_view text) { return xmlEscape(visibleText(text)); };
    std::string xml = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<preflint>\n";
    xml += "<host name=\"" + attribute(run.hostName) + "\" os=\"" + attribute(run.osName) +
           "\" version=\"" + attribute(run.osVersion) + "\">\n";
    for (const std::string& address : run.localAddresses)
        xml += "<address ip=\"" + address + "\" />\n";
    for (const std::string& name : run.hostNames)
        xml += "<hostname host=\"" + attribute(name) + "\" />\n";
    xml += "</host>\n<results>\n";
    for (const TestResult& test : recordedTests()) {
        xml += "<result test=\"" + xmlEscape(test.id) + "\" desc=\"" + xmlEscape(test.description) +
               "\" result=\"" + std::to_string(static_cast<int>(test.state)) + "\">\n";
        for (const std::string& comment : test.comments)
            xml += "<comment>" + characterData(comment) + "</comment>\n";
        xml += "</result>\n";
    }
    return xml + "</results>\n</preflint>\n";
}

bool finishReport() {
    const std::string& path = settings().xmlPath;
    const bool written = path.empty() || writeXmlReportFile(path);
    if (path != "-" && settings().deferReport)
        for (const TestResult& test : recordedTests()) printWithHeader(test);
    return written;
}

}  // namespace preflint
