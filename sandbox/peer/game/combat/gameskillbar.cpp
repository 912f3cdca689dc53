// Skill bars: the initial one of each profession, and changes by players.
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chcliskill.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <algorithm>

namespace {

struct PlayerSkills {  // the player's agent has the same bar
    static constexpr Topic TOPIC = TOPIC_CHCLISKILL;

    std::shared_ptr<GameSkillBar> skillBar = std::make_shared<GameSkillBar>();
    bool isLoaded = false;
};
constexpr char SAVE_KEY_SKILL_BAR[] = "skills";

GameSkillBar & GetSkillBar(GamePlayer & player) { return *player.states.Get<PlayerSkills>().skillBar; }
GameSkillBar * FindSkillBar(GamePlayer & player, u32 agentId) {  // of the player or a hero
    const GameCharRef charRef = GameGetCharRef(player, agentId);
    return charRef.kind == GameCharRef::SELF   ? &GetSkillBar(player)
           : charRef.kind == GameCharRef::HERO ? &GameGetHeroSkillBar(player, charRef.heroId)
                                               : nullptr;
}

// The first three attack a single foe, since new players often press only these keys. None is elite, or needs what a
// beginner or a hero lacks.
constexpr u32 STARTING_SKILLS[CHAR_PROFESSIONS][SKILL_SLOTS] = {
    {},
    {1, 14, 16, 13, 21, 22, 19, 20},          // Shieldsworn
    {76, 140, 73, 141, 142, 143, 63, 145},    // Thornwalker
    {34, 33, 35, 36, 4, 27, 40, 29},          // Lampbearer
    {64, 58, 92, 93, 95, 96, 94, 98},         // Ashreader
    {80, 81, 82, 83, 87, 85, 86, 88},         // Mirrorwright
    {7, 41, 45, 42, 6, 47, 48, 49},           // Stormcaller
    {55, 56, 57, 112, 114, 115, 113, 66},     // Duskhand
    {102, 68, 103, 109, 106, 108, 9, 104},    // Kithsinger
    {120, 70, 121, 122, 126, 127, 128, 124},  // Bannerling
    {130, 71, 131, 133, 134, 135, 72, 136},   // Reedkeeper
};

}  // namespace

void GameSendSkillBar(GamePlayer & player, u32 agentId, const GameSkillBar & skillBar,
                      GameChangeOrigin origin) {
    SkillBarMsg msg = {.agent = agentId,
                       .isAnswer = origin == GAME_CHANGE_BY_CLIENT,
                       .disabledSlots = skillBar.disabledSlots,
                       .skills = {SKILL_SLOTS, {}},
                       .copyIndices = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        msg.skills.items[i] = skillBar.slots[i].skill;
        msg.copyIndices.items[i] = skillBar.slots[i].copyIndex;
    }
    player.Send(msg);
}

std::shared_ptr<GameSkillBar> GameMakeStartingSkillBar(u32 profession) {
    auto skillBar = std::make_shared<GameSkillBar>();
    if (profession >= CHAR_PROFESSIONS) return skillBar;  // from an invalid appearance
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) skillBar->SetSlot(slot, STARTING_SKILLS[profession][slot]);
    return skillBar;
}

static void OnSendAgents(GamePlayer & player) {
    if (player.isObserver) return;
    PlayerSkills & playerSkills = player.states.Get<PlayerSkills>() = {.isLoaded = true};
    if (!playerSkills.skillBar->Load(player.character->saveData[SAVE_KEY_SKILL_BAR]))
        playerSkills.skillBar = GameMakeStartingSkillBar(
            CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance));
    if (GameAgent * agent = GameFindPlayerAgent(player)) {
        agent->skillBar = playerSkills.skillBar;
        agent->controller = &player;
    }
    GameSendSkillBar(player, player.agentId, GetSkillBar(player));
}
static void OnSave(GamePlayer & player) {
    if (player.states.Get<PlayerSkills>().isLoaded)
        player.character->saveData[SAVE_KEY_SKILL_BAR] = GetSkillBar(player).ToSavedData();
}

// --- changing the bar of the player or a hero

static bool CanChangeBar(const GamePlayer & player) {
    return !player.simulatedError && GameIsOutpost(player.instance->key.map);
}

// Templates can contain any skill. Skills that are already on the bar may stay.
static bool CanPutOnBar(GamePlayer & player, u32 agentId, const GameSkillBar & currentBar, u32 skill) {
    const u32 map = player.instance->key.map;
    const auto isSameSkill = [=](const GameSkillBar::Slot & slot) { return slot.skill == skill; };
    if (!skill || std::ranges::any_of(currentBar.slots, isSameSkill)) return true;
    const GameCharRef charRef = GameGetCharRef(player, agentId);
    if (skill >= SKILLS || (charRef.kind == GameCharRef::HERO && !ConstSkillIsForHeroes(skill))) return false;
    if (ConstIsFreeSkillMap(map) || ConstSealedDeckIsMap(map)) return true;
    if (charRef.kind == GameCharRef::SELF)
        return std::ranges::count(GameGetLearnedSkills(player), skill) != 0;
    const GameProfessions professions = GameGetProfessions(player, charRef);
    const u32 profession = ConstSkillGet(skill).profession;
    return (!profession || profession == professions.primary || profession == professions.secondary) &&
           GameHasUnlocked(player, UNLOCK_SKILL, skill);
}

// The AI distributes a hero's attribute points again, according to the new skills.
static void SendChangedBar(GamePlayer & player, u32 agentId, const GameSkillBar & skillBar) {
    GameSendSkillBar(player, agentId, skillBar, GAME_CHANGE_BY_CLIENT);
    const GameCharRef charRef = GameGetCharRef(player, agentId);
    if (charRef.kind == GameCharRef::HERO && CanChangeBar(player))
        GameSendHeroAttributes(player, charRef.heroId);
}

static void OnSetSkill(GamePlayer & player, const SkillSetSlot & request) {
    GameSkillBar * const skillBar = FindSkillBar(player, request.agent);
    if (!skillBar) return;
    if (CanChangeBar(player) && request.slot < SKILL_SLOTS &&
        CanPutOnBar(player, request.agent, *skillBar, request.skill))
        skillBar->SetSlot(request.slot, request.skill, request.copyIndex);
    SendChangedBar(player, request.agent, *skillBar);
}

static void SwapBits(u32 & bits, u32 first, u32 second) {
    if ((bits >> first ^ bits >> second) & 1) bits ^= 1u << first | 1u << second;
}

// The current cast and orders continue with the skill's new slot.
static void OnSwapSkills(GamePlayer & player, const SkillSwapSlots & request) {
    GameSkillBar * const skillBar = FindSkillBar(player, request.agent);
    const u32 firstSlot = request.slot, secondSlot = request.otherSlot;
    GameAgent * const agent = GameFindAgent(*player.instance, request.agent);
    if (!skillBar) return;
    if (!player.simulatedError && firstSlot < SKILL_SLOTS && secondSlot < SKILL_SLOTS) {
        std::swap(skillBar->slots[firstSlot], skillBar->slots[secondSlot]);
        SwapBits(skillBar->disabledSlots, firstSlot, secondSlot);
        SwapBits(skillBar->pendingSlots, firstSlot, secondSlot);
        const auto followSkill = [=](u32 & slot) {
            if (slot == firstSlot || slot == secondSlot) slot = firstSlot + secondSlot - slot;
        };
        if (agent) {
            std::vector<GameOrder> orders = GameGetOrders(*agent);
            for (GameOrder & order : orders) followSkill(order.slot);
            GameSetOrders(*agent, orders);
            followSkill(agent->cast.slot);
        }
    }
    GameSendSkillBar(player, request.agent, *skillBar, GAME_CHANGE_BY_CLIENT);
}

static void OnLoadSkillBar(GamePlayer & player, const SkillLoadBar & request) {
    GameSkillBar * const skillBar = FindSkillBar(player, request.agent);
    if (!skillBar) return;
    const GameSkillBar currentBar = *skillBar;
    u32 skills[SKILL_SLOTS] = {}, missingCount = 0;
    for (u32 i = 0; i < SKILL_SLOTS && CanChangeBar(player); ++i) {
        const u32 skill = i < request.skills.count ? request.skills.items[i] : 0;
        const bool isAllowed = skill && CanPutOnBar(player, request.agent, currentBar, skill) &&
                               !ConstSkillGetHotKeyConflicts(skill, i, skills);
        const auto copies = std::count(skills, skills + i, skill);
        if (isAllowed) skills[i] = skill;
        missingCount += skill && !isAllowed;
        skillBar->SetSlot(i, skills[i], isAllowed ? static_cast<u32>(copies) : 0);
    }
    SendChangedBar(player, request.agent, *skillBar);
    if (missingCount)
        GameSendSystemText(player, "Skills that could not be equipped: " + std::to_string(missingCount) +
                                       " (not learned yet, or not compatible with the others).");
}

// Removes skills that conflict with the new one, such as another elite skill.
void GameSetSkillSlot(GamePlayer & player, u32 slot, u32 skill) {
    if (slot >= SKILL_SLOTS || !skill || skill >= SKILLS) return;
    GameSkillBar & skillBar = GetSkillBar(player);
    u32 skills[SKILL_SLOTS];
    for (u32 i = 0; i < SKILL_SLOTS; ++i) skills[i] = skillBar.slots[i].skill;
    const u32 conflictBits = ConstSkillGetHotKeyConflicts(skill, slot, skills);
    for (u32 i = 0; i < SKILL_SLOTS; ++i)
        if (conflictBits >> i & 1) skillBar.SetSlot(i, GAME_NO_SKILL);
    if (GameAgent * const playerAgent =
            GameFindPlayerAgent(player))  // may be on its way to use the old skill
        GameRemoveOrders(*playerAgent, [=](const GameOrder & order) {
            return order.kind == GameOrder::SKILL && order.slot == slot;
        });
    skillBar.SetSlot(slot, skill);
    GameSendSkillBar(player, player.agentId, skillBar);
}
void GameRemoveUnusableSkills(GamePlayer & player, u32 agentId) {
    GameSkillBar * const skillBar = FindSkillBar(player, agentId);
    if (!skillBar) return;
    const GameProfessions professions = GameGetProfessions(player, GameGetCharRef(player, agentId));
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        const u32 profession = ConstSkillGet(skillBar->slots[i].skill).profession;
        if (profession && profession != professions.primary && profession != professions.secondary)
            skillBar->SetSlot(i, GAME_NO_SKILL);
    }
    GameSendSkillBar(player, agentId, *skillBar);
}

// --- using skills

// Players who press the key of a refused skill in a fight don't want to stand idle. But they may be running away.
static void AttackInsteadOfSkill(GameInstance & instance, GameAgent & agent, u32 skill,
                                 const GameAgent & target) {
    // Monsters without an order have noticed nobody, but players often have none.
    const bool isInFight = (target.order.kind || GameIsRealPlayer(target)) &&
                           GameGetDistance(instance, agent, target) <= agent.weapon.range;
    if (isInFight && ConstSkillGet(skill).target == SKILL_TARGET_FOE && !GameIsWalking(instance, agent))
        GameAttackByDefault(agent, target);
}

static void OnUseSkill(GamePlayer & player, const SkillUse & request) {
    GameAgent * const agent = GameFindPlayerAgent(player);
    const u32 slot = GetSkillBar(player).FindSlot(request.skill, request.copyIndex);
    if (request.agent != player.agentId || !agent || slot == SKILL_SLOTS || !request.skill) return;
    agent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    const GameRefusal refusal = player.simulatedError
                                    ? REFUSED_SILENTLY
                                    : GameUseSkill(*player.instance, *agent, slot, request.target);
    const GameAgent * const target = GameFindAgent(*player.instance, request.target);
    if (refusal) {
        GameSendSkillRefusal(player, refusal, request.target);
        if (target && refusal != REFUSED_SILENTLY)
            AttackInsteadOfSkill(*player.instance, *agent, request.skill, *target);
        return player.Send(SkillPendingMsg{.agent = player.agentId,
                                           .skill = request.skill,
                                           .copyIndex = request.copyIndex,
                                           .isPending = false});
    }
    if (!request.isCalled) return;
    if (target && GameIsFoe(*agent, *target))
        GamePartyCallTarget(player, request.target);
    else
        GamePartyCallSkill(player, request.skill, target);
}

static const GameHandler HANDLERS[] = {GameHandles<OnUseSkill>(), GameHandles<OnSetSkill>(),
                                       GameHandles<OnSwapSkills>(), GameHandles<OnLoadSkillBar>()};
const PeerTopic PEER_CHCLISKILL = {
    .handlers = HANDLERS, .onSendAgents = OnSendAgents, .onSave = OnSave, .onTick = GameSkillTick};
