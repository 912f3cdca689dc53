// Displays the updates of characters. Some updates only set parameters of the next one.
#include "engine/agent/agent.h"
#include "engine/frame/frame.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclistate.h"
#include "qv/const/constchar.h"
#include "qv/const/consteffect.h"
#include "qv/const/constskill.h"
#include <cmath>

constexpr f32 STAGGER_SECONDS = 0.4f;

static bool AreAgentIdsValid(u32 agent, u32 other) { return agent && agent < AGENT_IDS && other < AGENT_IDS; }

static void PlayEmote(CharState & state, u32 agent, u32 sequence, u32 extraFlags) {
    // Previous updates have set the kind, rank, flags and variant of this emote.
    const u32 rank = state.nextEmoteRank;
    switch (std::exchange(state.nextEmoteKind, 0)) {
    case CHAR_UPDATE_PROFESSION_EMOTE: return AvCharProfessionEmote(agent, rank);
    case CHAR_UPDATE_EMOTE_MODEL: return AvCharEmoteModel(agent, sequence, rank);     // 5 effects by rank
    case CHAR_UPDATE_EMOTE_MODEL_2: return AvCharEmoteModel2(agent, sequence, rank);  // 12 effects by rank
    default:
        AvCharEmote(agent, {sequence, std::exchange(state.nextEmoteFlags, 0) | extraFlags,
                            std::exchange(state.nextEmoteVariant, 0)});
    }
}

// Attacks, defence, and the use of skills.
static void OnFightUpdate(const CharUpdateMsg & update) {
    const u32 agent = update.agent, other = update.otherAgent, value = update.value;
    CharState & state = CharGetState();
    const auto turnToTarget = [&] {  // the server turns all other characters.
        if (agent == state.controlledAgent) CharMoveLookAt(other);
    };
    switch (update.kind) {
    case CHAR_UPDATE_ATTACK:
        turnToTarget();
        AvCharAttack(agent, other);
        break;
    case CHAR_UPDATE_PENDING_ATTACK: AvCharSetPendingAttack(agent); break;
    case CHAR_UPDATE_DEFENCE_RESULT: AvCharDefence(agent, other, value); break;
    case CHAR_UPDATE_DAMAGE_SOURCE_SKILL:
        state.nextDamageSkill = TOPIC_CHECK(value < SKILLS) ? value : 0;
        break;
    case CHAR_UPDATE_ATTACK_SKILL_IMPACT: AvCharSkillImpact(agent); break;
    case CHAR_UPDATE_SKILL_REACTION: AvCharSkillReaction(agent); break;
    case CHAR_UPDATE_SKILL_CANCEL:
        AvCharStop(agent);
        if (TOPIC_CHECK(value < SKILLS)) FrameBroadcast(SkillCanceled{agent, value});
        break;
    case CHAR_UPDATE_ATTACK_SKILL_STOP: AvCharStopFlash(agent); break;
    case CHAR_UPDATE_ATTACK_SKILL_BEGIN:
        if (!TOPIC_CHECK(value < SKILLS)) break;
        turnToTarget();
        AvCharSkillAttack(agent, other, value);
        break;
    case CHAR_UPDATE_INSTANT_SKILL:
        if (TOPIC_CHECK(value < SKILLS)) FrameBroadcast(SkillUsed{agent, value});
        break;
    case CHAR_UPDATE_SKILL_IMPACT: AvCharSkillHit(agent); break;
    case CHAR_UPDATE_SKILL_STOP: AvCharSkillEnd(agent); break;
    case CHAR_UPDATE_SKILL_BEGIN:
        if (!TOPIC_CHECK(value < SKILLS)) break;
        turnToTarget();
        AvCharSkillActivate(agent, other, value);
        break;
    default: TOPIC_CHECK(!"a known kind of update");
    }
}

void CharOnUpdate(const CharUpdateMsg & update) {
    const u32 agent = update.agent, other = update.otherAgent, value = update.value;
    CharState & state = CharGetState();
    if (!TOPIC_CHECK(AreAgentIdsValid(agent, other))) return;
    switch (update.kind) {
    case CHAR_UPDATE_APPEARANCE:
    case CHAR_UPDATE_CLOTHES:
    case CHAR_UPDATE_DYES: AvCharRedye(agent); break;
    case CHAR_UPDATE_IMPACT: AvCharImpact(agent); break;
    case CHAR_UPDATE_REACTION: AvCharReaction(agent); break;
    case CHAR_UPDATE_ACTION_STOP: AvCharStop(agent); break;
    case CHAR_UPDATE_AURA:
        if (TOPIC_CHECK(value < CONST_AURAS)) AvCharAura(agent, value, true);
        break;
    case CHAR_UPDATE_AURA_END: AvCharAura(agent, value, false); break;
    case CHAR_UPDATE_PULSE: AvCharPulse(agent); break;
    case CHAR_UPDATE_MARKER: AvCharSetMarker(agent, value); break;
    case CHAR_UPDATE_MARKER_END: AvCharClearMarker(agent); break;
    case CHAR_UPDATE_BIND_COMPOSITE: AvCharBindComposite(agent); break;
    case CHAR_UPDATE_BEAM_EFFECT: AvCharEffectGhost(agent, other, value); break;
    case CHAR_UPDATE_EFFECT: AvCharEffectGhost(agent, agent, value); break;
    case CHAR_UPDATE_EMOTE: PlayEmote(state, agent, value, 0); break;
    case CHAR_UPDATE_EMOTE_LOOPED: PlayEmote(state, agent, value, AV_EMOTE_REPEAT); break;
    case CHAR_UPDATE_EMOTE_FLAGS: state.nextEmoteFlags = value; break;
    case CHAR_UPDATE_EMOTE_VARIANT: state.nextEmoteVariant = value; break;
    case CHAR_UPDATE_PROFESSION_EMOTE:
    case CHAR_UPDATE_EMOTE_MODEL:
    case CHAR_UPDATE_EMOTE_MODEL_2:
        state.nextEmoteKind = update.kind;
        state.nextEmoteRank = value;
        break;
    case CHAR_UPDATE_GLOW: AvCharGlow(agent, value); break;
    case CHAR_UPDATE_GUILD: AvCharSetGuild(agent, value); break;
    case CHAR_UPDATE_GUILD_TABARD: AvCharSetGuildForce(agent, value); break;
    case CHAR_UPDATE_RATE_END:
        if (TOPIC_CHECK(value < AV_STATS)) AvCharShownRate(agent, static_cast<AvStat>(value), 0);
        break;
    case CHAR_UPDATE_STAGGER: AvCharKnockDown(agent, STAGGER_SECONDS); break;
    case CHAR_UPDATE_LEVEL:
        if (TOPIC_CHECK(value < AV_LEVEL_UNKNOWN)) AvCharSetLevel(agent, value);
        break;
    case CHAR_UPDATE_LEVEL_UP:
        if (TOPIC_CHECK(value < AV_LEVEL_UNKNOWN)) AvCharLevelUp(agent, value);
        break;
    case CHAR_UPDATE_PICK_UP: AvCharPickUp(agent); break;
    case CHAR_UPDATE_MAX_ENERGY: AvCharStatMax(agent, AV_STAT_ENERGY, value); break;
    case CHAR_UPDATE_MAX_HEALTH: AvCharStatMax(agent, AV_STAT_HEALTH, value); break;
    case CHAR_UPDATE_NUMBER: AvCharSecondValue(agent, value); break;
    case CHAR_UPDATE_TEAM_COLOR: AvCharSetTeamColor(agent, value); break;
    case CHAR_UPDATE_STANCE: AvCharSetStance(agent, value); break;
    case CHAR_UPDATE_TRANSFORM: AvCharTransform(agent, value); break;
    case CHAR_UPDATE_TRANSFORM_END: AvCharTransformBack(agent); break;
    case CHAR_UPDATE_COMBO:
        if (TOPIC_CHECK(value <= 3)) AvCharSetCombo(agent, value);
        break;
    case CHAR_UPDATE_COLORS: AvCharEnableColors(agent, value); break;
    default: OnFightUpdate(update);
    }
}

void CharOnUpdateFloat(const CharUpdateFloatMsg & update) {
    const u32 agent = update.agent, other = update.otherAgent;
    const f32 value = update.value;
    CharState & state = CharGetState();
    if (!TOPIC_CHECK(AreAgentIdsValid(agent, other) && std::isfinite(value))) return;
    const auto showDamage = [&](u32 hitFlags) {
        AvCharDamage(agent, other, std::min(value, 0.0f), std::exchange(state.nextDamageSkill, 0), hitFlags);
    };
    switch (update.kind) {
    case CHAR_UPDATE_DAMAGE: showDamage(0); break;
    case CHAR_UPDATE_CRITICAL_DAMAGE: showDamage(AV_HIT_HEAVY); break;
    case CHAR_UPDATE_DAMAGE_SILENT: showDamage(AV_HIT_SILENT); break;
    case CHAR_UPDATE_CURRENT_ENERGY: AvCharSetStatShown(agent, AV_STAT_ENERGY, value); break;
    case CHAR_UPDATE_CURRENT_HEALTH: AvCharSetStatShown(agent, AV_STAT_HEALTH, value); break;
    case CHAR_UPDATE_ENERGY_RATE: AvCharShownRate(agent, AV_STAT_ENERGY, value); break;
    case CHAR_UPDATE_HEALTH_RATE: AvCharShownRate(agent, AV_STAT_HEALTH, value); break;
    case CHAR_UPDATE_ENERGY_GAIN:
    case CHAR_UPDATE_ENERGY_GAIN_SILENT:
        AvCharStatChange(agent, other, AV_STAT_ENERGY, value, 0,
                         update.kind == CHAR_UPDATE_ENERGY_GAIN_SILENT);
        break;
    case CHAR_UPDATE_HEALING:
    case CHAR_UPDATE_HEALING_SILENT:
        AvCharStatChange(agent, other, AV_STAT_HEALTH, value, std::exchange(state.nextDamageSkill, 0),
                         update.kind == CHAR_UPDATE_HEALING_SILENT);
        break;
    case CHAR_UPDATE_SKILL_DURATION: AvCharSkillDuration(agent, value); break;
    case CHAR_UPDATE_ENERGY_SPENT: AvCharEnergyChange(agent, value); break;
    case CHAR_UPDATE_KNOCK_DOWN: AvCharKnockDown(agent, value); break;
    default: TOPIC_CHECK(!"a known kind of update");
    }
}
