#include "qv/char/chcliskill.h"
#include "base/os/system/exetime.h"
#include "engine/agent/agent.h"
#include "qv/char/chclistate.h"
#include "qv/const/constskill.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <limits>
#include <unordered_map>

struct SkillSlot {
    u32 skill = 0;
    u32 copy = 0;
    u32 adrenaline = 0;
    bool isPending = false;
    bool isDisabled = false;
    bool isEndless = false;
    bool isRecharging = false;
    u32 readyMs = 0;  // ExeTimeGetMs
};
struct SkillBar {
    SkillSlot slots[SKILL_SLOTS];
    u32 casting = SKILL_SLOTS;
    u32 asked = 0;  // changes that the server has not answered yet

    SkillSlot * Find(u32 skill, u32 copy) {
        for (SkillSlot & slot : slots)
            if (skill && slot.skill == skill && slot.copy == copy) return &slot;
        return nullptr;
    }
};
struct SkillBars {
    static constexpr Topic TOPIC = TOPIC_CHCLISKILL;

    std::unordered_map<u32, SkillBar> bars;  // by agent
};

static SkillBar * Find(u32 agent) {
    auto & bars = TopicState<SkillBars>().bars;
    const auto found = bars.find(agent);
    return found == bars.end() ? nullptr : &found->second;
}
static const SkillSlot & Get(u32 agent, u32 slot) {
    static constexpr SkillSlot EMPTY;
    const SkillBar * bar = Find(agent);
    return bar && VERIFY(slot < SKILL_SLOTS) ? bar->slots[slot] : EMPTY;
}

// --- what is known --------------------------------------------------------------------------------------

void CharCliSkillGetHotKey(u32 agent, u32 slot, u32 * skill, u32 * copy) {
    const SkillSlot & held = Get(agent, slot);
    *skill = held.skill;
    *copy = held.copy;
}

u32 CharCliSkillGetIconFile(u32 skill) {
    const ConstSkill & row = ConstSkillGet(skill);
    return row.iconFileVariant && MissionCliIsRegionVariant() ? row.iconFileVariant : row.iconFile;
}

u32 CharCliSkillGetAdrenaline(u32 agent, u32 slot) { return Get(agent, slot).adrenaline; }
bool CharCliSkillIsPending(u32 agent, u32 slot) { return Get(agent, slot).isPending; }
bool CharCliSkillIsHotKeyDisabled(u32 agent, u32 slot) { return Get(agent, slot).isDisabled; }

bool CharCliSkillIsCasting(u32 agent, u32 slot) {
    const SkillBar * bar = Find(agent);
    return bar && slot < SKILL_SLOTS && bar->casting == slot;
}

u32 CharCliSkillGetRechargeMs(u32 agent, u32 slot) {
    const SkillSlot & held = Get(agent, slot);
    if (held.isEndless) return SKILL_RECHARGE_ENDLESS;
    if (!held.isRecharging) return 0;
    return static_cast<u32>(std::max(ExeTimeDiff(held.readyMs, ExeTimeGetMs()), 0));
}

bool CharCliSkillCanTarget(u32 kind, u32 agent) {
    if (!agent) return false;
    const CharAllegiance allegiance = CharCliAgentGetAllegiance(agent);
    const bool isOwn = agent == CharCliAgentGetControlled(), isDead = CharCliAgentIsDead(agent);
    const bool isFriend = allegiance == CHAR_SELF || allegiance == CHAR_ALLY || allegiance == CHAR_MINION;
    switch (kind) {
    case SKILL_TARGET_FOE: return !isDead && (allegiance == CHAR_ENEMY || allegiance == CHAR_ANIMAL);
    case SKILL_TARGET_ALLY: return !isDead && (isOwn || isFriend);
    case SKILL_TARGET_OTHER_ALLY: return !isDead && !isOwn && isFriend;
    case SKILL_TARGET_DEAD_ALLY: return isDead && !isOwn && isFriend;
    default: return false;
    }
}

// --- what the server tells ------------------------------------------------------------------------------

static bool IsSkill(u32 skill, u32 copy) { return skill < SKILLS && copy < 32; }

static void TellIcons(const SkillBar & bar) {
    u32 files[SKILL_SLOTS], count = 0;
    for (const SkillSlot & slot : bar.slots)
        if (const u32 file = slot.skill ? CharCliSkillGetIconFile(slot.skill) : 0) files[count++] = file;
    if (count) FrameBroadcast(SkillIconsRequested{count, files});
}

static void OnBar(const SkillBarMsg & message) {
    constexpr usize MOST = 1000;
    auto & bars = TopicState<SkillBars>().bars;
    bool isSound = message.agent && message.agent < AGENT_IDS && message.skills.count == SKILL_SLOTS &&
                   message.copies.count == SKILL_SLOTS &&
                   (bars.size() < MOST || bars.contains(message.agent));
    for (u32 i = 0; isSound && i < SKILL_SLOTS; ++i)
        isSound = IsSkill(message.skills.items[i], message.copies.items[i]);
    if (!TOPIC_CHECK(isSound)) return;
    SkillBar & bar = bars[message.agent];
    if (message.isAnswer && bar.asked) --bar.asked;
    if (bar.asked) return;  // it is older than what the player sees
    bool isChanged = !message.isAnswer;
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        SkillSlot & slot = bar.slots[i];
        const u32 skill = message.skills.items[i], copy = message.copies.items[i];
        if (slot.skill != skill || slot.copy != copy) {
            isChanged = true;
            slot = {.skill = skill, .copy = copy};
            if (bar.casting == i) bar.casting = SKILL_SLOTS;
        }
        const bool isDisabled = message.disabled >> i & 1;
        isChanged |= std::exchange(slot.isDisabled, isDisabled) != isDisabled;
    }
    if (!isChanged) return;
    const SkillBar told = bar;
    TellIcons(told);
    FrameBroadcast(SkillBarChanged{message.agent});
}

static void OnAdrenaline(const SkillAdrenalineMsg & message) {
    constexpr f32 LASTS = 25;  // seconds, without another strike
    SkillBar * const bar = Find(message.agent);
    if (!TOPIC_CHECK(bar && message.values.count == SKILL_SLOTS)) return;
    for (u32 i = 0; i < SKILL_SLOTS; ++i) bar->slots[i].adrenaline = message.values.items[i];
    FrameBroadcast(AdrenalineChanged{message.agent});
    if (message.hasGained) FrameBroadcast(AdrenalineGained{message.agent, LASTS});
}

static void OnDisabled(const SkillDisabledMsg & message) {
    SkillBar * const bar = Find(message.agent);
    if (!TOPIC_CHECK(bar && message.slot < SKILL_SLOTS)) return;
    bar->slots[message.slot].isDisabled = message.isDisabled;
    FrameBroadcast(SkillSlotDisabled{message.agent, message.slot, message.isDisabled != 0});
}

// These tell of a skill, not of a slot: it may have been moved, or taken off the bar, meanwhile.
static SkillSlot * FindTold(u32 agent, u32 skill, u32 copy) {
    SkillBar * const bar = Find(agent);
    return TOPIC_CHECK(bar && IsSkill(skill, copy)) ? bar->Find(skill, copy) : nullptr;
}

static void OnPending(const SkillPendingMsg & message) {
    SkillSlot * const slot = FindTold(message.agent, message.skill, message.copy);
    if (!slot) return;
    slot->isPending = message.isPending;
    if (message.agent == CharCliAgentGetControlled()) CharMoveOnAnswer(message.isPending);
    FrameBroadcast(SkillPending{message.agent, message.skill, message.copy, message.isPending != 0});
}

static void OnCasting(const SkillCastingMsg & message) {
    SkillBar * const bar = Find(message.agent);
    if (!TOPIC_CHECK(bar && message.slot <= SKILL_SLOTS)) return;
    if (message.slot < SKILL_SLOTS && message.agent == CharCliAgentGetControlled()) CharMoveOnAnswer(false);
    const u32 before = std::exchange(bar->casting, message.slot);
    if (before == message.slot) return;
    const auto Slot = [&](u32 slot) { return slot < SKILL_SLOTS ? bar->slots[slot] : SkillSlot(); };
    const SkillSlot ends = Slot(before), begins = Slot(message.slot);
    if (ends.skill) FrameBroadcast(SkillCasting{message.agent, ends.skill, ends.copy, false});
    if (begins.skill) FrameBroadcast(SkillCasting{message.agent, begins.skill, begins.copy, true});
}

static void OnRecharge(const SkillRechargeMsg & message) {
    if (!TOPIC_CHECK(message.ms <= SKILL_RECHARGE_ENDLESS)) return;
    SkillSlot * const slot = FindTold(message.agent, message.skill, message.copy);
    if (!slot) return;
    slot->isEndless = message.ms == SKILL_RECHARGE_ENDLESS;
    slot->isRecharging = message.ms && !slot->isEndless;
    slot->readyMs = ExeTimeGetMs() + message.ms;
    constexpr f32 ENDLESS = std::numeric_limits<f32>::infinity();
    const u32 usual = ConstSkillGet(message.skill).recharge;
    const f32 seconds = slot->isEndless ? ENDLESS : static_cast<f32>(message.ms) / 1000;
    const f32 total = usual == SKILL_RECHARGE_NEVER ? seconds : std::max(seconds, static_cast<f32>(usual));
    FrameBroadcast(SkillRecharging{message.agent, message.skill, message.copy, seconds, total});
}

void CharCliForgetSkillBar(u32 agent) { TopicState<SkillBars>().bars.erase(agent); }

// --- requests -------------------------------------------------------------------------------------------

bool CharCliSkillUseHotKey(u32 agent, u32 slot, u32 target, bool calls) {
    const SkillSlot & held = Get(agent, slot);
    if (MissionCliGetMap() != MISSION_MAP_GAME || !held.skill || CharCliAgentIsDead(agent)) return false;
    if (agent == CharCliAgentGetControlled()) {
        CharMoveLookAt(target);
        CharMoveOnAsk();
    }
    return TopicSend(SkillUse{
        .agent = agent, .skill = held.skill, .copy = held.copy, .target = target, .isCalled = calls});
}

bool CharCliSkillSetHotKey(u32 agent, u32 slot, u32 skill, u32 copy) {
    SkillBar * const bar = Find(agent);
    if (!bar || MissionCliGetMap() != MISSION_MAP_OUTPOST) return false;
    if (!VERIFY(slot < SKILL_SLOTS && IsSkill(skill, copy))) return false;
    if (!TopicSend(SkillSetSlot{.agent = agent, .slot = slot, .skill = skill, .copy = copy})) return false;
    ++bar->asked;
    bar->slots[slot] = {.skill = skill, .copy = copy};
    FrameBroadcast(SkillBarChanged{agent});
    return true;
}

bool CharCliSkillSwapHotKeys(u32 agent, u32 slot, u32 otherSlot) {
    SkillBar * const bar = Find(agent);
    if (!bar || !VERIFY(slot < SKILL_SLOTS && otherSlot < SKILL_SLOTS) || slot == otherSlot) return false;
    if (!bar->slots[slot].skill && !bar->slots[otherSlot].skill) return false;
    if (!TopicSend(SkillSwapSlots{.agent = agent, .slot = slot, .otherSlot = otherSlot})) return false;
    ++bar->asked;
    std::swap(bar->slots[slot], bar->slots[otherSlot]);
    if (bar->casting == slot || bar->casting == otherSlot) bar->casting = slot + otherSlot - bar->casting;
    FrameBroadcast(SkillBarChanged{agent});
    return true;
}

bool CharCliAgentLoadSkillBar(u32 agent, u32 count, const u32 * skills) {
    SkillBar * const bar = Find(agent);
    if (!bar || MissionCliGetMap() != MISSION_MAP_OUTPOST) return false;
    SkillLoadBar load = {.agent = agent, .skills = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < std::min(count, SKILL_SLOTS); ++i)
        if (VERIFY(skills[i] < SKILLS)) load.skills.items[i] = skills[i];
    if (!TopicSend(load)) return false;
    ++bar->asked;
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        bar->slots[i] = {.skill = load.skills.items[i]};
        for (u32 before = 0; before < i; ++before)
            if (bar->slots[before].skill == bar->slots[i].skill) ++bar->slots[i].copy;
        if (!bar->slots[i].skill) bar->slots[i].copy = 0;
    }
    FrameBroadcast(SkillBarChanged{agent});
    return true;
}

static constexpr MsgDef SENT[] = {MsgSent<SkillUse>(), MsgSent<SkillSetSlot>(), MsgSent<SkillSwapSlots>(),
                                  MsgSent<SkillLoadBar>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnBar>(),      MsgReceived<OnAdrenaline>(),
                                      MsgReceived<OnDisabled>(), MsgReceived<OnPending>(),
                                      MsgReceived<OnCasting>(),  MsgReceived<OnRecharge>()};
const TopicMessages CHCLISKILL_MESSAGES = {SENT, RECEIVED};
