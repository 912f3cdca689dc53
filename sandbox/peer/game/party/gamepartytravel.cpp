// Parties travel together, and keep the places of players who lose their connection for ten minutes.
#include "base/rtl/time.h"
#include "qv/const/constmission.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/party/gamepartyint.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>

constexpr u32 MAP_GANNET_MOOR = 6, MAP_ARENA = 7,
              MAP_WITH_MISSION_CHOICE = 63;  // numbers in src/qv/const/mission

// --- groups
//
// Presence of a member after an event:
//
// event                          | PRESENT      | DISCONNECTED                       | FOLLOWING | ELSEWHERE
// the member leaves the instance | DISCONNECTED | -                                  | -         | -
// the member returns to it       | -            | PRESENT, if there is room          | PRESENT   | PRESENT, if there is room
// the member enters another one  | -            | ELSEWHERE; if nobody is left here, | ELSEWHERE | -
//                                |              | all others become FOLLOWING        |           |
// the others travel on           | FOLLOWING    | FOLLOWING                          | FOLLOWING | removed
//
// A lost connection, a logout in an explorable area and observing a match also count as leaving the instance. Members
// are removed when they leave the party, log out elsewhere, or stay away for ten minutes.

GamePartyGroups & GameGetPartyGroups(PeerGame & game) { return game.states.Get<GamePartyGroups>(); }

bool GamePartyCanReturn(const GamePartyGroup::Member & member) {
    return member.presence != GamePartyGroup::PRESENT &&
           TimeGetRealTime() - member.leftTime < 10 * GAME_MINUTE;
}
std::vector<GamePartyGroup::Member>::iterator GamePartyFindMember(GamePartyGroup & group,
                                                                  const GameCharacter & character) {
    return std::ranges::find(group.members, character.name, &GamePartyGroup::Member::name);
}
static const GamePartyGroup::Member * FindReturningMember(GamePartyGroup & group,
                                                          const GameCharacter & character) {
    const auto member = GamePartyFindMember(group, character);
    return member != group.members.end() && GamePartyCanReturn(*member) ? &*member : nullptr;
}
void GameRemoveFromPartyGroup(GamePartyGroup & group, const GameCharacter & character) {
    std::erase_if(group.members, [&](const auto & member) { return member.name == character.name; });
}

std::shared_ptr<GamePartyGroup> GameCreatePartyGroup(const GamePartyGroup & group) {
    auto & groups = GameGetPartyGroups(*GetPeerGame()).groups;
    std::erase_if(groups, [](const auto & candidate) {  // abandoned groups
        return candidate.use_count() == 1 && std::ranges::none_of(candidate->members, GamePartyCanReturn);
    });
    return groups.emplace_front(std::make_shared<GamePartyGroup>(group));
}
// Moves the members into a new group, which they join in any order. Bots stay behind.
static std::shared_ptr<GamePartyGroup>
CreateDepartedGroup(GamePartyGroup & oldGroup, const GameInstanceKey & instanceKey, u32 arrivalPortalMap) {
    const auto isLeaving = [](const GamePartyGroup::Member & member) {
        return !member.isBot && member.presence != GamePartyGroup::ELSEWHERE;
    };
    GamePartyGroup newGroup = {.instanceKey = instanceKey,
                               .arrivalPortalMap = arrivalPortalMap,
                               .travelId = ++GameGetPartyGroups(*GetPeerGame()).lastTravelId,
                               .mode = oldGroup.mode,
                               .teamName = oldGroup.teamName};
    std::ranges::copy_if(oldGroup.members, std::back_inserter(newGroup.members), isLeaving);
    std::erase_if(oldGroup.members, isLeaving);
    for (GamePartyGroup::Member & member : newGroup.members)
        if (std::exchange(member.presence, GamePartyGroup::FOLLOWING) == GamePartyGroup::PRESENT)
            member.leftTime = TimeGetRealTime();
    return GameCreatePartyGroup(newGroup);
}

const GamePartyGroup * GameFindDepartedGroup(PeerGame & game, const GameCharacter & character) {
    for (const auto & group : GameGetPartyGroups(game).groups)
        if (const auto * member = FindReturningMember(*group, character);
            member && member->presence == GamePartyGroup::FOLLOWING)
            return group.get();
    return nullptr;
}
u32 GameGetLastTravelId(PeerGame & game) { return GameGetPartyGroups(game).lastTravelId; }
const GamePartyGroup * GameFindLaterGroup(PeerGame & game, const GameCharacter & character, u32 travelId) {
    for (const auto & group : GameGetPartyGroups(game).groups)
        if (const auto member = GamePartyFindMember(*group, character);
            group->travelId > travelId && member != group->members.end() &&
            member->presence != GamePartyGroup::ELSEWHERE)
            return group.get();
    return nullptr;
}
const GamePartyGroup * GameFindTravellingGroup(GameInstance & instance) {
    const auto isFollowing = [](const GamePartyGroup::Member & member) {
        return member.presence == GamePartyGroup::FOLLOWING && GamePartyCanReturn(member);
    };
    for (const auto & group : GameGetPartyGroups(*GetPeerGame()).groups)
        if (group->instanceKey == instance.key && !GameFindPartyByGroup(instance, *group) &&
            std::ranges::any_of(group->members, isFollowing))
            return group.get();
    return nullptr;
}
bool GameIsMemberExpected(PeerGame & game, u32 map, u32 district) {
    return std::ranges::any_of(GameGetPartyGroups(game).groups, [=](const auto & group) {
        return group->instanceKey.map == map && group->instanceKey.district == district &&
               std::ranges::any_of(group->members, GamePartyCanReturn);
    });
}

std::vector<GameCharacter *> GameFindAbsentCharacters(const GameParty & party) {
    const PeerGame & game = *GetPeerGame();
    std::vector<GameCharacter *> characters;
    for (const GamePlayer * player : party.players)
        if (!player->hasLoadedMap) characters.push_back(player->character);
    for (const GamePartyGroup::Member & member : party.partyGroup->members)
        if (member.presence == GamePartyGroup::DISCONNECTED && GamePartyCanReturn(member) &&
            game.findOfflineCharacter)
            if (GameCharacter * const character = game.findOfflineCharacter(member.name);
                character && !character->saveData.contains(SAVE_KEY_IS_OBSERVER))
                characters.push_back(character);
    return characters;
}

// --- arrival and departure

// There is always room for members who follow the group. Others need the party to be no larger than when they left
// it.
static bool CanReturnToGroup(GamePlayer & player, GamePartyGroup & group) {
    const GamePartyGroup::Member * const member = FindReturningMember(group, *player.character);
    if (!member || member->presence == GamePartyGroup::FOLLOWING) return member != nullptr;
    GameInstance & instance = *player.instance;
    const GameParty * const party = GameFindPartyByGroup(instance, group);
    const u32 partySize = party ? party->Size() : 0;
    return partySize + 1 + GameCountWaitingHeroes(player) <=
           std::max(GameGetMaxPartySize(instance), member->partySize);
}
// The player's group is in this instance, or follows the player here. Otherwise a new one is created.
static std::shared_ptr<GamePartyGroup> FindOrCreateGroup(GamePlayer & player) {
    const GameInstanceKey & instanceKey = player.instance->key;
    const auto isPresentPlayer = [](const GamePartyGroup::Member & member) {
        return !member.isBot && member.presence == GamePartyGroup::PRESENT;
    };
    const auto & groups = GameGetPartyGroups(*GetPeerGame()).groups;
    for (const auto & group : groups)
        if (group->instanceKey == instanceKey && CanReturnToGroup(player, *group)) return group;
    for (const auto & group : groups)
        if (const auto * member = FindReturningMember(*group, *player.character);
            member && member->presence == GamePartyGroup::DISCONNECTED && group->instanceKey != instanceKey &&
            std::ranges::none_of(group->members, isPresentPlayer))
            return CreateDepartedGroup(*group, instanceKey, player.arrivalPortalMap);
    return GameCreatePartyGroup({.instanceKey = instanceKey});
}
static GameParty & FindOrCreateParty(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    if (player.isBot) return GameCreateParty(instance);  // bots exist in many instances at once
    const std::shared_ptr<GamePartyGroup> ownGroup = FindOrCreateGroup(player);
    for (const auto & otherGroup : GameGetPartyGroups(*GetPeerGame()).groups)
        if (const auto member = GamePartyFindMember(*otherGroup, *player.character);
            otherGroup != ownGroup && member != otherGroup->members.end())
            member->presence = GamePartyGroup::ELSEWHERE;
    GameParty * const party = GameFindPartyByGroup(instance, *ownGroup);
    return party ? *party : GameCreateParty(instance, ownGroup);
}

// In matches, the second party that travels there is the other team. Players who return keep their team.
static u32 ChooseTeam(const GamePlayer & player) {
    GameInstance & instance = *player.instance;
    if (ConstMissionGet(instance.key.map).type != MISSION_TYPE_MATCH) return GAME_TEAM_PLAYERS;
    auto & teams = GameGetPartyRegistry(instance).teams;
    u32 & firstTravelId = GameGetPartyRegistry(instance).firstTravelId;
    const GamePartyGroup & group = *GameGetParty(player)->partyGroup;
    if (teams.empty()) firstTravelId = group.travelId;
    const auto firstMember = std::ranges::find_if(
        group.members, [&](const GamePartyGroup::Member & member) { return teams.contains(member.name); });
    const u32 team = firstMember != group.members.end()                  ? teams[firstMember->name]
                     : group.travelId && group.travelId != firstTravelId ? u32{GAME_TEAM_MONSTERS}
                                                                         : u32{GAME_TEAM_PLAYERS};
    return teams[player.character->name] = team;
}
bool GameHasTwoTeams(GameInstance & instance) {
    return std::ranges::any_of(GameGetPartyRegistry(instance).teams, [](const auto & nameAndTeam) {
        return nameAndTeam.second == GAME_TEAM_MONSTERS;
    });
}

// The player joins the party before the client has loaded the map.
void GamePartyOnEnter(GamePlayer & player) {
    if (player.isObserver) return;
    GameGetPartyMember(player) = {};
    GamePartyAddPlayer(FindOrCreateParty(player), player);
    if (!player.isBot) player.team = ChooseTeam(player);
}

void GamePartyOnSendAgents(GamePlayer & player) {
    if (player.isObserver) return;
    GameInstance & instance = *player.instance;
    GameParty & party = *GameGetParty(player);
    GameGetPartyMember(player).flags = PARTY_PLAYER_PRESENT;
    GameGetPartyMember(player).enteredMs = GameGetWorld(instance).nowMs;
    GameSendToPartyAndWatchers(party, GameMakePartyMemberMsg(party, player));
    GameAddSavedHenchmen(player);
    GameOnPartyChanged(instance, party);
}
void GamePartyAnnounceAbsence(const GamePlayer & player) {
    const bool isMatch = ConstMissionGet(player.instance->key.map).type == MISSION_TYPE_MATCH;
    for (GamePlayer * other : player.instance->players)
        if (other != &player && !other->isBot && other->hasLoadedMap &&
            (isMatch || GameGetParty(*other) == GameGetParty(player)))
            GameSendSystemText(*other, player.character->name + u" is no longer here.");
}
void GamePartyOnLeave(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    if (!player.isTravelling) GamePartyAnnounceAbsence(player);
    GamePartyRemoveBotsWithLeader(*party, player);
    const GameParty companions = GamePartyRemovePlayer(*party, player);
    for (const u32 agentId : companions.teamAgents) GameRemoveFollower(*player.instance, agentId);
    for (const PartyHero & hero : companions.heroes) GameRemoveFollower(*player.instance, hero.agent);
    GameGetPartyMember(player).party = nullptr;
    if (party->players.empty()) {
        GameRemoveParty(*party);
        GameReturnDroppedItems(*player.instance);
    } else {
        GameOnPartyChanged(*player.instance, *party);
    }
}

// How long the first player waits for the others.
static constexpr u32 MAX_WAIT_MS = 20000;
static constexpr char16_t START_TEXT[] =
    u" The fight starts when everyone is here, or in 20 seconds at the latest.";

// Names the members who are loading, travelling or disconnected. Empty if there are none.
static std::u16string DescribeAbsentMembers(const GameParty & party) {
    std::u16string names;
    const auto addName = [&](const std::u16string & name) { names += (names.empty() ? u"" : u", ") + name; };
    for (const GamePlayer * player : party.players)
        if (!player->hasLoadedMap) addName(player->character->name);
    for (const GamePartyGroup::Member & member : party.partyGroup->members)
        if (member.presence != GamePartyGroup::ELSEWHERE && GamePartyCanReturn(member)) addName(member.name);
    return names.empty() ? names : u"Still on the way: " + names + u".";
}
bool GameIsPartyReadyToStart(GameInstance & instance) {
    const auto hasWaited = [&](GamePlayer * player) {
        return player->hasLoadedMap &&
               GameGetWorld(instance).nowMs - GameGetPartyMember(*player).enteredMs >= MAX_WAIT_MS;
    };
    const auto isPartyComplete = [](const GamePlayer * player) {
        const GameParty * const party = GameGetParty(*player);
        return !party || DescribeAbsentMembers(*party).empty();
    };
    return (std::ranges::all_of(instance.players, isPartyComplete) && !GameFindTravellingGroup(instance)) ||
           std::ranges::any_of(instance.players, hasWaited);
}
void GamePartyOnWorldSent(GamePlayer & player) {
    if (player.isObserver) return;
    GameSendOwnParty(player);
    const std::u16string missing = DescribeAbsentMembers(*GameGetParty(player));
    const bool isReturning = player.previousMap == player.instance->key.map;  // the fight has probably begun
    if (GameIsPartyInstance(player.instance->key.map) && !GameIsPartyReadyToStart(*player.instance))
        GameSendSystemText(player, (missing.empty() ? u"Your opponents are still on the way." : missing) +
                                       (isReturning ? u"" : START_TEXT));
}

// The destination is chosen for the first player, and applies to all, including those who are still loading this map.
// Members who arrive here later follow the group.
void GamePartyTravel(GameParty & party, const TravelRequest & target, u32 arrivalPortalMap,
                     GameTravelReason reason) {
    const std::vector<GamePlayer *> players = party.players;
    const GamePlayer & firstPlayer =
        **std::ranges::find_if(players, [](const GamePlayer * candidate) { return !candidate->isBot; });
    const GamePartyGroup * const departedGroup =
        GameFindDepartedGroup(*GetPeerGame(), *firstPlayer.character);
    GameInstanceKey instanceKey =
        departedGroup ? departedGroup->instanceKey : GameInstanceKey{.map = target.map};
    const bool isRefused = !departedGroup && firstPlayer.peer &&
                           (firstPlayer.simulatedError ||
                            firstPlayer.peer->FindDestination(*firstPlayer.account, *firstPlayer.character,
                                                              target, &instanceKey));
    if (!departedGroup && !isRefused) {
        party.partyGroup->mode = party.state & PARTY_IS_HARD_MODE;
        party.partyGroup->teamName = GameGetTeamName(party);
        CreateDepartedGroup(*party.partyGroup, instanceKey, arrivalPortalMap);
    }
    if (!isRefused) GameSayFarewell(party);
    for (GamePlayer * player : players) {
        if (player->isBot) continue;
        if (!player->peer || (!player->hasLoadedMap && reason == GAME_MISSION_OVER)) continue;
        player->isTravelling = true;
        // Sends the reason to the player.
        isRefused ? GameTravel(*player, target)
                  : GameTravelToInstance(*player, instanceKey, arrivalPortalMap);
    }
}

// --- requests before a mission

static void OnSetReady(GamePlayer & player, const PartySetReady & request) {
    GameGetPartyMember(player).flags = PARTY_PLAYER_PRESENT | (request.isReady ? PARTY_PLAYER_READY : 0);
    if (const GameParty * party = GameGetParty(player))
        GameSendToPartyAndWatchers(*party, GameMakePartyMemberMsg(*party, player));
}
std::u16string GameRemindUnreadyPlayers(const GameParty & party) {
    std::u16string reason;
    const GamePlayer & leader = *party.players[0];
    for (GamePlayer * player : party.players) {
        if (player == &leader || player->isBot || GameGetPartyMember(*player).flags & PARTY_PLAYER_READY)
            continue;
        GameSendSystemText(*player, leader.character->name +
                                        u" is waiting for you: click the clock beside your name, "
                                        u"then \"Ready\".");
        reason = u"Not everyone is ready.";
    }
    return reason;
}
// The leader can enter anyway.
static std::u16string DescribeMissingMembers(const GameParty & party) {
    const std::u16string absentText = DescribeAbsentMembers(party);
    return absentText.empty() ? GameRemindUnreadyPlayers(party) : absentText;
}
static void OnLock(GamePlayer & player, const PartyLock &) {
    GameParty * const party = GameFindLedParty(player);
    if (!party) return;
    if (const std::u16string reason = DescribeMissingMembers(*party); !reason.empty())
        GameSendSystemText(player, reason);
    GameSendBattles(player);
    GamePartySetState(*party, party->state | PARTY_IS_LOCKED);
}
static void OnUnlock(GamePlayer & player, const PartyUnlock &) {
    if (GameParty * party = GameFindLedParty(player))
        GamePartySetState(*party, party->state & ~u32{PARTY_IS_LOCKED});
}

// --- travel and missions

void GamePartyTravelToMap(GameParty & party, u32 map) { GamePartyTravel(party, GameMakeTravelRequest(map)); }
static void UnlockParty(GameParty & party) {
    if (party.state & PARTY_IS_LOCKED) GamePartySetState(party, party.state & ~u32{PARTY_IS_LOCKED});
}

static void OfferPassage(GamePlayer & player, GameAgent & ferrywoman) {
    if (!GameFindLedParty(player))
        return GameShowDialog(player, ferrywoman, "Only your party leader can tell me when to leave.");
    GameShowDialog(player, ferrywoman, "The ferry takes your whole party to Reedgate Camp. Ready to leave?",
                   {{DIALOG_TRAVEL, "Cast off.",
                     [](GamePlayer & leader, GameAgent &) {
                         GameCloseDialog(leader);
                         if (GameParty * const party = GameFindLedParty(leader))
                             GamePartyTravelToMap(*party, GAME_REEDGATE_CAMP);
                     }},
                    {DIALOG_BYE, "Not now."}});
}
const GameNpcService NPC_RUNS_FERRY = {DIALOG_TRAVEL, "Where does the ferry go?", OfferPassage};

// Matches have up to four opponents. Henchmen stay behind if there is no room.
bool GameCheckMatchPartySize(GameParty & party) {
    if (party.CountPlayersAndHeroes() <= ConstMissionGet(MAP_ARENA).partySize) return true;
    UnlockParty(party);  // so that the leader can remove members
    GameShowPartyError(*party.players[0], u"Only four party members can fight.");
    return false;
}
// Returns the arena for all outposts of matches, and NO_MAP if the outpost leads nowhere.
static u32 GetMissionMap(u32 map) {
    switch (ConstMissionGet(map).type) {
    case MISSION_TYPE_ARENA:
    case MISSION_TYPE_BATTLE_OUTPOST:
    case MISSION_TYPE_SKIRMISH:
    case MISSION_TYPE_COMPETITION: return MAP_ARENA;
    }
    const auto found = std::ranges::find(GAME_MISSIONS, map, &GameMissionMaps::outpost);
    return found == std::end(GAME_MISSIONS) ? NO_MAP : found->missionMap;
}
static void SendMissionChoice(GamePlayer & player) {
    constexpr TextId TEXT_SLOW_FOES{26930}, TEXT_FIERCE_FOES{26931}, TEXT_SLOW_DESCRIPTION{26932},
        TEXT_FIERCE_DESCRIPTION{26933};
    PartyMissionsMsg msg = {.missions = {2, {MAP_GANNET_MOOR, GAME_REEDGATE_CAMP}},
                            .foes = {2, {1, 2}},
                            .foeNames = {2, {TEXT_SLOW_FOES, TEXT_FIERCE_FOES}},
                            .foeDescriptions = {2, {TEXT_SLOW_DESCRIPTION, TEXT_FIERCE_DESCRIPTION}}};
    player.Send(msg);
}
static void OnEnterMap(GamePlayer & player, const PartyEnterMap & request) {
    GameParty * const party = GameFindLedParty(player);
    if (!party) return GameShowPartyError(player, u"Only the party leader can do this.");
    if (const std::u16string reason = request.needsConfirmation ? DescribeMissingMembers(*party) : u"";
        !reason.empty()) {
        constexpr u32 MEMBERS_MISSING = 2;
        PartyFormationRefusedMsg msg = {.code = MEMBERS_MISSING};
        GameCopyText(msg.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, (reason + u" Enter anyway?").c_str()}}));
        return player.Send(msg);
    }
    if (player.instance->key.map == MAP_WITH_MISSION_CHOICE) return SendMissionChoice(player);
    const u32 map = GetMissionMap(player.instance->key.map);
    if (map == MAP_ARENA && !GameCheckMatchPartySize(*party)) return;
    map < MAP_COUNT ? GamePartyTravelToMap(*party, map)
                    : GameShowPartyError(player, u"There is no mission to enter here.");
}
static void OnRequestParty(GamePlayer & player, const PartyRequestParty &) {
    if (GameFindLedParty(player)) SendMissionChoice(player);
}
static void OnEnterMission(GamePlayer & player, const PartyEnterMission & request) {
    if (GameParty * party = GameFindLedParty(player)) GamePartyTravelToMap(*party, request.mission);
}
static void OnBeginState(GamePlayer & player, const PartyBeginState &) {
    if (GameParty * party = GameFindLedParty(player)) GamePartyTravelToMap(*party, MAP_GANNET_MOOR);
}
static void OnFollowRedirect(GamePlayer & player, const PartyFollowRedirect &) {
    if (GameParty * party = GameFindLedParty(player); party && party->state & PARTY_HAS_REDIRECT)
        GamePartyTravelToMap(*party, MAP_GANNET_MOOR);
}
static void OnTravel(GamePlayer & player, const PartyTravelRequest & request) {
    GameParty * const party = GameFindLedParty(player);
    if (!party) return GameShowPartyError(player, u"Only the party leader can travel.");
    GamePartyTravel(*party, {.map = request.map,
                             .territory = request.territory,
                             .district = request.district,
                             .language = request.language});
}
static void OnTravelByKey(GamePlayer & player, const PartyTravelByKeyRequest & request) {
    GameParty * const party = GameFindLedParty(player);
    if (!party) return GameShowPartyError(player, u"Only the party leader can travel.");
    if (!GameGuildFindByHallKey(*GetPeerGame(), request.key))
        return GameShowPartyError(player, u"This guild hall does not exist.");
    TravelRequest target = GameMakeTravelRequest(GAME_RETURN_MAP);  // the key replaces the map
    target.key = request.key;
    GamePartyTravel(*party, target);
}
static void OnTravelBack(GamePlayer & player, const PartyTravelBackRequest &) {
    GameParty * const party = GameFindLedParty(player);
    party ? GamePartyTravelToMap(*party, 0)
          : GameShowPartyError(player, u"Only the party leader can travel.");
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnSetReady>(),    GameHandles<OnLock>(),           GameHandles<OnUnlock>(),
    GameHandles<OnEnterMap>(),    GameHandles<OnRequestParty>(),   GameHandles<OnEnterMission>(),
    GameHandles<OnBeginState>(),  GameHandles<OnFollowRedirect>(), GameHandles<OnTravel>(),
    GameHandles<OnTravelByKey>(), GameHandles<OnTravelBack>()};
const PeerTopic PEER_PARTYTRAVEL = {.handlers = HANDLERS};
