// /etc/passwd, /etc/shadow and /etc/group as they were read, line by line.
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

// One line without its line feed. Its texts live as long as its file.
struct AccountLine {
    std::string_view text;
    // None when the line is blank or has not as many fields as its file's entries.
    std::vector<std::string_view> fields;

    bool isEntry() const { return !fields.empty(); }
    // Also of a line that is no entry.
    std::string_view name() const { return text.substr(0, text.find(':')); }
    std::string_view password() const { return fields.at(1); }
    // The uid in /etc/passwd, the gid in /etc/group.
    std::string_view id() const { return fields.at(2); }
};

// The content is wiped with the object, since it may hold password hashes.
class AccountFileText final {
public:
    // Throws SystemException when the file can't be read whole.
    AccountFileText(std::string path, size_t fieldCount);

    const std::string& path() const { return m_path; }
    const std::vector<AccountLine>& lines() const { return m_lines; }

    // Keeps what was read as the backup, then replaces the file in one step. The caller holds the
    // account-file locks. Throws SystemException; the file is the old or the new one then.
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

// The record of an entry, as that of an enabled account.
LocalUser userOf(const AccountLine& entry);
LocalGroup groupOf(const AccountLine& entry);

// The line of a record, without a line feed.
Shredder passwdLine(const LocalUser& user, std::string_view password);
Shredder groupLine(const LocalGroup& group, std::string_view password);
// `ageing` is what follows the password's colon; a new line has all these fields empty.
Shredder shadowLine(std::string_view name, std::string_view password,
                    std::string_view ageing = "::::::");

}  // namespace zorv
