// pycli.h - parties: the player's own, which is number 0 wherever a party is asked for, and those that invite it, are
// invited, or are watched. Who is in them, and what their leaders decide.
//
// The first player of a party leads it. A party that asks the player's to join, and one that he has asked, is known by
// its own number. Requests tell the server, and change nothing here: the answer is an event, or a refusal
// (PartyRefused, FormationRefused).
#pragma once
#include "engine/text/text.h"
#include "net/const/loginmsg.h"
#include "qv/state/topictypes.h"

constexpr u32 PARTY_PLAYER_PRESENT = 0x1;  // in this instance
constexpr u32 PARTY_PLAYER_READY = 0x2;
struct PartyPlayer {
    PlayerId player;
    u32 flags;
    u32 called;  // the agent that he wants the others to attack
};
struct PartyHenchman {
    u32 agent;
    char16_t name[20];
    u32 profession;
    u32 level;
};
struct PartyHero {
    u32 agent;
    PlayerId owner;
    u32 hero;
    u32 level;
};
struct PartySlot {
    bool isPlayer;
    u32 id;  // a player or an agent
};

// Missions that the leader can choose from, and whom to fight there; both have one at least.
struct MissionFoe {
    u32 value;
    TextId name;
    TextId description;
};
struct MissionChoice {
    u32 missionCount;
    const u32 * missions;
    u32 foeCount;
    const MissionFoe * foes;
};

enum PartyRefusal : u32 {  // its text says why
    PARTY_REFUSED = 1,
    PARTY_REFUSED_LISTING = 62,      // among those that look for others,
    PARTY_REFUSED_DESCRIPTION = 72,  // or with these words
};
constexpr u32 FORMATION_ERROR = 8;

// --- the player's own

u32 PartyCliGetPartyId();  // 0: none
bool PartyCliIsLeader();
bool PartyCliIsLocked();            // it waits for its mission
bool PartyCliIsMembershipLocked();  // nobody comes or goes any more
bool PartyCliIsRedirectPending();   // it can follow others to another place
bool PartyCliGetModeFlag();
bool PartyCliHasState();         // the server has begun something with it
bool PartyCliIsObservedParty();  // ... those of the match that he watches are known
u32 PartyCliGetCalledTarget();   // the last one; 0: none, here and below
PlayerId PartyCliGetCaller();    // the player who called it

// --- any party's members

u32 PartyCliGetPlayerCount(u32 party = 0);
const PartyPlayer * PartyCliGetPlayer(u32 party, u32 index);  // null: no more, as with the others
bool PartyCliGetPlayerFlag(u32 party, PlayerId player);       // he is ready
u32 PartyCliGetHenchmanCount(u32 party = 0);
const PartyHenchman * PartyCliGetHenchman(u32 party, u32 index);
u32 PartyCliGetHeroCount(u32 party = 0);
const PartyHero * PartyCliGetHero(u32 party, u32 index);
u32 PartyCliGetTeamAgentCount(u32 party = 0);  // pets and minions
u32 PartyCliGetTeamAgent(u32 party, u32 index);
u32 PartyCliGetExtraCount(u32 party = 0);  // of whom no more is known
bool PartyCliGetSlot(u32 party, u32 index, PartySlot * slot);
bool PartyCliFindPlayer(u32 party, PlayerId player, u32 * index);  // index may be null, here and below
bool PartyCliFindHenchman(u32 party, u32 agent, u32 * index);
bool PartyCliFindHero(u32 party, u32 agent, u32 * index);
bool PartyCliFindSlotOfAgent(u32 agent, u32 * slot);
bool PartyCliFindSlotOfPlayer(PlayerId player, u32 * slot);

// --- invitations, by parties

const u32 * PartyCliGetInvitesIn(u32 * count);
const u32 * PartyCliGetInvitesOut(u32 * count);
bool PartyCliIsPlayerInvited(PlayerId player);  // with his party

// --- requests. False: nothing was sent. What only the leader may do, others cannot ask for.

constexpr i32 PARTY_TIMEOUT_MS = 30000;  // for the answer to who wants to go: then one may ask again

bool PartyCliLock();
bool PartyCliUnlock();
bool PartyCliRequestParty();  // for others to play with or against
bool PartyCliSetMode(bool isOn);
bool PartyCliAcceptInvite(u32 party);
bool PartyCliCancelInvite(u32 party);
bool PartyCliDeclineInvite(u32 party);
bool PartyCliInviteAgent(u32 agent);
bool PartyCliInvitePlayer(PlayerId player);
bool PartyCliInviteByName(const char16_t * name);
bool PartyCliLeave();
bool PartyCliSendStateRequest();        // begins the mission
bool PartyCliEnterMap(bool asksFirst);  // asksFirst: the server may still refuse for a reason to be overruled
bool PartyCliEnterMission(u32 mission, u32 foe);
bool PartyCliFollowRedirect();  // once
bool PartyCliKickHenchman(u32 agent);
bool PartyCliKickPlayer(PlayerId player);
bool PartyCliSetReady(bool isReady);

// Travel of all of them.
bool PartyTravelToMap(u32 map, i32 territory, u32 data, u32 value, u32 flags);
bool PartyTravelByKey(const NetKey & key, u32 flags);
bool PartyTravelBack(u32 flags);

// --- Events
//
// Party 0 is the player's own.

struct OwnPartyChanged {
    u32 party;
    PlayerId leader;
};
struct CalledTargetChanged {
    PlayerId player;
    u32 target;
};
struct PartyLocked {
    bool isLocked;
};
struct PartyRefused {
    u32 code;  // PartyRefusal
    const CodedChar * text;
};
struct PartyModeChanged {
    u32 mode;
};
struct HenchmanAdded {
    u32 party;
    const PartyHenchman * henchman;
};
struct HenchmanRemoved {
    u32 party, agent;
};
struct HenchmenCleared {
    u32 party;
};
struct PartyHeroAdded {
    u32 party;
    const PartyHero * hero;
};
struct PartyHeroRemoved {
    u32 party, agent;
    PlayerId owner;
    u32 hero;
};
struct PartyInvited {
    u32 party;
};
struct PartyInviteSent {
    u32 party;
};
struct PartyLeaderChanged {};
struct PartyPlayerAdded {
    u32 party;
    const PartyPlayer * player;
};
struct PartyPlayerPresent {
    u32 party;
    const PartyPlayer * player;
};
struct PartyPlayerAbsent {
    u32 party;
    const PartyPlayer * player;
};
struct PartyPlayerRemoved {
    u32 party;
    PlayerId player;
};
struct PartyPlayerReady {  // or no longer
    u32 party;
    const PartyPlayer * player;
};
struct PartyMembersLocked {
    bool isLocked;
};
struct ObservedPartiesReady {};
struct RedirectNotice {  // no text: over
    const CodedChar * text;
    bool hasStart;
    u32 seconds;
};
struct MissionsOffered {  // to enter
    const MissionChoice * missions;
};
struct RedirectChanged {};    // it is offered, or no more
struct PartyWaitingChanged {  // for the server: its window hides
    bool isWaiting;
};
struct PartyInviteRemoved {  // 0 and 2 came in, 1 and 3 went out
    u32 party, kind;
};
struct PartyExtraCountChanged {
    u32 party;
};
struct FormationRefused {  // reason FORMATION_ERROR: else the text asks whether they go all the same
    u32 code, reason;
    const CodedChar * text;
};
struct TeamAgentAdded {
    u32 party, agent;
};
struct TeamAgentRemoved {
    u32 party, agent;
};
struct PartyMessage {
    const CodedChar * text;
};
