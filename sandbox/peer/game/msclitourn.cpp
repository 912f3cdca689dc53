// Tournaments: one that is still to come, one that parties sign up for, one that is played.
#include "qv/state/msg/msclitourn.h"
#include "base/rtl/time.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>

static constexpr const char16_t * PARTIES[][2] = {
    {u"The Quay Lanterns", u"QL"}, {u"Wardens of the Reed", u"Reed"}, {u"Maren Tal", u""},
    {u"Soot and Honey", u"SaH"},   {u"North Gate Watch", u"NGW"},     {u"Oswin Tarr", u""},
    {u"Tidewalkers", u"TW"},       {u"The Late Ferry", u"Late"}};
constexpr u32 PARTY_COUNT = ArrayLength(PARTIES);

static Tournament Make(u32 id, u32 name, TournamentPeriod period, i32 startsIn) {
    constexpr u32 HOUR = 3600, OF_OTHERS = 27460, OF_ONE_MATCH = 27464, ROUNDS = 5;
    const bool isOneMatch = period == TOURNAMENT_REGISTERS;
    const u32 start = static_cast<u32>(std::max<i64>(HOUR, static_cast<i64>(TimeGetSeconds()) + startsIn));
    return {.id = id,
            .isOfGuilds = id == 3,
            .name = TextId{name},
            .description = TextId{isOneMatch ? OF_ONE_MATCH : OF_OTHERS},
            .startTime = start,
            .endTime = start + 2 * HOUR,
            .registrationEnd = start - 300,
            .roundCount = isOneMatch ? 1 : ROUNDS,
            .roundKind = 1,
            .round = period == TOURNAMENT_PLAYS ? 3u : 0u,
            .instanceCount = period == TOURNAMENT_COMES ? 0u : 2u,
            .partySizeLow = TOURNAMENT_PARTY,
            .partySizeHigh = 8,
            .prize = isOneMatch ? 0u : 250u,
            .period = period};
}

void GameTellTournaments(GamePlayer & player) {
    constexpr i32 HOUR = 3600, MS = 1000;
    const GameParty * const party = GamePartyOf(player);
    const bool takesPart = party && party->contestMs;
    const i32 left =
        takesPart ? static_cast<i32>(party->contestMs - GameGetWorld(*player.instance).time) / MS : HOUR / 4;
    player.Send(TournTell{.tournament = Make(1, 27461, TOURNAMENT_PLAYS, -HOUR)});
    player.Send(
        TournTell{.tournament = Make(2, 27462, TOURNAMENT_REGISTERS, left), .ownInstance = takesPart});
    player.Send(TournTell{.tournament = Make(3, 27463, TOURNAMENT_COMES, 20 * HOUR)});
    if (takesPart)
        GameTell(player, "Your party is registered for a tournament. It begins in " + std::to_string(left) +
                             " seconds: stay here.");
}

// In pairs; the last two have nobody to fight.
static void OnAsk(GamePlayer & player, const TournAskParties & ask) {
    constexpr u32 NONE = 0xFFFF, PLAYED = 1, STATUS_READY = 1, STATUS_OUT = 4;
    const u32 count = ask.tournament < 3 && ask.instance == 1 ? PARTY_COUNT : 0;
    for (u32 i = 0; i < count; ++i) {
        const u32 won = 3 - i / 3;
        TournTellParty tell = {.tournament = ask.tournament,
                               .instance = ask.instance,
                               .index = i,
                               .opponent = i + 2 < count ? i ^ 1 : NONE,
                               .final = {won, 3 - won, 0, 0, 40 * won + 7 * i, 1000 + 20 * won},
                               .rounds = {won, 3 - won, 0, 0, 40 * won + 7 * i, 1000 + 20 * won},
                               .isActive = i + 1 < count,
                               .rank = ask.tournament == PLAYED ? i + 1 : 0,
                               .status = i + 1 < count ? STATUS_READY : STATUS_OUT};
        GamePut(tell.name, PARTIES[i][0]);
        GamePut(tell.tag, PARTIES[i][1]);
        player.Send(tell);
    }
    player.Send(TournTellParties{.tournament = ask.tournament, .instance = ask.instance, .count = count});
}

static void DoTournaments(GamePlayer & player, const std::string &) { player.Send(TournTellOpened{}); }

static const GameHandler HANDLERS[] = {GameHandles<OnAsk>()};
static const GameCommand COMMANDS[] = {{"tournaments", "which there are", DoTournaments}};
const PeerTopic PEER_MSCLITOURN = {
    .handlers = HANDLERS, .commands = COMMANDS, .onWindows = GameTellTournaments};
