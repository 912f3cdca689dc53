// avchar.h - the actions and the state of characters, as the server reports them.
//
// Events are not shown immediately. Actions (an attack, a skill, an emote) wait in the character's queue. Their
// effects (damage, a new status) wait until the attack lands. Effects belong to the action that was reported before
// them, so qv/char must forward all events in the order of their arrival.
//
// Each agent also has a record (char/avchardata.h), even without a view. Windows read it here. Events for an agent
// without a view change only its record.
#pragma once
#include "qv/agentview/avapi.h"

// --- State ------------------------------------------------------------------------------------------

constexpr u32 CHAR_STATUS_UI_MASK = 0x80008892;  // AgentFlagsChanged reports only these bits
constexpr u32 AV_LEVEL_UNKNOWN = 255;

enum AvStat : u32 {
    AV_STAT_ENERGY,
    AV_STAT_HEALTH,
    AV_STATS,
};
struct AvStatValues {
    f32 fraction = 1;     // as shown: includes damage that the server's value does not have yet
    u32 maxPoints = 0;    // points; 0: unknown
    f32 rate = 0;         // change of the fraction per second
    f32 serverValue = 0;  // last value from the server, as a fraction
    u32 status = 0;
};
AvStatValues AvGetEnergy(u32 agent);
AvStatValues AvGetHealth(u32 agent);

enum AvNameTone : u32 {
    AV_NAME_NORMAL,
    AV_NAME_LIGHT
};
u32 AvGetNameColor(u32 agent, AvNameTone tone = AV_NAME_NORMAL);  // ARGB
u32 AvGetLevel(u32 agent);                                        // or AV_LEVEL_UNKNOWN
PlayerId AvGetPlayerId(u32 agent);
void AvGetProfessions(u32 agent, u32 * primary, u32 * secondary);
CharAllegiance AvGetAllegiance(u32 agent);  // 7: no view
u32 AvGetCharFlags(u32 agent);              // status bits
u32 AvGetTeamColor(u32 agent);              // 0: none
u32 AvGetCombo(u32 agent);
bool AvIsHenchman(u32 agent);
bool AvIsPlayer(u32 agent);
bool AvIsCharKnown(u32 agent);
// A copy of the character for a portrait: new handles, or null.
void AvCharGetDollModels(u32 agent, HModel * model, struct HCompositeRec ** composite);

// --- Attacks and skills -----------------------------------------------------------------------------

void AvCharSetAttackInterval(u32 agent, f32 seconds, f32 modifier);
void AvCharSetPendingAttack(u32 agent);  // the next attack is a slow one
void AvCharAttack(u32 agent, u32 target);
void AvCharImpact(u32 agent);
void AvCharReaction(u32 agent);  // the second hit of a double attack
void AvCharStop(u32 agent);
void AvCharStopFlash(u32 agent);  // the attack was interrupted
void AvCharSkillAttack(u32 agent, u32 target, u32 skill);
void AvCharSkillImpact(u32 agent);
void AvCharSkillReaction(u32 agent);
void AvCharSkillActivate(u32 agent, u32 target, u32 skill);
void AvCharSkillDuration(u32 agent, f32 seconds);  // for the next activation
void AvCharSkillHit(u32 agent);
void AvCharSkillEnd(u32 agent);
// key: the server's id, which AvCharProjectileHit repeats. effect: the projectile's model (AvCharEffectFile).
void AvCharProjectile(u32 agent, u32 key, f32 seconds, u32 effect, const MapPos & target);
void AvCharProjectileHit(u32 agent, u32 key, u32 damageKind);

// --- Effects of attacks and skills ------------------------------------------------------------------

enum AvHit : u32 {
    AV_HIT_HEAVY = 0x1,
    AV_HIT_SILENT = 0x2,  // shows no number, and does not change the shown health
};
// amount: a fraction of the maximum health, 0 or below.
void AvCharDamage(u32 agent, u32 source, f32 amount, u32 skill, u32 hitFlags);
void AvCharStatChange(u32 agent, u32 source, AvStat stat, f32 change, u32 skill, bool isSilent);
void AvCharStatValue(u32 agent, AvStat stat, f32 value, f32 rate);
void AvCharStatMax(u32 agent, AvStat stat, u32 max);
void AvCharShownRate(u32 agent, AvStat stat, f32 rate);
void AvCharEnergyChange(u32 agent, f32 change);
void AvCharSetStatShown(u32 agent, AvStat stat, f32 value);
void AvCharDefence(u32 agent, u32 source, u32 kind);  // CharDefenceResult
void AvCharStatus(u32 agent, u32 status);
void AvCharStatus2(u32 agent, u32 status);  // as AvCharStatus, but death and resurrection wait in the queue
void AvCharKnockDown(u32 agent, f32 seconds);
void AvCharNumber(u32 agent, u32 number);
void AvCharKindNumber(u32 agent, u32 kind, u32 number);
void AvCharSecondValue(u32 agent, u32 value);
void AvCharLevelUp(u32 agent, u32 level);  // with its visual effect
void AvCharSetLevel(u32 agent, u32 level);
void AvCharPulse(u32 agent);
void AvCharSetAllegiance(u32 agent, CharAllegiance allegiance);

// --- Effects ----------------------------------------------------------------------------------------

void AvCharAura(u32 agent, u32 aura, bool isOn);
void AvCharEffectGhost(u32 agent, u32 other, u32 effectId);
void AvCharMapEffect(u32 effectId, const MapPos & point, u32 teamColor);
void AvCharGlow(u32 agent, u32 glow);
void AvCharSetMarker(u32 agent, u32 marker);  // above the head
void AvCharClearMarker(u32 agent);
void AvCharSetCombo(u32 agent, u32 state);  // progress of a skill combination: 0 to 3

// --- Emotes -----------------------------------------------------------------------------------------

struct AvEmote {
    u32 sequence = 0;
    u32 flags = 0;    // AV_EMOTE_...
    u32 variant = 0;  // 0: random
};
constexpr u32 AV_EMOTE_PROP = 0x1;        // with the profession's prop in the hand
constexpr u32 AV_EMOTE_DANCERS = 0x2;     // some professions dance with a partner
constexpr u32 AV_EMOTE_DANCE_PROP = 0x4;  // some professions dance with a prop
constexpr u32 AV_EMOTE_CONTINUE = 0x8;
constexpr u32 AV_EMOTE_REPEAT = 0x10;
void AvCharEmote(u32 agent, const AvEmote & emote);
void AvCharProfessionEmote(u32 agent, u32 rank);
void AvCharEmoteModel(u32 agent, u32 sequence, u32 rank);   // with one of five effects, by rank
void AvCharEmoteModel2(u32 agent, u32 sequence, u32 rank);  // with one of twelve effects, by rank
void AvCharPickUp(u32 agent);
void AvCharMonitor(u32 agent, bool isOn);  // reports its animations by AnimMonitorAdd
void AvCharPlayVoice(u32 agent, const char16_t * file, u32 soundFlags);

// For cinematics. AvCharPlaySpecial returns a sequence index, or -1.
i32 AvCharPlaySpecial(u32 agent, u32 sequence, bool isHeld, u32 variant);
void AvCharEndSpecial(u32 agent);
void AvCharLayerPlay(u32 agent, u32 sequence, bool isOnce);
void AvCharLayerStop(u32 agent, u32 sequence);
void AvCharLayerSet(u32 agent, u32 sequence, f32 weight);
void AvCharLipSyncStart(u32 agent, struct HSoundRec * sound);
void AvCharLipSyncStop(u32 agent);
void AvCharFadeTo(u32 agent, f32 opacity, u32 ms);

// --- Appearance -------------------------------------------------------------------------------------

void AvCharEquip(u32 agent, u32 slot, u32 item);  // CpsSlot
void AvCharUnequip(u32 agent, u32 slot);
// Equips the hand items again. isReset: empties the hands.
void AvCharRefreshCostume(u32 agent, bool isReset = false);
void AvCharRedye(u32 agent);  // after a change of its class or dyes
void AvCharBindComposite(u32 agent);
void AvCharTransform(u32 agent, u32 charClass);
void AvCharTransformBack(u32 agent);
void AvCharEnableColors(u32 agent, bool isOn);  // colours of guild and team
void AvCharSetGuild(u32 agent, u32 guild);
void AvCharSetGuildForce(u32 agent, u32 guild);  // also if the guild is the same: its tabard may have changed
void AvCharSetTeamColor(u32 agent, u32 teamColor);
void AvCharSetStance(u32 agent, u32 stance);  // 1 to 5
void AvCharSetProfessions(u32 agent, u32 primary, u32 secondary);
void AvCharResetData(u32 agent);

void AvPartyRefresh(u32 agent);  // after a change of the party
void AvPartyRefreshAll();

// Called when all earlier actions of all characters have started; immediately if none is queued.
void AvCharSequenceCallback(void (*callback)());

// --- Events

struct AgentFlagsChanged {  // only bits of CHAR_STATUS_UI_MASK
    u32 agent, flags, changed;
};
struct AgentComboChanged {  // 0 to 3
    u32 agent, comboStep;
};
struct PlayerDamaged {
    u32 amount, skill;
};
struct AgentAppearanceChanged {  // face, body, disguise or dyes
    u32 agent;
};
struct AgentLevelChanged {
    u32 agent, level;
};
struct AnimMonitorAdd {
    u32 agent;
    const CodedChar * name = nullptr;
    const char16_t * sequence = u"";
    const char16_t * animation = u"";
};
struct AnimMonitorRemove {
    u32 agent;
};
struct AgentProfessionsShown {
    u32 agent, primary, secondary;
};
struct ScreenFlash {
    u32 color;
    bool isOn;
};
struct SkillExecuted {
    u32 agent, skill;
};
struct SkillInterrupted {
    u32 agent, skill;
};
struct SkillActivating {
    u32 agent, skill;
    f32 impactSeconds, seconds;
};
struct CameraShakeAtAgent {
    f32 magnitude, seconds;
    u32 agent;
};
struct PlayerDied {};
struct PlayerResurrected {};
