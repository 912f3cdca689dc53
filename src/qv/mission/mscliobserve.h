// mscliobserve.h - observer mode: matches of other players, and how to watch them.
//
// The server sends the list of matches on request; it is requested again after 15 seconds at the earliest.
#pragma once
#include "engine/text/text.h"
#include "qv/guild/gldcli.h"

struct ObserveTeam {
    u32 color;  // 0: none
    bool hasTabard;
    GuildTabard tabard;
    CodedChar name[64];
};
struct ObserveGame {
    u32 key;
    u32 map;
    u32 elapsedMinutes;  // duration when the list was sent
    u32 type;
    u32 event;  // ConstObserveGetEventText; 0: none
    u32 teamCount;
    ObserveTeam teams[2];
};

bool MissionCliObserveRequestList();  // ObserveListChanged follows
u32 MissionCliObserveGetCount();
const ObserveGame * MissionCliObserveGetByIndex(u32 index);
const ObserveGame * MissionCliObserveFind(u32 key);  // null: the match has ended
bool MissionCliObserveGame(u32 key);  // travels to the match; ObserveAnswered reports a refusal

// --- while observing ---
bool CharCliSetObserveFollow(bool follows);  // whether the server chooses what the observer sees
void CharCliObserverUpdateTeams();           // sorts the teams by distance: ObserveTeamsChanged

// --- events ---

struct ObserveAnswered {
    u32 error;
};
struct ObserveTeamsChanged {
    u32 count;
    const u32 * teams;
};
struct ObserveListChanged {};
