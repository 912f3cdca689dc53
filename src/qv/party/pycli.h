// pycli.h - parties: the player's own, and those that have invited it, are invited by it, or are observed. Their
// members, and the leaders' decisions.
//
// Party 0 always means the player's own. The first player of a party is its leader. Requests only notify the server;
// it answers with an event, or a refusal (PartyRefused, FormationRefused).
#pragma once
#include "engine/text/text.h"
#include "net/const/loginmsg.h"
#include "qv/state/topictypes.h"

constexpr u32 OWN_PARTY = 0;

constexpr u32 PARTY_PLAYER_PRESENT = 0x1;  // in this instance
constexpr u32 PARTY_PLAYER_READY = 0x2;
struct PartyPlayer {
    PlayerId player;
    u32 flags;
    u32 calledTarget;  // the agent that the player has called as a target; 0: none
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
    u32 heroId;
    u32 level;
};
struct PartySlot {
    bool isPlayer;
    u32 id;  // a PlayerId or an agent
};

// The missions that the leader can choose from, and the possible opponents; at least one of each.
struct MissionOpponent {
    u32 opponentId;
    TextId name;
    TextId description;
};
struct MissionChoice {
    u32 missionCount;
    const u32 * missions;
    u32 opponentCount;
    const MissionOpponent * opponents;
};

enum PartyRefusal : u32 {  // the message text has the details
    PARTY_REFUSED = 1,
    PARTY_REFUSED_LISTING = 62,      // in the party search
    PARTY_REFUSED_DESCRIPTION = 72,  // because of its description
};
constexpr u32 FORMATION_ERROR = 8;

// --- the player's own party ---

u32 PartyCliGetPartyId();  // 0: none
bool PartyCliIsLeader();
bool PartyCliIsLocked();            // waiting for its mission
bool PartyCliIsMembershipLocked();  // no players can join or leave
bool PartyCliIsRedirectPending();   // can follow others to another map
bool PartyCliGetModeFlag();
bool PartyCliHasState();         // an activity of the party is pending on the server
bool PartyCliIsObservedParty();  // in observer mode, when the parties of the match are known
u32 PartyCliGetCalledTarget();   // the target that was called last; 0: none
PlayerId PartyCliGetCaller();    // 0: none

// --- members of any party ---

u32 PartyCliGetPlayerCount(u32 partyId = 0);
const PartyPlayer * PartyCliGetPlayer(u32 partyId, u32 index);  // null: no more
bool PartyCliGetPlayerFlag(u32 partyId, PlayerId player);       // true: ready
u32 PartyCliGetHenchmanCount(u32 partyId = 0);
const PartyHenchman * PartyCliGetHenchman(u32 partyId, u32 index);
u32 PartyCliGetHeroCount(u32 partyId = 0);
const PartyHero * PartyCliGetHero(u32 partyId, u32 index);
u32 PartyCliGetTeamAgentCount(u32 partyId = 0);  // pets and minions
u32 PartyCliGetTeamAgent(u32 partyId, u32 index);
u32 PartyCliGetExtraCount(u32 partyId = 0);  // members that the server sends no details of
bool PartyCliGetSlot(u32 partyId, u32 index, PartySlot * slot);
bool PartyCliFindPlayer(u32 partyId, PlayerId player, u32 * index);  // index may be null
bool PartyCliFindHenchman(u32 partyId, u32 agent, u32 * index);
bool PartyCliFindHero(u32 partyId, u32 agent, u32 * index);
bool PartyCliFindSlotOfAgent(u32 agent, u32 * slot);
bool PartyCliFindSlotOfPlayer(PlayerId player, u32 * slot);

// --- invitations; both functions return an array of party ids ---

const u32 * PartyCliGetInvitesIn(u32 * count);
const u32 * PartyCliGetInvitesOut(u32 * count);
bool PartyCliIsPlayerInvited(PlayerId player);  // by an invitation to the player's party

// --- requests. They return false if nothing was sent, for example if only the leader may do it ---

constexpr i32 PARTY_TIMEOUT_MS = 30000;  // for the answer to a travel request; then another one is possible

bool PartyCliLock();
bool PartyCliUnlock();
bool PartyCliRequestParty();  // asks the server for allies or opponents
bool PartyCliSetMode(bool isOn);
bool PartyCliAcceptInvite(u32 partyId);
bool PartyCliCancelInvite(u32 partyId);
bool PartyCliDeclineInvite(u32 partyId);
bool PartyCliInviteAgent(u32 agent);
bool PartyCliInvitePlayer(PlayerId player);
bool PartyCliInviteByName(const char16_t * name);
bool PartyCliLeave();
bool PartyCliSendStateRequest();                // starts the mission
bool PartyCliEnterMap(bool needsConfirmation);  // true: the server may first ask whether to go anyway
bool PartyCliEnterMission(u32 mission, u32 foe);
bool PartyCliFollowRedirect();  // only once per offer
bool PartyCliKickHenchman(u32 agent);
bool PartyCliKickPlayer(PlayerId player);
bool PartyCliSetReady(bool isReady);

// --- travel of the whole party ---
bool PartyTravelToMap(u32 map, i32 territory, u32 district, u32 language, u32 flags);
bool PartyTravelByKey(const NetKey & key, u32 flags);
bool PartyTravelBack(u32 flags);

// --- events. Party 0 is the player's own ---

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
    u32 isHardMode;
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
struct PartyPlayerReady {  // ready, or not ready any more
    u32 party;
    const PartyPlayer * player;
};
struct PartyMembersLocked {
    bool isLocked;
};
struct ObservedPartiesReady {};
struct RedirectNotice {  // text null: the notice has ended
    const CodedChar * text;
    bool hasCancelButton;
    u32 seconds;
};
struct MissionsOffered {  // missions that can be entered
    const MissionChoice * missions;
};
struct RedirectChanged {};    // an offer was made or withdrawn
struct PartyWaitingChanged {  // true: the window is hidden while the server works
    bool isWaiting;
};
struct PartyInviteRemoved {  // kind: 0 and 2 received, 1 and 3 sent
    u32 party, kind;
};
struct PartyExtraCountChanged {
    u32 party;
};
struct FormationRefused {  // reason FORMATION_ERROR: final; else the text asks whether to go anyway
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
