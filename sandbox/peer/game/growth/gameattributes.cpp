// Attributes. Each level gives points, the professions decide which attributes can be raised. Heroes have as many
// points as their player. The AI distributes them until the player does.
#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chcliattrib.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include <algorithm>
#include <cstdlib>
#include <set>

static const char SAVE_KEY_ATTRIBUTES[] = "attributes";
static constexpr u32 NO_SEQUENCE = 0;  // the client has not sent any

static u32 GetTotalPoints(const GamePlayer & player) {
    constexpr u32 POINTS_AT_LEVEL_1 = 20, POINTS_PER_LEVEL = 9;
    return POINTS_AT_LEVEL_1 + POINTS_PER_LEVEL * (GameGetLevel(player) - 1);
}

GameProfessions GameGetProfessions(const GamePlayer & player) {
    const auto savedSecondary = player.character->saveData.find("secondary");
    return {CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance),
            savedSecondary == player.character->saveData.end()
                ? u32{PROFESSION_NONE}
                : static_cast<u32>(std::atoi(savedSecondary->second.c_str()))};
}
static bool CanRaiseAttribute(const GameProfessions & professions, u32 attribute) {
    const ConstAttrib & attributeData = ConstAttribGet(attribute);
    return attributeData.profession != PROFESSION_NONE &&
           (attributeData.profession == professions.primary ||
            (attributeData.profession == professions.secondary && !attributeData.isPrimary));
}

// --- distributing points

static u32 CountSpentPoints(const GameAttributes & attributes) {
    u32 points = 0;
    for (const u32 rank : attributes.baseRanks)
        for (u32 lowerRank = 0; lowerRank < rank; ++lowerRank) points += CharAttribGetCost(lowerRank);
    return points;
}
// Returns false if there are not enough points.
static bool TryRaiseRank(GameAttributes & attributes, u32 attribute, u32 totalPoints) {
    u32 & rank = attributes.baseRanks[attribute];
    if (rank >= ATTRIB_MAX_BASE || CountSpentPoints(attributes) + CharAttribGetCost(rank) > totalPoints)
        return false;
    return ++rank;  // at least 1: true
}

// Raises one attribute after the other by one rank, so that a template also makes sense with few points.
static void RaiseToTargets(GameAttributes & attributes, const GameProfessions & professions,
                           u32 totalPoints) {
    for (bool isRaised = true; isRaised;) {
        isRaised = false;
        for (u32 i = 0; i < ATTRIBUTES; ++i)
            isRaised |= CanRaiseAttribute(professions, i) &&
                        attributes.baseRanks[i] < attributes.targetRanks[i] &&
                        TryRaiseRank(attributes, i, totalPoints);
    }
}

u32 GameAttributes::GetRank(u32 attribute) const {
    return attribute < ATTRIBUTES
               ? static_cast<u32>(std::max(static_cast<i32>(baseRanks[attribute]) + bonus, 0))
               : 0;
}
std::string GameAttributes::ToSavedData() const {
    std::string savedData;
    for (const auto & values : {baseRanks, targetRanks})
        for (u32 i = 0; i < ATTRIBUTES; ++i) savedData += static_cast<char>('a' + values[i]);
    return savedData;
}
void GameAttributes::Load(const std::string & savedData) {
    isSetByPlayer = !savedData.empty();
    for (u32 i = 0; i < std::min<usize>(savedData.size(), 2 * ATTRIBUTES); ++i) {
        // Older versions only saved the first half.
        u32 & rank = i < ATTRIBUTES ? baseRanks[i] : targetRanks[i - ATTRIBUTES];
        rank = std::min<u32>(static_cast<u32>(savedData[i] - 'a'), ATTRIB_MAX_BASE);
    }
}

// Returns null for pets and for agents of other players.
static GameAttributes * FindAttributes(GamePlayer & player, const GameCharRef & charRef) {
    return charRef.kind == GameCharRef::SELF   ? &player.states.Get<GameAttributes>()
           : charRef.kind == GameCharRef::HERO ? &GameGetHeroAttributes(player, charRef.heroId)
                                               : nullptr;
}

const GameAttributes * GameFindAttributes(const GameAgent & agent) {
    if (agent.player) return GameIsRealPlayer(agent) ? &agent.player->states.Get<GameAttributes>() : nullptr;
    return agent.controller ? FindAttributes(*agent.controller, GameGetCharRef(*agent.controller, agent.id))
                            : nullptr;
}

// Frees the points of attributes that the current professions cannot raise.
static void ResetUnavailableAttributes(GameAttributes & attributes, const GameProfessions & professions) {
    for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute)
        if (!CanRaiseAttribute(professions, attribute)) attributes.baseRanks[attribute] = 0;
}
static void SendAttributes(GamePlayer & player, const GameCharRef & charRef, u32 sequence) {
    const GameProfessions professions = GameGetProfessions(player, charRef);
    GameAttributes & attributes = *FindAttributes(player, charRef);
    AllAttribsMsg msg = {.agent =
                             charRef.heroId ? GameGetHeroAgentId(player, charRef.heroId) : player.agentId,
                         .sequence = sequence,
                         .totalPoints = GetTotalPoints(player)};
    constexpr u8 CAN_SPEND_POINTS = 1;
    ResetUnavailableAttributes(attributes, professions);
    for (const bool isPrimary : {true, false})  // the order in the client's windows
        for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute)
            if (CanRaiseAttribute(professions, attribute) &&
                (ConstAttribGet(attribute).profession == professions.primary) == isPrimary)
                msg.entries.items[msg.entries.count++] = {static_cast<u8>(attribute),
                                                          static_cast<u8>(attributes.baseRanks[attribute]),
                                                          attributes.bonus, CAN_SPEND_POINTS};
    msg.availablePoints = msg.totalPoints - std::min(CountSpentPoints(attributes), msg.totalPoints);
    if (msg.agent) player.Send(msg);
    // The equipment's effects depend on the attributes.
    if (GameAgent * const agent = GameFindAgent(*player.instance, msg.agent))
        GameApplyEquipment(*player.instance, *agent, GameGetOutfit(player, charRef.heroId));
    GameUpdatePetStats(player);
}
// Restores the saved ranks, because a previous secondary profession may be back.
void GameSendAttributes(GamePlayer & player) {
    player.states.Get<GameAttributes>().Load(player.character->saveData[SAVE_KEY_ATTRIBUTES]);
    SendAttributes(player, {GameCharRef::SELF}, NO_SEQUENCE);
}

// Raises the attributes of all skills on the hero's bar equally.
static void SpendPointsAutomatically(GamePlayer & player, u32 heroId) {
    const GameProfessions professions = GameGetProfessions(player, {GameCharRef::HERO, heroId});
    std::set<u32> neededAttributes;
    for (const GameSkillBar::Slot & slot : GameGetHeroSkillBar(player, heroId).slots)
        if (const u32 attribute = ConstSkillGet(slot.skill).attribute;
            attribute < ATTRIBUTES && CanRaiseAttribute(professions, attribute))
            neededAttributes.insert(attribute);
    GameAttributes & attributes = GameGetHeroAttributes(player, heroId) = {};
    for (u32 rank = 0; rank < ATTRIB_MAX_BASE; ++rank)
        for (const u32 attribute : neededAttributes)
            TryRaiseRank(attributes, attribute, GetTotalPoints(player));
}
void GameSendHeroAttributes(GamePlayer & player, u32 heroId) {
    GameAttributes & attributes = GameGetHeroAttributes(player, heroId);
    if (!attributes.isSetByPlayer) SpendPointsAutomatically(player, heroId);
    const GameProfessions professions = GameGetProfessions(player, {GameCharRef::HERO, heroId});
    ResetUnavailableAttributes(attributes, professions);
    RaiseToTargets(attributes, professions, GetTotalPoints(player));
    SendAttributes(player, {GameCharRef::HERO, heroId}, NO_SEQUENCE);
}

// --- requests; the reply has all current ranks

static void SaveAndSendAttributes(GamePlayer & player, const GameCharRef & charRef, u32 sequence) {
    GameAttributes & attributes = *FindAttributes(player, charRef);
    attributes.isSetByPlayer = true;
    if (charRef.kind == GameCharRef::SELF)
        player.character->saveData[SAVE_KEY_ATTRIBUTES] = attributes.ToSavedData();
    SendAttributes(player, charRef, sequence);
}
template <class Request>
static void ChangeRank(GamePlayer & player, const Request & request) {
    constexpr bool isIncrease = std::is_same_v<Request, AttribIncrease>;
    const u32 attribute = request.attribute;
    const GameCharRef charRef = GameGetCharRef(player, request.agent);
    GameAttributes * const attributes = FindAttributes(player, charRef);
    if (!attributes) return;
    if (attribute < ATTRIBUTES && CanRaiseAttribute(GameGetProfessions(player, charRef), attribute)) {
        u32 & rank = attributes->baseRanks[attribute];
        if (isIncrease)
            TryRaiseRank(*attributes, attribute, GetTotalPoints(player));
        else if (rank)
            --rank;
        attributes->targetRanks[attribute] =
            isIncrease ? std::max(attributes->targetRanks[attribute], rank) : rank;
    }
    SaveAndSendAttributes(player, charRef, request.sequence);
}
static void OnDecrease(GamePlayer & player, const AttribDecrease & request) { ChangeRank(player, request); }
static void OnIncrease(GamePlayer & player, const AttribIncrease & request) { ChangeRank(player, request); }
static void OnSetAllAttributes(GamePlayer & player, const AttribSetAll & request) {
    const GameCharRef charRef = GameGetCharRef(player, request.agent);
    GameAttributes * const attributes = FindAttributes(player, charRef);
    if (!attributes) return;
    std::ranges::fill(attributes->baseRanks, 0u);
    std::ranges::fill(attributes->targetRanks, 0u);
    const GameProfessions professions = GameGetProfessions(player, charRef);
    for (u32 i = 0; i < std::min(request.attributes.count, request.baseLevels.count); ++i)
        if (const u32 attribute = request.attributes.items[i];
            attribute < ATTRIBUTES && CanRaiseAttribute(professions, attribute))
            attributes->targetRanks[attribute] = std::min<u32>(request.baseLevels.items[i], ATTRIB_MAX_BASE);
    RaiseToTargets(*attributes, professions, GetTotalPoints(player));
    SaveAndSendAttributes(player, charRef, NO_SEQUENCE);
}

static void OnSendAgents(GamePlayer & player) { GameSendAttributes(player); }

static void RunBlessCommand(GamePlayer & player, const std::string & bonus) {
    player.states.Get<GameAttributes>().bonus =
        static_cast<i8>(std::clamp(std::atoi(bonus.c_str()), -20, 20));
    GameSendAttributes(player);
}

static const GameHandler HANDLERS[] = {GameHandles<OnDecrease>(), GameHandles<OnIncrease>(),
                                       GameHandles<OnSetAllAttributes>()};
static const GameCommand COMMANDS[] = {
    {"bless", "RANKS: raises or lowers all your attributes until you leave this location", RunBlessCommand}};
const PeerTopic PEER_CHCLIATTRIB = {.handlers = HANDLERS, .commands = COMMANDS, .onSendAgents = OnSendAgents};
