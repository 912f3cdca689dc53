// msclitourn.h - tournaments: schedule, parties and results.
//
// A tournament has several simultaneous instances, numbered from 1. The client requests the parties of one instance
// at a time; TournamentPartiesReady follows if they have changed.
#pragma once
#include "engine/text/text.h"
#include "qv/state/topictypes.h"
#include <string>
#include <vector>

enum TournamentPeriod : u32 {
    TOURNAMENT_UPCOMING,
    TOURNAMENT_REGISTRATION,
    TOURNAMENT_RUNNING,
    TOURNAMENT_PAUSED,
    TOURNAMENT_ENDED,
    TOURNAMENT_CANCELED,
    TOURNAMENT_PERIODS,
};
struct Tournament {  // times are in seconds since 2001
    u32 id;
    u32 isForGuilds;
    TextId name;
    TextId description;  // takes three parameters; TEXT_NONE: none
    u32 startTime;
    u32 endTime;
    u32 registrationEnd;
    u32 roundCount;
    u32 roundKind;     // ConstTournamentFormatRound
    u32 currentRound;  // 0: not started
    u32 instanceCount;
    u32 minPartySize, maxPartySize;
    u32 prize;      // 0: none
    u32 ticketFee;  // in tickets
    u32 ticketKind;
    u32 period;  // TournamentPeriod
};
struct TournamentScore {
    u32 won, lost, drawn;
    u32 byes;
    u32 points, rating;
    bool operator==(const TournamentScore &) const = default;
};
struct TournamentParty {
    std::u16string name;
    std::u16string tag;
    i32 opponent;                 // index in the instance; -1: none
    TournamentScore finalScore;   // of the complete tournament
    TournamentScore roundsScore;  // only rounds in which all parties play
    u32 seed;                     // 0: none
    bool isActive;                // not eliminated
    u32 rank;                     // 0: none yet
    u32 status;
    bool operator==(const TournamentParty &) const = default;
};

std::vector<u32> MissionCliGetTournaments();  // sorted by id
// Null: unknown. Tournaments and parties are valid until the next event.
const Tournament * MissionCliGetTournament(u32 tournament);
u32 MissionCliTournamentGetOwnInstance(u32 tournament);  // the instance of the player's party; 0: none
u32 MissionCliGetTournamentPartyCount(u32 tournament, u32 instance);
const TournamentParty * MissionCliGetTournamentParty(u32 tournament, u32 instance, u32 index);
// Sends at most one request every two seconds.
void MissionCliRequestTournamentInstance(u32 tournament, u32 instance);

// --- events ---

struct TournamentOpened {
    u32 agent, tournament;
};
struct TournamentChanged {};
struct TournamentPartiesReady {
    u32 tournament, instance;
};
