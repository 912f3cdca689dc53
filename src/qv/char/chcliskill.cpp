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
    u32 copyIndex = 0;
    u32 adrenaline = 0;
    bool isPending = false;
    bool isDisabled = false;
    bool isEndless = false;
    bool isRecharging = false;
    u32 readyMs = 0;  // ExeTimeGetMs
};
struct SkillBar {
    SkillSlot slots[SKILL_SLOTS];
    u32 castingSlot = SKILL_SLOTS;
    u32 pendingChanges = 0;  // requests that the server has not answered yet

    SkillSlot * FindSkill(u32 skill, u32 copyIndex) {
        for (SkillSlot & slot : slots)
            if (skill && slot.skill == skill && slot.copyIndex == copyIndex) return &slot;
        return nullptr;
    }
};
struct SkillBars {
    static constexpr Topic TOPIC = TOPIC_CHCLISKILL;

    std::unordered_map<u32, SkillBar> bars;  // by agent
};

static SkillBar * FindBar(u32 agent) {
    auto & bars = TopicState<SkillBars>().bars;
    const auto it = bars.find(agent);
    return it == bars.end() ? nullptr : &it->second;
}
static const SkillSlot & GetSlot(u32 agent, u32 slot) {
    static constexpr SkillSlot EMPTY;
    const SkillBar * bar = FindBar(agent);
    return bar && VERIFY(slot < SKILL_SLOTS) ? bar->slots[slot] : EMPTY;
}

// --- queries --------------------------------------------------------------------------------------------

void CharCliSkillGetHotKey(u32 agent, u32 slot, u32 * skill, u32 * copyIndex) {
    const SkillSlot & skillSlot = GetSlot(agent, slot);
    *skill = skillSlot.skill;
    *copyIndex = skillSlot.copyIndex;
}

u32 CharCliSkillGetIconFile(u32 skill) {
    const ConstSkill & row = ConstSkillGet(skill);
    return row.iconFileVariant && MissionCliIsRegionVariant() ? row.iconFileVariant : row.iconFile;
}

u32 CharCliSkillGetAdrenaline(u32 agent, u32 slot) { return GetSlot(agent, slot).adrenaline; }
bool CharCliSkillIsPending(u32 agent, u32 slot) { return GetSlot(agent, slot).isPending; }
bool CharCliSkillIsHotKeyDisabled(u32 agent, u32 slot) { return GetSlot(agent, slot).isDisabled; }

bool CharCliSkillIsCasting(u32 agent, u32 slot) {
    const SkillBar * bar = FindBar(agent);
    return bar && slot < SKILL_SLOTS && bar->castingSlot == slot;
}

u32 CharCliSkillGetRechargeMs(u32 agent, u32 slot) {
    const SkillSlot & skillSlot = GetSlot(agent, slot);
    if (skillSlot.isEndless) return SKILL_RECHARGE_ENDLESS;
    if (!skillSlot.isRecharging) return 0;
    return static_cast<u32>(std::max(ExeTimeDiff(skillSlot.readyMs, ExeTimeGetMs()), 0));
}

bool CharCliSkillCanTarget(u32 kind, u32 agent) {
    if (!agent) return false;
    const CharAllegiance allegiance = CharCliAgentGetAllegiance(agent);
    const bool isSelf = agent == CharCliAgentGetControlled(), isDead = CharCliAgentIsDead(agent);
    const bool isAlly = allegiance == CHAR_SELF || allegiance == CHAR_ALLY || allegiance == CHAR_MINION;
    switch (kind) {
    case SKILL_TARGET_FOE: return !isDead && (allegiance == CHAR_ENEMY || allegiance == CHAR_ANIMAL);
    case SKILL_TARGET_ALLY: return !isDead && (isSelf || isAlly);
    case SKILL_TARGET_OTHER_ALLY: return !isDead && !isSelf && isAlly;
    case SKILL_TARGET_DEAD_ALLY: return isDead && !isSelf && isAlly;
    default: return false;
    }
}

// --- messages -------------------------------------------------------------------------------------------

static bool IsSkill(u32 skill, u32 copyIndex) {
    constexpr u32 MAX_COPIES = 32;
    return skill < SKILLS && copyIndex < MAX_COPIES;
}

static void RequestIcons(const SkillBar & bar) {
    u32 files[SKILL_SLOTS], count = 0;
    for (const SkillSlot & slot : bar.slots)
        if (const u32 file = slot.skill ? CharCliSkillGetIconFile(slot.skill) : 0) files[count++] = file;
    if (count) FrameBroadcast(SkillIconsRequested{count, files});
}

static void OnSkillBar(const SkillBarMsg & message) {
    constexpr usize MAX_BARS = 1000;
    auto & bars = TopicState<SkillBars>().bars;
    bool isValid = message.agent && message.agent < AGENT_IDS && message.skills.count == SKILL_SLOTS &&
                   message.copyIndices.count == SKILL_SLOTS &&
                   (bars.size() < MAX_BARS || bars.contains(message.agent));
    for (u32 i = 0; isValid && i < SKILL_SLOTS; ++i)
        isValid = IsSkill(message.skills.items[i], message.copyIndices.items[i]);
    if (!TOPIC_CHECK(isValid)) return;
    SkillBar & bar = bars[message.agent];
    if (message.isAnswer && bar.pendingChanges) --bar.pendingChanges;
    if (bar.pendingChanges) return;  // older than the changes that the player sees
    bool isChanged = !message.isAnswer;
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        SkillSlot & slot = bar.slots[i];
        const u32 skill = message.skills.items[i], copyIndex = message.copyIndices.items[i];
        if (slot.skill != skill || slot.copyIndex != copyIndex) {
            isChanged = true;
            slot = {.skill = skill, .copyIndex = copyIndex};
            if (bar.castingSlot == i) bar.castingSlot = SKILL_SLOTS;
        }
        const bool isDisabled = message.disabledSlots >> i & 1;
        isChanged |= std::exchange(slot.isDisabled, isDisabled) != isDisabled;
    }
    if (!isChanged) return;
    const SkillBar changedBar = bar;
    RequestIcons(changedBar);
    FrameBroadcast(SkillBarChanged{message.agent});
}

static void OnAdrenaline(const SkillAdrenalineMsg & message) {
    constexpr f32 DECAY_SECONDS = 25;  // without another strike
    SkillBar * const bar = FindBar(message.agent);
    if (!TOPIC_CHECK(bar && message.adrenaline.count == SKILL_SLOTS)) return;
    for (u32 i = 0; i < SKILL_SLOTS; ++i) bar->slots[i].adrenaline = message.adrenaline.items[i];
    FrameBroadcast(AdrenalineChanged{message.agent});
    if (message.hasGained) FrameBroadcast(AdrenalineGained{message.agent, DECAY_SECONDS});
}

static void OnDisabled(const SkillDisabledMsg & message) {
    SkillBar * const bar = FindBar(message.agent);
    if (!TOPIC_CHECK(bar && message.slot < SKILL_SLOTS)) return;
    bar->slots[message.slot].isDisabled = message.isDisabled;
    FrameBroadcast(SkillSlotDisabled{message.agent, message.slot, message.isDisabled != 0});
}

// The following messages identify a skill, not a slot, because it may have been moved or removed meanwhile.
static SkillSlot * FindReportedSkill(u32 agent, u32 skill, u32 copyIndex) {
    SkillBar * const bar = FindBar(agent);
    return TOPIC_CHECK(bar && IsSkill(skill, copyIndex)) ? bar->FindSkill(skill, copyIndex) : nullptr;
}

static void OnPending(const SkillPendingMsg & message) {
    SkillSlot * const slot = FindReportedSkill(message.agent, message.skill, message.copyIndex);
    if (!slot) return;
    slot->isPending = message.isPending;
    if (message.agent == CharCliAgentGetControlled()) CharMoveOnSkillAnswer(message.isPending);
    FrameBroadcast(SkillPending{message.agent, message.skill, message.copyIndex, message.isPending != 0});
}

static void OnCasting(const SkillCastingMsg & message) {
    SkillBar * const bar = FindBar(message.agent);
    if (!TOPIC_CHECK(bar && message.slot <= SKILL_SLOTS)) return;
    if (message.slot < SKILL_SLOTS && message.agent == CharCliAgentGetControlled()) CharMoveOnSkillAnswer();
    const u32 previousSlot = std::exchange(bar->castingSlot, message.slot);
    if (previousSlot == message.slot) return;
    const auto getSlotOrEmpty = [&](u32 slot) { return slot < SKILL_SLOTS ? bar->slots[slot] : SkillSlot(); };
    const SkillSlot endedSlot = getSlotOrEmpty(previousSlot), startedSlot = getSlotOrEmpty(message.slot);
    if (endedSlot.skill)
        FrameBroadcast(SkillCasting{.agent = message.agent,
                                    .skill = endedSlot.skill,
                                    .copyIndex = endedSlot.copyIndex,
                                    .isCasting = false});
    if (startedSlot.skill)
        FrameBroadcast(SkillCasting{.agent = message.agent,
                                    .skill = startedSlot.skill,
                                    .copyIndex = startedSlot.copyIndex,
                                    .isCasting = true});
}

static void OnRecharge(const SkillRechargeMsg & message) {
    if (!TOPIC_CHECK(message.remainingMs <= SKILL_RECHARGE_ENDLESS)) return;
    SkillSlot * const slot = FindReportedSkill(message.agent, message.skill, message.copyIndex);
    if (!slot) return;
    slot->isEndless = message.remainingMs == SKILL_RECHARGE_ENDLESS;
    slot->isRecharging = message.remainingMs && !slot->isEndless;
    slot->readyMs = ExeTimeGetMs() + message.remainingMs;
    constexpr f32 ENDLESS = std::numeric_limits<f32>::infinity();
    const u32 defaultSeconds = ConstSkillGet(message.skill).recharge;
    const f32 seconds = slot->isEndless ? ENDLESS : static_cast<f32>(message.remainingMs) / 1000;
    const f32 totalSeconds = defaultSeconds == SKILL_RECHARGE_NEVER
                                 ? seconds
                                 : std::max(seconds, static_cast<f32>(defaultSeconds));
    FrameBroadcast(SkillRecharging{.agent = message.agent,
                                   .skill = message.skill,
                                   .copyIndex = message.copyIndex,
                                   .remainingSeconds = seconds,
                                   .totalSeconds = totalSeconds});
}

void CharCliForgetSkillBar(u32 agent) { TopicState<SkillBars>().bars.erase(agent); }

// --- requests -------------------------------------------------------------------------------------------

bool CharCliSkillUseHotKey(u32 agent, u32 slot, u32 target, bool isCalled) {
    const SkillSlot & skillSlot = GetSlot(agent, slot);
    if (MissionCliGetMap() != MISSION_MAP_GAME || !skillSlot.skill || CharCliAgentIsDead(agent)) return false;
    if (agent == CharCliAgentGetControlled()) {
        CharMoveLookAt(target);
        CharMoveOnSkillRequest();
    }
    return TopicSend(SkillUse{.agent = agent,
                              .skill = skillSlot.skill,
                              .copyIndex = skillSlot.copyIndex,
                              .target = target,
                              .isCalled = isCalled});
}

bool CharCliSkillSetHotKey(u32 agent, u32 slot, u32 skill, u32 copyIndex) {
    SkillBar * const bar = FindBar(agent);
    if (!bar || MissionCliGetMap() != MISSION_MAP_OUTPOST) return false;
    if (!VERIFY(slot < SKILL_SLOTS && IsSkill(skill, copyIndex))) return false;
    if (!TopicSend(SkillSetSlot{.agent = agent, .slot = slot, .skill = skill, .copyIndex = copyIndex}))
        return false;
    ++bar->pendingChanges;
    bar->slots[slot] = {.skill = skill, .copyIndex = copyIndex};
    FrameBroadcast(SkillBarChanged{agent});
    return true;
}

bool CharCliSkillSwapHotKeys(u32 agent, u32 slot, u32 otherSlot) {
    SkillBar * const bar = FindBar(agent);
    if (!bar || !VERIFY(slot < SKILL_SLOTS && otherSlot < SKILL_SLOTS) || slot == otherSlot) return false;
    if (!bar->slots[slot].skill && !bar->slots[otherSlot].skill) return false;
    if (!TopicSend(SkillSwapSlots{.agent = agent, .slot = slot, .otherSlot = otherSlot})) return false;
    ++bar->pendingChanges;
    std::swap(bar->slots[slot], bar->slots[otherSlot]);
    if (bar->castingSlot == slot || bar->castingSlot == otherSlot)
        bar->castingSlot = slot + otherSlot - bar->castingSlot;
    FrameBroadcast(SkillBarChanged{agent});
    return true;
}

bool CharCliAgentLoadSkillBar(u32 agent, u32 count, const u32 * skills) {
    SkillBar * const bar = FindBar(agent);
    if (!bar || MissionCliGetMap() != MISSION_MAP_OUTPOST) return false;
    SkillLoadBar load = {.agent = agent, .skills = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < std::min(count, SKILL_SLOTS); ++i)
        if (VERIFY(skills[i] < SKILLS)) load.skills.items[i] = skills[i];
    if (!TopicSend(load)) return false;
    ++bar->pendingChanges;
    for (u32 i = 0; i < SKILL_SLOTS; ++i) {
        bar->slots[i] = {.skill = load.skills.items[i]};
        for (u32 previous = 0; previous < i; ++previous)
            if (bar->slots[previous].skill == bar->slots[i].skill) ++bar->slots[i].copyIndex;
        if (!bar->slots[i].skill) bar->slots[i].copyIndex = 0;
    }
    FrameBroadcast(SkillBarChanged{agent});
    return true;
}

static constexpr MsgDef SENT[] = {MsgSent<SkillUse>(), MsgSent<SkillSetSlot>(), MsgSent<SkillSwapSlots>(),
                                  MsgSent<SkillLoadBar>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnSkillBar>(), MsgReceived<OnAdrenaline>(),
                                      MsgReceived<OnDisabled>(), MsgReceived<OnPending>(),
                                      MsgReceived<OnCasting>(),  MsgReceived<OnRecharge>()};
const TopicMessages CHCLISKILL_MESSAGES = {SENT, RECEIVED};
