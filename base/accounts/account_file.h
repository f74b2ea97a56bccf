// Reads /etc/passwd, /etc/shadow, /etc/group and /etc/gshadow line by line, and replaces them.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/accounts/records.h"

namespace zorv {

inline constexpr char PASSWD_PATH[] = "/etc/passwd";
inline constexpr char SHADOW_PATH[] = "/etc/shadow";
inline constexpr char GROUP_PATH[] = "/etc/group";
inline constexpr char GSHADOW_PATH[] = "/etc/gshadow";

// One line without its line feed. The views point into the AccountFileText that read the line.
struct AccountLine {
    std::string_view text;
    // Empty when the line is blank or has the wrong number of fields for its file.
    std::vector<std::string_view> fields;

    bool isEntry() const { return !fields.empty(); }
    // Returns the text before the first colon, also for a line that is not a valid entry.
    std::string_view name() const { return text.substr(0, text.find(':')); }
    std::string_view password() const { return fields.at(1); }
    // The uid in /etc/passwd, the gid in /etc/group.
    std::string_view id() const { return fields.at(2); }
};

// The content of one account file. It is wiped on destruction, since it may hold password hashes.
class AccountFileText final {
public:
    // Throws SystemException when the file can't be read whole.
    AccountFileText(std::string path, size_t fieldCount);

    const std::string& path() const { return m_path; }
    const std::vector<AccountLine>& lines() const { return m_lines; }

    // Saves the content that was read as the backup file, then replaces the file by `lines` in one
    // step. The caller holds the account-file locks. Throws SystemException; the file then has
    // either its old or its new content.
    void replaceBy(const std::vector<std::string_view>& lines) const;

private:
    std::string m_path;
    // On the heap, so that the lines' texts stay valid when the object moves.
    std::unique_ptr<const Shredder> m_content;
    std::vector<AccountLine> m_lines;
};

struct LocalAccountFiles {
    enum class Shadow : bool { no, yes };
    // Throws SystemException when one of the files can't be read.
    explicit LocalAccountFiles(Shadow withShadow);

    std::optional<AccountFileText> shadow;
    AccountFileText passwd;
    AccountFileText group;
};

// Reads /etc/gshadow. Returns nothing when the host has no such file, and throws SystemException
// when the file can't be read.
std::optional<AccountFileText> readGroupShadow();

// Convert a valid entry into a record. Its state is always `enabled`.
LocalUser userOf(const AccountLine& entry);
LocalGroup groupOf(const AccountLine& entry);

// Format a record as a line of its file, without a line feed.
Shredder passwdLine(const LocalUser& user, std::string_view password);
Shredder groupLine(const LocalGroup& group, std::string_view password);
// Formats a shadow line. `ageing` holds the seven fields after the password, by default all empty.
Shredder shadowLine(std::string_view name, std::string_view password,
                    std::string_view ageing = "::::::");
// Formats a line of /etc/gshadow. `administrators` are names separated by commas.
Shredder gshadowLine(const LocalGroup& group, std::string_view password,
                     std::string_view administrators);

}  // namespace zorv
