// Implements avchar.h: forwards events and queries to the character's view, or to its record if it has no view.
#include "engine/frame/frame.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/item/itcli.h"
#include <algorithm>
#include <cmath>

// Null if the agent has no view, which is a normal case here: direct calls are then dropped, and
// queued ones go to a discarded object.
static CAvChar * FindChar(u32 agent) { return ManagerFind<CAvChar>(agent); }

// Readers get a shared default record for an unknown agent, so they need no test for null. Setters
// use AvCharDataGet instead, as they must not write to this one.
static const AvCharData & GetCharData(u32 agent) {
    static const AvCharData NONE;
    const AvCharData * const data = AvCharDataFind(agent);
    return data ? *data : NONE;
}
// The view's data can lag behind the record, because queued effects reach it later. Queries for
// display use this, so that a number does not change before its effect is seen.
static const AvCharData & GetShownData(u32 agent) {
    const CAvChar * const view = FindChar(agent);
    return view ? view->ShownData() : GetCharData(agent);
}

// For numbers from servers: replaces NaN and infinity by 0.
static f32 FiniteOrZero(f32 value) { return std::isfinite(value) ? value : 0; }

// --- Queries ------------------------------------------------------------------------------------------

AvStatValues AvGetEnergy(u32 agent) { return GetShownData(agent).GetStatValues(AV_STAT_ENERGY); }
AvStatValues AvGetHealth(u32 agent) { return GetShownData(agent).GetStatValues(AV_STAT_HEALTH); }
u32 AvGetLevel(u32 agent) { return GetShownData(agent).level; }
u32 AvGetCharFlags(u32 agent) { return GetShownData(agent).status; }
// Read from the record even if there is a view, unlike the level or status.
u32 AvGetTeamColor(u32 agent) { return GetCharData(agent).teamColor; }
// Having a view is enough. Without one the level decides, so a record that still has
// AV_LEVEL_UNKNOWN does not count as known.
bool AvIsCharKnown(u32 agent) { return FindChar(agent) || GetCharData(agent).level != AV_LEVEL_UNKNOWN; }

u32 AvGetNameColor(u32 agent, AvNameTone tone) {
    const CAvChar * const view = FindChar(agent);
    return view ? view->NameColor(tone) : 0xFFFFFFFF;
}
PlayerId AvGetPlayerId(u32 agent) {
    const CAvChar * const view = FindChar(agent);
    return view ? view->Player() : PlayerId{};
}
bool AvIsPlayer(u32 agent) { return AvGetPlayerId(agent); }
// Both pointers are written in every case and must not be null. The primary profession comes from
// the view itself, the secondary from the shown data.
void AvGetProfessions(u32 agent, u32 * primary, u32 * secondary) {
    const CAvChar * const view = FindChar(agent);
    *primary = view ? view->Profession() : GetCharData(agent).primary;
    *secondary = GetShownData(agent).secondary;
}
// Without a view the result is the value 7, which callers must be ready to get.
CharAllegiance AvGetAllegiance(u32 agent) {
    constexpr auto UNKNOWN_ALLEGIANCE = static_cast<CharAllegiance>(7);
    const CAvChar * const view = FindChar(agent);
    return view ? view->Allegiance() : UNKNOWN_ALLEGIANCE;
}
u32 AvGetCombo(u32 agent) {
    const CAvChar * const view = FindChar(agent);
    return view ? view->Combo() : 0;
}
bool AvIsHenchman(u32 agent) {
    const CAvChar * const view = FindChar(agent);
    return view && view->GetClass().flags & CHAR_CLASS_HENCHMAN;
}
// Both results are cleared first, so they are null if the agent has no view.
void AvCharGetDollModels(u32 agent, HModel * model, HComposite * composite) {
    *model = nullptr;
    *composite = nullptr;
    if (CAvChar * view = FindChar(agent)) view->CreateDoll(model, composite);
}

// --- Actions ------------------------------------------------------------------------------------------

static AvAction * QueueAction(u32 agent, AvActionCode code) {
    // Never returning null lets callers fill in their fields without a test. The object is shared
    // by all such calls, so nothing may be read from it later.
    static AvAction s_discarded;  // receives the values for agents without a view
    if (CAvChar * view = FindChar(agent)) return view->PushAction(code);
    // Without a queue, the code of the action is still passed on as the cause of the effects that
    // follow.
    AvCharSetEffectCause(agent, code);
    return &s_discarded;
}

// The actions without values need only their code. Their place in the queue matters, as it sets
// their order relative to the agent's other actions.
void AvCharImpact(u32 agent) { QueueAction(agent, AV_ACTION_IMPACT); }
void AvCharReaction(u32 agent) { QueueAction(agent, AV_ACTION_REACTION); }
void AvCharStop(u32 agent) { QueueAction(agent, AV_ACTION_STOP); }
void AvCharStopFlash(u32 agent) { QueueAction(agent, AV_ACTION_STOP_FLASH); }
void AvCharSkillImpact(u32 agent) { QueueAction(agent, AV_ACTION_SKILL_IMPACT); }
void AvCharSkillReaction(u32 agent) { QueueAction(agent, AV_ACTION_SKILL_REACTION); }
void AvCharSkillHit(u32 agent) { QueueAction(agent, AV_ACTION_SKILL_HIT); }
void AvCharSkillEnd(u32 agent) { QueueAction(agent, AV_ACTION_SKILL_END); }
void AvCharSkillDuration(u32 agent, f32 seconds) {
    QueueAction(agent, AV_ACTION_SKILL_DURATION)->seconds = FiniteOrZero(seconds);
}
void AvCharPickUp(u32 agent) { QueueAction(agent, AV_ACTION_PICK_UP); }
void AvCharBindComposite(u32 agent) { QueueAction(agent, AV_ACTION_BIND); }

// Set for the next attack only.
static bool s_isNextAttackSlow;
// The flag is not tied to the agent: the next attack call takes it, whoever attacks. This call
// must therefore come directly before the attack it is meant for.
void AvCharSetPendingAttack(u32 agent) {
    if (FindChar(agent)) s_isNextAttackSlow = true;
}
void AvCharAttack(u32 agent, u32 target) {
    AvAction * action = QueueAction(agent, AV_ACTION_ATTACK);
    action->target = target;
    // Reads and clears the flag in one step. This happens even when the action is discarded, so
    // the flag does not pass on to a later attack.
    action->flags = std::exchange(s_isNextAttackSlow, false);
}
void AvCharSkillAttack(u32 agent, u32 target, u32 skill) {
    AvAction * action = QueueAction(agent, AV_ACTION_SKILL_ATTACK);
    action->target = target;
    action->id = skill;
    action->flags = std::exchange(s_isNextAttackSlow, false);
}
// Leaves s_isNextAttackSlow alone, so a pending flag outlasts an activation and is taken by the
// next attack.
void AvCharSkillActivate(u32 agent, u32 target, u32 skill) {
    AvAction * action = QueueAction(agent, AV_ACTION_SKILL_ACTIVATE);
    action->target = target;
    action->id = skill;
}
// Goes straight to the view and not through the queue, so it takes effect ahead of actions that
// are still waiting.
void AvCharSetAttackInterval(u32 agent, f32 seconds, f32 modifier) {
    if (CAvChar * view = FindChar(agent)) view->SetAttackInterval(seconds, modifier);
}

void AvCharProjectile(u32 agent, u32 projectileId, f32 seconds, u32 effect, const MapPos & target) {
    AvAction * action = QueueAction(agent, AV_ACTION_PROJECTILE);
    action->id = projectileId;
    action->value = effect;
    // FiniteOrZero has to come first: std::max(NaN, 0) returns its first argument, the NaN, and
    // infinity would pass as well. A time of -2 becomes 0.
    action->seconds = std::max(FiniteOrZero(seconds), 0.0f);
    action->point = target;
    // Done for agents without a view too, although their action is discarded.
    AvCharPreloadEffect(effect);
}
// projectileId goes in the same field as in AvCharProjectile, which lets a hit be matched with its
// launch.
void AvCharProjectileHit(u32 agent, u32 projectileId, u32 damageKind) {
    AvAction * action = QueueAction(agent, AV_ACTION_PROJECTILE_HIT);
    action->id = projectileId;
    action->value = damageKind;
}

void AvCharEmote(u32 agent, const AvEmote & emote) {
    AvAction * action = QueueAction(agent, AV_ACTION_EMOTE);
    action->id = emote.sequence;
    action->flags = emote.flags;
    action->value = emote.variant;
}
// For these codes value holds the rank, while AvCharEmote puts the variant there. The meaning of
// the fields depends on the code.
static void QueueRankEmote(u32 agent, AvActionCode code, u32 sequence, u32 rank) {
    AvAction * action = QueueAction(agent, code);
    action->id = sequence;
    action->value = rank;
}
void AvCharProfessionEmote(u32 agent, u32 rank) {
    QueueRankEmote(agent, AV_ACTION_EMOTE_PROFESSION, 0, rank);
}
void AvCharEmoteModel(u32 agent, u32 sequence, u32 rank) {
    QueueRankEmote(agent, AV_ACTION_EMOTE_MODEL, sequence, rank);
}
void AvCharEmoteModel2(u32 agent, u32 sequence, u32 rank) {
    QueueRankEmote(agent, AV_ACTION_EMOTE_MODEL_2, sequence, rank);
}

// The slot goes in value and the item in id; AvCharUnequip uses value for the slot as well.
void AvCharEquip(u32 agent, u32 slot, u32 item) {
    AvAction * action = QueueAction(agent, AV_ACTION_EQUIP);
    action->value = slot;
    action->id = item;
}
void AvCharUnequip(u32 agent, u32 slot) { QueueAction(agent, AV_ACTION_UNEQUIP)->value = slot; }
// With isReset both hands are emptied. Otherwise the items now held are equipped again; a hand
// with item 0 is left as it is and not unequipped.
void AvCharRefreshCostume(u32 agent, bool isReset) {
    for (const u32 hand : {CPS_SLOT_MAIN_HAND, CPS_SLOT_OFF_HAND}) {
        const u32 item = isReset ? 0 : CharCliAgentGetHandItem(agent, hand);
        if (isReset)
            AvCharUnequip(agent, hand);
        else if (item)
            AvCharEquip(agent, hand, item);
    }
}

void AvCharSequenceCallback(void (*callback)()) { AvCharPushCallback(callback); }

// --- Effects of actions -------------------------------------------------------------------------------
//
// The record changes immediately, the view when the effect is shown.

static AvEffect * QueueEffect(u32 agent, AvEffectCode code) {
    // Works like s_discarded in QueueAction, but here no cause is passed on for agents without a
    // view.
    static AvEffect s_discarded;
    CAvChar * const view = FindChar(agent);
    return view ? view->PushEffect(code) : &s_discarded;
}

// Applies the change to the record and notes in the effect how much of it was applied. For a
// silent change or a dead character the shown value stays as it is: a change of -30 then gives
// amount -30 and appliedAmount 0.
static void ChangeStat(AvEffect * effect, u32 agent, AvStat stat, f32 change, bool isSilent = false) {
    AvCharData * data = AvCharDataGet(agent);
    effect->amount = change;
    effect->appliedAmount = isSilent || data->IsDead() ? 0 : data->stats[stat].ChangeShownValue(change);
}

void AvCharDamage(u32 agent, u32 source, f32 amount, u32 skill, u32 hitFlags) {
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_DAMAGE);
    effect->source = source;
    effect->id = skill;
    effect->flags = hitFlags & (AV_HIT_HEAVY | AV_HIT_SILENT);
    // Damage is zero or negative: -30 stays, while 12 becomes 0. The NaN has to be replaced before
    // std::min, which would return it.
    ChangeStat(effect, agent, AV_STAT_HEALTH, std::min(FiniteOrZero(amount), 0.0f), hitFlags & AV_HIT_SILENT);
}
void AvCharStatChange(u32 agent, u32 source, AvStat stat, f32 change, u32 skill, bool isSilent) {
    // Checked before the effect is queued, so a bad stat neither indexes past the stats nor leaves
    // a half-filled effect behind.
    if (!VERIFY(stat < AV_STATS)) return;
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_STAT_CHANGE);
    effect->source = source;
    // Here id is the stat and value the skill, whereas AvCharDamage puts the skill in id.
    effect->id = stat;
    effect->value = skill;
    effect->flags = isSilent;
    ChangeStat(effect, agent, stat, FiniteOrZero(change), isSilent);
}
void AvCharEnergyChange(u32 agent, f32 change) {
    ChangeStat(QueueEffect(agent, AV_EFFECT_ENERGY_CHANGE), agent, AV_STAT_ENERGY, FiniteOrZero(change));
}

void AvCharStatValue(u32 agent, AvStat stat, f32 value, f32 rate) {
    if (!VERIFY(stat < AV_STATS)) return;
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_STAT_VALUE);
    effect->id = stat;
    effect->amount = FiniteOrZero(value);
    effect->appliedAmount = FiniteOrZero(rate);  // holds the rate in this kind of effect
    AvStatBlock & block = AvCharDataGet(agent)->stats[stat];
    // Uses the filtered numbers from the effect, so the record and the view get the same ones.
    // This also works for the discarded effect, as it was filled just above. The shown value is
    // not touched.
    block.serverValue = effect->amount;
    block.serverRate = effect->appliedAmount;
}
void AvCharStatMax(u32 agent, AvStat stat, u32 max) {
    if (!VERIFY(stat < AV_STATS)) return;
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_STAT_MAX);
    effect->id = stat;
    effect->value = max;
    AvCharData * data = AvCharDataGet(agent);
    // For the dead only the maximum is stored, without whatever else SetMax does to the block.
    if (data->IsDead())
        data->stats[stat].max = max;
    else
        data->stats[stat].SetMax(max);
}
void AvCharShownRate(u32 agent, AvStat stat, f32 rate) {
    if (!VERIFY(stat < AV_STATS)) return;
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_SHOWN_RATE);
    effect->id = stat;
    effect->amount = AvCharDataGet(agent)->stats[stat].shownRate = FiniteOrZero(rate);
}
// Skips the queue: record and view both change at once, so effects still waiting are applied on
// top of this value.
void AvCharSetStatShown(u32 agent, AvStat stat, f32 value) {
    if (!VERIFY(stat < AV_STATS)) return;
    AvCharDataGet(agent)->stats[stat].shownValue = FiniteOrZero(value);
    if (CAvChar * view = FindChar(agent)) view->SetStatShown(stat, FiniteOrZero(value));
}

enum DeathTime : bool {
    DIE_AFTER_QUEUE,  // once the view has shown all earlier actions
    DIE_NOW,
};
// With a view, the new status waits in the effect queue, and only death can be shown ahead of it.
// Without one there is nothing to wait for, so the change is announced at once.
static void SetStatus(u32 agent, u32 status, DeathTime deathTime) {
    AvCharData * data = AvCharDataGet(agent);
    // Has to be computed before the record is overwritten. From 0x12 to 0x10 the changed bits are
    // 0x02.
    const u32 changedBits = data->status ^ status;
    data->SetStatus(status);
    CAvChar * const view = FindChar(agent);
    if (!view) {
        FrameBroadcast(
            AgentFlagsChanged{agent, status & CHAR_STATUS_UI_MASK, changedBits & CHAR_STATUS_UI_MASK});
        return;
    }
    view->PushEffect(AV_EFFECT_STATUS)->value = status;
    // Uses the record, which already has the new status. This works in both directions, so a
    // revival is passed on at once too.
    if (deathTime == DIE_NOW) view->SetDeadNow(data->IsDead());
}
void AvCharStatus(u32 agent, u32 status) { SetStatus(agent, status, DIE_NOW); }
void AvCharStatus2(u32 agent, u32 status) { SetStatus(agent, status, DIE_AFTER_QUEUE); }
// The record is not changed, so without a view a knock-down leaves no trace.
void AvCharKnockDown(u32 agent, f32 seconds) {
    QueueEffect(agent, AV_EFFECT_KNOCK_DOWN)->amount = FiniteOrZero(seconds);
}

void AvCharDefence(u32 agent, u32 source, u32 kind) {
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_DEFENCE);
    effect->source = source;
    effect->value = kind;
}
void AvCharNumber(u32 agent, u32 number) { QueueEffect(agent, AV_EFFECT_NUMBER)->value = number; }
void AvCharKindNumber(u32 agent, u32 kind, u32 number) {
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_KIND_NUMBER);
    effect->id = kind;
    effect->value = number;
}
void AvCharSecondValue(u32 agent, u32 value) { QueueEffect(agent, AV_EFFECT_SECOND_VALUE)->value = value; }
void AvCharPulse(u32 agent) { QueueEffect(agent, AV_EFFECT_PULSE); }
// Changes the view only, through its queue. AvGetAllegiance also asks the view, so it can give the
// old value until the effect is shown.
void AvCharSetAllegiance(u32 agent, CharAllegiance allegiance) {
    QueueEffect(agent, AV_EFFECT_ALLEGIANCE)->value = allegiance;
}

void AvCharLevelUp(u32 agent, u32 level) {
    // Without a view the level is set and announced at once. With one, the record changes now and
    // the view when the effect is shown; nothing is broadcast from here.
    if (!FindChar(agent)) return AvCharSetLevel(agent, level);
    AvCharDataGet(agent)->level = level;
    QueueEffect(agent, AV_EFFECT_LEVEL)->value = level;
}
void AvCharSetLevel(u32 agent, u32 level) {
    AvCharDataGet(agent)->level = level;
    if (CAvChar * view = FindChar(agent)) view->SetLevel(level);
    // Sent after both the record and the view have changed, so a receiver that calls AvGetLevel
    // gets the new level. AvCharSetProfessions keeps the same order.
    FrameBroadcast(AgentLevelChanged{agent, level});
}
void AvCharSetProfessions(u32 agent, u32 primary, u32 secondary) {
    AvCharData * data = AvCharDataGet(agent);
    data->primary = primary;
    data->secondary = secondary;
    if (CAvChar * view = FindChar(agent)) view->SetProfessions(primary, secondary);
    FrameBroadcast(AgentProfessionsShown{agent, primary, secondary});
}

// --- Visual effects -----------------------------------------------------------------------------------

void AvCharAura(u32 agent, u32 aura, bool isOn) {
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_AURA);
    effect->id = aura;
    effect->value = isOn;
}
void AvCharEffectGhost(u32 agent, u32 other, u32 effectId) {
    AvEffect * effect = QueueEffect(agent, AV_EFFECT_GHOST);
    effect->id = effectId;
    effect->source = other;
}
// An effect at a point on the map has no agent, so the null view carries it. Without that view the
// effect is dropped.
void AvCharMapEffect(u32 effectId, const MapPos & point, u32 teamColor) {
    CAvChar * const nullView = AvCharNullView();
    if (!nullView) return;
    AvEffect * effect = nullView->PushEffect(AV_EFFECT_MAP_GHOST);
    effect->id = effectId;
    effect->point = point;
    effect->value = teamColor;
    // Plays the effect now instead of leaving it in the queue. The fields must be filled before
    // this.
    nullView->PlayDueEffects();
}
// Glow, marker and combo are kept in the view alone. Set without a view, they are lost and not
// made up for later.
void AvCharGlow(u32 agent, u32 glow) {
    if (CAvChar * view = FindChar(agent)) view->Glow(glow);
}
void AvCharSetMarker(u32 agent, u32 marker) {
    if (CAvChar * view = FindChar(agent)) view->SetMarker(marker);
}
void AvCharClearMarker(u32 agent) {
    if (CAvChar * view = FindChar(agent)) view->ClearMarker();
}
void AvCharSetCombo(u32 agent, u32 value) {
    if (CAvChar * view = FindChar(agent)) view->SetCombo(value);
}

// --- Cinematics and voices ----------------------------------------------------------------------------

void AvCharMonitor(u32 agent, bool isOn) {
    if (CAvChar * view = FindChar(agent)) view->SetMonitored(isOn);
}
void AvCharPlayVoice(u32 agent, const char16_t * file, u32 soundFlags) {
    if (CAvChar * view = FindChar(agent)) view->PlayVoice(file, soundFlags);
}
i32 AvCharPlaySpecial(u32 agent, u32 sequence, bool isHeld, u32 variant) {
    CAvChar * const view = FindChar(agent);
    // SEQ_INDEX_UNDEFINED tells the caller that there was no view to play the sequence.
    return view ? view->PlayScripted(sequence, isHeld, variant) : SEQ_INDEX_UNDEFINED;
}
void AvCharEndSpecial(u32 agent) {
    if (CAvChar * view = FindChar(agent)) view->EndScripted();
}
void AvCharLayerPlay(u32 agent, u32 sequence, bool isOnce) {
    if (CAvChar * view = FindChar(agent)) view->StartLayer(sequence, isOnce);
}
void AvCharLayerStop(u32 agent, u32 sequence) {
    if (CAvChar * view = FindChar(agent)) view->StopLayer(sequence);
}
void AvCharLayerSet(u32 agent, u32 sequence, f32 weight) {
    if (CAvChar * view = FindChar(agent)) view->SetLayerWeight(sequence, weight);
}
void AvCharLipSyncStart(u32 agent, HSound sound) {
    if (CAvChar * view = FindChar(agent)) view->StartLipSync(sound);
}
void AvCharLipSyncStop(u32 agent) {
    if (CAvChar * view = FindChar(agent)) view->StopLipSync();
}
void AvCharFadeTo(u32 agent, f32 opacity, u32 ms) {
    if (CAvChar * view = FindChar(agent)) view->FadeTo(FiniteOrZero(opacity), ms);
}

// --- Appearance ---------------------------------------------------------------------------------------

void AvCharRedye(u32 agent) {
    if (CAvChar * view = FindChar(agent)) view->RebuildAppearance();
    // Sent even without a view, since others may show the agent's appearance too.
    FrameBroadcast(AgentAppearanceChanged{agent});
}
void AvCharTransform(u32 agent, u32 charClass) {
    if (CAvChar * view = FindChar(agent)) view->Transform(charClass);
}
void AvCharTransformBack(u32 agent) {
    if (CAvChar * view = FindChar(agent)) view->Untransform();
}
void AvCharEnableColors(u32 agent, bool isOn) {
    if (CAvChar * view = FindChar(agent)) view->SetColorsShown(isOn);
}
void AvCharSetGuild(u32 agent, u32 guild) {
    // An unchanged guild is skipped. AvCharSetGuildForce applies the colors even then, which is
    // needed when the guild is the same but its colors are not.
    if (AvCharDataGet(agent)->guild != guild) AvCharSetGuildForce(agent, guild);
}
void AvCharSetGuildForce(u32 agent, u32 guild) {
    AvCharDataGet(agent)->guild = guild;
    if (CAvChar * view = FindChar(agent)) view->ApplyColors();
}
void AvCharSetTeamColor(u32 agent, u32 teamColor) {
    AvCharData * data = AvCharDataGet(agent);
    // Stores the new color and compares the old one with it, so setting the same color twice does
    // no work.
    if (std::exchange(data->teamColor, teamColor) == teamColor) return;
    if (CAvChar * view = FindChar(agent))
        view->ApplyColors();
    else
        AvSelectRefresh(agent);
}
void AvCharSetStance(u32 agent, u32 stance) {
    AvCharDataGet(agent)->stance = stance;
    if (CAvChar * view = FindChar(agent)) view->SetStance(stance);
}
// Resets the record only; an existing view keeps what it shows.
void AvCharResetData(u32 agent) { AvCharDataGet(agent)->Reset(); }

void AvPartyRefresh(u32 agent) {
    // In an outpost the view is treated as absent, so party membership is not updated there.
    CAvChar * const view = AvGetMapKind() == AV_MAP_OUTPOST ? nullptr : FindChar(agent);
    if (view) view->UpdatePartyMembership();
}
void AvPartyRefreshAll() {
    // The ids are collected first, and each view is looked up again by AvPartyRefresh, so one that
    // has gone in the meantime is skipped.
    TArray<u32> agents;
    ManagerEnumChars(&agents);
    for (const u32 agent : agents) AvPartyRefresh(agent);
}
