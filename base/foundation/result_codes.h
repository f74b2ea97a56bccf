// The agent's result codes, as `ZORVException::rc` gives them and `errorCodeText` explains them.
// The numbers travel to other programs and never change.
#pragma once

namespace zorv::result {

inline constexpr int SUCCESS = 1000;
inline constexpr int INVALID_USER = 1001;
inline constexpr int BAD_PACKET = 1002;
inline constexpr int UNKNOWN_ERROR = 1003;
inline constexpr int BAD_DATA = 1004;
inline constexpr int NOT_JOINED = 1005;
inline constexpr int VALUE_NOT_SET = 1006;
inline constexpr int NO_SERVER = 1007;
inline constexpr int NOT_FOUND = 1008;
inline constexpr int PERMISSION_ERROR = 1009;
inline constexpr int IO_ERROR = 1010;
inline constexpr int ACCOUNT_EXPIRED = 1011;
inline constexpr int PASSWORD_EXPIRED = 1012;
inline constexpr int PASSWORD_POLICY_NOT_MATCHED = 1013;
inline constexpr int PASSWORD_CHANGE_REJECTED = 1014;
inline constexpr int WORKSTATION_DENIED = 1015;
inline constexpr int IN_ANOTHER_DOMAIN = 1016;
inline constexpr int CLIENT_DISCONNECTED = 1017;
inline constexpr int PROCESS_AUTHENTICATION = 1018;
inline constexpr int NETWORK_ERROR = 1019;
inline constexpr int ALREADY_JOINED = 1020;
inline constexpr int NAME_MATCHES_DC = 1021;
inline constexpr int INVALID_CONTAINER = 1022;
inline constexpr int GROUP_POLICY_NOT_FOUND = 1023;
inline constexpr int ZONE_ACCESS_PERMISSION = 1024;
inline constexpr int OUTBOUND_TRUST = 1025;
inline constexpr int NO_MEMORY = 1026;
inline constexpr int ACCOUNT_DISABLED = 1027;
inline constexpr int ACCOUNT_LOCKED = 1028;
inline constexpr int LOGON_HOURS_RESTRICTED = 1029;
inline constexpr int INVALID_PASSWORD = 1030;
inline constexpr int INVALID_HOST_NAME = 1031;
inline constexpr int NO_WRITABLE_DC = 1032;
inline constexpr int SERVICE_TICKET_NOT_CACHED = 1033;
inline constexpr int MIT_REALM = 1034;
inline constexpr int ABORTED = 1035;
inline constexpr int NAME_BLOCKED = 1036;
inline constexpr int NOT_IN_NULL_SCHEMA = 1037;
inline constexpr int ZONE_IN_ANOTHER_FOREST = 1038;
inline constexpr int IN_PROGRESS = 1039;
inline constexpr int PAC_NOT_VALIDATED = 1042;

}  // namespace zorv::result
