/*
 * Keeps the list of matches that can be observed, and sorts the teams while observing. OnListStart
 * announces a number of games, OnGame collects them in incomingGames, and PublishListIfComplete
 * moves them to games when none is outstanding, so the lookups see complete lists only. Requests
 * for the list are limited in time, and a request that comes too early is answered with the list
 * at hand. CharCliObserverUpdateTeams is independent of this list: it works on the teams and
 * parties of the current mission.
 */
#include "qv/mission/mscliobserve.h"
#include "base/os/system/exetime.h"
#include "qv/agentview/avapi.h"
#include "qv/const/constguild.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliteam.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/mscliobserve.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

namespace {

struct ObserveState {
    static constexpr Topic TOPIC = TOPIC_MSCLIOBSERVE;

    std::vector<ObserveGame> games, incomingGames;
    // Counts down from the announced number with each game message; OnGame rejects a game that
    // arrives while it is 0.
    u32 remainingGames = 0;
    u32 requestMs = 0;
    bool hasRequested = false;
};

}  // namespace

static ObserveState & State() { return TopicState<ObserveState>(); }

static void PublishListIfComplete() {
    ObserveState & state = State();
    if (state.remainingGames) return;
    // The explicit clear is needed because a moved-from vector is only guaranteed to be valid, not
    // to be empty.
    state.games = std::move(state.incomingGames);
    state.incomingGames.clear();
    FrameBroadcast(ObserveListChanged{});
}
static void OnListStart(const ObserveListMsg & message) {
    State().remainingGames = message.count;
    State().incomingGames.clear();
    // A list of zero games gets no game messages, so it has to be published here.
    PublishListIfComplete();
}
static ObserveTeam MakeTeam(u32 color, u32 hasTabard, const GuildTabard & tabard, const char16_t * name) {
    constexpr u32 COLOR_COUNT = 8;
    const bool isValidTabard = tabard.pattern < GUILD_PATTERNS && tabard.variant < GUILD_PATTERN_VARIANTS;
    // Bad details do not discard the match: an unknown color becomes 0, an invalid tabard counts
    // as none, and a name that fails validation stays zeroed.
    ObserveTeam team = {.color = color < COLOR_COUNT ? color : 0,
                        .hasTabard = hasTabard && isValidTabard,
                        .tabard = tabard,
                        .name = {}};
    if (TextValidateCoded(name)) std::memcpy(team.name, name, sizeof(team.name));
    return team;
}
static void OnGame(const ObserveGameMsg & message) {
    ObserveState & state = State();
    if (!TOPIC_CHECK(state.remainingGames)) return;
    // Counted before the checks, so that an invalid game is left out but the list still completes.
    // With three announced and one invalid, two are published.
    --state.remainingGames;
    constexpr u32 MAX_TEAMS = 2;
    if (TOPIC_CHECK(message.key && message.map < MAP_COUNT && message.teamCount <= MAX_TEAMS))
        state.incomingGames.push_back(
            {message.key,
             message.map,
             message.elapsedMinutes,
             message.type,
             message.event,
             message.teamCount,
             {MakeTeam(message.colors.items[0], message.hasTabard.items[0], message.tabard1, message.name1),
              MakeTeam(message.colors.items[1], message.hasTabard.items[1], message.tabard2,
                       message.name2)}});
    PublishListIfComplete();
}
static void OnResult(const ObserveResultMsg & message) { FrameBroadcast(ObserveAnswered{message.error}); }

bool MissionCliObserveRequestList() {
    constexpr i32 MIN_INTERVAL_MS = 15000;
    ObserveState & state = State();
    const u32 nowMs = ExeTimeGetMs();
    // A request after 5 seconds sends nothing and broadcasts the event at once, so the caller gets
    // its answer from the stored games; after 15 seconds the server is asked again. hasRequested
    // lets the first request through whatever the clock shows.
    if (state.hasRequested && ExeTimeDiff(nowMs, state.requestMs) < MIN_INTERVAL_MS) {
        FrameBroadcast(ObserveListChanged{});
        return true;
    }
    state.hasRequested = true;
    state.requestMs = nowMs;
    return TopicSend(ObserveListRequest{});
}
u32 MissionCliObserveGetCount() { return static_cast<u32>(State().games.size()); }
// The pointer is valid until the next complete list replaces the games. The key, unlike the index,
// still identifies a match after that.
const ObserveGame * MissionCliObserveGetByIndex(u32 index) {
    return index < State().games.size() ? &State().games[index] : nullptr;
}
const ObserveGame * MissionCliObserveFind(u32 key) {
    const auto & games = State().games;
    const auto found = std::ranges::find(games, key, &ObserveGame::key);
    return found == games.end() ? nullptr : &*found;
}
bool MissionCliObserveGame(u32 key) {
    // Only matches in the current list can be requested; a key that has dropped out of it fails
    // here and nothing is sent.
    return VERIFY(MissionCliObserveFind(key)) && TopicSend(ObserveGameRequest{.key = key});
}

bool CharCliSetObserveFollow(bool follows) {
    return MissionCliIsObserver() && TopicSend(ObserveFollowRequest{.follows = follows});
}

// --- while observing ---

// The distance to the nearest player of the party.
static f32 DistanceToParty(u32 party, const Coord3f & position) {
    // Stays infinite if no player has a valid agent, which sorts such a party behind those with a
    // known position. Height is ignored: only x and y enter the distance.
    f32 minDistance = std::numeric_limits<f32>::infinity();
    for (u32 i = 0; const PartyPlayer * const player = PartyCliGetPlayer(party, i); ++i) {
        const u32 agent = CharCliPlayerGetAgent(player->player);
        if (!AvValidate(agent)) continue;
        const Coord3f playerPosition = AvGetPosition(agent);
        minDistance =
            std::min(minDistance, std::hypot(playerPosition.x - position.x, playerPosition.y - position.y));
    }
    return minDistance;
}
void CharCliObserverUpdateTeams() {
    const Coord3f position = AvGetPosition(AvGetFocusAgent());
    u32 count = 0;
    const u32 * const allTeams = MissionCliGetTeams(&count);
    // Sorted as a copy, because the array belongs to the team list, whose order of arrival must
    // stay as it is.
    std::vector<u32> teams(allTeams, allTeams + count);
    // Stable, so that teams at equal distance, such as several at infinity, keep their order
    // between updates.
    std::ranges::stable_sort(
        teams, {}, [&](u32 team) { return DistanceToParty(MissionCliGetTeamPartyId(team), position); });
    // The array is a local vector, so listeners must copy what they want to keep.
    FrameBroadcast(ObserveTeamsChanged{count, teams.data()});
}

static constexpr MsgDef SENT[] = {MsgSent<ObserveListRequest>(), MsgSent<ObserveGameRequest>(),
                                  MsgSent<ObserveFollowRequest>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnListStart>(), MsgReceived<OnGame>(),
                                      MsgReceived<OnResult>()};
const TopicMessages MSCLIOBSERVE_MESSAGES = {SENT, RECEIVED};
