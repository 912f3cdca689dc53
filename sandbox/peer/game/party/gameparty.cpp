// Parties. Each player starts in a party of one. Parties travel together, and keep the places of players who lose
// their connection for ten minutes. In each town, two bots invite lone players, and leave them again after a minute.
// Another bot accepts every invitation.
#include "sandbox/peer/game/party/gameparty.h"
#include "base/rtl/time.h"
#include "net/gamelib/gmterritory.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cmath>
#include <list>
#include <ranges>
#include <set>

namespace {

constexpr u32 MAP_GANNET_MOOR = 6, MAP_ARENA = 7,
              MAP_WITH_MISSION_CHOICE = 63;  // numbers in src/qv/const/mission

struct LocalCharacter {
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
constexpr LocalCharacter STRANGERS[] = {
#include <table/stranger.inc>
};
constexpr LocalCharacter HENCHMEN[] = {
#include <table/henchman.inc>
};
constexpr u32 HENCHMAN_COUNT = ArrayLength(HENCHMEN);

constexpr bool HasCountPerTown(std::span<const LocalCharacter> characters, u32 count) {
    return std::ranges::all_of(characters, [=](const LocalCharacter & character) {
        return std::ranges::count(characters, character.mapFile, &LocalCharacter::mapFile) == count;
    });
}
constexpr u32 STRANGER_COUNT = 2, HENCHMEN_PER_TOWN = 4;
static_assert(HasCountPerTown(STRANGERS, STRANGER_COUNT) && HasCountPerTown(HENCHMEN, HENCHMEN_PER_TOWN));

constexpr u32 HENCHMAN_CLASS = CHAR_OWNER_CLASS + 200;

struct PartyRegistry {
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    std::map<u32, GameParty> parties;
    std::set<std::pair<u32, u32>> invites;  // ids of the inviting and the invited party
    u32 lastPartyId = 0;
    GameBot strangers[STRANGER_COUNT];
};

struct PartyGroups {  // of the whole game, because players of a group may be in different instances
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    std::list<std::shared_ptr<GamePartyGroup>> groups;  // newest first
    u32 lastTravelId = 0;
    std::set<std::u16string> charactersInvitedByStrangers;  // names
};

}  // namespace

// Returns the rows of the map's own characters, or of those in Hollow Quay if it has none.
static std::vector<u32> FindLocalCharacters(const GameInstance & instance,
                                            std::span<const LocalCharacter> characters) {
    u32 mapFile = GameGetMap(instance.key.map).file;
    if (!std::ranges::count(characters, mapFile, &LocalCharacter::mapFile)) mapFile = MAP_TOWN;
    std::vector<u32> rows;
    for (u32 row = 0; row < characters.size(); ++row)
        if (characters[row].mapFile == mapFile) rows.push_back(row);
    return rows;
}
static PartyRegistry & GetPartyRegistry(GameInstance & instance) {
    return instance.states.Get<PartyRegistry>();
}
static GamePartyMember & GetPartyMember(GamePlayer & player) { return player.states.Get<GamePartyMember>(); }

GameParty * GameFindParty(GameInstance & instance, u32 id) {
    const auto found = GetPartyRegistry(instance).parties.find(id);
    return found == GetPartyRegistry(instance).parties.end() ? nullptr : &found->second;
}
GameParty * GameGetParty(const GamePlayer & player) {
    return GetPartyMember(const_cast<GamePlayer &>(player)).party;
}
static u32 CountWaitingHeroes(const GamePlayer & player) {
    return static_cast<u32>(player.character->saveData["heroes"].size());
}
u32 GameParty::CountPlayersAndHeroes() const {
    usize count = players.size() + heroes.size();
    for (const GamePlayer * player : players)
        if (!player->hasLoadedMap) count += CountWaitingHeroes(*player);
    return static_cast<u32>(count);
}
// Parties can enter explorable areas with as many members as outposts beside them allow.
static u32 GetMaxPartySize(const GameInstance & instance) {
    constexpr u32 MAX_WILDS_PARTY = 8;
    const u32 map = instance.key.map;
    return GameIsExplorable(map) ? MAX_WILDS_PARTY : ConstMissionGet(map).partySize;
}
bool GamePartyIsFull(const GameParty & party, const GameInstance & instance, u32 addedCount) {
    return party.Size() + addedCount > GetMaxPartySize(instance);
}

bool GameCanReadTeamMessages(const GamePlayer & speaker, const GamePlayer & other) {
    if (speaker.isObserver || other.isObserver) return other.isObserver;
    if (ConstMissionGet(speaker.instance->key.map).type == MISSION_TYPE_MATCH)
        return speaker.team == other.team;
    return &speaker == &other || (GameGetParty(speaker) && GameGetParty(speaker) == GameGetParty(other));
}

void GameShowPartyError(GamePlayer & player, const char16_t * text) {
    PartyRefusedMsg msg = {.code = PARTY_REFUSED};
    GameCopyText(msg.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}));
    player.Send(msg);
}

// --- messages

// Sends to all clients that know the members: the party, parties with an invitation between them, and observers.
template <class Record>
static void SendToPartyAndWatchers(const GameParty & party, const Record & record) {
    GameInstance & instance = *party.instance;
    GameSendToParty(party, record);
    for (const auto & [fromId, toId] : GetPartyRegistry(instance).invites)
        if (fromId == party.id || toId == party.id)
            if (const GameParty * const other = GameFindParty(instance, fromId == party.id ? toId : fromId))
                GameSendToParty(*other, record);
    for (GamePlayer * player : instance.players)
        if (player->isObserver && GetPartyMember(*player).isSubscribed) player->Send(record);
}

static PartyPlayerMsg MakeMemberMsg(const GameParty & party, GamePlayer & player) {
    return {.party = party.id, .player = player.id, .flags = GetPartyMember(player).flags};
}
static PartyHenchmanMsg MakeMemberMsg(const GameParty & party, const GameParty::Henchman & henchman) {
    const LocalCharacter & henchmanData = HENCHMEN[henchman.henchmanId];
    PartyHenchmanMsg msg = {.party = party.id,
                            .agent = henchman.agentId,
                            .profession = henchmanData.profession,
                            .level = GameGetLevel(*party.players[0])};
    GameCopyText(msg.name, henchmanData.name);
    return msg;
}
static PartyHeroMsg MakeMemberMsg(const GameParty & party, const PartyHero & hero) {
    return {.party = party.id,
            .agent = hero.agent,
            .owner = hero.owner,
            .hero = hero.heroId,
            .level = hero.level};
}
static void SendPartyMembers(GamePlayer & receiver, const GameParty & party) {
    receiver.Send(PartyAddedMsg{.party = party.id});
    for (GamePlayer * player : party.players) receiver.Send(MakeMemberMsg(party, *player));
    for (const GameParty::Henchman & henchman : party.henchmen) receiver.Send(MakeMemberMsg(party, henchman));
    for (const PartyHero & hero : party.heroes) receiver.Send(MakeMemberMsg(party, hero));
    for (const u32 agentId : party.teamAgents)
        receiver.Send(PartyTeamAgentMsg{.party = party.id, .agent = agentId});
}
static void SendOwnParty(GamePlayer & player) {  // after the player has arrived or changed the party
    const GameParty & party = *GameGetParty(player);
    SendPartyMembers(player, party);
    player.Send(OwnPartyMsg{.party = party.id});
    player.Send(PartyStateMsg{.state = party.state});
    GetPartyMember(player).isSubscribed = true;
    for (GamePlayer * other : party.players)
        if (const u32 calledTargetId = GetPartyMember(*other).calledTargetId)
            player.Send(PartyCalledTargetMsg{.player = other->id, .agent = calledTargetId});
    for (const auto & [fromId, toId] : GetPartyRegistry(*player.instance).invites) {
        const GameParty * const other = GameFindParty(*player.instance, fromId == party.id ? toId : fromId);
        if ((fromId != party.id && toId != party.id) || !other) continue;
        SendPartyMembers(player, *other);
        player.Send(PartyInviteMsg{.party = other->id,
                                   .direction = fromId == party.id ? PARTY_INVITE_OUT : PARTY_INVITE_IN});
    }
    GameSetPartyFlag(player, party.flag.point, party.flag.plane);
}

void GamePartySetState(GameParty & party, u32 state) {
    party.state = state;
    GameSendToParty(party, PartyStateMsg{.state = state});
}
static void UnlockParty(GameParty & party) {
    if (party.state & PARTY_IS_LOCKED) GamePartySetState(party, party.state & ~u32{PARTY_IS_LOCKED});
}
// Call it when the leader has changed. Until the party leaves the outpost, hard mode stays on only if the new leader
// can select it, and therefore sees it.
static void UpdateHardMode(GameParty & party) {
    const bool hasDeparted = !GameIsOutpost(party.instance->key.map);
    const u32 mode = hasDeparted || GameCanChooseHardMode(*party.players[0]) ? party.partyGroup->mode : 0;
    const u32 state = (party.state & ~u32{PARTY_IS_LOCKED | PARTY_IS_HARD_MODE}) | mode;
    if (state != party.state) GamePartySetState(party, state);
}

static constexpr char SAVE_KEY_DECLINES_STRANGERS[] = "declines strangers";

// Shows the size of the party above its leader.
static void SendPartySize(GamePlayer & viewer, const GameAgent & agent) {
    const GameParty * const party = agent.player ? GameGetParty(*agent.player) : nullptr;
    if (!party) return;
    const bool isLeader = agent.player == party->players[0] && party->players.size() > 1;
    viewer.Send(CharPartySizeMsg{.player = agent.player->id, .partySize = isLeader ? party->Size() : 0});
}
static void OnPartyChanged(GameInstance & instance, const GameParty & party) {
    for (const GameParty::Henchman & henchman : party.henchmen)  // they follow the leader
        if (GameFollower * const follower = GameFindFollower(instance, henchman.agentId))
            follower->leaderId = party.players[0]->agentId;
    for (GamePlayer * player : party.players) {
        GameBroadcastProperty(*player, SendPartySize);
        if (player->isTravelling || !player->hasLoadedMap)
            continue;  // a travelling player keeps the saved ones
        std::string & henchmen = player->character->saveData["henchmen"] = "";
        for (const GameParty::Henchman & henchman : party.henchmen)
            if (player == party.players[0]) henchmen += static_cast<char>('0' + henchman.henchmanId);
    }
    GameUpdateListing(instance, party.id);
}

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

static PartyGroups & GetPartyGroups(PeerGame & game) { return game.states.Get<PartyGroups>(); }

static bool CanReturn(const GamePartyGroup::Member & member) {
    return member.presence != GamePartyGroup::PRESENT &&
           TimeGetRealTime() - member.leftTime < 10 * GAME_MINUTE;
}
static auto FindMember(GamePartyGroup & group, const GameCharacter & character) {
    return std::ranges::find(group.members, character.name, &GamePartyGroup::Member::name);
}
static const GamePartyGroup::Member * FindReturningMember(GamePartyGroup & group,
                                                          const GameCharacter & character) {
    const auto member = FindMember(group, character);
    return member != group.members.end() && CanReturn(*member) ? &*member : nullptr;
}
static void RemoveFromGroup(GamePartyGroup & group, const GameCharacter & character) {
    std::erase_if(group.members, [&](const auto & member) { return member.name == character.name; });
}

static std::shared_ptr<GamePartyGroup> CreateGroup(const GamePartyGroup & group) {
    auto & groups = GetPartyGroups(*GetPeerGame()).groups;
    std::erase_if(groups, [](const auto & candidate) {  // abandoned groups
        return candidate.use_count() == 1 && std::ranges::none_of(candidate->members, CanReturn);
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
                               .travelId = ++GetPartyGroups(*GetPeerGame()).lastTravelId,
                               .mode = oldGroup.mode};
    std::ranges::copy_if(oldGroup.members, std::back_inserter(newGroup.members), isLeaving);
    std::erase_if(oldGroup.members, isLeaving);
    for (GamePartyGroup::Member & member : newGroup.members)
        if (std::exchange(member.presence, GamePartyGroup::FOLLOWING) == GamePartyGroup::PRESENT)
            member.leftTime = TimeGetRealTime();
    return CreateGroup(newGroup);
}

const GamePartyGroup * GameFindDepartedGroup(PeerGame & game, const GameCharacter & character) {
    for (const auto & group : GetPartyGroups(game).groups)
        if (const auto * member = FindReturningMember(*group, character);
            member && member->presence == GamePartyGroup::FOLLOWING)
            return group.get();
    return nullptr;
}
u32 GameGetLastTravelId(PeerGame & game) { return GetPartyGroups(game).lastTravelId; }

// --- members

static GameParty & CreateParty(GameInstance & instance, std::shared_ptr<GamePartyGroup> group = nullptr) {
    PartyRegistry & registry = GetPartyRegistry(instance);
    GameParty & party = registry.parties[++registry.lastPartyId];
    party.id = registry.lastPartyId;
    party.instance = &instance;
    party.partyGroup = group ? group : CreateGroup({.instanceKey = instance.key});
    party.state = party.partyGroup->mode;
    return party;
}
static GameParty * FindParty(GameInstance & instance, const GamePartyGroup & group) {
    for (auto & [id, party] : GetPartyRegistry(instance).parties)
        if (party.partyGroup.get() == &group) return &party;
    return nullptr;
}
bool GameHasPartyWithMember(GameInstance & instance, const std::u16string & name) {
    return std::ranges::any_of(GetPartyRegistry(instance).parties, [&](const auto & idAndParty) {
        return std::ranges::count(idAndParty.second.partyGroup->members, name,
                                  &GamePartyGroup::Member::name) != 0;
    });
}
static void SendInvite(const GameParty & party, u32 otherId, PartyInvite invite) {
    GameSendToParty(party, PartyInviteMsg{.party = otherId, .direction = invite});
}
static void RemoveInvite(GameInstance & instance, u32 fromId, u32 toId) {
    if (!GetPartyRegistry(instance).invites.erase({fromId, toId})) return;
    const bool isInvitedBack = GetPartyRegistry(instance).invites.contains({toId, fromId});
    const auto notify = [&](u32 partyId, u32 otherId, PartyInvite invite) {
        const GameParty * const party = GameFindParty(instance, partyId);
        if (!party) return;
        GameSendToParty(*party, PartyInviteMsg{.party = otherId, .direction = invite, .isRemoved = true});
        if (!isInvitedBack) GameSendToParty(*party, PartyRemovedMsg{.party = otherId});
    };
    notify(fromId, toId, PARTY_INVITE_OUT);
    notify(toId, fromId, PARTY_INVITE_IN);
}
// The strangers only invite lone players: withdraws their invitation when the party has another member.
static void RemoveStrangersInvite(const GameParty & party) {
    if (const GameParty * const strangersParty =
            GameGetParty(GetPartyRegistry(*party.instance).strangers[0].player))
        RemoveInvite(*party.instance, strangersParty->id, party.id);
}
// Henchmen who live in this town stay here; all others are removed from the map.
static void RemoveHenchmen(GameParty & party) {
    for (const GameParty::Henchman & henchman : std::exchange(party.henchmen, {}))
        GameRemoveFollower(*party.instance, henchman.agentId);
}
// Call it when the last player has left the instance. Members may still return.
static void RemoveParty(GameParty & party) {
    GameInstance & instance = *party.instance;
    RemoveHenchmen(party);
    const auto invites = GetPartyRegistry(instance).invites;
    for (const auto & [fromId, toId] : invites)
        if (fromId == party.id || toId == party.id) RemoveInvite(instance, fromId, toId);
    SendToPartyAndWatchers(party, PartyRemovedMsg{.party = party.id});
    const u32 id = party.id;
    GetPartyRegistry(instance).parties.erase(id);
    GameUpdateListing(instance, id);
}

// A returning leader leads again. Clients keep members in order of arrival, so the players after the new one are sent
// again.
static void AddPlayer(GameParty & party, GamePlayer & player) {
    if (party.players.empty()) SendToPartyAndWatchers(party, PartyAddedMsg{.party = party.id});
    GamePartyGroup & group = *party.partyGroup;
    if (FindMember(group, *player.character) == group.members.end())
        group.members.push_back({player.character->name, player.isBot});
    FindMember(group, *player.character)->presence = GamePartyGroup::PRESENT;
    const auto getOrder = [&](const GamePlayer * candidate) {
        return FindMember(group, *candidate->character);
    };
    auto position = party.players.insert(
        std::ranges::upper_bound(party.players, getOrder(&player), {}, getOrder), &player);
    GetPartyMember(player).party = &party;
    SendToPartyAndWatchers(party, MakeMemberMsg(party, player));
    if (position == party.players.begin()) UpdateHardMode(party);
    while (++position != party.players.end()) {
        GamePlayer & laterPlayer = **position;
        SendToPartyAndWatchers(party, PartyMemberRemovedMsg{.party = party.id,
                                                            .memberKind = PARTY_MEMBER_PLAYER,
                                                            .memberId = laterPlayer.id});
        SendToPartyAndWatchers(party, MakeMemberMsg(party, laterPlayer));
        if (const u32 calledTargetId = GetPartyMember(laterPlayer).calledTargetId)
            GameSendToParty(party, PartyCalledTargetMsg{.player = laterPlayer.id, .agent = calledTargetId});
    }
}
// Returns the player's heroes, pets and minions, who leave the party, too.
static GameParty RemovePlayer(GameParty & party, GamePlayer & player) {
    GameParty companions;
    const auto sendRemoved = [&](PartyMember member, u32 memberId) {
        SendToPartyAndWatchers(
            party, PartyMemberRemovedMsg{.party = party.id, .memberKind = member, .memberId = memberId});
    };
    const bool wasLeader = party.players[0] == &player;
    if (wasLeader) {  // the flag and the invitations were the leader's
        GameSetPartyFlag(player, {INFINITY, INFINITY}, 0);
        const auto invites = GetPartyRegistry(*player.instance).invites;
        for (const auto & [fromId, toId] : invites)
            if (fromId == party.id) RemoveInvite(*player.instance, fromId, toId);
    }
    std::erase(party.players, &player);
    std::erase_if(party.heroes, [&](const PartyHero & hero) {
        if (hero.owner != player.id) return false;
        companions.heroes.push_back(hero);
        sendRemoved(PARTY_MEMBER_HERO, hero.agent);
        return true;
    });
    std::erase_if(party.teamAgents, [&](u32 agentId) {
        const GameFollower * const follower = GameFindFollower(*player.instance, agentId);
        const bool isCompanion =
            follower && (follower->leaderId == player.agentId ||
                         std::ranges::count(companions.heroes, follower->leaderId, &PartyHero::agent));
        if (!isCompanion) return false;
        companions.teamAgents.push_back(agentId);
        sendRemoved(PARTY_MEMBER_TEAM_AGENT, agentId);
        return true;
    });
    sendRemoved(PARTY_MEMBER_PLAYER, player.id);
    if (wasLeader && !party.players.empty()) UpdateHardMode(party);
    const auto member = FindMember(*party.partyGroup, *player.character);
    if (member != party.partyGroup->members.end()) {  // missing after a departure, or a change of the name
        member->partySize = party.Size() + 1 + CountWaitingHeroes(player);
        // At least as large as any other member remembers, so that there is room for all who return.
        for (const GamePartyGroup::Member & other : party.partyGroup->members)
            if (other.presence == GamePartyGroup::DISCONNECTED && CanReturn(other))
                member->partySize = std::max(member->partySize, other.partySize);
        member->presence = GamePartyGroup::DISCONNECTED;
        member->leftTime = TimeGetRealTime();
    }
    const bool hasNoCompanions = party.heroes.empty() && party.henchmen.empty();
    if (!wasLeader && hasNoCompanions && std::isfinite(party.flag.point.x))
        GameSetPartyFlag(*party.players[0], {INFINITY, INFINITY}, 0);
    return companions;
}
static void AddCompanions(GameParty & party, const GameParty & companions) {
    for (const PartyHero & hero : companions.heroes) {
        SendToPartyAndWatchers(party, MakeMemberMsg(party, hero));
        party.heroes.push_back(hero);
    }
    for (const u32 agentId : companions.teamAgents) {
        SendToPartyAndWatchers(party, PartyTeamAgentMsg{.party = party.id, .agent = agentId});
        party.teamAgents.push_back(agentId);
    }
}

static void MoveToParty(GamePlayer & player, GameParty & newParty) {
    GameInstance & instance = *player.instance;
    GameParty & oldParty = *GameGetParty(player);
    // Otherwise the client receives everything when it has loaded the map.
    const bool wasSubscribed = std::exchange(GetPartyMember(player).isSubscribed, false);
    const bool wasLeader = oldParty.players[0] == &player;
    // The client no longer needs parties that invited the old one.
    for (const auto & [fromId, toId] : GetPartyRegistry(instance).invites)
        if (wasSubscribed && (fromId == oldParty.id || toId == oldParty.id)) {
            const u32 otherId = fromId == oldParty.id ? toId : fromId;
            player.Send(
                PartyInviteMsg{.party = otherId,
                               .direction = fromId == oldParty.id ? PARTY_INVITE_OUT : PARTY_INVITE_IN,
                               .isRemoved = true});
            player.Send(PartyRemovedMsg{.party = otherId});
        }
    const GameParty companions = RemovePlayer(oldParty, player);
    RemoveFromGroup(*oldParty.partyGroup, *player.character);
    RemoveFromGroup(*newParty.partyGroup, *player.character);  // a previous leader does not lead again
    GetPartyMember(player).flags &= PARTY_PLAYER_PRESENT;
    AddPlayer(newParty, player);
    AddCompanions(newParty, companions);
    if (wasSubscribed) {
        SendOwnParty(player);
        GameSendOwnListing(player);
        GameSendTournaments(player);
    }
    const u32 oldPartyId = oldParty.id;
    if (oldParty.players.empty()) {
        RemoveParty(oldParty);
    } else {
        if (wasLeader) {  // the listing and the mode were the leader's
            GameRemoveListing(instance, oldParty.id);
            oldParty.partyGroup->mode = 0;
            UpdateHardMode(oldParty);
        }
        OnPartyChanged(instance, oldParty);
    }
    if (wasSubscribed) player.Send(PartyRemovedMsg{.party = oldPartyId});
    OnPartyChanged(instance, newParty);
}
// Bots joined because of the leader, and must not become the leader.
static void RemoveBotsWithLeader(const GameParty & party, const GamePlayer & leavingPlayer) {
    if (party.players[0] != &leavingPlayer || leavingPlayer.isBot) return;
    for (GamePlayer * other : std::vector(party.players))
        if (other->isBot) MoveToParty(*other, CreateParty(*party.instance));
}
void GamePartyLeave(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    RemoveBotsWithLeader(*party, player);
    if (party->players.size() > 1) return MoveToParty(player, CreateParty(*player.instance));
    // Members who lost their connection keep the old group, and return to it without this player.
    RemoveFromGroup(*party->partyGroup, *player.character);
    party->partyGroup = CreateGroup({.instanceKey = party->partyGroup->instanceKey,
                                     .mode = party->partyGroup->mode,
                                     .members = {{player.character->name, player.isBot}}});
}
void GamePartyMerge(const GameParty & oldParty, GameParty & newParty) {
    RemoveInvite(*newParty.instance, newParty.id, oldParty.id);  // the parties may have met in another way
    RemoveInvite(*newParty.instance, oldParty.id, newParty.id);
    for (GamePlayer * player : std::vector(oldParty.players)) MoveToParty(*player, newParty);
}

void GamePartyAddHero(GamePlayer & player, u32 heroId, u32 agentId, u32 level) {
    GameParty companions;
    companions.heroes.push_back({agentId, player.id, heroId, level});
    if (GameParty * party = GameGetParty(player)) {
        AddCompanions(*party, companions);
        OnPartyChanged(*player.instance, *party);
    }
}
void GamePartyAddTeamAgent(GamePlayer & player, u32 agentId) {
    GameParty companions;
    companions.teamAgents.push_back(agentId);
    if (GameParty * party = GameGetParty(player)) AddCompanions(*party, companions);
}
void GamePartyRemoveHero(GamePlayer & player, u32 agentId) {
    GameParty * const party = GameGetParty(player);
    if (!party ||
        !std::erase_if(party->heroes, [=](const PartyHero & hero) { return hero.agent == agentId; }))
        return;
    SendToPartyAndWatchers(
        *party,
        PartyMemberRemovedMsg{.party = party->id, .memberKind = PARTY_MEMBER_HERO, .memberId = agentId});
    OnPartyChanged(*player.instance, *party);
}
void GamePartyRemoveTeamAgent(GamePlayer & player, u32 agentId) {
    GameParty * const party = GameGetParty(player);
    if (party && std::erase(party->teamAgents, agentId))
        SendToPartyAndWatchers(*party, PartyMemberRemovedMsg{.party = party->id,
                                                             .memberKind = PARTY_MEMBER_TEAM_AGENT,
                                                             .memberId = agentId});
}

void GamePartyCallTarget(GamePlayer & player, u32 agentId) {  // 0: no target
    GetPartyMember(player).calledTargetId = agentId;
    if (const GameParty * party = GameGetParty(player))
        GameSendToParty(*party, PartyCalledTargetMsg{.player = player.id, .agent = agentId});
}

static void TravelToMap(GameParty & party, u32 map);
static GameParty * FindLedParty(GamePlayer & player);  // null if somebody else leads

// --- henchmen

static GameAgent MakeHenchman(u32 henchmanId, const Coord2f & point) {
    GameAgent agent = GameMakeNpc(CLASS_GUARD, HENCHMEN[henchmanId].name, point);
    agent.ownerData = HENCHMAN_CLASS + henchmanId;
    agent.level = GAME_LEVEL_OF_VIEWER;
    return agent;
}
static u32 AddTravellingHenchman(GamePlayer & leader, u32 henchmanId) {
    GameAgent agent = MakeHenchman(henchmanId, {});
    agent.skillBar = GameMakeStartingSkillBar(HENCHMEN[henchmanId].profession);
    agent.level = GameGetLevel(leader);
    GameAgent & henchman = GameAddFollower(leader, agent);
    GameApplyEquipment(*leader.instance, henchman, GameGetStarterEquipment(HENCHMEN[henchmanId].profession));
    return henchman.id;
}
// Shows the weapons of henchmen, except while they sit. The ids of these items are below those of all others.
static void SendHenchmanWeapons(GamePlayer & viewer, const GameAgent & agent) {
    constexpr u32 FIRST_ITEM_ID = 90000;
    const u32 henchmanId = agent.ownerData - HENCHMAN_CLASS;
    if (henchmanId >= HENCHMAN_COUNT || agent.status & CHAR_STATUS_SITTING) return;
    for (GameItem item : GameGetStarterEquipment(HENCHMEN[henchmanId].profession)) {
        if (item.equipSlot > EQUIP_OFF_HAND) continue;
        item.id = FIRST_ITEM_ID + 2 * henchmanId + item.equipSlot;
        GameSendItem(viewer, item);
        viewer.Send(CharEquippedMsg{.agent = agent.id, .slot = item.equipSlot, .item = item.id});
    }
}
static void SendHenchmanClasses(GamePlayer & player) {
    for (u32 henchmanId = 0; henchmanId < HENCHMAN_COUNT; ++henchmanId) {
        const LocalCharacter & henchmanData = HENCHMEN[henchmanId];
        CharClassMsg msg = {.classId = HENCHMAN_CLASS + henchmanId,
                            .appearance = henchmanData.MakeAppearance(),
                            .flags = CHAR_CLASS_HENCHMAN | CHAR_CLASS_TARGET_WHEN_DEAD,
                            .profession = henchmanData.profession,
                            .level = GameGetLevel(player),
                            .scale = 1};
        GameCopyText(msg.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, henchmanData.name}}));
        player.Send(msg);
    }
}
std::vector<u32> GameGetAvailableHenchmen(GameInstance & instance) {
    std::vector<u32> agents;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.ownerData >= HENCHMAN_CLASS && agent.ownerData < HENCHMAN_CLASS + HENCHMAN_COUNT &&
            !GameFindFollower(instance, id))
            agents.push_back(id);
    return agents;
}
static u32 FindAvailableHenchman(GameInstance & instance, u32 henchmanId) {
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.ownerData == HENCHMAN_CLASS + henchmanId && !GameFindFollower(instance, id)) return id;
    return 0;
}
// Sets the level of the party's henchmen to that of the leader. Clients see available henchmen at their own player's
// level.
void GameLevelUpHenchmen(GamePlayer & player) {
    const GameParty * const party = GameGetParty(player);
    if (!party) return;
    for (const u32 id : GameGetAvailableHenchmen(*player.instance))
        if (GameFindAgent(*player.instance, id)->level == GAME_LEVEL_OF_VIEWER)
            player.Send(CharUpdateMsg{.kind = CHAR_UPDATE_LEVEL, .agent = id, .value = GameGetLevel(player)});
    for (const PartyHero & hero : party->heroes)
        if (hero.owner == player.id) {
            PartyHero newHero = hero;
            newHero.level = GameGetLevel(player);
            SendToPartyAndWatchers(*party, MakeMemberMsg(*party, newHero));
        }
    if (party->players[0] != &player) return;
    GameUpdateListing(*player.instance, party->id);
    for (const GameParty::Henchman & henchman : party->henchmen) {
        GameAgent * const agent = GameFindAgent(*player.instance, henchman.agentId);
        if (!agent) continue;
        SendToPartyAndWatchers(*party, MakeMemberMsg(*party, henchman));
        if (!GameFindFollower(*player.instance, henchman.agentId)) continue;
        agent->level = GameGetLevel(player);
        GameSendUpdate(*player.instance, CHAR_UPDATE_LEVEL, agent->id, GAME_NO_OTHER, agent->level);
        GameApplyEquipment(*player.instance, *agent,
                           GameGetStarterEquipment(HENCHMEN[henchman.henchmanId].profession));
    }
}

static void AddHenchman(GamePlayer & leader, u32 henchmanId, u32 agentId);
static void TalkToHenchman(GamePlayer & player, GameAgent & self, u32 henchmanId) {
    const GameParty * const party = GameGetParty(player);
    if (party && std::ranges::count(party->henchmen, henchmanId, &GameParty::Henchman::henchmanId))
        return GameShowDialog(player, self, "I'm ready. Lead on, and I'll follow.");
    if (!FindLedParty(player))
        return GameShowDialog(player, self, "I'd join you, but your party leader has to ask me.");
    if (GamePartyIsFull(*party, *player.instance))
        return GameShowDialog(player, self, "Your party is full. If someone leaves, I'll join you.");
    GameShowDialog(player, self, "Do you want me to join your party?",
                   {{DIALOG_YES, "Yes, join us.",
                     [henchmanId](GamePlayer & leader, GameAgent & speaker) {
                         GameCloseDialog(leader);
                         if (FindLedParty(leader)) AddHenchman(leader, henchmanId, speaker.id);
                     }},
                    {DIALOG_BYE, "Not now."}});
}

static void OnInstanceCreated(GameInstance & instance) {
    if (!GameIsOutpost(instance.key.map)) return;
    u32 townPlace = PLACE_HENCHMEN;
    for (const u32 henchmanId : FindLocalCharacters(instance, HENCHMEN)) {
        GameAgent & henchman = GameAddAgentAtTownPlace(instance, townPlace++, MakeHenchman(henchmanId, {}));
        henchman.onTalk = [henchmanId](GamePlayer & player, GameAgent & self) {
            TalkToHenchman(player, self, henchmanId);
        };
    }
    if (instance.key.map != HOLLOW_QUAY) return;
    GameAddNpc(instance, PLACE_FERRY, CLASS_TOWNSWOMAN, u"Ferrywoman Dell", u"Ferry").onTalk =
        [](GamePlayer & player, GameAgent & self) {
            if (!FindLedParty(player))
                return GameShowDialog(player, self, "Only your party leader can tell me when to leave.");
            GameShowDialog(player, self, "The ferry takes your whole party to Reedgate Camp. Ready to leave?",
                           {{DIALOG_TRAVEL, "Cast off.",
                             [](GamePlayer & leader, GameAgent &) {
                                 GameCloseDialog(leader);
                                 if (GameParty * const party = FindLedParty(leader))
                                     TravelToMap(*party, GAME_REEDGATE_CAMP);
                             }},
                            {DIALOG_BYE, "Not now."}});
        };
}

static void AddHenchman(GamePlayer & leader, u32 henchmanId, u32 agentId) {
    GameParty & party = *GameGetParty(leader);
    const bool isInOtherParty = GameFindFollower(*leader.instance, agentId) != nullptr;
    if (isInOtherParty || std::ranges::count(party.henchmen, henchmanId, &GameParty::Henchman::henchmanId))
        return;
    if (GamePartyIsFull(party, *leader.instance)) return GameShowPartyError(leader, u"Your party is full.");
    party.henchmen.push_back({henchmanId, agentId});
    SendToPartyAndWatchers(party, MakeMemberMsg(party, party.henchmen.back()));
    RemoveStrangersInvite(party);
    OnPartyChanged(*leader.instance, party);
}

// --- arrival and departure

// There is always room for members who follow the group. Others need the party to be no larger than when they left
// it.
static bool CanReturnToGroup(GamePlayer & player, GamePartyGroup & group) {
    const GamePartyGroup::Member * const member = FindReturningMember(group, *player.character);
    if (!member || member->presence == GamePartyGroup::FOLLOWING) return member != nullptr;
    GameInstance & instance = *player.instance;
    const GameParty * const party = FindParty(instance, group);
    const u32 partySize = party ? party->Size() : 0;
    return partySize + 1 + CountWaitingHeroes(player) <=
           std::max(GetMaxPartySize(instance), member->partySize);
}
// The player's group is in this instance, or follows the player here. Otherwise a new one is created.
static std::shared_ptr<GamePartyGroup> FindOrCreateGroup(GamePlayer & player) {
    const GameInstanceKey & instanceKey = player.instance->key;
    const auto isPresentPlayer = [](const GamePartyGroup::Member & member) {
        return !member.isBot && member.presence == GamePartyGroup::PRESENT;
    };
    const auto & groups = GetPartyGroups(*GetPeerGame()).groups;
    for (const auto & group : groups)
        if (group->instanceKey == instanceKey && CanReturnToGroup(player, *group)) return group;
    for (const auto & group : groups)
        if (const auto * member = FindReturningMember(*group, *player.character);
            member && member->presence == GamePartyGroup::DISCONNECTED && group->instanceKey != instanceKey &&
            std::ranges::none_of(group->members, isPresentPlayer))
            return CreateDepartedGroup(*group, instanceKey, player.arrivalPortalMap);
    return CreateGroup({.instanceKey = instanceKey});
}
static GameParty & FindOrCreateParty(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    if (player.isBot) return CreateParty(instance);  // bots exist in many instances at once
    const std::shared_ptr<GamePartyGroup> ownGroup = FindOrCreateGroup(player);
    for (const auto & otherGroup : GetPartyGroups(*GetPeerGame()).groups)
        if (const auto member = FindMember(*otherGroup, *player.character);
            otherGroup != ownGroup && member != otherGroup->members.end())
            member->presence = GamePartyGroup::ELSEWHERE;
    GameParty * const party = FindParty(instance, *ownGroup);
    return party ? *party : CreateParty(instance, ownGroup);
}

// In matches, the second party that travels there is the other team.
static u32 ChooseTeam(const GameInstance & instance, const GameParty & party) {
    const bool isMatch = ConstMissionGet(instance.key.map).type == MISSION_TYPE_MATCH;
    for (const GamePlayer * other : instance.players) {
        const GameParty * const otherParty = isMatch && !other->isBot ? GameGetParty(*other) : nullptr;
        if (!otherParty || !otherParty->partyGroup->travelId) continue;
        return otherParty == &party               ? other->team
               : other->team == GAME_TEAM_PLAYERS ? u32{GAME_TEAM_MONSTERS}
                                                  : u32{GAME_TEAM_PLAYERS};
    }
    return GAME_TEAM_PLAYERS;
}

// The player joins the party before the client has loaded the map.
static void OnEnter(GamePlayer & player) {
    if (player.isObserver) return;
    GetPartyMember(player) = {};
    GameParty & party = FindOrCreateParty(player);
    if (!player.isBot) player.team = ChooseTeam(*player.instance, party);
    AddPlayer(party, player);
}

static void OnSendAgents(GamePlayer & player) {
    if (player.isObserver) return;
    GameInstance & instance = *player.instance;
    GameParty & party = *GameGetParty(player);
    std::string leftBehind;
    GetPartyMember(player).flags = PARTY_PLAYER_PRESENT;
    GetPartyMember(player).enteredMs = GameGetWorld(instance).nowMs;
    SendToPartyAndWatchers(party, MakeMemberMsg(party, player));
    const std::string henchmen = player.character->saveData["henchmen"];
    for (const char henchmanLetter : henchmen) {
        const u32 henchmanId = static_cast<u32>(henchmanLetter - '0');
        const bool isInParty =
            std::ranges::count(party.henchmen, henchmanId, &GameParty::Henchman::henchmanId) != 0;
        if (henchmanId >= HENCHMAN_COUNT || isInParty) continue;
        if (GamePartyIsFull(party, instance, 1 + CountWaitingHeroes(player))) {
            const std::u16string_view name = HENCHMEN[henchmanId].name;
            leftBehind += (leftBehind.empty() ? "" : ", ") + std::string(name.begin(), name.end());
            continue;
        }
        // 0 unless the henchman lives here.
        const u32 localAgentId =
            GameIsOutpost(instance.key.map) ? FindAvailableHenchman(instance, henchmanId) : 0;
        party.henchmen.push_back(
            {henchmanId, localAgentId ? localAgentId : AddTravellingHenchman(player, henchmanId)});
        SendToPartyAndWatchers(party, MakeMemberMsg(party, party.henchmen.back()));
    }
    if (!leftBehind.empty())
        GameSendSystemText(player,
                           "There is no room for your whole party here. Left behind: " + leftBehind + ".");
    OnPartyChanged(instance, party);
}
// Observers belong to no party, and see all of them. Waits for the first party, since bots only come when there are
// observers.
static void SubscribeObservers(GameInstance & instance) {
    const auto & parties = GetPartyRegistry(instance).parties;
    for (GamePlayer * player : instance.players) {
        if (!player->isObserver || !player->hasLoadedMap || parties.empty()) continue;
        if (std::exchange(GetPartyMember(*player).isSubscribed, true)) continue;
        for (const auto & [id, party] : parties) SendPartyMembers(*player, party);
        player->Send(PartyStateMsg{.state = PARTY_IS_OBSERVED});
    }
}
static void OnAgentSent(GamePlayer & player, const GameAgent & agent) {
    SendHenchmanWeapons(player, agent);
    SendPartySize(player, agent);
}
static void OnLeaveInstance(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    RemoveBotsWithLeader(*party, player);
    const GameParty companions = RemovePlayer(*party, player);
    for (const u32 agentId : companions.teamAgents) GameRemoveFollower(*player.instance, agentId);
    for (const PartyHero & hero : companions.heroes) GameRemoveFollower(*player.instance, hero.agent);
    GetPartyMember(player).party = nullptr;
    if (party->players.empty()) {
        RemoveParty(*party);
        GameReturnDroppedItems(*player.instance);
    } else {
        OnPartyChanged(*player.instance, *party);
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
        if (member.presence != GamePartyGroup::ELSEWHERE && CanReturn(member)) addName(member.name);
    return names.empty() ? names : u"Still on the way: " + names + u".";
}
bool GameIsPartyReadyToStart(GameInstance & instance) {
    const auto hasWaited = [&](GamePlayer * player) {
        return player->hasLoadedMap &&
               GameGetWorld(instance).nowMs - GetPartyMember(*player).enteredMs >= MAX_WAIT_MS;
    };
    const auto isPartyComplete = [](const GamePlayer * player) {
        const GameParty * const party = GameGetParty(*player);
        return !party || DescribeAbsentMembers(*party).empty();
    };
    // A second party, of which nobody has arrived yet.
    const auto isTravellingHere = [&](const std::shared_ptr<GamePartyGroup> & group) {
        const auto isFollowing = [](const GamePartyGroup::Member & member) {
            return member.presence == GamePartyGroup::FOLLOWING && CanReturn(member);
        };
        return group->instanceKey == instance.key && !FindParty(instance, *group) &&
               std::ranges::any_of(group->members, isFollowing);
    };
    return (std::ranges::all_of(instance.players, isPartyComplete) &&
            std::ranges::none_of(GetPartyGroups(*GetPeerGame()).groups, isTravellingHere)) ||
           std::ranges::any_of(instance.players, hasWaited);
}
static void OnWorldSent(GamePlayer & player) {
    if (player.isObserver) return;
    SendOwnParty(player);
    const std::u16string missing = DescribeAbsentMembers(*GameGetParty(player));
    if (GameIsPartyInstance(player.instance->key.map) && !GameIsPartyReadyToStart(*player.instance))
        GameSendSystemText(player, (missing.empty() ? u"Your opponents are still on the way." : missing) +
                                       START_TEXT);
}

static void SayToTeam(GamePlayer & player, const char16_t * text) {
    ChatPlayerMsg msg = {.channel = CHAT_TEAM, .player = player.id};
    GameCopyText(msg.text, text);
    GameSendToTeam(player, msg);
}

static bool IsStranger(const GamePlayer & player) {
    return std::ranges::any_of(GetPartyRegistry(*player.instance).strangers,
                               [&](const GameBot & bot) { return &bot.player == &player; });
}
static constexpr char16_t STRANGERS_FAREWELL[] = u"We're expected elsewhere. Farewell, and mind the wolves!";
// Bots stay in town. The first stranger speaks for both.
static void SayFarewell(const GameParty & party) {
    const auto firstStranger =
        std::ranges::find_if(party.players, [](const GamePlayer * player) { return IsStranger(*player); });
    if (firstStranger != party.players.end()) SayToTeam(**firstStranger, STRANGERS_FAREWELL);
    for (GamePlayer * player : party.players)
        if (player->isBot && !IsStranger(*player))
            SayToTeam(*player, u"Go without me. I have something to do here.");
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
        CreateDepartedGroup(*party.partyGroup, instanceKey, arrivalPortalMap);
    }
    if (!isRefused) SayFarewell(party);
    for (GamePlayer * player : players) {
        if (player->isBot) continue;
        if (!player->peer || (!player->hasLoadedMap && reason == GAME_MISSION_OVER)) continue;
        player->isTravelling = true;
        // Sends the reason to the player.
        isRefused ? GameTravel(*player, target)
                  : GameTravelToInstance(*player, instanceKey, arrivalPortalMap);
    }
}

// --- requests

static GameParty * FindLedParty(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    return party && party->players[0] == &player && !player.simulatedError ? party : nullptr;
}

static void InvitePlayer(GamePlayer & leader, GamePlayer & guest);

static void SendDeclined(const GameParty & party, const GamePlayer & guest) {
    GameSendSystemText(*party.players[0], guest.character->name + u" has declined.");
}
static void SendPartyFull(const GameParty & party, const GamePlayer & guest) {
    GameSendSystemText(*party.players[0],
                       guest.character->name + u" wanted to join you, but your party is full.");
}
static void ReplyAsBot(GamePlayer & guest, u32 fromId, bool isAccepted) {
    constexpr u32 REPLY_DELAY_MS = 1000;
    GameRunAfter(*guest.instance, REPLY_DELAY_MS, [&guest, fromId, isAccepted] {
        GameParty * const party = GameGetParty(guest);
        GameParty * const invitingParty = GameFindParty(*guest.instance, fromId);
        if (!party || !invitingParty ||
            !GetPartyRegistry(*guest.instance).invites.contains({fromId, party->id}))
            return;
        RemoveInvite(*guest.instance, fromId, party->id);
        if (!isAccepted) return SendDeclined(*invitingParty, guest);
        if (GamePartyIsFull(*invitingParty, *guest.instance, party->CountPlayersAndHeroes()))
            return SendPartyFull(*invitingParty, guest);
        GamePartyMerge(*party, *invitingParty);
    });
}
static void InvitePlayer(GamePlayer & leader, GamePlayer & guest) {
    GameInstance & instance = *leader.instance;
    GameParty * const party = GameGetParty(leader);
    GameParty * const guestParty = GameGetParty(guest);
    if (!party || !guestParty || party == guestParty) return;
    if (!GameIsOutpost(instance.key.map))  // only clients in towns can accept invitations
        return GameShowPartyError(leader, u"You can only form a party in towns.");
    if (GamePartyIsFull(*party, instance, guestParty->CountPlayersAndHeroes()))
        return GameShowPartyError(leader, u"Not enough room in your party.");
    // Again, because the client may have ignored the first invitation.
    if (!GetPartyRegistry(instance).invites.insert({party->id, guestParty->id}).second)
        return SendInvite(*guestParty, party->id, PARTY_INVITE_IN);
    for (GamePlayer * player : party->players)
        if (GetPartyMember(*player).isSubscribed) SendPartyMembers(*player, *guestParty);
    for (GamePlayer * player : guestParty->players)
        if (GetPartyMember(*player).isSubscribed) SendPartyMembers(*player, *party);
    SendInvite(*party, guestParty->id, PARTY_INVITE_OUT);
    SendInvite(*guestParty, party->id, PARTY_INVITE_IN);
    GamePlayer & guestLeader = *guestParty->players[0];
    if (GameIsIgnored(guestLeader, leader)) return;  // the client ignores the invitation
    GameSendSystemText(guestLeader, leader.character->name + u" invites you to join their party.");
    if (!leader.isBot) RemoveStrangersInvite(*guestParty);
    if (guestLeader.isBot) ReplyAsBot(guestLeader, party->id, !IsStranger(guestLeader));
}

static void OnInvitePlayer(GamePlayer & player, const PartyInvitePlayer & request) {
    if (!FindLedParty(player)) return;
    for (GamePlayer * other : player.instance->players)
        if (other->id == request.player) return InvitePlayer(player, *other);
}
// Describes the district as the client's list of districts does.
static std::u16string DescribeDistrict(const GameInstanceKey & ownKey, const GameInstanceKey & otherKey) {
    const std::string number = std::to_string(otherKey.district);
    if (otherKey.territory == ownKey.territory && otherKey.language == ownKey.language)
        return u"District " + std::u16string(number.begin(), number.end());
    return otherKey.territory == TERRITORY_INTERNATIONAL ? u"the international district"
                                                         : u"a district of another language";
}
static void OnInviteByName(GamePlayer & player, const PartyInviteByName & request) {
    if (!FindLedParty(player)) return;
    // Search this instance first, because bots exist in several instances.
    for (GamePlayer * other : player.instance->players)
        if (GameIsSameName(request.name, other->character->name)) return InvitePlayer(player, *other);
    for (u32 henchmanId = 0; henchmanId < HENCHMAN_COUNT; ++henchmanId)
        if (const u32 agentId = FindAvailableHenchman(*player.instance, henchmanId);
            agentId && GameIsSameName(request.name, HENCHMEN[henchmanId].name))
            return AddHenchman(player, henchmanId, agentId);
    const GamePlayer * const otherPlayer = GetPeerGame()->FindPlayer(request.name);
    const GameInstanceKey & ownKey = player.instance->key;
    if (otherPlayer && !otherPlayer->isBot && GameIsPublicOutpost(ownKey.map) &&
        otherPlayer->instance->key.map == ownKey.map && GameGetFriendStatus(*otherPlayer) != FRIEND_OFFLINE)
        return GameSendSystemText(player, otherPlayer->character->name + u" is in " +
                                              DescribeDistrict(ownKey, otherPlayer->instance->key) +
                                              u". Use the district list above your party to go there.");
    GameShowPartyError(player, (u"Nobody here is called " + std::u16string(request.name) + u".").c_str());
}
static void OnInviteAgent(GamePlayer & player, const PartyInviteAgent & request) {
    const GameAgent * const agent = GameFindAgent(*player.instance, request.agent);
    const u32 henchmanId = agent ? agent->ownerData - HENCHMAN_CLASS : ~0u;
    if (FindLedParty(player) && henchmanId < HENCHMAN_COUNT) AddHenchman(player, henchmanId, request.agent);
}
// The two strangers leave the player's party together.
static void RemoveStrangersFromParty(GameInstance & instance) {
    GamePlayer &firstStranger = GetPartyRegistry(instance).strangers[0].player,
               &secondStranger = GetPartyRegistry(instance).strangers[1].player;
    const GameParty * const party = GameGetParty(firstStranger);
    if (!party || party->players.size() <= STRANGER_COUNT) return;
    SayToTeam(firstStranger, STRANGERS_FAREWELL);
    MoveToParty(firstStranger, CreateParty(instance));
    if (GameGetParty(secondStranger) == party) MoveToParty(secondStranger, *GameGetParty(firstStranger));
}
static void OnAcceptInvite(GamePlayer & player, const PartyAcceptInvite & request) {
    GameParty * const ownParty = FindLedParty(player);
    GameParty * const otherParty = GameFindParty(*player.instance, request.party);
    if (!ownParty || !otherParty ||
        !GetPartyRegistry(*player.instance).invites.contains({request.party, ownParty->id}))
        return;
    RemoveInvite(*player.instance, request.party, ownParty->id);
    if (GamePartyIsFull(*otherParty, *player.instance, ownParty->CountPlayersAndHeroes())) {
        SendPartyFull(*otherParty, player);
        return GameShowPartyError(player, u"Not enough room in that party.");
    }
    constexpr u32 STRANGERS_STAY_MS = 60000;
    GameInstance & instance = *player.instance;
    GamePartyMerge(*ownParty, *otherParty);
    GamePlayer & firstStranger = GetPartyRegistry(instance).strangers[0].player;
    if (GameGetParty(firstStranger) != otherParty) return;
    SayToTeam(firstStranger, u"Good to meet you! We only have a minute, then we're expected elsewhere.");
    GameRunAfter(instance, STRANGERS_STAY_MS, [&instance] { RemoveStrangersFromParty(instance); });
}
static void DeclineInvite(GamePlayer & guest, u32 fromId) {
    const GameParty * const ownParty = GameGetParty(guest);
    const GameParty * const otherParty = GameFindParty(*guest.instance, fromId);
    if (!GetPartyRegistry(*guest.instance).invites.contains({fromId, ownParty->id})) return;
    RemoveInvite(*guest.instance, fromId, ownParty->id);
    if (otherParty) SendDeclined(*otherParty, guest);
}
static void OnDeclineInvite(GamePlayer & player, const PartyDeclineInvite & request) {
    if (!FindLedParty(player)) return;
    const GamePlayer & stranger = GetPartyRegistry(*player.instance).strangers[0].player;
    if (stranger.instance && GameGetParty(stranger)->id == request.party)
        player.character->saveData[SAVE_KEY_DECLINES_STRANGERS] = "1";
    DeclineInvite(player, request.party);
}
static void OnCancelInvite(GamePlayer & player, const PartyCancelInvite & request) {
    if (const GameParty * ownParty = FindLedParty(player))
        RemoveInvite(*player.instance, ownParty->id, request.party);
}
static void OnLeaveParty(GamePlayer & player, const PartyLeave &) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    GamePartyLeave(player);
    if (GameGetParty(player) != party) return;
    if (GameIsOutpost(player.instance->key.map)) RemoveHenchmen(*party);
    SendToPartyAndWatchers(*party,
                           PartyMemberRemovedMsg{.party = party->id, .memberKind = PARTY_MEMBER_HENCHMEN});
    OnPartyChanged(*player.instance, *party);
}
static void OnKickPlayer(GamePlayer & player, const PartyKickPlayer & request) {
    GameParty * const party = FindLedParty(player);
    for (GamePlayer * other : party ? party->players : std::vector<GamePlayer *>()) {
        if (other->id != request.player || other == &player) continue;
        GameSendSystemText(*other, player.character->name + u" has removed you from the party.");
        return GamePartyLeave(*other);
    }
}
static void RemoveHenchman(GameParty & party, u32 agentId) {
    if (!std::erase_if(party.henchmen, [=](const auto & henchman) { return henchman.agentId == agentId; }))
        return;
    GameRemoveFollower(*party.instance, agentId);
    SendToPartyAndWatchers(
        party,
        PartyMemberRemovedMsg{.party = party.id, .memberKind = PARTY_MEMBER_HENCHMAN, .memberId = agentId});
    OnPartyChanged(*party.instance, party);
}
static void OnKickHenchman(GamePlayer & player, const PartyKickHenchman & request) {
    GameParty * const party = FindLedParty(player);
    if (party && GameIsOutpost(player.instance->key.map)) RemoveHenchman(*party, request.agent);
}
bool GamePartyTryMakeRoom(GameParty & party, u32 addedCount) {
    if (party.CountPlayersAndHeroes() + addedCount > GetMaxPartySize(*party.instance)) return false;
    while (GamePartyIsFull(party, *party.instance, addedCount))
        RemoveHenchman(party, party.henchmen.back().agentId);
    return true;
}
static void OnSetHardMode(GamePlayer & player, const PartySetMode & request) {
    GameParty * const party = FindLedParty(player);
    if (!party || !GameCanChooseHardMode(player)) return;
    party->partyGroup->mode = request.isOn ? PARTY_IS_HARD_MODE : 0;
    GamePartySetState(*party, (party->state & ~PARTY_IS_HARD_MODE) | party->partyGroup->mode);
    GameUpdateListing(*player.instance, party->id);
}
static void OnSetReady(GamePlayer & player, const PartySetReady & request) {
    GetPartyMember(player).flags = PARTY_PLAYER_PRESENT | (request.isReady ? PARTY_PLAYER_READY : 0);
    if (const GameParty * party = GameGetParty(player))
        SendToPartyAndWatchers(*party, MakeMemberMsg(*party, player));
}
std::u16string GameRemindUnreadyPlayers(const GameParty & party) {
    std::u16string reason;
    const GamePlayer & leader = *party.players[0];
    for (GamePlayer * player : party.players) {
        if (player == &leader || player->isBot || GetPartyMember(*player).flags & PARTY_PLAYER_READY)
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
    GameParty * const party = FindLedParty(player);
    if (!party) return;
    if (const std::u16string reason = DescribeMissingMembers(*party); !reason.empty())
        GameSendSystemText(player, reason);
    GameSendBattles(player);
    GamePartySetState(*party, party->state | PARTY_IS_LOCKED);
}
static void OnUnlock(GamePlayer & player, const PartyUnlock &) {
    if (GameParty * party = FindLedParty(player))
        GamePartySetState(*party, party->state & ~u32{PARTY_IS_LOCKED});
}

// --- travel and missions

static void TravelToMap(GameParty & party, u32 map) { GamePartyTravel(party, GameMakeTravelRequest(map)); }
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
    GameParty * const party = FindLedParty(player);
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
    map < MAP_COUNT ? TravelToMap(*party, map)
                    : GameShowPartyError(player, u"There is no mission to enter here.");
}
static void OnRequestParty(GamePlayer & player, const PartyRequestParty &) {
    if (FindLedParty(player)) SendMissionChoice(player);
}
static void OnEnterMission(GamePlayer & player, const PartyEnterMission & request) {
    if (GameParty * party = FindLedParty(player)) TravelToMap(*party, request.mission);
}
static void OnBeginState(GamePlayer & player, const PartyBeginState &) {
    if (GameParty * party = FindLedParty(player)) TravelToMap(*party, MAP_GANNET_MOOR);
}
static void OnFollowRedirect(GamePlayer & player, const PartyFollowRedirect &) {
    if (GameParty * party = FindLedParty(player); party && party->state & PARTY_HAS_REDIRECT)
        TravelToMap(*party, MAP_GANNET_MOOR);
}
static void OnTravel(GamePlayer & player, const PartyTravelRequest & request) {
    GameParty * const party = FindLedParty(player);
    if (!party) return GameShowPartyError(player, u"Only the party leader can travel.");
    GamePartyTravel(*party, {.map = request.map,
                             .territory = request.territory,
                             .district = request.district,
                             .language = request.language});
}
static void OnTravelByKey(GamePlayer & player, const PartyTravelByKeyRequest & request) {
    GameParty * const party = FindLedParty(player);
    if (!party) return GameShowPartyError(player, u"Only the party leader can travel.");
    if (!GameGuildFindByHallKey(*GetPeerGame(), request.key))
        return GameShowPartyError(player, u"This guild hall does not exist.");
    TravelRequest target = GameMakeTravelRequest(GAME_RETURN_MAP);  // the key replaces the map
    target.key = request.key;
    GamePartyTravel(*party, target);
}
static void OnTravelBack(GamePlayer & player, const PartyTravelBackRequest &) {
    GameParty * const party = FindLedParty(player);
    party ? TravelToMap(*party, 0) : GameShowPartyError(player, u"Only the party leader can travel.");
}

// --- strangers

std::u16string GameFindStrangerName(const std::u16string & name) {
    for (const LocalCharacter & stranger : STRANGERS)
        if (GameIsSameName(name, stranger.name)) return stranger.name;
    return u"";
}

static void InviteLonePlayers(GameInstance & instance) {
    constexpr u32 HOLLOW_QUAY_DELAY_MS = 20000,
                  DEFAULT_DELAY_MS = 240000;  // travellers are left alone for a while
    const u32 delayMs = instance.key.map == HOLLOW_QUAY ? HOLLOW_QUAY_DELAY_MS : DEFAULT_DELAY_MS;
    PartyRegistry & registry = GetPartyRegistry(instance);
    auto & invitedCharacters = GetPartyGroups(*GetPeerGame()).charactersInvitedByStrangers;
    if (!GameIsPublicOutpost(instance.key.map)) return;
    if (!registry.strangers[0].player.instance) {
        GameBot * bot = registry.strangers;
        for (const u32 row : FindLocalCharacters(instance, STRANGERS))
            GameAddBot(instance, *bot++, STRANGERS[row].name, STRANGERS[row].MakeAppearance());
        MoveToParty(registry.strangers[1].player, *GameGetParty(registry.strangers[0].player));
        return;
    }
    for (GamePlayer * player : std::list<GamePlayer *>(instance.players)) {
        const GameParty * const party = GameGetParty(*player);
        const bool isInvited = party && std::ranges::any_of(registry.invites, [&](const auto & fromAndToId) {
                                   return fromAndToId.second == party->id;
                               });
        const bool isAlone = party && party->Size() == 1 && !player->isBot &&
                             GetPartyMember(*player).isSubscribed && !isInvited;
        if (!isAlone || invitedCharacters.contains(player->character->name) ||
            player->character->saveData.contains(SAVE_KEY_DECLINES_STRANGERS) ||
            GameGetWorld(instance).nowMs - GetPartyMember(*player).enteredMs < delayMs)
            continue;
        invitedCharacters.insert(player->character->name);
        InvitePlayer(registry.strangers[0].player, *player);
    }
}
// Removes dead agents from the players' called targets.
static void OnDeath(GameInstance & instance, GameAgent & agent) {
    for (GamePlayer * player : instance.players)
        if (GetPartyMember(*player).calledTargetId == agent.id) GamePartyCallTarget(*player, 0);
}
static void OnTick(GameInstance & instance, u32) {
    const auto isArrivedPlayer = [](const GamePlayer * player) {
        return !player->isBot && player->hasLoadedMap;
    };
    if (std::ranges::any_of(instance.players, isArrivedPlayer)) InviteLonePlayers(instance);
    GameFollowTick(instance);
    SubscribeObservers(instance);
}

static void RunInviteCommand(GamePlayer & player, const std::string & name) {
    PartyInviteByName request = {};
    GameCopyText(request.name, std::u16string(name.begin(), name.end()).c_str());
    if (!name.empty()) return OnInviteByName(player, request);
    GameBot & stranger = GetPartyRegistry(*player.instance).strangers[0];
    if (stranger.player.instance) InvitePlayer(stranger.player, player);
}
static void RunRedirectCommand(GamePlayer & player, const std::string &) {
    if (GameParty * party = GameGetParty(player))
        GamePartySetState(*party, party->state ^ PARTY_HAS_REDIRECT);
}
static void RunPartyNoticeCommand(GamePlayer & player, const std::string & seconds) {
    constexpr int MAX_SECONDS = 3600;
    PartyRedirectNoticeMsg msg = {
        .hasCancelButton = 1,
        .seconds = static_cast<u32>(std::clamp(std::atoi(seconds.c_str()), 0, MAX_SECONDS))};
    if (msg.seconds)
        GameCopyText(
            msg.text,
            TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Another party is waiting for yours at the bridge."}}));
    player.Send(msg);
}
static void RunPartyWaitsCommand(GamePlayer & player, const std::string & argument) {
    player.Send(PartyWaitingMsg{.isWaiting = argument != "0"});
}
static void RunPartyMessageCommand(GamePlayer & player, const std::string &) {
    PartyTextMsg msg = {};
    GameCopyText(msg.text,
                 TextEncode(TEXT_PLAIN,
                            {{TEXT_STR1, u"Two members of your party are still in town. Go without them?"}}));
    player.Send(msg);
}
static void RunOthersCommand(GamePlayer & player, const std::string & count) {
    constexpr int MAX_COUNT = 12;
    if (const GameParty * party = GameGetParty(player))
        player.Send(PartyExtraCountMsg{
            .party = party->id,
            .count = static_cast<u32>(std::clamp(std::atoi(count.c_str()), 0, MAX_COUNT))});
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnInvitePlayer>(), GameHandles<OnInviteByName>(),  GameHandles<OnInviteAgent>(),
    GameHandles<OnAcceptInvite>(), GameHandles<OnDeclineInvite>(), GameHandles<OnCancelInvite>(),
    GameHandles<OnLeaveParty>(),   GameHandles<OnKickPlayer>(),    GameHandles<OnKickHenchman>(),
    GameHandles<OnSetHardMode>(),  GameHandles<OnSetReady>(),      GameHandles<OnLock>(),
    GameHandles<OnUnlock>(),       GameHandles<OnEnterMap>(),      GameHandles<OnRequestParty>(),
    GameHandles<OnEnterMission>(), GameHandles<OnBeginState>(),    GameHandles<OnFollowRedirect>(),
    GameHandles<OnTravel>(),       GameHandles<OnTravelByKey>(),   GameHandles<OnTravelBack>(),
};
static const GameCommand COMMANDS[] = {
    {"invite", "invites you to another party; NAME: invites this player to yours", RunInviteCommand},
    {"redirect", "shows or hides the offer to follow another party", RunRedirectCommand},
    {"partynotice", "SECONDS: shows how long another party will wait for yours; 0: hides it",
     RunPartyNoticeCommand},
    {"partywaits", "makes your party wait for the server; 0: ends it", RunPartyWaitsCommand},
    {"partymessage", "asks your party a question", RunPartyMessageCommand},
    {"partyothers", "COUNT: adds party members that you cannot see", RunOthersCommand},
};
const PeerTopic PEER_PYCLI = {.handlers = HANDLERS,
                              .commands = COMMANDS,
                              .onInstanceCreated = OnInstanceCreated,
                              .onEnter = OnEnter,
                              .onMapLoaded = SendHenchmanClasses,
                              .onSendAgents = OnSendAgents,
                              .onWorldSent = OnWorldSent,
                              .onAgentSent = OnAgentSent,
                              .onDeath = OnDeath,
                              .onLeave = OnLeaveInstance,
                              .onTick = OnTick};
