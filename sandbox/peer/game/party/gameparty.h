// gameparty.h - the parties of an instance.
#pragma once
#include "qv/party/pycli.h"
#include "sandbox/peer/game/chat/gamefriends.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <cmath>

// Players who travel together. Exists until they part, also while some of them are offline: see the table in
// gamepartytravel.cpp.
struct GamePartyGroup {
    enum Presence : u8 {
        PRESENT,       // in the group's instance
        DISCONNECTED,  // was there last, and may return
        FOLLOWING,     // the group has left for another instance, and this member will follow
        ELSEWHERE,     // plays somewhere else
    };
    struct Member {
        std::u16string name;  // of the character
        bool isBot = false;
        Presence presence = PRESENT;
        u64 leftTime = 0;   // when the member was last with the group
        u32 partySize = 0;  // at that time
    };
    GameInstanceKey instanceKey;  // where the group is, or is going
    u32 arrivalPortalMap = 0;     // for members who arrive later
    u32 travelId = 0;             // of the journey there; 0: the group was formed there
    u32 mode = 0;                 // PARTY_IS_HARD_MODE or 0
    std::u16string teamName;      // GameGetTeamName of the party that travelled there
    std::vector<Member> members;  // the first present member leads
};
struct GameParty {
    struct Henchman {
        u32 henchmanId;
        u32 agentId;
    };
    struct Flag {  // set by the leader for all companions; infinite: no flag
        Coord2f point = {INFINITY, INFINITY};
        u32 plane = 0;
    };
    u32 id = 0;
    GameInstance * instance = nullptr;
    std::shared_ptr<GamePartyGroup> partyGroup;
    std::vector<GamePlayer *> players;  // also those who are loading the map; the first one leads
    std::vector<Henchman> henchmen;
    std::vector<PartyHero> heroes;
    std::vector<u32> teamAgents;
    u32 state = 0;  // PartyState
    Flag flag;
    u32 tournamentStartMs = 0;       // 0: not registered for a tournament
    std::u16string challengedParty;  // its leader or guild; empty: none

    // All who move along when the party joins another; includes heroes who have not arrived yet.
    u32 CountPlayersAndHeroes() const;
    u32 Size() const { return CountPlayersAndHeroes() + static_cast<u32>(henchmen.size()); }
};
struct GamePartyMember {
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    GameParty * party = nullptr;
    u32 flags = 0;  // PARTY_PLAYER_...
    // The client has received the party, or all parties if it observes, and gets updates.
    bool isSubscribed = false;
    u32 calledTargetId = 0;  // an agent that the player has called as a target
    u32 enteredMs = 0;
};
GameParty * GameGetParty(const GamePlayer & player);  // null for observers
GameParty * GameFindParty(GameInstance & instance, u32 id);
bool GamePartyIsFull(const GameParty & party, const GameInstance & instance, u32 addedCount = 1);
// By removing henchmen; returns false if there is still no room.
bool GamePartyTryMakeRoom(GameParty & party, u32 addedCount);

template <class Record>
void GameSendToParty(const GameParty & party, const Record & record) {
    for (GamePlayer * player : party.players)
        if (player->states.Get<GamePartyMember>().isSubscribed) player->Send(record);
}
// Whether the speaker's team chat reaches the other player: the party; in matches the whole team, and observers. What
// observers write only reaches other observers.
bool GameCanReadTeamMessages(const GamePlayer & speaker, const GamePlayer & other);
enum GameTeamRecipients : u32 {
    GAME_COMPLETE_TEAM,
    GAME_REST_OF_TEAM,  // without the speaker
};
template <class Record>
void GameSendToTeam(const GamePlayer & speaker, const Record & record,
                    GameTeamRecipients recipients = GAME_COMPLETE_TEAM) {
    for (GamePlayer * other : speaker.instance->players)
        if (other->hasLoadedMap && (recipients == GAME_COMPLETE_TEAM || other != &speaker) &&
            GameCanReadTeamMessages(speaker, *other) && !GameIsIgnored(*other, speaker))
            other->Send(record);
}
void GamePartySetState(GameParty & party, u32 state);

void GamePartyAddHero(GamePlayer & player, u32 heroId, u32 agentId, u32 level);
void GamePartyRemoveHero(GamePlayer & player, u32 agentId);
void GamePartyAddTeamAgent(GamePlayer & player, u32 agentId);  // pets and minions
void GamePartyRemoveTeamAgent(GamePlayer & player, u32 agentId);

void GamePartyCallTarget(GamePlayer & player, u32 agentId);  // asks the party to attack this agent
// Announces a skill in the team chat. target: an ally, the player, or null.
void GamePartyCallSkill(GamePlayer & player, u32 skill, const GameAgent * target);
void GamePartyShowOnCompass(GamePlayer & player, u32 agentId);  // gameexploration.cpp
void GameLevelUpHenchmen(GamePlayer & player);  // call it when the player has reached a new level

void GameShowPartyError(GamePlayer & player, const char16_t * text);  // in the middle of the screen
enum GameTravelReason : u32 {
    GAME_TRAVEL_BY_CHOICE,
    GAME_MISSION_OVER,  // players who are still loading the mission enter it first, for their reward
};
void GamePartyTravel(GameParty & party, const TravelRequest & target, u32 arrivalPortalMap = 0,
                     GameTravelReason reason = GAME_TRAVEL_BY_CHOICE);
// Returns the group that has travelled on without the character in the last ten minutes, or null.
const GamePartyGroup * GameFindDepartedGroup(PeerGame & game, const GameCharacter & character);
u32 GameGetLastTravelId(PeerGame & game);  // GamePartyGroup::travelId of the latest journey
// Returns the group whose later journey the character has made or will make, or null.
const GamePartyGroup * GameFindLaterGroup(PeerGame & game, const GameCharacter & character, u32 travelId);
// Returns a party on its way here, of which nobody has arrived yet, or null.
const GamePartyGroup * GameFindTravellingGroup(GameInstance & instance);
// Whether a party member may still travel there, also if the others have left and the instance no longer exists.
bool GameIsMemberExpected(PeerGame & game, u32 map, u32 district);
// The characters who are still loading the party's instance, or have lost the connection there and may return. Excludes
// those who have left it to observe a match.
std::vector<GameCharacter *> GameFindAbsentCharacters(const GameParty & party);
// Whether two parties have arrived for a match, even if one has lost the connection.
bool GameHasTwoTeams(GameInstance & instance);
// Whether the character's party is in this instance.
bool GameHasPartyWithMember(GameInstance & instance, const std::u16string & name);
void GamePartyMerge(const GameParty & oldParty, GameParty & newParty);
void GamePartyLeave(GamePlayer & player);  // permanently; players who lose their connection stay members
// Call it when the player logs out or loses the connection. In matches, it also notifies opponents and observers.
void GamePartyAnnounceAbsence(const GamePlayer & player);
// If the party is too large, returns false and informs its leader.
bool GameCheckMatchPartySize(GameParty & party);
// True when all members of all parties have arrived, or one has waited long enough. Missions and matches start then.
bool GameIsPartyReadyToStart(GameInstance & instance);
// Sends a reminder to members who are not ready. Returns an explanation for the leader; empty if everyone is ready.
std::u16string GameRemindUnreadyPlayers(const GameParty & party);

std::vector<u32> GameGetAvailableHenchmen(GameInstance & instance);  // returns their agents
// Bots that invite lone players. Returns the name in its usual spelling, or an empty string.
std::u16string GameFindStrangerName(const std::u16string & name);

// --- party search (gamepartysearch.cpp)
// Call it when the party has changed, or no longer exists.
void GameUpdateListing(GameInstance & instance, u32 partyId);
void GameRemoveListing(GameInstance & instance, u32 listingId);  // with all its requests
void GameSendOwnListing(GamePlayer & player);                    // with all its requests
void GameSendBattles(GamePlayer & player);
// Of a bot's listing; empty if there is none.
std::u16string GameFindListingLeaderName(const std::u16string & name);
