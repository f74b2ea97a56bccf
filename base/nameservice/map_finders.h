// The look-ups that single NIS maps have besides those of NisMapObjectHelper. Like those, they
// return no object when the map has none, and throw when the directory could not be asked.
#pragma once

#include <string>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"

namespace zorv {

ADObject findProtocolByNumber(int number, CacheOps ops = defaultOps);
ADObject findRpcByNumber(int number, CacheOps ops = defaultOps);
ADObject findProjectById(int id, CacheOps ops = defaultOps);
// The network number must be written as it is in the entry.
ADObject findNetByAddr(const std::string& network, CacheOps ops = defaultOps);
ADObject findPrinterByAlias(const std::string& alias, CacheOps ops = defaultOps);

// By name or alias.
ADObject findHostByName(const std::string& name, CacheOps ops = defaultOps);
// An IPv6 address is found however the entry writes it.
ADObject findHostByAddr(const std::string& address, CacheOps ops = defaultOps);

ADObject findEtherByKey(const std::string& hostName, CacheOps ops = defaultOps);
// Leading zeros don't matter. Throws BadDataException, with the number of parts as its code, for an
// address that doesn't have six.
ADObject findEtherByAddr(const std::string& address, CacheOps ops = defaultOps);

// By name or alias. Without a protocol, tcp is preferred to udp, and that to any other.
ADObject findServiceByName(const std::string& name, const std::string& protocol,
                           CacheOps ops = defaultOps);
ADObject findServiceByPort(int port, const std::string& protocol, CacheOps ops = defaultOps);

// These find nothing when an argument other than `type` is empty. An id that no entry has is
// widened step by step: the command /usr/bin/ls to "/usr/bin/*" and "*", an action to "*;*;*;*;*".
ADObjectList findExecAttrByName(const std::string& name, const std::string& policy,
                                const std::string& type, CacheOps ops = defaultOps);
ADObjectList findExecAttrById(const std::string& id, const std::string& policy,
                              const std::string& type, CacheOps ops = defaultOps);
ADObjectList findExecAttrByNameAndId(const std::string& name, const std::string& id,
                                     const std::string& policy, const std::string& type,
                                     CacheOps ops = defaultOps);

// The key "*" finds the map's entry with that key, and no other.
ADObject findAutomountEntry(const std::string& mapName, const std::string& key,
                            CacheOps ops = defaultOps);
// The container of the map's entries.
ADObject findAutomountMap(const std::string& mapName, CacheOps ops = defaultOps);

}  // namespace zorv
