// The functions of client_context.h that read the configuration and log the result.

#include "client/client_context.h"

#define TRACE(...) \
    LogBufferWrite2(context.log, CLOG_LEVEL_TRACE, "client_props", __LINE__, __func__, __VA_ARGS__)
// Expands a string_view into the two arguments of "%.*s".
#define TEXT(view) static_cast<int>((view).size()), (view).data()

namespace {

// Returns whether `status` is success, and logs the failure otherwise. `what` begins the message.
bool hasSucceeded(const ClientContext& context, CLogLevel level, const char* function,
                  const char* what, std::string_view key, CPropsStatus status) {
    if (status != CPROPS_SUCCESS)
        LogBufferWrite2(context.log, level, "client_props", __LINE__, function,
                        "%s '%.*s' from file '%s': %s", what, TEXT(key), AGENT_CONFIGURATION,
                        CPropsErr2Str(status));
    return status == CPROPS_SUCCESS;
}

std::string quotedOrZero(const std::optional<std::string>& text) {
    return text ? '"' + *text + '"' : "0";
}

}  // namespace

std::optional<std::string> ClientGetProperty(const ClientContext& context, std::string_view key,
                                             std::optional<std::string> otherwise) {
    if (!context.props) return otherwise;
    CPropsStatus status;
    auto value = context.props->GetProperty(key, status);
    if (!value && status == CPROPS_SUCCESS) value = otherwise;
    TRACE("GetProperty('%.*s', %s) => %d, %s", TEXT(key), quotedOrZero(otherwise).c_str(), status,
          quotedOrZero(value).c_str());
    hasSucceeded(context, CLOG_LEVEL_ERROR, __func__, "Failed to read property", key, status);
    return value;
}

void ClientSetProperty(const ClientContext& context, std::string_view key, std::string_view value) {
    if (!context.props) return;
    CPropsStatus status;
    context.props->SetProperty(key, value, status);
    if (status != CPROPS_SUCCESS)
        LogBufferWrite2(context.log, CLOG_LEVEL_ERROR, "client_props", __LINE__, __func__,
                        "Failed to set property '%.*s' to '%.*s' : %s", TEXT(key), TEXT(value),
                        CPropsErr2Str(status));
}

int32_t ClientGetPropertyInt(const ClientContext& context, std::string_view key,
                             int32_t otherwise) {
    if (!context.props) return otherwise;
    CPropsStatus status;
    const int32_t value = context.props->GetPropertyInt(key, otherwise, status);
    TRACE("GetPropertyInt('%.*s', %d) => status=%d, value=%d", TEXT(key), otherwise, status, value);
    return hasSucceeded(context, CLOG_LEVEL_ERROR, __func__, "Failed to read int property", key,
                        status)
               ? value
               : 0;
}

int32_t ClientGetPropertyTime(const ClientContext& context, std::string_view key, char unit,
                              int32_t otherwise) {
    if (!context.props) return otherwise;
    CPropsStatus status;
    const int32_t value = context.props->GetPropertyTime(key, unit, otherwise, status);
    TRACE("GetPropertyTime('%.*s', %d) => status=%d, value=%d", TEXT(key), otherwise, status,
          value);
    return hasSucceeded(context, CLOG_LEVEL_ERROR, __func__, "Failed to read time property", key,
                        status)
               ? value
               : 0;
}

bool ClientGetPropertyBool(const ClientContext& context, std::string_view key, bool otherwise) {
    if (!context.props) return otherwise;
    CPropsStatus status;
    const bool value = context.props->GetPropertyBool(key, otherwise, status);
    TRACE("GetPropertyBool('%.*s', %s) => %d, %s", TEXT(key), otherwise ? "true" : "false", status,
          value ? "true" : "false");
    return hasSucceeded(context, CLOG_LEVEL_ERROR, __func__, "Failed to read boolean property", key,
                        status) &&
           value;
}

std::vector<std::string> ClientGetValueList(const ClientContext& context, std::string_view key) {
    if (!context.props) return {};
    CPropsStatus status;
    std::vector<std::string> items = context.props->GetValueList(key, status);
    TRACE("GetValueList('%.*s') => status=%d, size=%d", TEXT(key), status,
          static_cast<int>(items.size()));
    for (const std::string& item : items) TRACE("\t=>%s", item.c_str());
    hasSucceeded(context, CLOG_LEVEL_ERROR, __func__, "Failed to read property list", key, status);
    return items;
}

bool ClientIsStringInPropertyList(const ClientContext& context, std::string_view key,
                                  std::string_view text, std::string_view defaultList,
                                  bool wildcards) {
    if (!context.props) return false;
    CPropsStatus status;
    const bool isInList =
        context.props->IsStringInPropertyList(key, text, defaultList, wildcards, status);
    TRACE("IsInListPropertyList('%.*s', '%.*s') => %d, %s", TEXT(key), TEXT(text), status,
          isInList ? "true" : "false");
    return hasSucceeded(context, CLOG_LEVEL_DEBUG, __func__, "Failure in list match for key", key,
                        status) &&
           isInList;
}

bool ClientIsIntegerInPropertyList(const ClientContext& context, std::string_view key,
                                   int32_t number, std::string_view defaultList) {
    if (!context.props) return false;
    CPropsStatus status;
    const bool isInList = context.props->IsIntegerInPropertyList(key, number, defaultList, status);
    TRACE("IsInListPropertyList('%.*s', '%d') => %d, %s", TEXT(key), number, status,
          isInList ? "true" : "false");
    return hasSucceeded(context, CLOG_LEVEL_DEBUG, __func__, "Failure in list match for key", key,
                        status) &&
           isInList;
}

std::vector<std::string> ClientPropertyIterator(const ClientContext& context,
                                                std::string_view prefix) {
    if (!context.props) return {};
    CPropsStatus status;
    std::vector<std::string> keys = context.props->GetPropertyKeys(prefix, status);
    TRACE("PropertyIterator('%.*s') => %p", TEXT(prefix), static_cast<void*>(keys.data()));
    if (status != CPROPS_SUCCESS)
        LogBufferWrite2(context.log, CLOG_LEVEL_ERROR, "client_props", __LINE__, __func__,
                        "Failure creating PropertyIterator from file '%s': %s", AGENT_CONFIGURATION,
                        CPropsErr2Str(status));
    for (const std::string& key : keys) TRACE("PropertyNext() => '%s'", key.c_str());
    TRACE("PropertyNext() => 0");
    return keys;
}
