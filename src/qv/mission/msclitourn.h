// msclitourn.h - tournaments: when they are, who takes part, and how they stand.
#pragma once
#include "engine/text/text.h"
#include "qv/state/gameevents.h"

struct Tournament {
    u32    id;
    u32    type;  // 1: in guild halls
    TextId name;
    TextId description;
    u32    start;  // these three in seconds since 2001
    u32    month;  // whose maps are fought on
    u32    end;
    u32    rounds;
    u32    roundKind;  // ConstTournamentFormatRound
    u32    round;      // 0 before the first
    u32    instances;
    u32    partySizeLeast;
    u32    partySizeMost;
    u32    prize;
    u32    fee;     // in tickets
    u32    ticket;  // ConstTournamentGetTicketName
    u32    period;
};
constexpr u32 TOURNAMENT_PERIODS = 6;

// TournamentChanged tells that there are others, or that one has changed.
u32                MissionCliGetTournamentCount();
const Tournament * MissionCliGetTournament(u32 tournament);  // null: there is no such
const Tournament * MissionCliTournamentNext(u32 * cursor);   // from a cursor of 0; null ends it
