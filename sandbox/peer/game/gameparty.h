// gameparty.h - the parties of an instance, for the topics that put somebody into them.
#pragma once
#include "qv/party/pycli.h"
#include "sandbox/peer/game/gamepeople.h"
#include <cmath>

// Who belongs together, in a land or on the way to one. pycli.cpp says what becomes of each.
struct GamePartyGroup {
    enum Where : u8 {
        HERE,          // where they are
        DISCONNECTED,  // he was with them last, and may come back there
        CALLED,        // they have gone on, and he comes after them
        ELSEWHERE,     // he has gone his own way
    };
    struct Member {
        std::u16string name;  // of his character
        bool isBot = false;
        Where where = HERE;
        u64 left = 0;   // when he was with them last
        u32 count = 0;  // so many they were then
    };
    GameInstanceKey place;        // where they are, or are going
    u32 gate = 0;                 // GamePlayer::gate of who comes after them
    u32 call = 0;                 // the number of their journey there; 0: they have come together there
    u32 mode = 0;                 // PARTY_IS_HARD_MODE, if they have chosen it
    std::vector<Member> members;  // who stands before others leads them
};
struct GameParty {
    struct Henchman {
        u32 kind;  // a row of the henchmen
        u32 agent;
    };
    struct Flag {  // where its leader wants all to stand; an infinite point: nowhere
        Coord2f point = {INFINITY, INFINITY};
        u32 plane = 0;
    };
    u32 id = 0;
    GameInstance * instance = nullptr;
    std::shared_ptr<GamePartyGroup> partyGroup;
    std::vector<GamePlayer *> players;  // who is here, or loads: the first leads, the last ends it
    std::vector<Henchman> henchmen;
    std::vector<PartyHero> heroes;
    std::vector<u32> teamAgents;
    u32 state = 0;  // PartyState
    Flag flag;
    u32 contestMs = 0;  // when the tournament begins that it is registered for; 0: it is for none

    u32 Movers() const;  // who come along when it joins another one; also heroes who are still on the way
    u32 Size() const { return Movers() + static_cast<u32>(henchmen.size()); }
};
struct GameMember {  // what a player is in his party
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    GameParty * party = nullptr;
    u32 flags = 0;        // PARTY_PLAYER_...
    bool isTold = false;  // his client knows his party, or all that he watches, and hears of changes
    u32 called = 0;       // an agent whom the others shall attack
    u32 enteredMs = 0;
    bool wasInvited = false;  // by strangers, since he came
};
GameParty * GameGetParty(const GamePlayer & player);  // null: he only watches
GameParty * GameFindParty(GameInstance & instance, u32 id);
bool GamePartyIsFull(const GameParty & party, const GameInstance & instance, u32 more = 1);
bool GamePartyMakeRoom(GameParty & party, u32 more);  // in place of henchmen; false: even so there is none

template <class Record>
void GameSendParty(const GameParty & party, const Record & record) {
    for (GamePlayer * player : party.players)
        if (player->states.Get<GameMember>().isTold) player->Send(record);
}
// Who hears what one says to his team: his party; in a match his whole side, and whoever
// watches. Those who watch are among themselves.
bool GameIsOneTeam(const GamePlayer & speaker, const GamePlayer & other);
template <class Record>
void GameSendTeam(const GamePlayer & speaker, const Record & record, bool alsoHim = true) {
    for (GamePlayer * other : speaker.instance->players)
        if (other->hasLoadedMap && (alsoHim || other != &speaker) && GameIsOneTeam(speaker, *other) &&
            !GameIsIgnored(*other, speaker))
            other->Send(record);
}
void GamePartySetState(GameParty & party, u32 state);

void GamePartyAddHero(GamePlayer & player, u32 hero, u32 agent, u32 level);
void GamePartyRemoveHero(GamePlayer & player, u32 agent);
void GamePartyAddTeamAgent(GamePlayer & player, u32 agent);  // a pet or a minion
void GamePartyRemoveTeamAgent(GamePlayer & player, u32 agent);

void GamePartyCall(GamePlayer & player, u32 agent);  // the others shall attack it
// What he uses, for a friend, for himself or for nobody (null): the others need not do the same.
void GamePartyCallSkill(GamePlayer & player, u32 skill, const GameAgent * target);
void GamePartyShowOnCompass(GamePlayer & player,
                            u32 agent);      // where it is: on their compasses (chclimap.cpp)
void GameHenchmenGrow(GamePlayer & player);  // he has reached another level

void GameRefuse(GamePlayer & player, const char16_t * text);  // in the middle of his screen
// All of them. isOver: the match or the mission; who is still on the way there comes first, and has his part in it.
void GamePartyTravel(GameParty & party, const TravelRequest & target, u32 gate = 0, bool isOver = false);
// With whom he belongs, if they have gone on without him in the last ten minutes; else null.
const GamePartyGroup * GameFindDepartedGroup(PeerGame & game, const GameCharacter & character);
u32 GameGetLastTravelId(PeerGame & game);  // GamePartyGroup::call of whoever has set out last
bool GameIsPartyHere(GameInstance & instance, const std::u16string & name);  // somebody of that character's
void GamePartyMerge(const GameParty & from, GameParty & to);
void GamePartyLeave(GamePlayer & player);  // for good: whose line breaks comes back to them
// Those who go somewhere together see it begin together, unless somebody takes very long.
bool GameHaveAllCome(GameInstance & instance);
// Why not all can go yet; empty: they can. Who is asked reads it: he would see only that they wait for their leader.
std::u16string GameAskWhoIsNotReady(const GameParty & party);

std::vector<u32> GameGetAvailableHenchmen(GameInstance & instance);  // their agents
// Of the two in each town who invite whoever is alone, though nobody plays them; empty: none.
std::u16string GameFindStranger(const std::u16string & name);

// These stand in pyclisearch.cpp.
void GameListingRefresh(GameInstance & instance, u32 party);  // it has changed, or gone
void GameListingEnd(GameInstance & instance, u32 party);      // with whom it asks, and who asks it
void GameSendOwnListing(GamePlayer & player);                 // his party's, and who asks whom
void GameSendBattles(GamePlayer & player);
std::u16string GameFindLeader(const std::u16string & name);  // of a party that nobody plays; empty: none
