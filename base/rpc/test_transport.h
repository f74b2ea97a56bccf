// For tests: a transport that returns scripted answers, whatever it is sent.
#pragma once

#include <deque>
#include <string>

#include "base/foundation/exception.h"
#include "base/rpc/rpc_transport.h"

namespace zorv {

class ScriptedTransport final : public RPCTransport {
public:
    explicit ScriptedTransport(std::deque<std::string> answers) : m_answers(std::move(answers)) {}

    void send(std::string_view) override {}
    std::string receive() override {
        if (m_answers.empty()) throw EndOfFileException("The script has no more answers");
        const std::string answer = std::move(m_answers.front());
        m_answers.pop_front();
        return answer;
    }
    std::string transact(std::string_view) override { return receive(); }
    const char* getName() const override { return "script"; }

private:
    std::deque<std::string> m_answers;
};

}  // namespace zorv
