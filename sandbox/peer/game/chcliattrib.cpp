// Attributes: each level brings points; the professions say what they can be spent on. A hero has as many as his player,
// and spends them himself until he is told otherwise.
#include "qv/state/msg/chcliattrib.h"
#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>
#include <cstdlib>
#include <set>

static const char BLOCK[] = "attributes";

static u32 TotalOf(const GamePlayer & player) {
    constexpr u32 FIRST = 20, A_LEVEL = 9;
    return FIRST + A_LEVEL * (GameGetLevel(player) - 1);
}

GameProfessions GameGetProfessions(const GamePlayer & player) {
    const auto secondary = player.character->saveData.find("secondary");
    return {CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance),
            secondary == player.character->saveData.end()
                ? u32{PROFESSION_NONE}
                : static_cast<u32>(std::atoi(secondary->second.c_str()))};
}
static bool IsOpen(const GameProfessions & professions, u32 attribute) {
    const ConstAttrib & row = ConstAttribGet(attribute);
    return row.profession != PROFESSION_NONE && (row.profession == professions.primary ||
                                                 (row.profession == professions.secondary && !row.isPrimary));
}

// --- what they were spent on

static u32 PointsOf(const GameAttributes & attribs) {
    u32 points = 0;
    for (const u32 base : attribs.bases)
        for (u32 step = 0; step < base; ++step) points += CharAttribGetCost(step);
    return points;
}
static bool Raise(GameAttributes & attribs, u32 attribute, u32 total) {  // false: he cannot
    u32 & base = attribs.bases[attribute];
    if (base >= ATTRIB_MAX_BASE || PointsOf(attribs) + CharAttribGetCost(base) > total) return false;
    return ++base;
}

// Each in turn by a step, as far as the points reach: whoever is younger than a template has a part of everything.
static void RaiseWanted(GameAttributes & attribs, const GameProfessions & his, u32 total) {
    for (bool isRaised = true; isRaised;) {
        isRaised = false;
        for (u32 i = 0; i < ATTRIBUTES; ++i)
            isRaised |= IsOpen(his, i) && attribs.bases[i] < attribs.wanted[i] && Raise(attribs, i, total);
    }
}

u32 GameAttributes::GetRank(u32 attribute) const {
    return attribute < ATTRIBUTES ? static_cast<u32>(std::max(static_cast<i32>(bases[attribute]) + bonus, 0))
                                  : 0;
}
std::string GameAttributes::Store() const {
    std::string stored;
    for (const auto & values : {bases, wanted})
        for (u32 i = 0; i < ATTRIBUTES; ++i) stored += static_cast<char>('a' + values[i]);
    return stored;
}
void GameAttributes::Load(const std::string & stored) {
    isChosen = !stored.empty();
    for (u32 i = 0; i < std::min<usize>(stored.size(), 2 * ATTRIBUTES);
         ++i) {  // older servers kept half of it
        u32 & value = i < ATTRIBUTES ? bases[i] : wanted[i - ATTRIBUTES];
        value = std::min<u32>(static_cast<u32>(stored[i] - 'a'), ATTRIB_MAX_BASE);
    }
}

static GameAttributes * Of(GamePlayer & player, const GameCharRef & who) {  // null: he has none
    return who.kind == GameCharRef::SELF   ? &player.states.Get<GameAttributes>()
           : who.kind == GameCharRef::HERO ? &GameGetHeroAttributes(player, who.hero)
                                           : nullptr;
}

const GameAttributes * GameFindAttributes(const GameAgent & agent) {
    if (agent.player) return GameIsRealPlayer(agent) ? &agent.player->states.Get<GameAttributes>() : nullptr;
    return agent.controller ? Of(*agent.controller, GameToCharRef(*agent.controller, agent.id)) : nullptr;
}

static void Close(GameAttributes & attribs, const GameProfessions & his) {  // what he may take up again
    for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute)
        if (!IsOpen(his, attribute)) attribs.bases[attribute] = 0;
}
static void Tell(GamePlayer & player, const GameCharRef & who, u32 sequence) {
    const GameProfessions professions = GameGetProfessions(player, who);
    GameAttributes & attribs = *Of(player, who);
    AllAttribsMsg tell = {.agent = who.hero ? GameGetHeroAgentId(player, who.hero) : player.agent,
                          .sequence = sequence,
                          .total = TotalOf(player)};
    Close(attribs, professions);
    for (const bool isOwn : {true, false})  // as windows list them: a second profession moves none of his own
        for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute)
            if (IsOpen(professions, attribute) &&
                (ConstAttribGet(attribute).profession == professions.primary) == isOwn)
                tell.entries.items[tell.entries.count++] = {
                    static_cast<u8>(attribute), static_cast<u8>(attribs.bases[attribute]), attribs.bonus, 1};
    tell.available = tell.total - std::min(PointsOf(attribs), tell.total);
    if (tell.agent) player.Send(tell);
    // He is as strong as he has learned to be.
    if (GameAgent * const agent = GameFindAgent(*player.instance, tell.agent))
        GameArm(*player.instance, *agent, GameGetOutfit(player, who.hero));
    GamePetsGrow(player);
}
// As he has spent them last: what a second profession had is there again when he comes back to it.
void GameSendAttributes(GamePlayer & player) {
    player.states.Get<GameAttributes>().Load(player.character->saveData[BLOCK]);
    Tell(player, {GameCharRef::SELF}, 0);
}

// For what his skills need, to each alike.
static void SpendAlone(GamePlayer & player, u32 hero) {
    const GameProfessions his = GameGetProfessions(player, {GameCharRef::HERO, hero});
    std::set<u32> needed;
    for (const GameSkillBar::Slot & slot : GameGetHeroSkillBar(player, hero).slots)
        if (const u32 attribute = ConstSkillGet(slot.skill).attribute;
            attribute < ATTRIBUTES && IsOpen(his, attribute))
            needed.insert(attribute);
    GameAttributes & attribs = GameGetHeroAttributes(player, hero) = {};
    for (u32 step = 0; step < ATTRIB_MAX_BASE; ++step)
        for (const u32 attribute : needed) Raise(attribs, attribute, TotalOf(player));
}
void GameSendHeroAttributes(GamePlayer & player, u32 hero) {
    GameAttributes & attribs = GameGetHeroAttributes(player, hero);
    if (!attribs.isChosen) SpendAlone(player, hero);
    const GameProfessions his = GameGetProfessions(player, {GameCharRef::HERO, hero});
    Close(attribs, his);  // its points are free
    RaiseWanted(attribs, his, TotalOf(player));
    Tell(player, {GameCharRef::HERO, hero}, 0);
}

// --- requests: the answer is what he has then

static void Chosen(GamePlayer & player, const GameCharRef & who, u32 sequence) {
    GameAttributes & attribs = *Of(player, who);
    attribs.isChosen = true;
    if (who.kind == GameCharRef::SELF) player.character->saveData[BLOCK] = attribs.Store();
    Tell(player, who, sequence);
}
static void Change(GamePlayer & player, u32 agent, u32 attribute, bool isUp, u32 sequence) {
    const GameCharRef who = GameToCharRef(player, agent);
    GameAttributes * const attribs = Of(player, who);
    if (!attribs) return;
    if (attribute < ATTRIBUTES && IsOpen(GameGetProfessions(player, who), attribute)) {
        u32 & base = attribs->bases[attribute];
        if (isUp)
            Raise(*attribs, attribute, TotalOf(player));
        else if (base)
            --base;
        attribs->wanted[attribute] = isUp ? std::max(attribs->wanted[attribute], base) : base;
    }
    Chosen(player, who, sequence);
}
static void OnDecrease(GamePlayer & player, const AttribDecrease & ask) {
    Change(player, ask.agent, ask.attribute, false, ask.sequence);
}
static void OnIncrease(GamePlayer & player, const AttribIncrease & ask) {
    Change(player, ask.agent, ask.attribute, true, ask.sequence);
}
static void OnSetAll(GamePlayer & player, const AttribSetAll & ask) {
    const GameCharRef who = GameToCharRef(player, ask.agent);
    GameAttributes * const attribs = Of(player, who);
    if (!attribs) return;
    std::ranges::fill(attribs->bases, 0u);
    std::ranges::fill(attribs->wanted, 0u);
    const GameProfessions his = GameGetProfessions(player, who);
    for (u32 i = 0; i < std::min(ask.attributes.count, ask.bases.count); ++i)
        if (const u32 attribute = ask.attributes.items[i]; attribute < ATTRIBUTES && IsOpen(his, attribute))
            attribs->wanted[attribute] = std::min<u32>(ask.bases.items[i], ATTRIB_MAX_BASE);
    RaiseWanted(*attribs, his, TotalOf(player));
    Chosen(player, who, 0);
}

static void OnAgents(GamePlayer & player) { GameSendAttributes(player); }

static void DoBless(GamePlayer & player, const std::string & by) {
    player.states.Get<GameAttributes>().bonus = static_cast<i8>(std::clamp(std::atoi(by.c_str()), -20, 20));
    GameSendAttributes(player);
}

static const GameHandler HANDLERS[] = {GameHandles<OnDecrease>(), GameHandles<OnIncrease>(),
                                       GameHandles<OnSetAll>()};
static const GameCommand COMMANDS[] = {
    {"bless", "STEPS: raises or lowers all your attributes for a while", DoBless}};
const PeerTopic PEER_CHCLIATTRIB = {.handlers = HANDLERS, .commands = COMMANDS, .onAgents = OnAgents};
