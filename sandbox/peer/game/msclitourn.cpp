// Tournaments: one that is played all day, one that parties sign up for, and one in the evening.
#include "qv/state/msg/msclitourn.h"
#include "base/rtl/time.h"
#include "qv/state/msg/msclistatus.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>
#include <array>

static constexpr const char16_t * PARTIES[][2] = {
    {u"The Quay Lanterns", u"QL"}, {u"Wardens of the Reed", u"Reed"}, {u"Maren Tal", u""},
    {u"Soot and Honey", u"SaH"},   {u"North Gate Watch", u"NGW"},     {u"Oswin Tarr", u""},
    {u"Tidewalkers", u"TW"},       {u"The Late Ferry", u"Late"}};
constexpr u32 PARTY_COUNT = ArrayLength(PARTIES), LASTS = 7200, ROUNDS = 5;
enum : u32 {
    UNDER_WAY = 1,
    SIGNS_UP,
    FEAST,
};

// They never change, whenever one looks: one is played, one takes parties in, and one comes in the evening.
static Tournament Make(u32 id, TournamentPeriod period, i32 startsIn, u32 round = 0) {
    constexpr u32 BEFORE_NAMES = 27460, OF_OTHERS = 27460, OF_ONE_MATCH = 27464;
    const bool isOneMatch = id == SIGNS_UP;
    const u32 start = static_cast<u32>(TimeGetSeconds()) + static_cast<u32>(startsIn);
    return {.id = id,
            .isForGuilds = id == FEAST,
            .name = TextId{BEFORE_NAMES + id},
            .description = TextId{isOneMatch ? OF_ONE_MATCH : OF_OTHERS},
            .startTime = start,
            .endTime = start + LASTS,
            .registrationEnd = start - 300,
            .roundCount = isOneMatch ? 1 : ROUNDS,
            .roundKind = round,
            .round = round,
            .instanceCount = id == FEAST ? 0u : 2u,
            .minPartySize = TOURNAMENT_PARTY_SIZE,
            .maxPartySize = TOURNAMENT_PARTY_SIZE,
            .prize = isOneMatch ? 0u : 250u,
            .period = period};
}
static std::array<Tournament, 3> All() {
    constexpr i32 HOUR = 3600;
    return {Make(UNDER_WAY, TOURNAMENT_RUNNING, -HOUR, 2), Make(SIGNS_UP, TOURNAMENT_REGISTRATION, 24 * HOUR),
            Make(FEAST, TOURNAMENT_UPCOMING, 5 * HOUR)};
}

void GameSendTournaments(GamePlayer & player) {
    const GameParty * const party = GameGetParty(player);
    const bool takesPart = party && party->contestMs;
    for (const Tournament & it : All())
        player.Send(TournamentMsg{.tournament = it, .ownInstance = takesPart && it.id == SIGNS_UP});
    StatusWaitMsg wait = {.tournament = SIGNS_UP};  // without a text for nothing
    if (takesPart) {
        wait.seconds = (party->contestMs - GameGetWorld(*player.instance).nowMs) / 1000;
        GameCopyText(wait.text,
                     TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Your party's tournament begins soon."}}));
    }
    player.Send(wait);
}

// In pairs; the last two have nobody to fight. Who takes part himself is the first one.
static void OnAsk(GamePlayer & player, const TournamentPartiesRequest & ask) {
    constexpr u32 NONE = 0xFFFF, STATUS_READY = 1, STATUS_OUT = 4;
    const std::array all = All();
    const auto asked = std::ranges::find(all, ask.tournament, &Tournament::id);
    if (asked == all.end() || ask.instance > asked->instanceCount) return;
    const u32 count = ask.instance == 1 ? PARTY_COUNT : 0;
    const GameParty * const own = GameGetParty(player);
    const bool takesPart = own && own->contestMs && ask.tournament == SIGNS_UP;
    const GameGuild * const guild = takesPart ? GameGuildOf(*own) : nullptr;
    for (u32 i = 0; i < count; ++i) {
        const u32 won = 3 - i / 3;
        TournamentPartyMsg tell = {.tournament = ask.tournament,
                                   .instance = ask.instance,
                                   .index = i,
                                   .opponent = i + 2 < count ? i ^ 1 : NONE,
                                   .final = {won, 3 - won, 0, 0, 40 * won + 7 * i, 1000 + 20 * won},
                                   .rounds = {won, 3 - won, 0, 0, 40 * won + 7 * i, 1000 + 20 * won},
                                   .isActive = i + 1 < count,
                                   .rank = ask.tournament == SIGNS_UP ? 0 : i + 1,
                                   .status = i + 1 < count ? STATUS_READY : STATUS_OUT};
        const bool isOwn = takesPart && !i;
        GameCopyText(tell.name, isOwn ? GameTeamName(*own).c_str() : PARTIES[i][0]);
        GameCopyText(tell.tag, !isOwn ? PARTIES[i][1] : guild ? guild->tag.c_str() : u"");
        player.Send(tell);
    }
    player.Send(
        TournamentPartiesEndMsg{.tournament = ask.tournament, .instance = ask.instance, .count = count});
}

static void DoTournaments(GamePlayer & player, const std::string &) { player.Send(TournamentOpenedMsg{}); }

static const GameHandler HANDLERS[] = {GameHandles<OnAsk>()};
static const GameCommand COMMANDS[] = {{"tournaments", "shows the tournaments", DoTournaments}};
const PeerTopic PEER_MSCLITOURN = {
    .handlers = HANDLERS, .commands = COMMANDS, .onWindows = GameSendTournaments};
