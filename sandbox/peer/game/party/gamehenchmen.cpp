// Henchmen: they wait in towns, join parties for free, and follow the leader.
#include "qv/char/chcli.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gamepartyint.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/game/people/gametalk.h"
#include <algorithm>

constexpr GameLocalCharacter HENCHMEN[] = {
#include <table/henchman.inc>
};
constexpr u32 HENCHMAN_COUNT = ArrayLength(HENCHMEN);
constexpr u32 HENCHMAN_CLASS = CHAR_OWNER_CLASS + 200;
constexpr u32 HENCHMEN_PER_TOWN = TOWN_PLACE_COUNT - PLACE_HENCHMEN;
static_assert(GameHasCountPerTown(HENCHMEN, HENCHMEN_PER_TOWN));

PartyHenchmanMsg GameMakePartyMemberMsg(const GameParty & party, const GameParty::Henchman & henchman) {
    const GameLocalCharacter & henchmanData = HENCHMEN[henchman.henchmanId];
    PartyHenchmanMsg msg = {.party = party.id,
                            .agent = henchman.agentId,
                            .profession = henchmanData.profession,
                            .level = GameGetLevel(*party.players[0])};
    GameCopyText(msg.name, henchmanData.name);
    return msg;
}
// Henchmen who live in this town stay here; all others are removed from the map.
void GameRemoveHenchmen(GameParty & party) {
    for (const GameParty::Henchman & henchman : std::exchange(party.henchmen, {}))
        GameRemoveFollower(*party.instance, henchman.agentId);
}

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
void GameSendHenchmanWeapons(GamePlayer & viewer, const GameAgent & agent) {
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
void GameSendHenchmanClasses(GamePlayer & player) {
    for (u32 henchmanId = 0; henchmanId < HENCHMAN_COUNT; ++henchmanId) {
        const GameLocalCharacter & henchmanData = HENCHMEN[henchmanId];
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
            GameSendToPartyAndWatchers(*party, GameMakePartyMemberMsg(*party, newHero));
        }
    if (party->players[0] != &player) return;
    GameUpdateListing(*player.instance, party->id);
    for (const GameParty::Henchman & henchman : party->henchmen) {
        GameAgent * const agent = GameFindAgent(*player.instance, henchman.agentId);
        if (!agent) continue;
        GameSendToPartyAndWatchers(*party, GameMakePartyMemberMsg(*party, henchman));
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
    if (!GameFindLedParty(player))
        return GameShowDialog(player, self, "I'd join you, but your party leader has to ask me.");
    if (GamePartyIsFull(*party, *player.instance))
        return GameShowDialog(player, self, "Your party is full. If someone leaves, I'll join you.");
    GameShowDialog(player, self, "Do you want me to join your party?",
                   {{DIALOG_YES, "Yes, join us.",
                     [henchmanId](GamePlayer & leader, GameAgent & speaker) {
                         GameCloseDialog(leader);
                         if (GameFindLedParty(leader)) AddHenchman(leader, henchmanId, speaker.id);
                     }},
                    {DIALOG_BYE, "Not now."}});
}

void GameAddHenchmenToTown(GameInstance & instance) {
    u32 townPlace = PLACE_HENCHMEN;
    for (const u32 henchmanId : GameFindLocalCharacters(instance, HENCHMEN)) {
        GameAgent & henchman = GameAddAgentAtTownPlace(instance, townPlace++, MakeHenchman(henchmanId, {}));
        henchman.onTalk = [henchmanId](GamePlayer & player, GameAgent & self) {
            TalkToHenchman(player, self, henchmanId);
        };
    }
}

static void AddHenchman(GamePlayer & leader, u32 henchmanId, u32 agentId) {
    GameParty & party = *GameGetParty(leader);
    const bool isInOtherParty = GameFindFollower(*leader.instance, agentId) != nullptr;
    if (isInOtherParty || std::ranges::count(party.henchmen, henchmanId, &GameParty::Henchman::henchmanId))
        return;
    if (GamePartyIsFull(party, *leader.instance)) return GameShowPartyError(leader, u"Your party is full.");
    party.henchmen.push_back({henchmanId, agentId});
    GameSendToPartyAndWatchers(party, GameMakePartyMemberMsg(party, party.henchmen.back()));
    GameRemoveStrangersInvite(party);
    GameOnPartyChanged(*leader.instance, party);
}

// Those who live in this town join the party from there.
void GameAddSavedHenchmen(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    GameParty & party = *GameGetParty(player);
    std::string leftBehind;
    const std::string henchmen = player.character->saveData["henchmen"];
    for (const char henchmanLetter : henchmen) {
        const u32 henchmanId = static_cast<u32>(henchmanLetter - '0');
        const bool isInParty =
            std::ranges::count(party.henchmen, henchmanId, &GameParty::Henchman::henchmanId) != 0;
        if (henchmanId >= HENCHMAN_COUNT || isInParty) continue;
        if (GamePartyIsFull(party, instance, 1 + GameCountWaitingHeroes(player))) {
            const std::u16string_view name = HENCHMEN[henchmanId].name;
            leftBehind += (leftBehind.empty() ? "" : ", ") + std::string(name.begin(), name.end());
            continue;
        }
        // 0 unless the henchman lives here.
        const u32 localAgentId =
            GameIsOutpost(instance.key.map) ? FindAvailableHenchman(instance, henchmanId) : 0;
        party.henchmen.push_back(
            {henchmanId, localAgentId ? localAgentId : AddTravellingHenchman(player, henchmanId)});
        GameSendToPartyAndWatchers(party, GameMakePartyMemberMsg(party, party.henchmen.back()));
    }
    if (!leftBehind.empty())
        GameSendSystemText(player,
                           "There is no room for your whole party here. Left behind: " + leftBehind + ".");
}
bool GameTryInviteHenchman(GamePlayer & leader, const std::u16string & name) {
    for (u32 henchmanId = 0; henchmanId < HENCHMAN_COUNT; ++henchmanId)
        if (const u32 agentId = FindAvailableHenchman(*leader.instance, henchmanId);
            agentId && GameIsSameName(name, HENCHMEN[henchmanId].name)) {
            AddHenchman(leader, henchmanId, agentId);
            return true;
        }
    return false;
}

// --- requests

static void OnInviteAgent(GamePlayer & player, const PartyInviteAgent & request) {
    const GameAgent * const agent = GameFindAgent(*player.instance, request.agent);
    const u32 henchmanId = agent ? agent->ownerData - HENCHMAN_CLASS : ~0u;
    if (GameFindLedParty(player) && henchmanId < HENCHMAN_COUNT)
        AddHenchman(player, henchmanId, request.agent);
}
static void RemoveHenchman(GameParty & party, u32 agentId) {
    if (!std::erase_if(party.henchmen, [=](const auto & henchman) { return henchman.agentId == agentId; }))
        return;
    GameRemoveFollower(*party.instance, agentId);
    GameSendToPartyAndWatchers(
        party,
        PartyMemberRemovedMsg{.party = party.id, .memberKind = PARTY_MEMBER_HENCHMAN, .memberId = agentId});
    GameOnPartyChanged(*party.instance, party);
}
static void OnKickHenchman(GamePlayer & player, const PartyKickHenchman & request) {
    GameParty * const party = GameFindLedParty(player);
    if (party && GameIsOutpost(player.instance->key.map)) RemoveHenchman(*party, request.agent);
}
bool GamePartyTryMakeRoom(GameParty & party, u32 addedCount) {
    if (party.CountPlayersAndHeroes() + addedCount > GameGetMaxPartySize(*party.instance)) return false;
    while (GamePartyIsFull(party, *party.instance, addedCount))
        RemoveHenchman(party, party.henchmen.back().agentId);
    return true;
}

static const GameHandler HANDLERS[] = {GameHandles<OnInviteAgent>(), GameHandles<OnKickHenchman>()};
const PeerTopic PEER_HENCHMEN = {.handlers = HANDLERS};
