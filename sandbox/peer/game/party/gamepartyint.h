// gamepartyint.h - what the files about parties share: gameparty.cpp (members), gamepartytravel.cpp (groups, arrival and
// travel), gamepartyinvites.cpp and gamehenchmen.cpp.
#pragma once
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <algorithm>
#include <list>
#include <set>
#include <span>

// --- characters that live in a town

struct GameLocalCharacter {
    u32 mapFile = 0;
    const char16_t * name = nullptr;
    Profession profession = PROFESSION_NONE;
    u32 sex = 0, face = 0, hair = 0, hairColor = 0;

    u32 MakeAppearance() const {
        return CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession) |
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, sex) |
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, face) |
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, hair) |
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, hairColor);
    }
};
// Returns the rows of the map's own characters, or of those in Hollow Quay if it has none.
std::vector<u32> GameFindLocalCharacters(const GameInstance & instance,
                                         std::span<const GameLocalCharacter> characters);
constexpr bool GameHasCountPerTown(std::span<const GameLocalCharacter> characters, u32 count) {
    return std::ranges::all_of(characters, [=](const GameLocalCharacter & character) {
        return std::ranges::count(characters, character.mapFile, &GameLocalCharacter::mapFile) == count;
    });
}

// --- state

constexpr u32 STRANGER_COUNT = 2;
struct GamePartyRegistry {
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    std::map<u32, GameParty> parties;
    std::set<std::pair<u32, u32>> invites;  // ids of the inviting and the invited party
    u32 lastPartyId = 0;
    std::map<std::u16string, u32> teams;  // of a match, by character; also of those who may return
    u32 firstTravelId = 0;                // of a match: the journey of GAME_TEAM_PLAYERS
    GameBot strangers[STRANGER_COUNT];
};
GamePartyRegistry & GameGetPartyRegistry(GameInstance & instance);
GamePartyMember & GameGetPartyMember(GamePlayer & player);

struct GamePartyGroups {  // of the whole game, because players of a group may be in different instances
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    std::list<std::shared_ptr<GamePartyGroup>> groups;  // newest first
    u32 lastTravelId = 0;
    std::set<std::u16string> charactersInvitedByStrangers;  // names
};
GamePartyGroups & GameGetPartyGroups(PeerGame & game);

// --- members

GameParty & GameCreateParty(GameInstance & instance, std::shared_ptr<GamePartyGroup> group = nullptr);
GameParty * GameFindPartyByGroup(GameInstance & instance, const GamePartyGroup & group);
GameParty * GameFindLedParty(GamePlayer & player);  // null if somebody else leads
void GameRemoveParty(GameParty & party);            // when the last player has left; members may still return
u32 GameGetMaxPartySize(const GameInstance & instance);
u32 GameCountWaitingHeroes(const GamePlayer & player);  // they arrive when the client has loaded the map
void GamePartyAddPlayer(GameParty & party, GamePlayer & player);
// Returns the player's heroes, pets and minions, who leave the party, too.
GameParty GamePartyRemovePlayer(GameParty & party, GamePlayer & player);
void GamePartyRemoveBotsWithLeader(const GameParty & party, const GamePlayer & leavingPlayer);
void GameMoveToParty(GamePlayer & player, GameParty & newParty);
void GameOnPartyChanged(GameInstance & instance, const GameParty & party);  // call it after each change

// --- messages

// Sends to all clients that know the members: the party, parties with an invitation between them, and observers.
template <class Record>
void GameSendToPartyAndWatchers(const GameParty & party, const Record & record) {
    GameInstance & instance = *party.instance;
    GameSendToParty(party, record);
    for (const auto & [fromId, toId] : GameGetPartyRegistry(instance).invites)
        if (fromId == party.id || toId == party.id)
            if (const GameParty * const other = GameFindParty(instance, fromId == party.id ? toId : fromId))
                GameSendToParty(*other, record);
    for (GamePlayer * player : instance.players)
        if (player->isObserver && GameGetPartyMember(*player).isSubscribed) player->Send(record);
}
PartyPlayerMsg GameMakePartyMemberMsg(const GameParty & party, GamePlayer & player);
PartyHenchmanMsg GameMakePartyMemberMsg(const GameParty & party, const GameParty::Henchman & henchman);
PartyHeroMsg GameMakePartyMemberMsg(const GameParty & party, const PartyHero & hero);
void GameSendPartyMembers(GamePlayer & receiver, const GameParty & party);
void GameSendOwnParty(GamePlayer & player);  // after the player has arrived or changed the party
void GameSayToTeam(GamePlayer & player, const char16_t * text);

// --- groups and travel (gamepartytravel.cpp)

bool GamePartyCanReturn(const GamePartyGroup::Member & member);
std::vector<GamePartyGroup::Member>::iterator GamePartyFindMember(GamePartyGroup & group,
                                                                  const GameCharacter & character);
std::shared_ptr<GamePartyGroup> GameCreatePartyGroup(const GamePartyGroup & group);
void GameRemoveFromPartyGroup(GamePartyGroup & group, const GameCharacter & character);
void GamePartyTravelToMap(GameParty & party, u32 map);
void GamePartyOnEnter(GamePlayer & player);
void GamePartyOnSendAgents(GamePlayer & player);
void GamePartyOnWorldSent(GamePlayer & player);
void GamePartyOnLeave(GamePlayer & player);

// --- invitations (gamepartyinvites.cpp)

void GameRemovePartyInvite(GameInstance & instance, u32 fromId, u32 toId);
// The strangers only invite lone players: withdraws their invitation when the party has another member.
void GameRemoveStrangersInvite(const GameParty & party);
void GameInviteLonePlayers(GameInstance & instance);
void GameSayFarewell(const GameParty & party);  // when the party travels: bots stay in town
void GameRunInviteCommand(GamePlayer & player, const std::string & name);

// --- henchmen (gamehenchmen.cpp)

void GameAddHenchmenToTown(GameInstance & instance);
void GameAddSavedHenchmen(GamePlayer & player);  // those who were in the player's party before
// Returns false if no henchman here has this name.
bool GameTryInviteHenchman(GamePlayer & leader, const std::u16string & name);
void GameRemoveHenchmen(GameParty & party);
void GameSendHenchmanClasses(GamePlayer & player);
void GameSendHenchmanWeapons(GamePlayer & viewer, const GameAgent & agent);
