// Members of parties, and what clients see of them. Each player starts in a party of one.
#include "base/rtl/time.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/party/gamepartyint.h"
#include <algorithm>
#include <cmath>

std::vector<u32> GameFindLocalCharacters(const GameInstance & instance,
                                         std::span<const GameLocalCharacter> characters) {
    u32 mapFile = GameGetMap(instance.key.map).file;
    if (!std::ranges::count(characters, mapFile, &GameLocalCharacter::mapFile)) mapFile = MAP_TOWN;
    std::vector<u32> rows;
    for (u32 row = 0; row < characters.size(); ++row)
        if (characters[row].mapFile == mapFile) rows.push_back(row);
    return rows;
}
GamePartyRegistry & GameGetPartyRegistry(GameInstance & instance) {
    return instance.states.Get<GamePartyRegistry>();
}
GamePartyMember & GameGetPartyMember(GamePlayer & player) { return player.states.Get<GamePartyMember>(); }

GameParty * GameFindParty(GameInstance & instance, u32 id) {
    const auto found = GameGetPartyRegistry(instance).parties.find(id);
    return found == GameGetPartyRegistry(instance).parties.end() ? nullptr : &found->second;
}
GameParty * GameGetParty(const GamePlayer & player) {
    return GameGetPartyMember(const_cast<GamePlayer &>(player)).party;
}
u32 GameCountWaitingHeroes(const GamePlayer & player) {
    return static_cast<u32>(player.character->saveData["heroes"].size());
}
u32 GameParty::CountPlayersAndHeroes() const {
    usize count = players.size() + heroes.size();
    for (const GamePlayer * player : players)
        if (!player->hasLoadedMap) count += GameCountWaitingHeroes(*player);
    return static_cast<u32>(count);
}
// Parties can enter explorable areas with as many members as outposts beside them allow.
u32 GameGetMaxPartySize(const GameInstance & instance) {
    constexpr u32 MAX_WILDS_PARTY = 8;
    const u32 map = instance.key.map;
    return GameIsExplorable(map) ? MAX_WILDS_PARTY : ConstMissionGet(map).partySize;
}
bool GamePartyIsFull(const GameParty & party, const GameInstance & instance, u32 addedCount) {
    return party.Size() + addedCount > GameGetMaxPartySize(instance);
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

PartyPlayerMsg GameMakePartyMemberMsg(const GameParty & party, GamePlayer & player) {
    return {.party = party.id, .player = player.id, .flags = GameGetPartyMember(player).flags};
}
PartyHeroMsg GameMakePartyMemberMsg(const GameParty & party, const PartyHero & hero) {
    return {.party = party.id,
            .agent = hero.agent,
            .owner = hero.owner,
            .hero = hero.heroId,
            .level = hero.level};
}
void GameSendPartyMembers(GamePlayer & receiver, const GameParty & party) {
    receiver.Send(PartyAddedMsg{.party = party.id});
    for (GamePlayer * player : party.players) receiver.Send(GameMakePartyMemberMsg(party, *player));
    for (const GameParty::Henchman & henchman : party.henchmen)
        receiver.Send(GameMakePartyMemberMsg(party, henchman));
    for (const PartyHero & hero : party.heroes) receiver.Send(GameMakePartyMemberMsg(party, hero));
    for (const u32 agentId : party.teamAgents)
        receiver.Send(PartyTeamAgentMsg{.party = party.id, .agent = agentId});
}

void GameSendOwnParty(GamePlayer & player) {
    const GameParty & party = *GameGetParty(player);
    GameSendPartyMembers(player, party);
    player.Send(OwnPartyMsg{.party = party.id});
    player.Send(PartyStateMsg{.state = party.state});
    GameGetPartyMember(player).isSubscribed = true;
    for (GamePlayer * other : party.players)
        if (const u32 calledTargetId = GameGetPartyMember(*other).calledTargetId)
            player.Send(PartyCalledTargetMsg{.player = other->id, .agent = calledTargetId});
    for (const auto & [fromId, toId] : GameGetPartyRegistry(*player.instance).invites) {
        const GameParty * const other = GameFindParty(*player.instance, fromId == party.id ? toId : fromId);
        if ((fromId != party.id && toId != party.id) || !other) continue;
        GameSendPartyMembers(player, *other);
        player.Send(PartyInviteMsg{.party = other->id,
                                   .direction = fromId == party.id ? PARTY_INVITE_OUT : PARTY_INVITE_IN});
    }
    GameSetPartyFlag(player, party.flag.point, party.flag.plane);
}

void GameSayToTeam(GamePlayer & player, const char16_t * text) {
    ChatPlayerMsg msg = {.channel = CHAT_TEAM, .player = player.id};
    GameCopyText(msg.text, text);
    GameSendToTeam(player, msg);
}

void GamePartySetState(GameParty & party, u32 state) {
    party.state = state;
    GameSendToParty(party, PartyStateMsg{.state = state});
}
// Call it when the leader has changed. Until the party leaves the outpost, hard mode stays on only if the new leader
// can select it, and therefore sees it.
static void UpdateHardMode(GameParty & party) {
    const bool hasDeparted = !GameIsOutpost(party.instance->key.map);
    const u32 mode = hasDeparted || GameCanChooseHardMode(*party.players[0]) ? party.partyGroup->mode : 0;
    const u32 state = (party.state & ~u32{PARTY_IS_LOCKED | PARTY_IS_HARD_MODE}) | mode;
    if (state != party.state) GamePartySetState(party, state);
}

// Shows the size of the party above its leader.
static void SendPartySize(GamePlayer & viewer, const GameAgent & agent) {
    const GameParty * const party = agent.player ? GameGetParty(*agent.player) : nullptr;
    if (!party) return;
    const bool isLeader = agent.player == party->players[0] && party->players.size() > 1;
    viewer.Send(CharPartySizeMsg{.player = agent.player->id, .partySize = isLeader ? party->Size() : 0});
}
void GameOnPartyChanged(GameInstance & instance, const GameParty & party) {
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

// --- members

GameParty & GameCreateParty(GameInstance & instance, std::shared_ptr<GamePartyGroup> group) {
    GamePartyRegistry & registry = GameGetPartyRegistry(instance);
    GameParty & party = registry.parties[++registry.lastPartyId];
    party.id = registry.lastPartyId;
    party.instance = &instance;
    party.partyGroup = group ? group : GameCreatePartyGroup({.instanceKey = instance.key});
    party.state = party.partyGroup->mode;
    return party;
}
GameParty * GameFindPartyByGroup(GameInstance & instance, const GamePartyGroup & group) {
    for (auto & [id, party] : GameGetPartyRegistry(instance).parties)
        if (party.partyGroup.get() == &group) return &party;
    return nullptr;
}
bool GameHasPartyWithMember(GameInstance & instance, const std::u16string & name) {
    return std::ranges::any_of(GameGetPartyRegistry(instance).parties, [&](const auto & idAndParty) {
        return std::ranges::count(idAndParty.second.partyGroup->members, name,
                                  &GamePartyGroup::Member::name) != 0;
    });
}
// Call it when the last player has left the instance. Members may still return.
void GameRemoveParty(GameParty & party) {
    GameInstance & instance = *party.instance;
    GameRemoveHenchmen(party);
    const auto invites = GameGetPartyRegistry(instance).invites;
    for (const auto & [fromId, toId] : invites)
        if (fromId == party.id || toId == party.id) GameRemovePartyInvite(instance, fromId, toId);
    GameSendToPartyAndWatchers(party, PartyRemovedMsg{.party = party.id});
    const u32 id = party.id;
    GameGetPartyRegistry(instance).parties.erase(id);
    GameUpdateListing(instance, id);
}

// A returning leader leads again. Clients keep members in order of arrival, so the players after the new one are sent
// again.
void GamePartyAddPlayer(GameParty & party, GamePlayer & player) {
    if (party.players.empty()) GameSendToPartyAndWatchers(party, PartyAddedMsg{.party = party.id});
    GamePartyGroup & group = *party.partyGroup;
    if (GamePartyFindMember(group, *player.character) == group.members.end())
        group.members.push_back({player.character->name, player.isBot});
    GamePartyFindMember(group, *player.character)->presence = GamePartyGroup::PRESENT;
    const auto getOrder = [&](const GamePlayer * candidate) {
        return GamePartyFindMember(group, *candidate->character);
    };
    auto position = party.players.insert(
        std::ranges::upper_bound(party.players, getOrder(&player), {}, getOrder), &player);
    GameGetPartyMember(player).party = &party;
    GameSendToPartyAndWatchers(party, GameMakePartyMemberMsg(party, player));
    if (position == party.players.begin()) UpdateHardMode(party);
    while (++position != party.players.end()) {
        GamePlayer & laterPlayer = **position;
        GameSendToPartyAndWatchers(party, PartyMemberRemovedMsg{.party = party.id,
                                                                .memberKind = PARTY_MEMBER_PLAYER,
                                                                .memberId = laterPlayer.id});
        GameSendToPartyAndWatchers(party, GameMakePartyMemberMsg(party, laterPlayer));
        if (const u32 calledTargetId = GameGetPartyMember(laterPlayer).calledTargetId)
            GameSendToParty(party, PartyCalledTargetMsg{.player = laterPlayer.id, .agent = calledTargetId});
    }
}
GameParty GamePartyRemovePlayer(GameParty & party, GamePlayer & player) {
    GameParty companions;
    const auto sendRemoved = [&](PartyMember member, u32 memberId) {
        GameSendToPartyAndWatchers(
            party, PartyMemberRemovedMsg{.party = party.id, .memberKind = member, .memberId = memberId});
    };
    const bool wasLeader = party.players[0] == &player;
    if (wasLeader) {  // the flag and the invitations were the leader's
        GameSetPartyFlag(player, {INFINITY, INFINITY}, 0);
        const auto invites = GameGetPartyRegistry(*player.instance).invites;
        for (const auto & [fromId, toId] : invites)
            if (fromId == party.id) GameRemovePartyInvite(*player.instance, fromId, toId);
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
    const auto member = GamePartyFindMember(*party.partyGroup, *player.character);
    if (member != party.partyGroup->members.end()) {  // missing after a departure, or a change of the name
        member->partySize = party.Size() + 1 + GameCountWaitingHeroes(player);
        // At least as large as any other member remembers, so that there is room for all who return.
        for (const GamePartyGroup::Member & other : party.partyGroup->members)
            if (other.presence == GamePartyGroup::DISCONNECTED && GamePartyCanReturn(other))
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
        GameSendToPartyAndWatchers(party, GameMakePartyMemberMsg(party, hero));
        party.heroes.push_back(hero);
    }
    for (const u32 agentId : companions.teamAgents) {
        GameSendToPartyAndWatchers(party, PartyTeamAgentMsg{.party = party.id, .agent = agentId});
        party.teamAgents.push_back(agentId);
    }
}

void GameMoveToParty(GamePlayer & player, GameParty & newParty) {
    GameInstance & instance = *player.instance;
    GameParty & oldParty = *GameGetParty(player);
    // Otherwise the client receives everything when it has loaded the map.
    const bool wasSubscribed = std::exchange(GameGetPartyMember(player).isSubscribed, false);
    const bool wasLeader = oldParty.players[0] == &player;
    // The client no longer needs parties that invited the old one.
    for (const auto & [fromId, toId] : GameGetPartyRegistry(instance).invites)
        if (wasSubscribed && (fromId == oldParty.id || toId == oldParty.id)) {
            const u32 otherId = fromId == oldParty.id ? toId : fromId;
            player.Send(
                PartyInviteMsg{.party = otherId,
                               .direction = fromId == oldParty.id ? PARTY_INVITE_OUT : PARTY_INVITE_IN,
                               .isRemoved = true});
            player.Send(PartyRemovedMsg{.party = otherId});
        }
    const GameParty companions = GamePartyRemovePlayer(oldParty, player);
    GameRemoveFromPartyGroup(*oldParty.partyGroup, *player.character);
    GameRemoveFromPartyGroup(*newParty.partyGroup,
                             *player.character);  // a previous leader does not lead again
    GameGetPartyMember(player).flags &= PARTY_PLAYER_PRESENT;
    GamePartyAddPlayer(newParty, player);
    AddCompanions(newParty, companions);
    if (wasSubscribed) {
        GameSendOwnParty(player);
        GameSendOwnListing(player);
        GameSendTournaments(player);
    }
    const u32 oldPartyId = oldParty.id;
    if (oldParty.players.empty()) {
        GameRemoveParty(oldParty);
    } else {
        if (wasLeader) {  // the listing and the mode were the leader's
            GameRemoveListing(instance, oldParty.id);
            oldParty.partyGroup->mode = 0;
            UpdateHardMode(oldParty);
        }
        GameOnPartyChanged(instance, oldParty);
    }
    if (wasSubscribed) player.Send(PartyRemovedMsg{.party = oldPartyId});
    GameOnPartyChanged(instance, newParty);
}
// Bots joined because of the leader, and must not become the leader.
void GamePartyRemoveBotsWithLeader(const GameParty & party, const GamePlayer & leavingPlayer) {
    if (party.players[0] != &leavingPlayer || leavingPlayer.isBot) return;
    for (GamePlayer * other : std::vector(party.players))
        if (other->isBot) GameMoveToParty(*other, GameCreateParty(*party.instance));
}
void GamePartyLeave(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    GamePartyRemoveBotsWithLeader(*party, player);
    if (party->players.size() > 1) return GameMoveToParty(player, GameCreateParty(*player.instance));
    // Members who lost their connection keep the old group, and return to it without this player.
    GameRemoveFromPartyGroup(*party->partyGroup, *player.character);
    party->partyGroup = GameCreatePartyGroup({.instanceKey = party->partyGroup->instanceKey,
                                              .mode = party->partyGroup->mode,
                                              .members = {{player.character->name, player.isBot}}});
}
void GamePartyMerge(const GameParty & oldParty, GameParty & newParty) {
    GameRemovePartyInvite(*newParty.instance, newParty.id,
                          oldParty.id);  // the parties may have met in another way
    GameRemovePartyInvite(*newParty.instance, oldParty.id, newParty.id);
    for (GamePlayer * player : std::vector(oldParty.players)) GameMoveToParty(*player, newParty);
}

void GamePartyAddHero(GamePlayer & player, u32 heroId, u32 agentId, u32 level) {
    GameParty companions;
    companions.heroes.push_back({agentId, player.id, heroId, level});
    if (GameParty * party = GameGetParty(player)) {
        AddCompanions(*party, companions);
        GameOnPartyChanged(*player.instance, *party);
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
    GameSendToPartyAndWatchers(
        *party,
        PartyMemberRemovedMsg{.party = party->id, .memberKind = PARTY_MEMBER_HERO, .memberId = agentId});
    GameOnPartyChanged(*player.instance, *party);
}
void GamePartyRemoveTeamAgent(GamePlayer & player, u32 agentId) {
    GameParty * const party = GameGetParty(player);
    if (party && std::erase(party->teamAgents, agentId))
        GameSendToPartyAndWatchers(*party, PartyMemberRemovedMsg{.party = party->id,
                                                                 .memberKind = PARTY_MEMBER_TEAM_AGENT,
                                                                 .memberId = agentId});
}

void GamePartyCallTarget(GamePlayer & player, u32 agentId) {  // 0: no target
    GameGetPartyMember(player).calledTargetId = agentId;
    if (const GameParty * party = GameGetParty(player))
        GameSendToParty(*party, PartyCalledTargetMsg{.player = player.id, .agent = agentId});
}

static void OnInstanceCreated(GameInstance & instance) {
    if (GameIsOutpost(instance.key.map)) GameAddHenchmenToTown(instance);
}
// Observers belong to no party, and see all of them. Waits for the first party, since bots only come when there are
// observers.
static void SubscribeObservers(GameInstance & instance) {
    const auto & parties = GameGetPartyRegistry(instance).parties;
    for (GamePlayer * player : instance.players) {
        if (!player->isObserver || !player->hasLoadedMap || parties.empty()) continue;
        if (std::exchange(GameGetPartyMember(*player).isSubscribed, true)) continue;
        for (const auto & [id, party] : parties) GameSendPartyMembers(*player, party);
        player->Send(PartyStateMsg{.state = PARTY_IS_OBSERVED});
    }
}
static void OnAgentSent(GamePlayer & player, const GameAgent & agent) {
    GameSendHenchmanWeapons(player, agent);
    SendPartySize(player, agent);
}

// --- requests

GameParty * GameFindLedParty(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    return party && party->players[0] == &player && !player.simulatedError ? party : nullptr;
}
static void OnLeaveParty(GamePlayer & player, const PartyLeave &) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    GamePartyLeave(player);
    if (GameGetParty(player) != party) return;
    if (GameIsOutpost(player.instance->key.map)) GameRemoveHenchmen(*party);
    GameSendToPartyAndWatchers(
        *party, PartyMemberRemovedMsg{.party = party->id, .memberKind = PARTY_MEMBER_HENCHMEN});
    GameOnPartyChanged(*player.instance, *party);
}
static void OnKickPlayer(GamePlayer & player, const PartyKickPlayer & request) {
    GameParty * const party = GameFindLedParty(player);
    for (GamePlayer * other : party ? party->players : std::vector<GamePlayer *>()) {
        if (other->id != request.player || other == &player) continue;
        GameSendSystemText(*other, player.character->name + u" has removed you from the party.");
        return GamePartyLeave(*other);
    }
}
static void OnSetHardMode(GamePlayer & player, const PartySetMode & request) {
    GameParty * const party = GameFindLedParty(player);
    if (!party || !GameCanChooseHardMode(player)) return;
    party->partyGroup->mode = request.isOn ? PARTY_IS_HARD_MODE : 0;
    GamePartySetState(*party, (party->state & ~PARTY_IS_HARD_MODE) | party->partyGroup->mode);
    GameUpdateListing(*player.instance, party->id);
}
// Removes dead agents from the players' called targets.
static void OnDeath(GameInstance & instance, GameAgent & agent) {
    for (GamePlayer * player : instance.players)
        if (GameGetPartyMember(*player).calledTargetId == agent.id) GamePartyCallTarget(*player, 0);
}
static void OnTick(GameInstance & instance, u32) {
    const auto isArrivedPlayer = [](const GamePlayer * player) {
        return !player->isBot && player->hasLoadedMap;
    };
    if (std::ranges::any_of(instance.players, isArrivedPlayer)) GameInviteLonePlayers(instance);
    GameFollowTick(instance);
    SubscribeObservers(instance);
}

// --- commands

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

static const GameHandler HANDLERS[] = {GameHandles<OnLeaveParty>(), GameHandles<OnKickPlayer>(),
                                       GameHandles<OnSetHardMode>()};
static const GameCommand COMMANDS[] = {
    {"invite", "invites you to another party; NAME: invites this player to yours", GameRunInviteCommand},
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
                              .onEnter = GamePartyOnEnter,
                              .onMapLoaded = GameSendHenchmanClasses,
                              .onSendAgents = GamePartyOnSendAgents,
                              .onWorldSent = GamePartyOnWorldSent,
                              .onAgentSent = OnAgentSent,
                              .onDeath = OnDeath,
                              .onLeave = GamePartyOnLeave,
                              .onTick = OnTick};
