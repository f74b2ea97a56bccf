// Turns the codes of the SMB client's exceptions into errno values and into texts for users.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace zorv {

// Maps the codes of one kind of exception. Both functions return nothing for an unknown code.
struct ErrMapper {
    std::optional<int> (*mapCode)(int32_t code);
    std::optional<std::string> (*mapText)(int32_t code);
};

extern const ErrMapper ClibErrMapper;
extern const ErrMapper KerbErrMapper;
extern const ErrMapper NetifErrMapper;
extern const ErrMapper SmbClientErrMapper;
extern const ErrMapper SmbServerErrMapper;

// Finds the mapper by the name of a kind of exception, such as "SmbServerException".
class ErrMaps final {
public:
    // Returns a table in which the five mappers above are registered.
    static ErrMaps standard();

    void registerMapper(const std::string& kind, ErrMapper mapper) { m_mappers[kind] = mapper; }
    void unregisterMapper(const std::string& kind) { m_mappers.erase(kind); }

    // Both return nothing when `kind` or `code` is unknown.
    std::optional<int> mapCode(std::string_view kind, int32_t code) const;
    std::optional<std::string> mapText(std::string_view kind, int32_t code) const;

private:
    std::map<std::string, ErrMapper, std::less<>> m_mappers;
};

}  // namespace zorv
