// Skill bars: what a character of his profession starts with, and what players change in towns.
#include "qv/char/chcliskill.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/state/msg/chcliskill.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gameskills.h"

namespace {

struct Book {  // a player's; his agent has the same bar
    static constexpr Topic TOPIC = TOPIC_CHCLISKILL;

    std::shared_ptr<GameBar> bar = std::make_shared<GameBar>();
};
constexpr char BLOCK[] = "skills";

GameBar & BarOf(GamePlayer & player) { return *player.states.Get<Book>().bar; }

void Save(GamePlayer & player) { player.character->blocks[BLOCK] = BarOf(player).Store(); }

void TellBar(GamePlayer & player, bool isAnswer) {
    SkillTellBar tell = {.agent = player.agent,
                         .isAnswer = isAnswer,
                         .skills = {SKILL_SLOTS, {}},
                         .copies = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        tell.skills.items[i] = BarOf(player).slots[i].skill;
        tell.copies.items[i] = BarOf(player).slots[i].copy;
    }
    player.Send(tell);
}

u32 WeaponOf(u32 profession) {  // that he starts with: SkillWeapon
    u32 color;
    return profession ? ConstSkillWeaponOfItem(GameThingType(
                            GameThingOf(ConstItemGetStarter(1, profession, STARTER_MAIN_HAND, &color))))
                      : 0;
}

}  // namespace

// Four against foes and four others that his weapon serves for: of his own profession as far as it has them, an elite one
// only where there are no others, and then of those that everybody has.
std::shared_ptr<GameBar> GameBarOf(u32 profession) {
    constexpr u32 HALF = SKILL_SLOTS / 2;
    auto bar = std::make_shared<GameBar>();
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
            bar->Set(HALF * isHelp + counts[isHelp]++, skill, 0);
        }
    return bar;
}

static void OnAgents(GamePlayer & player) {
    if (player.isObserver) return;
    Book & book = player.states.Get<Book>() = {};
    if (!book.bar->Load(player.character->blocks[BLOCK]))
        book.bar =
            GameBarOf(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance));
    if (GameAgent * agent = GameAgentOf(player)) agent->bar = book.bar, agent->master = &player;
    TellBar(player, false);
}

// --- the bar is changed: his heroes' are another topic's

static bool MayChange(const GamePlayer & player) {
    return !player.refusal && GameIsOutpost(player.instance->place.map);
}

static void OnSet(GamePlayer & player, const SkillSetSlot & ask) {
    if (ask.agent != player.agent) return;
    if (MayChange(player) && ask.slot < SKILL_SLOTS && ask.skill < SKILLS)
        BarOf(player).Set(ask.slot, ask.skill, ask.copy);
    Save(player);
    TellBar(player, true);
}

static void OnSwap(GamePlayer & player, const SkillSwapSlots & ask) {
    if (ask.agent != player.agent) return;
    const u32 one = ask.slot, other = ask.otherSlot;
    GameAgent * const agent = GameAgentOf(player);
    if (!player.refusal && one < SKILL_SLOTS && other < SKILL_SLOTS) {
        std::swap(BarOf(player).slots[one], BarOf(player).slots[other]);
        for (u32 * moved : {agent ? &agent->cast.slot : nullptr, agent ? &agent->order.slot : nullptr,
                            &BarOf(player).pending})
            if (moved && (*moved == one || *moved == other)) *moved = one + other - *moved;
    }
    Save(player);
    TellBar(player, true);
}

static void OnLoad(GamePlayer & player, const SkillLoadBar & ask) {
    if (ask.agent != player.agent) return;
    GameBar & bar = BarOf(player);
    for (u32 i = 0; i < SKILL_SLOTS && MayChange(player); ++i) {
        const u32 skill = i < ask.skills.count && ask.skills.items[i] < SKILLS ? ask.skills.items[i] : 0;
        bar.Set(i, skill, 0);
        for (u32 before = 0; skill && before < i; ++before)
            bar.slots[i].copy += bar.slots[before].skill == skill;
    }
    Save(player);
    TellBar(player, true);
}

void GamePutSkill(GamePlayer & player, u32 slot, u32 skill) {
    if (slot >= SKILL_SLOTS || !skill || skill >= SKILLS) return;
    BarOf(player).Set(slot, skill, 0);
    Save(player);
    TellBar(player, false);
}

// --- and used

static void OnUse(GamePlayer & player, const SkillUse & ask) {
    GameAgent * const agent = GameAgentOf(player);
    const u32 slot = BarOf(player).Find(ask.skill, ask.copy);
    if (ask.agent != player.agent || !agent || slot == SKILL_SLOTS || !ask.skill) return;
    if (player.refusal || !GameUseSkill(*player.instance, *agent, slot, ask.target))
        return player.Send(SkillTellPending{
            .agent = player.agent, .skill = ask.skill, .copy = ask.copy, .isPending = false});
    const GameAgent * const target = GameFindAgent(*player.instance, ask.target);
    if (ask.isCalled && target && GameIsFoe(*agent, *target)) GamePartyCall(player, ask.target);
}

static const GameHandler HANDLERS[] = {GameHandles<OnUse>(), GameHandles<OnSet>(), GameHandles<OnSwap>(),
                                       GameHandles<OnLoad>()};
const PeerTopic PEER_CHCLISKILL = {.handlers = HANDLERS, .onAgents = OnAgents, .onTick = GameCastTick};
