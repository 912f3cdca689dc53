// Tournaments: one that is still to come, one that parties sign up for, one that is played.
#include "qv/state/msg/msclitourn.h"
#include "base/rtl/time.h"
#include "qv/state/msg/msclistatus.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>

static constexpr const char16_t * PARTIES[][2] = {
    {u"The Quay Lanterns", u"QL"}, {u"Wardens of the Reed", u"Reed"}, {u"Maren Tal", u""},
    {u"Soot and Honey", u"SaH"},   {u"North Gate Watch", u"NGW"},     {u"Oswin Tarr", u""},
    {u"Tidewalkers", u"TW"},       {u"The Late Ferry", u"Late"}};
constexpr u32 PARTY_COUNT = ArrayLength(PARTIES), HOUR = 3600, DAY = 24 * HOUR, LASTS = 2 * HOUR;
enum : u32 {
    UNDER_WAY = 1,
    SIGNS_UP,
    FEAST,
};

static Tournament Make(u32 id, u32 name, TournamentPeriod period, u32 start, u32 now) {
    constexpr u32 OF_OTHERS = 27460, OF_ONE_MATCH = 27464, ROUNDS = 5;
    const bool isOneMatch = period == TOURNAMENT_REGISTERS;
    const u32 round = period == TOURNAMENT_PLAYS ? (now - start) * ROUNDS / LASTS : 0;
    return {.id = id,
            .isOfGuilds = id == FEAST,
            .name = TextId{name},
            .description = TextId{isOneMatch ? OF_ONE_MATCH : OF_OTHERS},
            .startTime = start,
            .endTime = start + LASTS,
            .registrationEnd = start - 300,
            .roundCount = isOneMatch ? 1 : ROUNDS,
            .roundKind = round,
            .round = round,
            .instanceCount = period == TOURNAMENT_COMES ? 0u : 2u,
            .partySizeLow = TOURNAMENT_PARTY,
            .partySizeHigh = TOURNAMENT_PARTY,
            .prize = isOneMatch ? 0u : 250u,
            .period = period};
}

void GameTellTournaments(GamePlayer & player) {
    constexpr u32 MS = 1000;
    if (GameIsOutpost(player.instance->place.map))  // he has never got there
        player.character->blocks.erase(GAME_CONTEST);
    const GameParty * const party = GamePartyOf(player);
    const bool takesPart = party && party->contestMs;
    const u32 now = static_cast<u32>(TimeGetSeconds()), today = now - now % DAY,
              left = takesPart ? (party->contestMs - GameGetWorld(*player.instance).time) / MS : 0;
    player.Send(TournTell{.tournament = Make(UNDER_WAY, 27461, TOURNAMENT_PLAYS, now - now % LASTS, now)});
    // Parties may sign up for this one at any time: it begins a minute after one has.
    Tournament open =
        Make(SIGNS_UP, 27462, TOURNAMENT_REGISTERS, takesPart ? now + left : today + 2 * DAY, now);
    open.registrationEnd = std::max(open.registrationEnd, now);
    player.Send(TournTell{.tournament = open, .ownInstance = takesPart});
    const u32 evening = today + 20 * HOUR, feast = now < evening + LASTS ? evening : evening + DAY;
    player.Send(TournTell{
        .tournament = Make(FEAST, 27463, now < feast ? TOURNAMENT_COMES : TOURNAMENT_PLAYS, feast, now)});
    StatusTellWait wait = {.tournament = SIGNS_UP, .seconds = left};  // without a text for nothing
    if (takesPart)
        GamePut(wait.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Your party's tournament begins soon."}}));
    player.Send(wait);
    if (takesPart)
        GameTell(player, "Your party is registered for a tournament. It begins in " + std::to_string(left) +
                             " seconds: stay here.");
}

// In pairs; the last two have nobody to fight. Who takes part himself is the first one.
static void OnAsk(GamePlayer & player, const TournAskParties & ask) {
    constexpr u32 NONE = 0xFFFF, STATUS_READY = 1, STATUS_OUT = 4;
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
    .handlers = HANDLERS, .commands = COMMANDS, .onWindows = GameTellTournaments};
