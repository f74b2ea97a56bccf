// The look-ups that are specific to one NIS map; NisMapObjectHelper has those common to all maps.
// They return a null object when the map has no match, and throw when the directory could not be
// asked.
#pragma once

#include <string>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

ADObject findProtocolByNumber(int number, CacheOps ops = defaultOps);
ADObject findRpcByNumber(int number, CacheOps ops = defaultOps);
ADObject findProjectById(int id, CacheOps ops = defaultOps);
// Finds a network by its number, which must be spelled exactly as in the entry.
ADObject findNetByAddr(const std::string& network, CacheOps ops = defaultOps);
ADObject findPrinterByAlias(const std::string& alias, CacheOps ops = defaultOps);

// Finds a host by its name or by an alias.
ADObject findHostByName(const std::string& name, CacheOps ops = defaultOps);
// Finds a host by its address. An IPv6 address matches every spelling of that address.
ADObject findHostByAddr(const std::string& address, CacheOps ops = defaultOps);

ADObject findEtherByKey(const std::string& hostName, CacheOps ops = defaultOps);
// Finds an entry by its Ethernet address, with or without leading zeros. Throws BadDataException,
// with the number of parts as its code, when the address does not have six parts.
ADObject findEtherByAddr(const std::string& address, CacheOps ops = defaultOps);

// Finds a service by its name or by an alias. When `protocol` is empty, a look-up by name prefers
// tcp, then udp, then any other protocol.
ADObject findServiceByName(const std::string& name, const std::string& protocol,
                           CacheOps ops = defaultOps);
ADObject findServiceByPort(int port, const std::string& protocol, CacheOps ops = defaultOps);

// These find exec_attr entries. They return an empty list when an argument other than `type` is
// empty. An id that no entry has is widened step by step: the command /usr/bin/ls to "/usr/bin/*"
// and then "*", and an action to "*;*;*;*;*".
ADObjectList findExecAttrByName(const std::string& name, const std::string& policy,
                                const std::string& type, CacheOps ops = defaultOps);
ADObjectList findExecAttrById(const std::string& id, const std::string& policy,
                              const std::string& type, CacheOps ops = defaultOps);
ADObjectList findExecAttrByNameAndId(const std::string& name, const std::string& id,
                                     const std::string& policy, const std::string& type,
                                     CacheOps ops = defaultOps);

// Finds an entry of an automount map. "*" is not a wildcard: it finds the entry whose key is "*".
ADObject findAutomountEntry(const std::string& mapName, const std::string& key,
                            CacheOps ops = defaultOps);
// Finds the container that holds the entries of an automount map.
ADObject findAutomountMap(const std::string& mapName, CacheOps ops = defaultOps);

}  // namespace zorv
