// Tournaments: one that is played all day, one that parties sign up for, and one in the evening.
#include "qv/state/msg/msclitourn.h"
#include "base/rtl/time.h"
#include "qv/state/msg/msclistatus.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>
#include <array>
#include <map>

static constexpr const char16_t * PARTIES[][2] = {
    {u"The Quay Lanterns", u"QL"}, {u"Wardens of the Reed", u"Reed"}, {u"Maren Tal", u""},
    {u"Soot and Honey", u"SaH"},   {u"North Gate Watch", u"NGW"},     {u"Oswin Tarr", u""},
    {u"Tidewalkers", u"TW"},       {u"The Late Ferry", u"Late"}};
constexpr u32 PARTY_COUNT = ArrayLength(PARTIES), HOUR = 3600, DAY = 24 * HOUR, LASTS = 2 * HOUR, ROUNDS = 5;
enum : u32 {
    UNDER_WAY = 1,
    SIGNS_UP,
    FEAST,
};

namespace {

struct Stage {
    TournamentPeriod period;
    u32 round = 0;  // 0: the first
};
struct Told {  // in an instance
    static constexpr Topic TOPIC = TOPIC_MSCLITOURN;

    std::map<u32, Tournament> all;
};

}  // namespace

// Each round has a pause behind it, and the last one the prizes.
static Stage StageAt(u32 start, u32 now) {
    constexpr u32 ROUND = LASTS / ROUNDS, PAUSE = 240;
    if (now < start) return {TOURNAMENT_COMES};
    const u32 round = (now - start) / ROUND;
    const bool isPlayed = (now - start) % ROUND < ROUND - PAUSE;
    return {isPlayed ? TOURNAMENT_PLAYS : round + 1 < ROUNDS ? TOURNAMENT_PAUSES : TOURNAMENT_ENDS, round};
}

static Tournament Make(u32 id, u32 name, const Stage & stage, u32 start) {
    constexpr u32 OF_OTHERS = 27460, OF_ONE_MATCH = 27464;
    const bool isOneMatch = stage.period == TOURNAMENT_REGISTERS;
    const bool hasParties = stage.period != TOURNAMENT_COMES && stage.period != TOURNAMENT_CANCELED;
    return {.id = id,
            .isOfGuilds = id == FEAST,
            .name = TextId{name},
            .description = TextId{isOneMatch ? OF_ONE_MATCH : OF_OTHERS},
            .startTime = start,
            .endTime = start + LASTS,
            .registrationEnd = start - 300,
            .roundCount = isOneMatch ? 1 : ROUNDS,
            .roundKind = stage.round,
            .round = stage.round + (stage.period == TOURNAMENT_ENDS),
            .instanceCount = hasParties ? 2u : 0u,
            .partySizeLow = TOURNAMENT_PARTY,
            .partySizeHigh = TOURNAMENT_PARTY,
            .prize = isOneMatch ? 0u : 250u,
            .period = stage.period};
}
static std::array<Tournament, 3> All() {
    constexpr u32 WEEK = 7;
    const u32 now = static_cast<u32>(TimeGetSeconds()), today = now - now % DAY, cup = now - now % LASTS,
              evening = today + 20 * HOUR, feast = now < evening + LASTS ? evening : evening + DAY;
    const bool isStormy = feast / DAY % WEEK == 0;  // it is called off
    return {Make(UNDER_WAY, 27461, StageAt(cup, now), cup),
            Make(SIGNS_UP, 27462, {TOURNAMENT_REGISTERS}, today + 2 * DAY),
            Make(FEAST, 27463, isStormy ? Stage{TOURNAMENT_CANCELED} : StageAt(feast, now), feast)};
}

void GameTellTournaments(GamePlayer & player) {
    constexpr u32 MS = 1000;
    if (GameIsOutpost(player.instance->place.map))  // he has never got there
        player.character->blocks.erase(GAME_CONTEST);
    const GameParty * const party = GamePartyOf(player);
    const bool takesPart = party && party->contestMs;
    const u32 left = takesPart ? (party->contestMs - GameGetWorld(*player.instance).time) / MS : 0;
    for (Tournament & it : All()) {
        const bool isOwn = takesPart && it.id == SIGNS_UP;
        // Parties may sign up for this one at any time: it begins a minute after one has.
        if (isOwn) {
            it.registrationEnd = static_cast<u32>(TimeGetSeconds());
            it.startTime = it.registrationEnd + left;
            it.endTime = it.startTime + LASTS;
        }
        player.Send(TournTell{.tournament = it, .ownInstance = isOwn});
    }
    StatusTellWait wait = {.tournament = SIGNS_UP, .seconds = left};  // without a text for nothing
    if (takesPart)
        GamePut(wait.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Your party's tournament begins soon."}}));
    player.Send(wait);
    if (takesPart)
        GameTell(player, "Your party is registered for a tournament. It begins in " + std::to_string(left) +
                             " seconds: stay here.");
}

// Whoever looks at them for hours sees how they go on.
static void OnTick(GameInstance & instance, u32) {
    for (const Tournament & it : All()) {
        Tournament & before = instance.states.Get<Told>().all.try_emplace(it.id, it).first->second;
        if (it.period != before.period || it.round != before.round)
            instance.SendInside(TournTell{.tournament = before = it});
    }
}

// In pairs; the last two have nobody to fight. Who takes part himself is the first one.
static void OnAsk(GamePlayer & player, const TournAskParties & ask) {
    constexpr u32 NONE = 0xFFFF, STATUS_READY = 1, STATUS_OUT = 4;
    const std::array all = All();
    const auto asked = std::ranges::find(all, ask.tournament, &Tournament::id);
    if (asked == all.end() || ask.instance > asked->instanceCount) return;
    const u32 count = ask.instance == 1 ? PARTY_COUNT : 0;
    const GameParty * const own = GamePartyOf(player);
    const bool takesPart = own && own->contestMs && ask.tournament == SIGNS_UP;
    const GameGuild * const guild = takesPart ? GameGuildOf(*own) : nullptr;
    for (u32 i = 0; i < count; ++i) {
        const u32 won = 3 - i / 3;
        TournTellParty tell = {.tournament = ask.tournament,
                               .instance = ask.instance,
                               .index = i,
                               .opponent = i + 2 < count ? i ^ 1 : NONE,
                               .final = {won, 3 - won, 0, 0, 40 * won + 7 * i, 1000 + 20 * won},
                               .rounds = {won, 3 - won, 0, 0, 40 * won + 7 * i, 1000 + 20 * won},
                               .isActive = i + 1 < count,
                               .rank = ask.tournament == SIGNS_UP ? 0 : i + 1,
                               .status = i + 1 < count ? STATUS_READY : STATUS_OUT};
        const bool isOwn = takesPart && !i;
        GamePut(tell.name, isOwn ? GameTeamName(*own).c_str() : PARTIES[i][0]);
        GamePut(tell.tag, !isOwn ? PARTIES[i][1] : guild ? guild->tag.c_str() : u"");
        player.Send(tell);
    }
    player.Send(TournTellParties{.tournament = ask.tournament, .instance = ask.instance, .count = count});
}

static void DoTournaments(GamePlayer & player, const std::string &) { player.Send(TournTellOpened{}); }

static const GameHandler HANDLERS[] = {GameHandles<OnAsk>()};
static const GameCommand COMMANDS[] = {{"tournaments", "which there are", DoTournaments}};
const PeerTopic PEER_MSCLITOURN = {
    .handlers = HANDLERS, .commands = COMMANDS, .onWindows = GameTellTournaments, .onTick = OnTick};
