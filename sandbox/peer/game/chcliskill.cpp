// Skill bars: what a character of his profession starts with, and what players change in towns.
#include "qv/char/chcliskill.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chcliskill.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>

namespace {

struct Book {  // a player's; his agent has the same bar
    static constexpr Topic TOPIC = TOPIC_CHCLISKILL;

    std::shared_ptr<GameSkillBar> bar = std::make_shared<GameSkillBar>();
    bool isRead = false;
};
constexpr char BLOCK[] = "skills";

GameSkillBar & BarOf(GamePlayer & player) { return *player.states.Get<Book>().bar; }
GameSkillBar * BarOf(GamePlayer & player, u32 agent) {  // his own, or a hero's
    const GameCharRef who = GameToCharRef(player, agent);
    return who.kind == GameCharRef::SELF   ? &BarOf(player)
           : who.kind == GameCharRef::HERO ? &GameGetHeroSkillBar(player, who.hero)
                                           : nullptr;
}

u32 WeaponOf(u32 profession) {  // that he starts with: SkillWeapon
    u32 color;
    return profession ? ConstSkillWeaponFromItemType(GameItemType(
                            GameFindItemDef(ConstItemGetStarter(1, profession, STARTER_MAIN_HAND, &color))))
                      : 0;
}

}  // namespace

void GameSendSkillBar(GamePlayer & player, u32 agent, const GameSkillBar & bar, bool isAnswer) {
    SkillBarMsg tell = {.agent = agent,
                        .isAnswer = isAnswer,
                        .disabled = bar.disabledSlots,
                        .skills = {SKILL_SLOTS, {}},
                        .copies = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        tell.skills.items[i] = bar.slots[i].skill;
        tell.copies.items[i] = bar.slots[i].copyIndex;
    }
    player.Send(tell);
}

// Four against foes and four others that his weapon serves for: of his own profession as far as it has them, an elite one
// only where there are no others, and then of those that everybody has.
std::shared_ptr<GameSkillBar> GameMakeStartingSkillBar(u32 profession) {
    constexpr u32 HALF = SKILL_SLOTS / 2;
    auto bar = std::make_shared<GameSkillBar>();
    u32 counts[2] = {};
    bool hasElite = false;
    const u32 weapon = WeaponOf(profession);
    for (const auto & [wanted, isElite] :
         {std::pair{profession, false}, {profession, true}, {u32{PROFESSION_NONE}, false}})
        for (u32 skill = 1; skill < SKILLS; ++skill) {
            const ConstSkill & row = ConstSkillGet(skill);
            const bool isHelp = row.target != SKILL_TARGET_FOE;
            if (!row.isUnlockable || row.profession != wanted ||
                ((row.flags & SKILL_ELITE) != 0) != isElite || (isElite && hasElite) ||
                (row.weapons && !(row.weapons & weapon)) || counts[isHelp] == HALF)
                continue;
            hasElite |= isElite;
            bar->SetSlot(HALF * isHelp + counts[isHelp]++, skill, 0);
        }
    // What only works after another one stands behind it: a newcomer begins with the first.
    std::stable_partition(bar->slots, bar->slots + HALF, [](const GameSkillBar::Slot & slot) {
        return !ConstSkillGet(slot.skill).requiredConditions;
    });
    return bar;
}

static void OnAgents(GamePlayer & player) {
    if (player.isObserver) return;
    Book & book = player.states.Get<Book>() = {.isRead = true};
    if (!book.bar->Load(player.character->saveData[BLOCK]))
        book.bar = GameMakeStartingSkillBar(
            CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance));
    if (GameAgent * agent = GameFindPlayerAgent(player))
        agent->skillBar = book.bar, agent->controller = &player;
    GameSendSkillBar(player, player.agent, BarOf(player), false);
}
static void OnSave(GamePlayer & player) {
    if (player.states.Get<Book>().isRead) player.character->saveData[BLOCK] = BarOf(player).Store();
}

// --- the bar is changed, also a hero's

static bool MayChange(const GamePlayer & player) {
    return !player.refusal && GameIsOutpost(player.instance->place.map);
}

// A template, or a friend's code, may name any. What lies on his bar already may stay there.
static bool MayHave(GamePlayer & player, u32 agent, const GameSkillBar & present, u32 skill) {
    const u32 map = player.instance->place.map;
    const auto isIt = [=](const GameSkillBar::Slot & slot) { return slot.skill == skill; };
    if (!skill || std::ranges::any_of(present.slots, isIt)) return true;
    const GameCharRef who = GameToCharRef(player, agent);
    if (skill >= SKILLS || (who.kind == GameCharRef::HERO && !ConstSkillIsForHeroes(skill))) return false;
    if (ConstIsFreeSkillMap(map) || ConstSealedDeckIsMap(map)) return true;
    if (who.kind == GameCharRef::SELF) return std::ranges::count(GameGetLearnedSkills(player), skill) != 0;
    const GameProfessions his = GameGetProfessions(player, who);
    const u32 profession = ConstSkillGet(skill).profession;
    return (!profession || profession == his.primary || profession == his.secondary) &&
           GameHasUnlocked(player, UNLOCK_SKILL, skill);
}

// A hero who spends his points himself spends them for what lies there now.
static void Answer(GamePlayer & player, u32 agent, const GameSkillBar & bar) {
    GameSendSkillBar(player, agent, bar, true);
    const GameCharRef who = GameToCharRef(player, agent);
    if (who.kind == GameCharRef::HERO && MayChange(player)) GameSendHeroAttributes(player, who.hero);
}

static void OnSet(GamePlayer & player, const SkillSetSlot & ask) {
    GameSkillBar * const bar = BarOf(player, ask.agent);
    if (!bar) return;
    if (MayChange(player) && ask.slot < SKILL_SLOTS && MayHave(player, ask.agent, *bar, ask.skill))
        bar->SetSlot(ask.slot, ask.skill, ask.copy);
    Answer(player, ask.agent, *bar);
}

// What he is doing, or is going to do, goes on from the other slot.
static void OnSwap(GamePlayer & player, const SkillSwapSlots & ask) {
    GameSkillBar * const bar = BarOf(player, ask.agent);
    const u32 one = ask.slot, other = ask.otherSlot;
    GameAgent * const agent = GameFindAgent(*player.instance, ask.agent);
    if (!bar) return;
    if (!player.refusal && one < SKILL_SLOTS && other < SKILL_SLOTS) {
        std::swap(bar->slots[one], bar->slots[other]);
        const auto isIn = [&](u32 slot) { return bar->disabledSlots >> slot & 1; };
        if (isIn(one) != isIn(other)) bar->disabledSlots ^= 1u << one | 1u << other;
        for (u32 * moved :
             {agent ? &agent->cast.slot : nullptr, agent ? &agent->order.slot : nullptr, &bar->pendingSlot})
            if (moved && (*moved == one || *moved == other)) *moved = one + other - *moved;
    }
    GameSendSkillBar(player, ask.agent, *bar, true);
}

static void OnLoad(GamePlayer & player, const SkillLoadBar & ask) {
    GameSkillBar * const bar = BarOf(player, ask.agent);
    if (!bar) return;
    const GameSkillBar present = *bar;
    u32 skills[SKILL_SLOTS] = {}, missing = 0;
    for (u32 i = 0; i < SKILL_SLOTS && MayChange(player); ++i) {
        const u32 skill = i < ask.skills.count ? ask.skills.items[i] : 0;
        const bool isGood = skill && MayHave(player, ask.agent, present, skill) &&
                            !ConstSkillGetHotKeyConflicts(skill, i, skills);
        const auto copies = std::count(skills, skills + i, skill);
        if (isGood) skills[i] = skill;
        missing += skill && !isGood;
        bar->SetSlot(i, skills[i], isGood ? static_cast<u32>(copies) : 0);
    }
    Answer(player, ask.agent, *bar);
    if (missing)
        GameSendSystemText(player, "Skills missing from this template: " + std::to_string(missing) +
                                       " (not learned yet, or not compatible with the others).");
}

// An elite one takes the place of another, and so on: as the player could put it there himself.
void GameSetSkill(GamePlayer & player, u32 slot, u32 skill) {
    if (slot >= SKILL_SLOTS || !skill || skill >= SKILLS) return;
    GameSkillBar & bar = BarOf(player);
    u32 skills[SKILL_SLOTS];
    for (u32 i = 0; i < SKILL_SLOTS; ++i) skills[i] = bar.slots[i].skill;
    const u32 conflicts = ConstSkillGetHotKeyConflicts(skill, slot, skills);
    for (u32 i = 0; i < SKILL_SLOTS; ++i)
        if (conflicts >> i & 1) bar.SetSlot(i, 0, 0);
    GameAgent * const own = GameFindPlayerAgent(player);  // he may be on his way with the one that was there
    if (own && own->order.kind == GameOrder::SKILL && own->order.slot == slot) own->order = {};
    bar.SetSlot(slot, skill, 0);
    GameSendSkillBar(player, player.agent, bar, false);
}
void GameDropForeignSkills(GamePlayer & player, u32 agent) {
    GameSkillBar * const bar = BarOf(player, agent);
    if (!bar) return;
    const GameProfessions his = GameGetProfessions(player, GameToCharRef(player, agent));
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        const u32 profession = ConstSkillGet(bar->slots[i].skill).profession;
        if (profession && profession != his.primary && profession != his.secondary) bar->SetSlot(i, 0, 0);
    }
    GameSendSkillBar(player, agent, *bar, false);
}

// --- and used

static void OnUse(GamePlayer & player, const SkillUse & ask) {
    GameAgent * const agent = GameFindPlayerAgent(player);
    const u32 slot = BarOf(player).Find(ask.skill, ask.copy);
    if (ask.agent != player.agent || !agent || slot == SKILL_SLOTS || !ask.skill) return;
    agent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    const GameRefusal refusal =
        player.refusal ? REFUSED_SILENTLY : GameUseSkill(*player.instance, *agent, slot, ask.target);
    const GameAgent * const target = GameFindAgent(*player.instance, ask.target);
    if (refusal) {
        GameSendSkillRefusal(player, refusal, ask.target);
        return player.Send(
            SkillPendingMsg{.agent = player.agent, .skill = ask.skill, .copy = ask.copy, .isPending = false});
    }
    if (!ask.isCalled) return;
    if (target && GameIsFoe(*agent, *target))
        GamePartyCall(player, ask.target);
    else
        GamePartyCallSkill(player, ask.skill, target);
}

static const GameHandler HANDLERS[] = {GameHandles<OnUse>(), GameHandles<OnSet>(), GameHandles<OnSwap>(),
                                       GameHandles<OnLoad>()};
const PeerTopic PEER_CHCLISKILL = {
    .handlers = HANDLERS, .onAgents = OnAgents, .onSave = OnSave, .onTick = GameSkillTick};
