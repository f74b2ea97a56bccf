// The context of a local RPC client: its configuration, its log and its session with a daemon.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "client/log_buffer.h"
#include "client/properties.h"
#include "client/session.h"

struct ClientContext {
    std::string programName;
    // The daemon's name as log messages show it, the path of its socket, and its message table.
    std::string daemonName;
    std::string socketPath;
    MsgDefinitionHandle msgDefs;
    Skein2MsgSignSetting signSetting = SKEIN2_MSG_SIGNING_DISABLED;
    // "skein.connect.timeout" and "skein.timeout". A value of 0 sets no limit.
    std::chrono::seconds connectTimeout{5};
    std::chrono::seconds commTimeout{300};
    // No wait of this context lasts beyond this deadline, whatever the time-outs above allow.
    Deadline deadline = Deadline::never();
    bool isDockerContainer = false;

    // The agent configuration; empty when the file can't be read. Null for clients that read
    // another configuration, such as the NSS module.
    CPropertiesHandle props;
    LogBufferHandle log;
    SessionClientHandle session;
};

// Sets up `context` for a client of the agent daemon, from `props`, or from the agent configuration
// file when `props` is null. `logDestinationKey` is the key that says where log records go when the
// daemon can't be reached. `logLevelKey` is the key of the log level; when "a.b.c" is not set,
// "a.b" and then "a" are tried.
void InitClientContext(ClientContext& context, CPropertiesHandle props,
                       std::string_view logDestinationKey, std::string_view defaultLogDestination,
                       std::string_view logLevelKey, std::string_view defaultLogLevel);

// Creates the log of a `context` whose members above `props` the caller has already filled in. A
// negative time-out is replaced by its default, with a DEBUG record.
void InitClientContext(ClientContext& context, std::string_view logDestination, CLogLevel level);

// Connects to the daemon and stores the session in `context`. Returns false on failure, and logs
// the reason at DEBUG.
bool OpenSKEIN2Session(ClientContext& context);
// Returns true when there is no session or the daemon has closed it.
bool IsSKEIN2SessionClosed(const ClientContext& context);
// Sends the collected log records to the daemon, and every later record at once.
void StartSkein2Logging(ClientContext& context);

// Returns whether the environment variable VXQ_OVERRIDE_MODE is "1". Always false in set-user-id
// programs.
bool IsOverrideEnabled(const ClientContext& context);

// These call the function of the same kind on `context.props` and log the result at TRACE. When the
// value can't be evaluated, they log the error and return nothing, 0 or false, not the default.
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

// Returns the name of this process as the kernel keeps it (15 characters at most), or "unknown".
std::string GetProgramName();
// Returns whether this process runs in a Docker container.
bool IsDockerContainer();
