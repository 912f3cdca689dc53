// Tournaments: one that is running, one that accepts parties, and one that begins in the evening.
#include "base/rtl/time.h"
#include "qv/state/msg/msclistatus.h"
#include "qv/state/msg/msclitourn.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <algorithm>
#include <array>

static constexpr const char16_t * PARTY_NAMES[][2] = {
    {u"The Quay Lanterns", u"QL"}, {u"Wardens of the Reed", u"Reed"}, {u"Maren Tal", u""},
    {u"Soot and Honey", u"SaH"},   {u"North Gate Watch", u"NGW"},     {u"Oswin Tarr", u""},
    {u"Tidewalkers", u"TW"},       {u"The Late Ferry", u"Late"}};
constexpr u32 PARTY_COUNT = ArrayLength(PARTY_NAMES), DURATION_SECONDS = 7200, ROUNDS = 5;
enum : u32 {
    TOURNAMENT_DAILY = 1,
    TOURNAMENT_SINGLE_MATCH,
    TOURNAMENT_EVENING,
};

// Start times are relative to now, so the tournaments always have the same state.
static Tournament MakeTournament(u32 id, TournamentPeriod period, i32 secondsUntilStart, u32 round = 0) {
    constexpr u32 NAME_TEXT_BASE = 27460, DEFAULT_DESCRIPTION = 27460, SINGLE_MATCH_DESCRIPTION = 27464,
                  REGISTRATION_END_SECONDS = 300;  // before the start
    constexpr u32 DAY_SECONDS = 86400;
    // Parties can register for a single match all day, and play it at once.
    const bool isSingleMatch = id == TOURNAMENT_SINGLE_MATCH;
    const u32 startSeconds = static_cast<u32>(TimeGetSeconds()) + static_cast<u32>(secondsUntilStart),
              endSeconds = startSeconds + (isSingleMatch ? DAY_SECONDS : DURATION_SECONDS);
    return {.id = id,
            .isForGuilds = id == TOURNAMENT_EVENING,
            .name = TextId{NAME_TEXT_BASE + id},
            .description = TextId{isSingleMatch ? SINGLE_MATCH_DESCRIPTION : DEFAULT_DESCRIPTION},
            .startTime = startSeconds,
            .endTime = endSeconds,
            .registrationEnd = isSingleMatch ? endSeconds : startSeconds - REGISTRATION_END_SECONDS,
            .roundCount = isSingleMatch ? 1 : ROUNDS,
            .roundKind = round,
            .currentRound = round,
            .instanceCount = id == TOURNAMENT_EVENING ? 0u : 2u,
            .minPartySize = TOURNAMENT_PARTY_SIZE,
            .maxPartySize = TOURNAMENT_PARTY_SIZE,
            .prize = isSingleMatch ? 0u : 250u,
            .period = period};
}
static std::array<Tournament, 3> MakeTournaments() {
    constexpr i32 HOUR = 3600;  // seconds
    constexpr u32 CURRENT_ROUND = 2;
    return {MakeTournament(TOURNAMENT_DAILY, TOURNAMENT_RUNNING, -HOUR, CURRENT_ROUND),
            MakeTournament(TOURNAMENT_SINGLE_MATCH, TOURNAMENT_REGISTRATION, TOURNAMENT_WAIT_SECONDS),
            MakeTournament(TOURNAMENT_EVENING, TOURNAMENT_UPCOMING, 5 * HOUR)};
}

void GameSendTournaments(GamePlayer & player) {
    const GameParty * const party = GameGetParty(player);
    const bool takesPart = party && party->tournamentStartMs;
    for (const Tournament & tournament : MakeTournaments())
        player.Send(TournamentMsg{.tournament = tournament,
                                  .ownInstance = takesPart && tournament.id == TOURNAMENT_SINGLE_MATCH});
    // Without a text, the client hides the countdown.
    StatusWaitMsg waitMsg = {.tournament = TOURNAMENT_SINGLE_MATCH};
    if (takesPart) {
        waitMsg.seconds = (party->tournamentStartMs - GameGetWorld(*player.instance).nowMs) / 1000;
        GameCopyText(waitMsg.text,
                     TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Your party's tournament begins soon."}}));
    }
    player.Send(waitMsg);
}

// Opponents are paired; the last two have none. The player's own party comes first.
static void OnPartiesRequest(GamePlayer & player, const TournamentPartiesRequest & request) {
    constexpr u32 NO_OPPONENT = 0xFFFF, STATUS_READY = 1, STATUS_OUT = 4;
    const std::array tournaments = MakeTournaments();
    const auto tournament = std::ranges::find(tournaments, request.tournament, &Tournament::id);
    if (tournament == tournaments.end() || request.instance > tournament->instanceCount) return;
    const u32 count = request.instance == 1 ? PARTY_COUNT : 0;
    const GameParty * const ownParty = GameGetParty(player);
    const bool takesPart =
        ownParty && ownParty->tournamentStartMs && request.tournament == TOURNAMENT_SINGLE_MATCH;
    const GameGuild * const guild = takesPart ? GameGetPartyGuild(*ownParty) : nullptr;
    for (u32 i = 0; i < count; ++i) {
        // Two neighbours play each other. The last party is out, the one before it has no opponent.
        // Scores: won, lost, drawn, byes, points, rating.
        const u32 wins = 3 - i / 3, points = 40 * wins + 7 * (count - i);
        TournamentPartyMsg msg = {.tournament = request.tournament,
                                  .instance = request.instance,
                                  .index = i,
                                  .opponent = i + 2 < count ? i ^ 1 : NO_OPPONENT,
                                  .finalScore = {wins, 3 - wins, 0, 0, points, 1000 + 20 * wins},
                                  .roundsScore = {wins, 3 - wins, 0, 0, points, 1000 + 20 * wins},
                                  .isActive = i + 1 < count,
                                  .rank = request.tournament == TOURNAMENT_SINGLE_MATCH ? 0 : i + 1,
                                  .status = i + 1 < count ? STATUS_READY : STATUS_OUT};
        const bool isOwn = takesPart && !i;
        GameCopyText(msg.name, isOwn ? GameGetTeamName(*ownParty).c_str() : PARTY_NAMES[i][0]);
        GameCopyText(msg.tag, !isOwn ? PARTY_NAMES[i][1] : guild ? guild->tag.c_str() : u"");
        player.Send(msg);
    }
    player.Send(TournamentPartiesEndMsg{
        .tournament = request.tournament, .instance = request.instance, .count = count});
}

static void RunTournamentsCommand(GamePlayer & player, const std::string &) {
    player.Send(TournamentOpenedMsg{});
}

static const GameHandler HANDLERS[] = {GameHandles<OnPartiesRequest>()};
static const GameCommand COMMANDS[] = {{"tournaments", "shows the tournaments", RunTournamentsCommand}};
const PeerTopic PEER_MSCLITOURN = {
    .handlers = HANDLERS, .commands = COMMANDS, .onWorldSent = GameSendTournaments};
