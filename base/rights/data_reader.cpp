/*
 * Answers questions about one user's rights from a single cache file. The constructor checks the
 * schema and works out a few facts about the whole file, which let some queries skip reading the
 * user's assignments. The other queries mostly hand a list of columns to the assignment finder and
 * judge each row in a callback, which returns false to stop early. Each query reads the clock
 * once, so all its rows are judged at the same second.
 */
#include "base/rights/data_reader.h"

#include <fnmatch.h>

#include <algorithm>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/rights/principal_type.h"
#include "base/rights/time_box.h"
#include "safe/clock.h"

namespace zorv::sam {
namespace {

LogCategory logger("xr.datareader");

// These selections begin with the three columns of `Limits`.
constexpr Selection LIMITS{"assignment.start, assignment.end, role.timebox"};
constexpr Selection RIGHTS{
    "assignment.start, assignment.end, role.timebox, role.sysrights, role.visible"};
constexpr Selection SHELLS{"assignment.start, assignment.end, role.timebox, role.rsh"};
// SQLite keeps the table order of a cross join, so it goes from the user's roles to their
// applications instead of starting from all applications.
constexpr Selection APPLICATIONS{
    "assignment.start, assignment.end, role.timebox, pam.application",
    "cross join role_pam on role_pam.role = role.id cross join pam on pam.id = role_pam.pam"};
// The index of the first column behind start, end and time box. `Limits` reads columns 0 to 2 by
// position, so selections that use it must keep those three in front.
constexpr int AFTER_LIMITS = 3;

constexpr char HAS_TIME_LIMITS[] =
    "(role.timebox not null or assignment.start not null or assignment.end not null)";

// When an assignment applies. A start or end of 0 is none.
struct Limits {
    explicit Limits(const Sqlite::Statement& row)
        : start(row.columnInt64(0)), end(row.columnInt64(1)), timeBox(row.columnBlob(2)) {}

    // System rights hold in the very seconds of start and end; applications and shells don't.
    bool includes(int64_t now) const {
        // With start 100 and end 200, this holds from 100 to 200, while `strictlyIncludes` holds
        // from 101 to 199. The time box must allow the moment as well.
        return start <= now && (end == 0 || now <= end) && timeBoxAllows(timeBox, now);
    }
    bool strictlyIncludes(int64_t now) const { return now != start && now != end && includes(now); }

    const int64_t start;
    const int64_t end;
    const std::string timeBox;
};

// Runs while `m_cache` is initialized, before the finder and the `hasRow` calls use the cache. The
// order of the members in the class matters for this reason.
std::unique_ptr<XRCache> requireCurrentSchema(std::unique_ptr<XRCache> cache) {
    if (!cache || !cache->hasCurrentSchema())
        throw BadDataException("Could not initialize xrcache reader");
    return cache;
}

}  // namespace

XRDataReader::XRDataReader(std::unique_ptr<XRCache> cache, bool readOnlyMode)
    : m_cache(requireCurrentSchema(std::move(cache))),
      m_finder(*m_cache, readOnlyMode),
      m_anyRestrictedShell(hasRow("role.rsh not null")),
      m_noTimeLimits(!hasRow(HAS_TIME_LIMITS)) {
    findUniformRights();
}

// Sees only roles that are assigned to someone. The condition becomes part of the SQL text, so
// pass fixed strings, never user input.
bool XRDataReader::hasRow(std::string_view condition) {
    return m_cache
        ->prepare("select 1 from role, assignment where assignment.role = role.id and " +
                  std::string(condition))
        .step();
}

// Prepares the quick answers of `getSysRights`. A second distinct row means that roles differ in
// their rights, and then no quick answer is set.
void XRDataReader::findUniformRights() {
    Sqlite::Statement query = m_cache->prepare(
        "select distinct role.sysrights, role.visible from role, assignment"
        " where assignment.role = role.id");
    if (!query.step()) return;
    const SysRights uniform{static_cast<uint32_t>(query.columnInt64(0)), query.columnInt(1) != 0};
    if (query.step()) return;

    // The role must have no limits, so that it applies at any moment. Other roles of the user
    // can't change the result, since they all grant the same rights.
    const std::string unlimited = std::string(" and not ") + HAS_TIME_LIMITS;
    if (hasRow("assignment.principal_type = 'a'" + unlimited)) m_rightsOfEveryUser = uniform;
    if (hasRow("assignment.principal_type = 'x'" + unlimited)) m_rightsOfEveryLocalUser = uniform;
}

bool XRDataReader::pamAppOk(const UserContext& user, std::string_view application, ZoneStyle zone) {
    const std::string name(application);
    LOG(logger, DEBUG, "SAM, is user %s allowed to use PAM %s?\n", user.key.c_str(), name.c_str());
    LOG(logger, TRACE, "xrdatareader pam:%s", user.key.c_str());
    // The program that runs privileged commands checks their rights itself.
    if (startsWith(trim(name), "xrdo", Case::ignored)) return true;

    const int64_t now = wallSeconds();
    bool hasPamRights = false;
    bool matched = false;
    m_finder.forEach(user, APPLICATIONS, [&](const Sqlite::Statement& row) {
        // Set before the time check, so a role that names applications restricts a classic user
        // even outside its hours.
        hasPamRights = true;
        // The pattern comes from the cache and the name from the caller: a stored ssh* allows
        // sshd. The first match within its hours ends the search.
        matched = fnmatch(row.columnText(AFTER_LIMITS).c_str(), name.c_str(), 0) == 0 &&
                  Limits(row).strictlyIncludes(now);
        return !matched;
    });
    // A classic zone restricts only those users whose roles name applications, at whatever time.
    const bool allowed = matched || (zone == ZoneStyle::classic && !hasPamRights);
    LOG(logger, DEBUG, "SAM, is user %s allowed to use PAM %s? %c\n", user.key.c_str(),
        name.c_str(), allowed ? 'Y' : 'N');
    return allowed;
}

// Returns nothing when the user has no role. Roles that don't apply now still give a result, with
// their visibility but without their rights.
std::optional<SysRights> XRDataReader::getSysRights(const UserContext& user, Answer answer) {
    const auto& uniform = user.isLocal ? m_rightsOfEveryLocalUser : m_rightsOfEveryUser;
    if (answer == Answer::quick && uniform) return uniform;
    LOG(logger, TRACE, "xrdatareader sysrights dn:%s", user.key.c_str());

    const int64_t now = wallSeconds();
    bool assigned = false;
    bool anyApplies = false;
    SysRights merged;
    m_finder.forEach(user, RIGHTS, [&](const Sqlite::Statement& row) {
        assigned = true;
        merged.visible |= row.columnInt(AFTER_LIMITS + 1) != 0;
        if (Limits(row).includes(now)) {
            const auto rights = static_cast<uint32_t>(row.columnInt64(AFTER_LIMITS));
            // The first role that applies sets the rights instead of being merged, so the starting
            // value of `merged` never reaches `mergeFlags`.
            merged.rights = anyApplies ? mergeFlags(rights, merged.rights) : rights;
            anyApplies = true;
        }
        return true;
    });
    return assigned ? std::optional(merged) : std::nullopt;
}

bool XRDataReader::hasOwnRoles(const UserContext& user) {
    // The plus sign keeps SQLite from using an index for the principal type, which leaves the
    // principal to select the rows. Only assignments to the user directly count, whatever their
    // times.
    Sqlite::Statement query =
        m_cache->prepare("select 1 from assignment where +principal_type = ?1 and principal = ?2");
    query.bindText(1, PrincipalType::USER);
    query.bindText(2, m_finder.assignedKeyOf(user));
    return query.step();
}

bool XRDataReader::isSandBoxed(const UserContext& user, Answer answer, ZoneStyle zone) {
    if (answer == Answer::quick && !m_anyRestrictedShell) return false;
    LOG(logger, TRACE, "xrdatareader sandbox dn:%s", user.key.c_str());
    if (zone == ZoneStyle::classic) return hasOnlyRestrictedShells(user);

    // Rights that the caller has already looked up save a second pass over the assignments.
    const uint32_t rights = user.knownSysRights
                                ? *user.knownSysRights
                                : getSysRights(user, answer).value_or(SysRights{}).rights;
    return (rights & RIGHT_NORMAL_SHELL) == 0;
}

// A role with a restricted shell restricts the user even outside its hours. A role without one
// lifts the restriction only during its hours.
bool XRDataReader::hasOnlyRestrictedShells(const UserContext& user) {
    const int64_t now = wallSeconds();
    bool restricted = false;
    bool freed = false;
    const auto readShell = [&](const Sqlite::Statement& row) {
        // A plain assignment is enough, because the loop stops at the first role that frees the
        // user. No later row can overwrite it.
        if (row.columnBlob(AFTER_LIMITS).empty())
            freed = Limits(row).strictlyIncludes(now);
        else
            restricted = true;
        return !freed;
    };
    m_finder.forEach(user, SHELLS, readShell, AssignmentFinder::Reach::directOnly);
    // A user without any shell rows is not restricted.
    return restricted && !freed;
}

// Finds the next moment at which an answer for this user may change, or 0 if none is ahead. At
// 1000, a role from 1500 to 3000 offers 1500, and one that ends at 1200 offers 1200, so the result
// is 1200.
int64_t XRDataReader::nextCutoff(const UserContext& user) {
    if (m_noTimeLimits) return 0;
    LOG(logger, TRACE, "xrdatareader cutoff dn:%s", user.key.c_str());

    const int64_t now = wallSeconds();
    int64_t cutoff = 0;
    const auto consider = [&](int64_t time) {
        // Drops past times and also 0, which stands for a limit that isn't set.
        if (time > now) cutoff = cutoff == 0 ? time : std::min(cutoff, time);
    };
    m_finder.forEach(user, LIMITS, [&](const Sqlite::Statement& row) {
        const Limits limits(row);
        consider(nextTimeBoxChange(limits.timeBox, now).value_or(0));
        // The nearer edge is enough: before the start that is the start, and afterwards the end. A
        // later call finds the end of a role that hasn't begun.
        consider(now < limits.start ? limits.start : limits.end);
        // In the very second of a start or end, only a part of the role has begun or ended.
        if (now == limits.start || now == limits.end) consider(now + 1);
        return true;
    });
    return cutoff;
}

}  // namespace zorv::sam
