// Blows and skills in their time, and all that one sees and hears of them.
#include "base/archive/file.h"
#include "base/rtl/random.h"
#include "engine/frame/frame.h"
#include "engine/gr/math/grvec.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/agentview/fx/avmusic.h"
#include "qv/agentview/fx/avproj.h"
#include "qv/agentview/fx/avstreak.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constskill.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include <algorithm>
#include <cmath>

constexpr f32 NATURAL = std::numeric_limits<f32>::infinity();
constexpr u32 ITEM_BOW = 5, ITEM_THROWN = 28, ITEM_SPEAR = 36;
constexpr u32 OTHER_FIGHTERS = 0x30;  // classes that fight like players

// --- Ready to fight -----------------------------------------------------------------------------------

void CAvChar::EnterCombat() {
    constexpr f32 LASTS = 4;
    if (std::exchange(m_isInCombat, true)) {
        CancelFirstTrigger(AV_TRIGGER_LEAVE_COMBAT);
    } else {
        if (m_isKept) ManagerAlertRaise();
        if (m_animation == ANIM_IDLE || m_animation == ANIM_IDLE_FIDGET) Play(ANIM_COMBAT_IDLE);
    }
    AddTrigger(AV_TRIGGER_LEAVE_COMBAT, LASTS);
}

void CAvChar::LeaveCombat(bool isByTrigger) {
    if (!std::exchange(m_isInCombat, false)) return;
    if (!isByTrigger) CancelFirstTrigger(AV_TRIGGER_LEAVE_COMBAT);
    if (m_isKept) ManagerAlertLower();
    if (m_animation == ANIM_COMBAT_IDLE || m_animation == ANIM_COMBAT_FIDGET) Play(ANIM_IDLE);
}

void CAvChar::SetAttackInterval(f32 seconds, f32 modifier) {
    constexpr f32 FASTEST = 0.1f, SLOWEST = 20;  // both come from the server
    if (seconds >= FASTEST && seconds <= SLOWEST) m_attackSeconds = seconds;
    if (modifier >= FASTEST && modifier <= 1 / FASTEST) m_attackModifier = modifier;
}

// --- Blows --------------------------------------------------------------------------------------------

void CAvChar::StartStreak(u32 streak, f32 seconds) {
    constexpr f32 LONGEST = 10;
    if (!streak || !(seconds > 0) || !m_fadeAlpha || !IsPosed()) return;
    const HComposite shown = m_transformComposite ? m_transformComposite : m_composite;
    const HModel held = m_handTypes[0] == NO_ITEM_TYPE ? nullptr : CpsGetSlotModel(shown, CPS_SLOT_MAIN_HAND);
    AvStreakCreate(streak, held ? held : m_model, std::min(seconds, LONGEST));
    HandleCloseSafe(held);
}

// The server says how long a blow takes; it lands in the middle. What is left before the swing is spent with the arm
// raised, and a swing that is too long runs faster.
void CAvChar::TimeAttack(u32 animation, const AvSequence & sequence, f32 seconds, u32 streak, bool isSlow,
                         f32 * impactSeconds) {
    constexpr f32 SOON = 0.05f, REACTS_BEFORE = 0.05f, SLOW_LANDS = 0.4f, LANDS = 0.5f, SLOW_RECOVERS = 0.3f;
    const auto event = [&](AvEventKey key) { return AvSeqGetEventTime(m_model, sequence.index, key); };
    const f32 impact = seconds * (isSlow ? SLOW_LANDS : LANDS);
    const f32 swing =
        std::isfinite(event(AV_EVENT_EXECUTE)) ? std::max(event(AV_EVENT_EXECUTE), 0.001f) : 0.001f;
    f32 arrow = m_handTypes[0] == ITEM_BOW ? event(AV_EVENT_ARROW) : NATURAL;
    f32 recovers = event(AV_EVENT_RECOVER);
    if (swing + SOON < impact) {
        const f32 waits = impact - swing;
        Play(ANIM_READY);
        AddTrigger(AV_TRIGGER_ATTACK, waits)->sequence = {sequence.id, sequence.index, animation, streak,
                                                          m_transformClass != 0};
        arrow += waits;
        recovers += waits;
    } else {
        const f32 scale = impact / swing;
        SetAnimation(animation, sequence, AvSeqGetDuration(m_model, sequence.index) * scale);
        StartStreak(streak, impact);
        arrow *= scale;
        recovers *= scale;
    }
    if (isSlow && !std::isfinite(recovers)) recovers = impact + SLOW_RECOVERS * seconds;
    AddTrigger(AV_TRIGGER_IMPACT_REACTION, impact - REACTS_BEFORE);
    AddTrigger(AV_TRIGGER_IMPACT, impact);
    if (std::isfinite(arrow)) AddTrigger(AV_TRIGGER_ARROW, arrow);
    if (std::isfinite(recovers)) AddTrigger(AV_TRIGGER_REACTION, recovers);
    *impactSeconds = impact;
}

void CAvChar::PlayStored(const AvTrigger & trigger) {
    const AvStoredSequence & stored = trigger.sequence;
    if (Priority() > AvAnimationGet(stored.animation).priority) return;  // he has been thrown down meanwhile
    const bool isSameBody = stored.isTransformed == (m_transformClass != 0);
    SetAnimation(stored.animation,
                 isSameBody ? AvSequence{stored.id, stored.index} : Resolve(stored.animation), NATURAL);
    const AvTrigger * const impact = FindTrigger(AV_TRIGGER_IMPACT);
    if (impact) StartStreak(stored.streak, static_cast<f32>(impact->time - AvTriggerClock()));
}

constexpr f32 SLOW = 1.25f;  // how much longer such a blow takes

void CAvChar::Attack(AvAction * action) {
    constexpr u32 STREAK = 1, MISSILE_STREAK = 2, BLADE_OF_LIGHT = 2;
    const bool isSlow = action->flags;
    const f32 seconds = (m_attackSeconds ? m_attackSeconds : 1) * m_attackModifier * (isSlow ? SLOW : 1);
    u32 streak = STREAK,
        missile = m_handTypes[0] == ITEM_BOW || m_handTypes[0] == ITEM_THROWN ? MISSILE_STREAK : 0;
    if ((m_shown.status >> 24 & 0x7F) == BLADE_OF_LIGHT) {
        static constexpr u32 STREAKS[][2] = {{ITEM_SPEAR, 10}, {27, 10}, {35, 9}, {15, 11}};
        for (const auto & [type, other] : STREAKS)
            if (type == m_handTypes[0]) streak = other;
        if (m_handTypes[0] == ITEM_SPEAR) missile = streak;
    }
    const u32 animation = isSlow                        ? ANIM_ATTACK_SLOW
                          : m_animFlags & ANIM_IS_READY ? ANIM_ATTACK_AGAIN
                                                        : ANIM_ATTACK;
    f32 impact;
    TimeAttack(animation, Resolve(animation), seconds, streak, isSlow, &impact);
    m_missileStreak = missile;
    if (CAvChar * target = ManagerFind<CAvChar>(action->target)) target->EnterCombat();
}

// --- Skills -------------------------------------------------------------------------------------------

static const ConstSkill & SkillOf(u32 skill) { return ConstSkillGet(skill < SKILLS ? skill : 0); }

// What comes of it will be seen in time: files that are missing are asked for while he still casts.
void AvCharPreloadEffect(u32 effect) {
    char16_t path[FILE_ID_MAX_PATH];
    if (const u32 file = AvCharEffectFile(effect)) {
        FileIdToPath(file, path);
        ModelPreload(path);
    }
}
static void Preload(const ConstSkill & skill) {
    for (const u32 effect : skill.effects)
        if (effect) AvCharPreloadEffect(effect);
    AvCharPreloadEffect(skill.projectile);
}

// What shows that somebody uses a skill, before anything has come of it.
void CAvChar::CastEffects(u32 skill, f32 seconds) {
    constexpr u32 EFFECT_ATTACK = 620, EFFECT_RITUAL = 1587, EFFECT_LONG_RITUAL = 1588;
    constexpr f32 LONG = 1.5f;
    const ConstSkill & row = SkillOf(skill);
    if (row.type == SKILL_TYPE_RITUAL && (m_player || Class().flags & OTHER_FIGHTERS))
        LinkGhost(AvCharEffectFile(seconds < LONG ? EFFECT_RITUAL : EFFECT_LONG_RITUAL), m_agent);
    if (row.type == SKILL_TYPE_ATTACK) LinkGhost(AvCharEffectFile(EFFECT_ATTACK), m_agent);
    if (row.castEffect) LinkGhost(AvCharEffectFile(row.castEffect), m_agent);
}

// Without a graphics card, a picture for which the driver has to make a new program stands still for it. So the first one
// of the player, which the loading screen still covers, has all that his first fight will show, too small to be seen.
void CAvChar::RehearseFight(TArray<HGrModel> * shapes) {
    constexpr f32 LASTS = 1, SCALE = 0.001f;
    const auto show = [this](u32 file) {
        if (file && FileExists(nullptr, file))
            AvGhostSetScale(AvGhostCreateFromFile(file, 0, LASTS, m_position, AV_GHOST_LOAD_SYNC), SCALE);
    };
    for (const u32 file : {AV_FILE_HIT, AV_FILE_HIT_HEAVY, AV_FILE_HIT_PARRIED, AV_FILE_DAMAGE, AV_FILE_HEAL})
        show(file);
    m_bar.Draw(m_position, false, false, shapes);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill, copy;
        CharCliSkillGetHotKey(m_agent, slot, &skill, &copy);
        const ConstSkill & row = SkillOf(skill);
        for (const u32 effect :
             {row.castEffect, row.effects[0], row.effects[1], row.effects[2], row.effects[3], row.projectile})
            if (effect) show(AvCharEffectFile(effect));
    }
}

void CAvChar::SkillAttack(AvAction * action) {
    constexpr u32 MISSILE_STREAK = 2;
    const ConstSkill & row = SkillOf(m_skill = action->id);
    const bool isSlow = action->flags;
    const f32 told = AvCharTakeSkillDuration();
    f32 seconds = row.activation, impact = seconds;
    Preload(row);
    CastEffects(m_skill, seconds);
    if (row.type == SKILL_TYPE_ATTACK) {
        const f32 usual = seconds ? seconds : m_attackSeconds ? m_attackSeconds : 1;
        seconds = std::isfinite(told) && told > 0 ? told : usual * m_attackModifier * (isSlow ? SLOW : 1);
        AvSequence sequence = AvAnimDataFindSkill(m_animData, m_animClass, row.animations[0]);
        if (sequence.index == SEQ_INDEX_UNDEFINED)
            sequence = AvAnimDataFindSkill(m_animData, m_animClass, row.animations[1]);
        if (sequence.index == SEQ_INDEX_UNDEFINED)
            sequence = Resolve(isSlow ? ANIM_ATTACK_SLOW : ANIM_ATTACK);
        TimeAttack(ANIM_ATTACK_SKILL, sequence, seconds, row.streak, isSlow, &impact);
        const bool isMissile = m_handTypes[0] == ITEM_BOW || m_handTypes[0] == ITEM_THROWN;
        m_missileStreak = !isMissile ? 0 : row.streak ? row.streak : MISSILE_STREAK;
        if (CAvChar * target = ManagerFind<CAvChar>(action->target)) target->EnterCombat();
    }
    FrameBroadcast(SkillActivating{m_agent, m_skill, impact, seconds});
}

void CAvChar::SkillActivate(AvAction * action) {
    constexpr f32 AT_ONCE = 0.1f, SHORT = 0.667f, MEDIUM = 1.5f;
    const ConstSkill & row = SkillOf(m_skill = action->id);
    const f32 told = AvCharTakeSkillDuration();
    const f32 whole = std::isfinite(told) && told >= 0 ? told : row.activation;
    // The servers did not wait until his blow had landed here: he is through when they are.
    const f32 waited = static_cast<f32>(AvTriggerClock() - action->time);
    const f32 seconds = waited < AT_ONCE ? whole : std::max(whole - waited, 0.0f);
    const bool isOther = action->target && action->target != m_agent,
               isGlobal = row.type == SKILL_TYPE_GLOBAL;
    Preload(row);
    CastEffects(m_skill, seconds);
    if (seconds < AT_ONCE) {
        AddTrigger(AV_TRIGGER_IMPACT, seconds);
        return FrameBroadcast(SkillActivating{m_agent, m_skill, seconds, seconds});
    }
    u32 cast = isOther ? ANIM_CAST_OTHER : ANIM_CAST_SELF, release;
    if (row.flags & SKILL_SHORT_CAST) {
        cast = isGlobal ? ANIM_CAST_GLOBAL : ANIM_CAST_BRIEF;
        release = isGlobal ? ANIM_RELEASE_GLOBAL : ANIM_RELEASE_BRIEF;
    } else if (whole <= SHORT) {
        release = ANIM_RELEASE_SHORT;
    } else if (whole <= MEDIUM) {
        release = isOther ? ANIM_RELEASE_OTHER : ANIM_RELEASE_SELF;
    } else {
        release = isOther ? ANIM_RELEASE_LONG_OTHER : ANIM_RELEASE_LONG_SELF;
    }
    AvSequence sequence = AvAnimDataFindSkill(m_animData, m_animClass, row.animations[0]);
    if (sequence.index == SEQ_INDEX_UNDEFINED)
        sequence = AvAnimDataFindSkill(m_animData, m_animClass, row.animations[1]);
    if (sequence.index == SEQ_INDEX_UNDEFINED) sequence = Resolve(release);
    const f32 hit = AvSeqGetEventTime(m_model, sequence.index, AV_EVENT_EXECUTE);
    const f32 swing = std::isfinite(hit) ? hit : 0, waits = seconds - swing;
    if (waits > AT_ONCE) {
        Play(cast);
        AddTrigger(AV_TRIGGER_CAST, waits)->sequence = {sequence.id, sequence.index, release, 0,
                                                        m_transformClass != 0};
    } else {
        SetAnimation(release, sequence, AvSeqGetDuration(m_model, sequence.index) * seconds / swing);
    }
    AddTrigger(AV_TRIGGER_IMPACT, seconds);
    FrameBroadcast(SkillActivating{m_agent, m_skill, seconds, seconds});
}

void CAvChar::LaunchMissile(const AvAction & action) {
    constexpr u32 EFFECT_OWN_SPEAR = 143;
    constexpr f32 PROBE = 5, CHEST = 24, SHORT = 0.25f;
    Coord3f from = GetActionPoint(
        AvAnimDataHasAttachKey(m_animData, AV_ATTACH_LAUNCH) ? AV_ATTACH_LAUNCH : AV_ATTACH_HAND_RIGHT);
    from.z = std::min(from.z, MapGetAltitude({from.x, from.y}, PROBE) - 1);
    const Coord3f to = {action.point.x, action.point.y, MapGetAltitude(action.point, PROBE) - CHEST};
    Unlink(AV_LINK_ARROW, 0);
    u32 file = AvCharEffectFile(action.value);
    if (m_handTypes[0] == ITEM_SPEAR && action.value == EFFECT_OWN_SPEAR) {
        const ItemData item = ItemCliGetData(m_hands[0]);
        file = item.flags & ITEM_COMPOSITE ? CpsGetCompositeFile(item.file) : item.file;
    }
    if (AvProjectile * missile = file ? AvProjCreate(file, from, to, action.seconds) : nullptr) {
        AvProjSetStreak(missile, m_missileStreak);
        if (m_animClass == ANIM_CLASS_BOW && action.seconds > SHORT)
            AvSoundPlayIncoming(action.seconds, from, to, m_isFocus);
    }
    AddTrigger(AV_TRIGGER_LANDING, action.seconds)->number = action.id;
}

// --- Harm ---------------------------------------------------------------------------------------------

void CAvChar::Flash() {
    constexpr f32 LASTS = 0.15f;
    if (!AvIsShown() || std::exchange(m_isFlashing, true)) return;
    ModelEffectAdd(m_model, MODEL_EFFECT_HIT);
    AddTrigger(AV_TRIGGER_FLASH_END, LASTS);
}

void CAvChar::ShowHealthChange(u32 source, f32 change, f32 applied, u32 skill, bool isGain) {
    constexpr u32 GAIN = 0xFF00FFFF, OWN = 0xFFFF8080, FOE = 0xFFFFFF00;
    AvStatBlock & health = m_shown.stats[AV_STAT_HEALTH];
    const bool isObserver = MissionCliIsObserver();
    const CAvChar * const other = ManagerFind<CAvChar>(source);
    if (m_isControlled || (isObserver && m_isFocus) || (other && other->IsControlled())) {
        const i32 points = MathRoundToInt(change * static_cast<f32>(health.max));
        const u32 color = isGain ? GAIN : isObserver || m_allegiance != CHAR_ENEMY ? OWN : FOE;
        if ((isObserver || m_isControlled) && (points < 0 || (!points && !isGain)))
            FrameBroadcast(PlayerDamaged{0u - static_cast<u32>(points), skill});
        if (m_fadeAlpha)
            skill ? ShowSkillText(skill, points, source) : ShowNumber(points, source, false);
        else if (!isObserver && color == OWN)
            FrameBroadcast(ScreenFlash{OWN, true});
    }
    if (!m_shown.IsDead()) health.Change(applied);
}

void CAvChar::PlayDamage(const AvEffect & effect) {
    static constexpr AvSoundKey PAINS[] = {AV_SOUND_PAIN_2, AV_SOUND_PAIN_3, AV_SOUND_PAIN_4};
    const f32 amount = effect.amount;
    if (!(effect.flags & AV_HIT_SILENT))
        ShowHealthChange(effect.source, amount, effect.applied, effect.id, false);
    Flash();
    EnterCombat();
    const f32 chance = static_cast<f32>(RandomUnsigned() >> 8) / (1 << 24);
    if (amount && chance < -2 * amount)
        AvSoundPlayModelKey(m_model,
                            PAINS[amount <= -0.5f    ? 2
                                  : amount <= -0.25f ? 1
                                                     : 0],
                            m_position, m_isFocus);

    const AvAction * const action = effect.action;
    CAvChar * const attacker = action ? ManagerFind<CAvChar>(action->agent) : nullptr;
    if (!attacker) return;
    attacker->EnterCombat();
    if (attacker->m_isKept != m_isKept) AvMusicResetCombatTimer();
    if (effect.flags & AV_HIT_IS_SHOWN) return;
    const bool isMissile = action->code == AV_ACTION_PROJECTILE_HIT;
    const u32 flags = effect.flags | (action->code == AV_ACTION_SKILL_HIT ? AV_HIT_OF_SKILL : 0) |
                      (isMissile ? AV_HIT_OF_MISSILE : 0);
    attacker->HitReaction(m_agent, flags, isMissile ? action->value : 0);
}

void CAvChar::HitReaction(u32 victim, u32 flags, u32 damageKind) {
    constexpr f32 FAR_SOUND = 2000;  // of one's own shots, which land far away
    CAvChar * const other = ManagerFind<CAvChar>(victim);
    if (!other) return;
    const bool isHeavy = flags & AV_HIT_HEAVY;
    const AvCharData * data = AvCharDataFind(victim);
    // A missile of no kind of harm sounds like the weapon that it comes from.
    const bool isOfKind = flags & AV_HIT_OF_MISSILE && (damageKind || !m_hitClass);
    const AvHitSound sound = {isOfKind ? AvSoundHitClassFromDamage(damageKind) : m_hitClass,
                              other->AnyMaterials(), isHeavy,
                              data && data->stats[AV_STAT_HEALTH].Shown() <= 0};
    const bool isShot =
        m_animClass == ANIM_CLASS_BOW || m_animClass == ANIM_CLASS_ROD || m_animClass == ANIM_CLASS_STAFF;
    if (!(flags & AV_HIT_OF_SKILL))
        AvSoundPlayHit(m_model, sound, other->m_position, m_isFocus && isShot ? FAR_SOUND : 0,
                       m_isFocus || other->m_isFocus);
    other->Spark(this, isHeavy ? AV_FILE_HIT_HEAVY : AV_FILE_HIT);
    if (flags & AV_HIT_IS_LAST || other->m_animFlags & ANIM_FALLS || other->m_isDead) return;
    const AvSequence flinch =
        other->Resolve(other->m_shown.status & CHAR_STATUS_KNEELING ? ANIM_KNEEL_FLINCH : ANIM_FLINCH);
    if (flinch.index == SEQ_INDEX_UNDEFINED) return;
    ModelSeqPlayLayered(other->m_model, static_cast<u32>(flinch.index), isHeavy ? 0.1f : 0.05f,
                        isHeavy ? 0.3f : 0.2f, isHeavy ? 0.8f : 0.5f);
}

void CAvChar::Spark(const CAvChar * other, u32 file) {  // on the side from which the blow came
    constexpr f32 HIGH = 0.45f;
    const Coord3f away = other->m_position - m_position;
    const f32 length = std::hypot(away.x, away.y), half = Radius() * 0.5f;
    const Coord2f side = length > 0 ? Coord2f{away.x / length, away.y / length} : Coord2f{1, 0};
    AvGhostRequest * spark = RequestGhost(file);
    spark->isPlaced = true;
    spark->position = {m_position.x + side.x * half, m_position.y + side.y * half,
                       m_position.z - HIGH * Height()};
    QueueGhost(spark);
}

void CAvChar::PlayStatChange(const AvEffect & effect) {
    const bool isSilent = effect.flags;
    const bool isEnergy = effect.id == AV_STAT_ENERGY, isGain = effect.amount > 0, isLoss = effect.amount < 0;
    if (isEnergy) {
        if (!isSilent) m_shown.stats[AV_STAT_ENERGY].Change(effect.applied);
    } else {
        if (isLoss) {
            EnterCombat();
            Flash();
        }
        if (!isSilent) ShowHealthChange(effect.source, effect.amount, effect.applied, effect.value, isGain);
        if (!isGain && !isLoss) return;
    }
    AvGhostRequest * light = RequestGhost(isLoss && !isEnergy ? AV_FILE_DAMAGE : AV_FILE_HEAL);
    light->isScaled = light->isFollowing = true;
    QueueGhost(light);
}

void CAvChar::PlayDefence(const AvEffect & effect) {
    static constexpr TextId TEXTS[] = {TextId{471}, TextId{473}, TextId{475},
                                       TextId{476}, TextId{478}, TextId{480}};
    constexpr u32 YELLOW = 0xFFFFFF00, STYLE = 9, KIND = 2;
    EnterCombat();
    if (CAvChar * source = ManagerFind<CAvChar>(effect.source)) {
        source->EnterCombat();
        AvSoundPlayImpact({source->m_hitClass, AnyMaterials()}, effect.value, m_position,
                          m_isFocus || source->m_isFocus);
        if (!effect.value) Spark(source, AV_FILE_HIT_PARRIED);
    }
    if (effect.source && effect.source == AvGetFocusAgent())
        ShowText(TextEncode(TEXTS[std::min<u32>(effect.value, ArrayLength(TEXTS) - 1)]), YELLOW, STYLE, KIND);
}

// --- States, death and rising -------------------------------------------------------------------------

void CAvChar::PlayStatus(u32 status) {
    const u32 changed = std::exchange(m_shown.status, status) ^ status;
    if (!changed) return;
    if (changed & CHAR_STATUS_TINTED) Light();
    if (changed & CHAR_STATUS_DEAD) status & CHAR_STATUS_DEAD ? OnDeath() : Rise();
    ApplyPostures(changed);
    if (changed & CHAR_STATUS_CARRIED_MASK)
        ShowHands();
    else if (changed & CHAR_STATUS_EDGE)
        ShowEdge();
    if (changed & CHAR_STATUS_MARKED)
        status & CHAR_STATUS_MARKED ? Link(AV_LINK_STATUS, 0, AV_FILE_STATUS_MARKER, 1)
                                    : Unlink(AV_LINK_STATUS, 0);
    if (changed & CHAR_STATUS_UI_MASK)
        FrameBroadcast(
            AgentFlagsChanged{m_agent, status & CHAR_STATUS_UI_MASK, changed & CHAR_STATUS_UI_MASK});
}

void CAvChar::OnDeath() {
    m_shown.SetStatus(m_shown.status);
    if (m_allegiance != CHAR_SELF) AvSelectOnViewRemoved(m_agent, false);
    UnlinkAll(false, true);
    if (std::exchange(m_isFlashing, false)) ModelEffectRemove(m_model, MODEL_EFFECT_HIT);
    if (!m_player) DropHands();
    AvItemRevealBound(m_agent);
    m_animFlags &= ~ANIM_WAITS;
    m_isDeathDue = true;
    if (AvGhost * wake = AvGhostFindWaterEffect(m_agent)) AvGhostEnd(wake, 0);
    ShowCarried();
}

void CAvChar::Die() {
    const AvSequence lying =
        m_animation == ANIM_FALL || m_animation == ANIM_LIE ? Resolve(ANIM_LIE) : AvSequence{};
    m_isDeathDue = false;
    m_animFlags &= ~ANIM_WAITS;
    LeaveCombat(false);
    const bool isFound = std::exchange(m_isDead, true);  // he lay there already when the player came
    ManagerRefreshMasks(this);
    Flush();
    SetGroundAlign(true);
    if (lying.index != SEQ_INDEX_UNDEFINED)
        SetAnimation(ANIM_DYING, lying, NATURAL);  // he does not get up for it
    else
        Play(isFound ? ANIM_DEAD : ANIM_DYING);
    RecolorBar();
    RefreshNamePlate();
    AvSelectRefresh(m_agent);
}

void CAvChar::Rise() {
    if (HealthShown() != 0) AvLogCoded(GetName(), "Health non-zero on resurrect");
    m_isDead = m_isDeathDue = false;
    if (!m_player) TakeHands();
    ShowTeamObject();
    SetGroundAlign(false);
    ManagerRefreshMasks(this);
    RecolorBar();
    if (m_shadow) AvShadowFadeOut(m_shadow, 0);
    Play(ANIM_RISE);
    ScheduleFidget();
    if (m_isFocus) FrameBroadcast(PlayerResurrected{});
    RefreshNamePlate();
    AvSelectRefresh(m_agent);
    ShowCarried();
}
