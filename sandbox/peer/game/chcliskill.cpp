// Skill bars: what a character of his profession starts with, changes in towns, and the use of skills outside.
//
// A skill is one row: it costs, takes its time, hurts or heals by its first number, and recharges.
#include "qv/char/chcliskill.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chcliskill.h"
#include "sandbox/peer/game/gamebuffs.h"
#include "sandbox/peer/game/gameskills.h"
#include <cstring>

namespace {

struct Slot {
    u32 skill = 0;
    u32 copy = 0;
};
struct Book {  // a player's
    static constexpr Topic TOPIC = TOPIC_CHCLISKILL;

    Slot slots[SKILL_SLOTS];
    u32 adrenaline[SKILL_SLOTS] = {};
    std::map<std::pair<u32, u32>, u32> ready;  // skill and copy: from when on
    u32 casting = SKILL_SLOTS;
    u32 target = 0;
    u32 endTime = 0;
    u32 nextBlow = 0;  // that he struck last
};

}  // namespace

static const char BLOCK[] = "skills";

static void Save(GamePlayer & player) {
    const Book & book = player.states.Get<Book>();
    player.character->blocks[BLOCK].assign(reinterpret_cast<const char *>(book.slots), sizeof(book.slots));
}

// Four against foes and four others, of his own profession as far as it has them, and of those that everybody has.
GameBar GameBarOf(u32 profession) {
    constexpr u32 HALF = SKILL_SLOTS / 2;
    GameBar bar;
    u32 counts[2] = {};
    bool hasElite = false;
    for (const u32 wanted : {profession, u32{PROFESSION_NONE}})
        for (u32 skill = 1; skill < SKILLS; ++skill) {
            const ConstSkill & row = ConstSkillGet(skill);
            const bool isElite = row.flags & SKILL_ELITE, isHelp = row.target != SKILL_TARGET_FOE;
            if (!row.isUnlockable || row.profession != wanted || (isElite && hasElite)) continue;
            if (counts[isHelp] == HALF) continue;
            hasElite |= isElite;
            bar.skills[HALF * isHelp + counts[isHelp]++] = skill;
        }
    return bar;
}
static void Fill(const GamePlayer & player, Book * book) {
    const GameBar bar =
        GameBarOf(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance));
    for (u32 i = 0; i < SKILL_SLOTS; ++i) book->slots[i] = {bar.skills[i]};
}

static void TellBar(GamePlayer & player, bool isAnswer) {
    const Book & book = player.states.Get<Book>();
    SkillTellBar tell = {.agent = player.agent,
                         .isAnswer = isAnswer,
                         .skills = {SKILL_SLOTS, {}},
                         .copies = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        tell.skills.items[i] = book.slots[i].skill;
        tell.copies.items[i] = book.slots[i].copy;
    }
    player.Send(tell);
}

static void TellAdrenaline(GamePlayer & player, bool hasGained) {
    const Book & book = player.states.Get<Book>();
    SkillTellAdrenaline tell = {.agent = player.agent, .hasGained = hasGained, .values = {SKILL_SLOTS, {}}};
    std::copy(std::begin(book.adrenaline), std::end(book.adrenaline), tell.values.items);
    player.Send(tell);
}

static void OnAgents(GamePlayer & player) {
    if (player.isObserver) return;
    Book & book = player.states.Get<Book>() = {};
    const auto & saved = player.character->blocks[BLOCK];
    if (saved.size() == sizeof(book.slots))
        std::memcpy(book.slots, saved.data(), sizeof(book.slots));
    else
        Fill(player, &book);
    TellBar(player, false);
}

// --- the bar is changed

static bool MayChange(const GamePlayer & player, u32 agent) {
    return agent == player.agent && !player.refusal;
}

static void OnSet(GamePlayer & player, const SkillSetSlot & ask) {
    if (ask.agent != player.agent) return;  // his heroes' are another topic's
    Book & book = player.states.Get<Book>();
    if (MayChange(player, ask.agent) && GameIsOutpost(player.instance->place.map) && ask.slot < SKILL_SLOTS &&
        ask.skill < SKILLS)
        book.slots[ask.slot] = {ask.skill, ask.copy};
    Save(player);
    TellBar(player, true);
}

static void OnSwap(GamePlayer & player, const SkillSwapSlots & ask) {
    if (ask.agent != player.agent) return;
    Book & book = player.states.Get<Book>();
    const u32 one = ask.slot, other = ask.otherSlot;
    if (MayChange(player, ask.agent) && one < SKILL_SLOTS && other < SKILL_SLOTS) {
        std::swap(book.slots[one], book.slots[other]);
        std::swap(book.adrenaline[one], book.adrenaline[other]);
        if (book.casting == one || book.casting == other) book.casting = one + other - book.casting;
    }
    Save(player);
    TellBar(player, true);
}

static void OnLoad(GamePlayer & player, const SkillLoadBar & ask) {
    if (ask.agent != player.agent) return;
    Book & book = player.states.Get<Book>();
    if (MayChange(player, ask.agent) && GameIsOutpost(player.instance->place.map))
        for (u32 i = 0; i < SKILL_SLOTS; ++i) {
            const u32 skill = i < ask.skills.count && ask.skills.items[i] < SKILLS ? ask.skills.items[i] : 0;
            book.slots[i] = {skill};
            for (u32 before = 0; skill && before < i; ++before)
                book.slots[i].copy += book.slots[before].skill == skill;
        }
    Save(player);
    TellBar(player, true);
}

void GamePutSkill(GamePlayer & player, u32 slot, u32 skill) {
    if (slot >= SKILL_SLOTS || !skill || skill >= SKILLS) return;
    player.states.Get<Book>().slots[slot] = {skill};
    Save(player);
    TellBar(player, false);
}

// --- a skill is used

static void TellPending(GamePlayer & player, const Slot & slot, bool isPending) {
    player.Send(SkillTellPending{
        .agent = player.agent, .skill = slot.skill, .copy = slot.copy, .isPending = isPending});
}

static bool MayUse(GamePlayer & player, const Book & book, u32 slot, u32 target) {
    const GameAgent * agent = GameAgentOf(player);
    const ConstSkill & row = ConstSkillGet(book.slots[slot].skill);
    const auto ready = book.ready.find({book.slots[slot].skill, book.slots[slot].copy});
    const u32 now = GameGetWorld(*player.instance).time;
    const f32 cost = static_cast<f32>(ConstSkillGetEnergy(row.energy));
    if (!agent || agent->IsDead() || player.refusal || book.casting < SKILL_SLOTS) return false;
    if (ready != book.ready.end() && static_cast<i32>(ready->second - now) > 0) return false;
    if (book.adrenaline[slot] < row.adrenaline) return false;
    if (agent->energy * static_cast<f32>(agent->maxEnergy) < cost) return false;
    const GameAgent * other = GameFindAgent(*player.instance, target);
    const bool isFoe = other && other->team != agent->team && other->team != GAME_TEAM_TOWN;
    switch (row.target) {
    case SKILL_TARGET_FOE: return isFoe && !other->IsDead();
    case SKILL_TARGET_ALLY: return other && !isFoe && !other->IsDead();
    case SKILL_TARGET_OTHER_ALLY: return other && other != agent && !isFoe && !other->IsDead();
    case SKILL_TARGET_FALLEN_ALLY: return other && !isFoe && other->IsDead();
    default: return true;
    }
}

static void EndCast(GamePlayer & player, Book & book) {
    book.casting = SKILL_SLOTS;
    player.Send(SkillTellCasting{.agent = player.agent, .slot = SKILL_SLOTS});
}

static void OnUse(GamePlayer & player, const SkillUse & ask) {
    constexpr f32 BLOW = 0.7f;  // seconds, of attacks without a time of their own
    Book & book = player.states.Get<Book>();
    u32 slot = 0;
    while (slot < SKILL_SLOTS && (book.slots[slot].skill != ask.skill || book.slots[slot].copy != ask.copy))
        ++slot;
    if (ask.agent != player.agent || slot == SKILL_SLOTS || !ask.skill) return;
    if (!MayUse(player, book, slot, ask.target)) return TellPending(player, book.slots[slot], false);
    GameInstance & here = *player.instance;
    GameAgent & agent = *GameAgentOf(player);
    const ConstSkill & row = ConstSkillGet(ask.skill);
    const bool isAttack = row.type == SKILL_TYPE_ATTACK;
    const f32 seconds = row.activation > 0 ? row.activation : isAttack ? BLOW : 0;
    TellPending(player, book.slots[slot], true);
    agent.order = {};
    GameHalt(here, agent);
    if (const GameAgent * target = GameFindAgent(here, ask.target); target && target != &agent)
        GameFace(here, agent, GameWhere(here, *target));
    const f32 cost = static_cast<f32>(ConstSkillGetEnergy(row.energy)) / static_cast<f32>(agent.maxEnergy);
    agent.energy -= cost;
    if (cost > 0) GameUpdateFloat(here, CHAR_UPDATE_ENERGY_SPENT, agent.id, 0, -cost);
    if (seconds > 0) {
        GameUpdateFloat(here, CHAR_UPDATE_SKILL_DURATION, agent.id, 0, seconds);
        GameUpdate(here, isAttack ? CHAR_UPDATE_SKILL_ATTACK : CHAR_UPDATE_SKILL, agent.id, ask.target,
                   ask.skill);
    } else {
        GameUpdate(here, CHAR_UPDATE_SKILL_USED, agent.id, 0, ask.skill);
    }
    book.casting = slot;
    book.target = ask.target;
    book.endTime = GameGetWorld(here).time + static_cast<u32>(1000 * seconds);
    player.Send(SkillTellCasting{.agent = player.agent, .slot = slot});
    TellPending(player, book.slots[slot], false);
}

// These do nothing at once, but for a time.
static bool Lasts(const ConstSkill & row) {
    switch (row.type) {
    case SKILL_TYPE_FOOTING:
    case SKILL_TYPE_BANE:
    case SKILL_TYPE_OATH:
    case SKILL_TYPE_VOW:
    case SKILL_TYPE_GUISE:
    case SKILL_TYPE_BRAND:
    case SKILL_TYPE_REFRAIN:
    case SKILL_TYPE_EDGE: return true;
    default: return false;
    }
}

// What it does: its first number, in points of health.
static void Work(GameInstance & here, GameAgent & agent, u32 skill, u32 targetId) {
    constexpr u32 RANK = 8;
    const ConstSkill & row = ConstSkillGet(skill);
    const bool isForHimself = row.target == SKILL_TARGET_NONE && (row.type == SKILL_TYPE_SPELL || Lasts(row));
    GameAgent * const target = isForHimself ? &agent : GameFindAgent(here, targetId);
    if (!target) return;
    if (Lasts(row)) return GameAddBuff(here, *target, skill, RANK, agent);
    const f32 points = static_cast<f32>(SkillScaleValue(RANK, row.numbers[0].low, row.numbers[0].high));
    const f32 part = points / static_cast<f32>(target->maxHealth);
    GameUpdate(here, CHAR_UPDATE_SKILL_OF_DAMAGE, target->id, agent.id, skill);
    if (row.target == SKILL_TARGET_FOE) GameHurt(here, *target, part, agent.id);
    if (isForHimself || row.target == SKILL_TARGET_ALLY || row.target == SKILL_TARGET_OTHER_ALLY)
        GameHurt(here, *target, -part, agent.id);
    if (row.target == SKILL_TARGET_FALLEN_ALLY) GameRise(here, *target);
}

static void Finish(GamePlayer & player, Book & book) {
    GameInstance & here = *player.instance;
    const u32 number = book.casting;
    const Slot slot = book.slots[number];
    const ConstSkill & row = ConstSkillGet(slot.skill);
    const bool isAttack = row.type == SKILL_TYPE_ATTACK;
    EndCast(player, book);
    if (row.activation > 0 || isAttack)
        GameUpdate(here, isAttack ? CHAR_UPDATE_SKILL_IMPACT : CHAR_UPDATE_SKILL_HIT, player.agent);
    if (row.recharge && row.recharge != SKILL_RECHARGE_NONE) {
        const u32 ms = 1000 * row.recharge;
        book.ready[{slot.skill, slot.copy}] = GameGetWorld(here).time + ms;
        player.Send(
            SkillTellRecharge{.agent = player.agent, .skill = slot.skill, .copy = slot.copy, .ms = ms});
    }
    if (row.adrenaline) {
        book.adrenaline[number] = 0;
        TellAdrenaline(player, false);
    }
    Work(here, *GameAgentOf(player), slot.skill, book.target);
}

void GameUseSkillAtOnce(GamePlayer & player, GameAgent & agent, u32 skill, u32 copy, u32 target) {
    GameInstance & here = *player.instance;
    const ConstSkill & row = ConstSkillGet(skill);
    GameHalt(here, agent);
    GameUpdate(here, CHAR_UPDATE_SKILL_USED, agent.id, 0, skill);
    if (row.recharge && row.recharge != SKILL_RECHARGE_NONE)
        player.Send(
            SkillTellRecharge{.agent = agent.id, .skill = skill, .copy = copy, .ms = 1000 * row.recharge});
    Work(here, agent, skill, target);
}

f32 GameEnergyRate(const GameAgent & agent) {
    constexpr f32 POINTS = 1;
    return agent.IsDead() ? 0 : POINTS / static_cast<f32>(agent.maxEnergy);
}

// Who walks away or dies stops casting. Each blow of his own gives a strike of adrenaline.
static void OnTick(GameInstance & instance, u32 ms) {
    constexpr u32 STRIKE = 25;
    for (GamePlayer * player : std::list<GamePlayer *>(instance.players)) {
        GameAgent * agent = GameAgentOf(*player);
        if (!agent || player->isScripted) continue;
        Book & book = player->states.Get<Book>();
        agent->energy =
            std::min(1.0f, agent->energy + 0.001f * static_cast<f32>(ms) * GameEnergyRate(*agent));
        if (book.casting < SKILL_SLOTS && (agent->IsDead() || GameIsWalking(instance, *agent))) {
            GameUpdate(instance, CHAR_UPDATE_SKILL_CANCEL, agent->id);
            EndCast(*player, book);
        } else if (book.casting < SKILL_SLOTS &&
                   static_cast<i32>(GameGetWorld(instance).time - book.endTime) >= 0) {
            Finish(*player, book);
        }
        agent = GameAgentOf(*player);
        if (!agent || book.nextBlow == agent->nextBlow) continue;
        book.nextBlow = agent->nextBlow;
        bool hasGained = false;
        for (u32 i = 0; i < SKILL_SLOTS; ++i) {
            const u32 needed = ConstSkillGet(book.slots[i].skill).adrenaline;
            hasGained |= book.adrenaline[i] < needed;
            book.adrenaline[i] = std::min(needed, book.adrenaline[i] + STRIKE);
        }
        if (hasGained) TellAdrenaline(*player, true);
    }
}

static const GameHandler HANDLERS[] = {GameHandles<OnUse>(), GameHandles<OnSet>(), GameHandles<OnSwap>(),
                                       GameHandles<OnLoad>()};
const PeerTopic PEER_CHCLISKILL = {.handlers = HANDLERS, .onAgents = OnAgents, .onTick = OnTick};
