/*
 * Answers questions about rights by running each query on a pooled reader of the cache. A question
 * first gets the zone style, which is empty when authorization is off, then takes a reader,
 * building the cache under the build lock if there is none, and gives the reader back after the
 * query. `ask` lets a query's failure through, while `askOr` turns it into a fixed answer. Getting
 * the reader comes before either, so a cache that can't be built throws even from questions that
 * have such an answer. GetDBTime is the exception: it doesn't build and doesn't throw.
 */
#include "base/rights/rights.h"

#include "base/directory/sid_domains.h"
#include "base/dns/servers.h"
#include "base/foundation/logger.h"
#include "base/rights/enabled.h"
#include "base/rights/load.h"
#include "base/rights/reader_pool.h"
#include "base/rights/slots.h"
#include "base/zones/walk_failures.h"

namespace zorv::sam {
namespace {

LogCategory logger("xr.interface");

// How long a question that finds no cache waits for somebody else's build.
constexpr std::chrono::seconds WAIT_FOR_CACHE{60};

using ReaderPtr = std::unique_ptr<SamReader>;

// The question that caused the build already has its reader, so a failing handler is logged and
// must not spoil the answer.
void tellOfNewCache() {
    try {
        rightsLoadedSlot()(LoadCause::missingCache);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "The always-permitted logins were not updated: %s", e.what());
    }
}

// A question is often asked while a user is being fetched. An error such as "no such object" for a
// part of the store must not reach that caller, which would conclude that the user does not exist.
void buildCache(const BuildLock& lock, ZoneStyle style) {
    try {
        loadSam(lock, style, {.force = true});
    } catch (const ZORVException& error) {
        // Errors that already mean "could not ask" keep their type. The others become
        // TryAgainException, with the old text kept in the message.
        if (couldNotAsk(error)) throw;
        throw TryAgainException(std::string("The roles cannot be loaded: ") + error.what());
    }
}

ReaderPtr readerOfNewCache(ZoneStyle style) {
    ReaderPtr reader;
    {
        // The wait may end because another process has finished its build, so the cache is tried
        // again before anything is built. The inner block frees the lock before tellOfNewCache,
        // whose handlers may themselves ask questions or start loads.
        const BuildLock lock = BuildLock::acquire(Deadline::after(WAIT_FOR_CACHE));
        if ((reader = GetReader())) return reader;
        if (ConvertXRCache(XR_CACHE_PATH) && (reader = GetReader())) return reader;

        LOG(logger, INFO, "Could not open database %s. Will make new one \n", XR_CACHE_PATH);
        buildCache(lock, style);
        // Opened while the lock is still held, so no other holder of the lock can replace the new
        // file first.
        reader = GetReader();
    }
    // Only when somebody has deleted it at once.
    if (!reader) throw TryAgainException("xr.cache does not exists");
    tellOfNewCache();
    return reader;
}

// The usual path takes no build lock. The move is needed because the conditional would otherwise
// have to copy the pointer, which can't be copied.
ReaderPtr takeReader(ZoneStyle style) {
    ReaderPtr reader = GetReader();
    return reader ? std::move(reader) : readerOfNewCache(style);
}

// A reader whose query throws doesn't go back to the pool.
template <class Query>
auto ask(ReaderPtr reader, const Query& query) {
    // Held by value, because after the release another thread may already be using the reader.
    auto answer = query(reader->queries);
    ReleaseReader(std::move(reader));
    return answer;
}

// The same, but `onFailure` is the answer when the query throws.
template <class Query, class Result>
Result askOr(ReaderPtr reader, const Query& query, Result onFailure) {
    // Covers only the query. The caller has evaluated takeReader before this function starts, so
    // its exceptions aren't turned into `onFailure`.
    try {
        return ask(std::move(reader), query);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Exception loading roles for user: %s", e.what());
        return onFailure;
    }
}

UserContext contextOf(const ADObject& user) { return {user, getPrincipalKey(user)}; }
UserContext contextOf(const LocalUser& user) { return UserContext(user); }

template <class User>
std::optional<SysRights> sysRightsOf(const User& user, Answer answer) {
    const auto style = enabledZoneStyle();
    if (!style) return std::nullopt;
    // The user's key is worked out inside the query, so a failure there is treated like a failed
    // query and the reader is not pooled.
    return ask(takeReader(*style),
               [&](XRDataReader& reader) { return reader.getSysRights(contextOf(user), answer); });
}

template <class User>
ADObjectList rolesOf(const User& user) {
    const auto style = enabledZoneStyle();
    if (!style) return {};
    const ADObjectList list = ask(takeReader(*style), [&](XRDataReader& reader) {
        return reader.getRolesForUser(contextOf(user), *style);
    });
    // A size of 1 means that there is only the header. DNS is checked only then: a user with one
    // assignment has a list of at least 2 and skips the check.
    if (list.size() == 1 && !isDnsAlive()) {
        LOG(logger, DEBUG,
            "samreader getroles reurns no roles and network is down, add offline to header");
        list.front()["offline"] = true;
    }
    return list;
}

}  // namespace

bool Enabled() { return enabledZoneStyle().has_value(); }

bool PamAppOk(const ADObject& user, std::string_view application) {
    const auto style = enabledZoneStyle();
    // Defining the lambda before the check is harmless: `*style` is read only when the query runs,
    // and the `&&` below prevents that when authorization is off.
    const auto query = [&](XRDataReader& reader) {
        return reader.pamAppOk(contextOf(user), application, *style);
    };
    return style && askOr(takeReader(*style), query, false);
}

bool IsSandBoxed(const ADObject& user, Answer answer) {
    const auto style = enabledZoneStyle();
    const auto query = [&](XRDataReader& reader) {
        return reader.isSandBoxed(contextOf(user), answer, *style);
    };
    // Unlike PamAppOk, a failed query answers true here; in both cases the user gets the stricter
    // result.
    return style && askOr(takeReader(*style), query, true);
}

int64_t NextCutoff(const ADObject& user) {
    const auto style = enabledZoneStyle();
    const auto query = [&](XRDataReader& reader) { return reader.nextCutoff(contextOf(user)); };
    // The type of the fallback is also askOr's result type. A plain 0 would make it int and cut
    // off times beyond 2147483647.
    return style ? askOr(takeReader(*style), query, int64_t{0}) : 0;
}

std::optional<SysRights> GetSysRights(const ADObject& user, Answer answer) {
    return sysRightsOf(user, answer);
}

std::optional<SysRights> GetSysRights(const LocalUser& user, Answer answer) {
    return sysRightsOf(user, answer);
}

bool HasOwnRoles(const ADObject& user) {
    const auto style = enabledZoneStyle();
    const auto query = [&](XRDataReader& reader) { return reader.hasOwnRoles(contextOf(user)); };
    return style && askOr(takeReader(*style), query, false);
}

ADObjectList GetRolesForUser(const ADObject& user) { return rolesOf(user); }
ADObjectList GetRolesForUser(const LocalUser& user) { return rolesOf(user); }

Assignments GetAssignments(Roles roles) {
    const auto style = enabledZoneStyle();
    if (!style) return {};
    return ask(takeReader(*style),
               [&](XRDataReader& reader) { return reader.getAssignments(roles); });
}

LocalAccountAssignments GetAssignmentsForLocal(Roles roles) {
    const auto style = enabledZoneStyle();
    if (!style) return {};
    return ask(takeReader(*style),
               [&](XRDataReader& reader) { return reader.getAssignmentsForLocal(roles); });
}

std::optional<LocalAccountAssignments> GetAlwaysPermitLoginRAs() {
    const auto style = enabledZoneStyle();
    if (!style) return std::nullopt;
    LOG(logger, DEBUG, "Getting always permit login RAs ...");
    // Taken outside the try block, so a missing cache that can't be built still throws; only a
    // failed query gives nothing. Callers can tell that from an empty list, which means that no
    // such account exists.
    ReaderPtr taken = takeReader(*style);
    try {
        return ask(std::move(taken),
                   [](XRDataReader& reader) { return reader.getAlwaysPermitLoginRAs(); });
    } catch (const ZORVException& e) {
        LOG(logger, ERROR, "Exception getting APU list: %s", e.what());
        return std::nullopt;
    }
}

std::optional<int64_t> GetDBTime() {
    try {
        // Uses GetReader and not takeReader, which would build a missing cache. Enabled can throw,
        // so it is called inside the try block.
        ReaderPtr taken = Enabled() ? GetReader() : nullptr;
        if (!taken) return std::nullopt;
        const int64_t time =
            ask(std::move(taken), [](XRDataReader& reader) { return reader.getDBTime(); });
        // A stored time of 0 counts as no time, which GetCacheTime turns back into 0.
        return time == 0 ? std::nullopt : std::optional(time);
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "Exception reading XR DB timestamp: %s", e.what());
        return std::nullopt;
    }
}

std::string PermoraInfo() {
    std::string text = std::string(17, '=') + " Permora Info " + std::string(53, '=') + "\n" +
                       VS("  Database: %s\n  Cached connections: %zu\n  Active groups\n",
                          XR_CACHE_PATH, idleReaderCount());
    // This can build a missing cache, and its exceptions reach the caller. The connection count
    // above was read earlier, so it doesn't include the reader this query gives back.
    for (const std::string& group : GetAssignments(Roles::all).groups)
        text += "    " + group + "\n";
    return text;
}

}  // namespace zorv::sam
