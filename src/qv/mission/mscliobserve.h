// mscliobserve.h - matches of others, and watching them.
//
// The server lists what can be watched, when it is asked; for a quarter of a minute its last answer is good enough.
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
    u32 minutes;  // it had run when it was listed
    u32 type;
    u32 event;  // ConstObserveGetEventText; 0: none
    u32 teamCount;
    ObserveTeam teams[2];
};

bool MissionCliObserveRequestList();  // answered by ObserveListChanged
u32 MissionCliObserveGetCount();
const ObserveGame * MissionCliObserveGetByIndex(u32 index);
const ObserveGame * MissionCliObserveFind(u32 key);  // null: it is over
bool MissionCliObserveGame(u32 key);                 // travels there; a refusal is ObserveAnswered

// While he watches.
bool CharCliSetObserveFollow(bool follows);  // the server chooses what he sees
void CharCliObserverUpdateTeams();           // which are near what he sees: ObserveTeamsChanged

// --- Events

struct ObserveAnswered {
    u32 error;
};
struct ObserveTeamsChanged {
    u32 count;
    const u32 * teams;
};
struct ObserveListChanged {};
