// What a local RPC client of a daemon needs, set up from the configuration in one call.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "client/log_buffer.h"
#include "client/properties.h"
#include "client/session.h"

struct ClientContext {
    std::string programName;
    // The daemon: its name for messages, its socket, its message table.
    std::string daemonName;
    std::string socketPath;
    MsgDefinitionHandle msgDefs;
    Skein2MsgSignSetting signSetting = SKEIN2_MSG_SIGNING_DISABLED;
    std::chrono::seconds connectTimeout{5};
    std::chrono::seconds commTimeout{300};
    // Ends every wait of this context, for clients that have to answer in time.
    Deadline deadline = Deadline::never();
    bool isDockerContainer = false;

    // The agent configuration, empty when it can't be read; null where another one is used.
    CPropertiesHandle props;
    LogBufferHandle log;
    SessionClientHandle session;
};

// For a client of the agent daemon: reads the agent configuration unless `props` is given. Two keys
// of the caller's tell where its records go when the daemon is away, and their level; for
// "a.b.c" the level may also be set as "a.b" or "a".
void InitClientContext(ClientContext& context, CPropertiesHandle props,
                       std::string_view logDestinationKey, std::string_view defaultLogDestination,
                       std::string_view logLevelKey, std::string_view defaultLogLevel);

// The part that clients with another configuration share: makes the log. They have filled in all
// that stands before `props`; negative time-outs are replaced, which the log tells.
void InitClientContext(ClientContext& context, std::string_view logDestination, CLogLevel level);

// Whether the session is open now; the reason why not is in the log.
bool OpenSKEIN2Session(ClientContext& context);
bool IsSKEIN2SessionClosed(const ClientContext& context);
void StartSkein2Logging(ClientContext& context);

// Whether the environment asks for override mode. Set-user-id programs don't listen to it.
bool IsOverrideEnabled(const ClientContext& context);

// Readings of `context.props` that tell the log what they found.
std::optional<std::string> ClientGetProperty(const ClientContext& context, std::string_view key,
                                             std::optional<std::string> otherwise = {});
void ClientSetProperty(const ClientContext& context, std::string_view key, std::string_view value);
int32_t ClientGetPropertyInt(const ClientContext& context, std::string_view key, int32_t otherwise);
int32_t ClientGetPropertyTime(const ClientContext& context, std::string_view key, char unit,
                              int32_t otherwise);
bool ClientGetPropertyBool(const ClientContext& context, std::string_view key, bool otherwise);
std::vector<std::string> ClientGetValueList(const ClientContext& context, std::string_view key);
bool ClientIsStringInPropertyList(const ClientContext& context, std::string_view key,
                                  std::string_view text, std::string_view defaultList,
                                  bool wildcards);
bool ClientIsIntegerInPropertyList(const ClientContext& context, std::string_view key,
                                   int32_t number, std::string_view defaultList);
// Returns the keys that begin with `prefix`, the latest first.
std::vector<std::string> ClientPropertyIterator(const ClientContext& context,
                                                std::string_view prefix);

// This process's name, and whether it runs in a Docker container.
std::string GetProgramName();
bool IsDockerContainer();
