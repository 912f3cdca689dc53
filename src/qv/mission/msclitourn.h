// msclitourn.h - tournaments: when they are, who takes part, and how they stand.
//
// A tournament is played in several instances at the same time, numbered from 1. Its parties are asked for, an instance at
// a time, and arrive later (TournamentPartiesReady, if anything has changed).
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
struct Tournament {  // times: seconds since 2001
    u32 id;
    u32 isForGuilds;
    TextId name;
    TextId description;  // with three parameters; TEXT_NONE: it has none
    u32 startTime;
    u32 endTime;
    u32 registrationEnd;
    u32 roundCount;
    u32 roundKind;  // ConstTournamentFormatRound
    u32 round;      // 0: before the first
    u32 instanceCount;
    u32 minPartySize, maxPartySize;
    u32 prize;  // 0: none
    u32 fee;    // tickets
    u32 ticket;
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
    i32 opponent;            // its index in the instance; -1: none
    TournamentScore final;   // of the whole tournament,
    TournamentScore rounds;  // and of those rounds in which all play
    u32 seed;                // 0: none
    bool isActive;           // it has not lost for good
    u32 rank;                // 0: none yet
    u32 status;
    bool operator==(const TournamentParty &) const = default;
};

std::vector<u32> MissionCliGetTournaments();  // by their ids
// Null: there is none; until the next event, as parties.
const Tournament * MissionCliGetTournament(u32 tournament);
u32 MissionCliTournamentGetOwnInstance(u32 tournament);  // in which the player's party is; 0: none
u32 MissionCliGetTournamentPartyCount(u32 tournament, u32 instance);
const TournamentParty * MissionCliGetTournamentParty(u32 tournament, u32 instance, u32 index);
void MissionCliRequestTournamentInstance(u32 tournament, u32 instance);  // every two seconds at most

// --- Events

struct TournamentOpened {
    u32 agent, tournament;
};
struct TournamentChanged {};
struct TournamentPartiesReady {
    u32 tournament, instance;
};
