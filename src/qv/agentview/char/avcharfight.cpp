// Combat of characters: the timing of attacks and skills, and their visible and audible results.
#include "base/archive/file.h"
#include "base/rtl/random.h"
#include "engine/frame/frame.h"
#include "engine/gr/math/grvec.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/agentview/fx/avmusic.h"
#include "qv/agentview/fx/avproj.h"
#include "qv/agentview/fx/avstreak.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include <algorithm>
#include <cmath>

constexpr f32 NEVER = std::numeric_limits<f32>::infinity();
constexpr u32 ITEM_TYPE_THROWN = 28;
constexpr u32 COMPANIONS = CHAR_CLASS_HENCHMAN | CHAR_CLASS_HERO;

// --- Combat stance ------------------------------------------------------------------------------------

void CAvChar::EnterCombat() {
    constexpr f32 COMBAT_SECONDS = 4;
    if (std::exchange(m_isInCombat, true)) {
        CancelFirstTrigger(AV_TRIGGER_LEAVE_COMBAT);
    } else {
        if (m_isPartyMember) ManagerAlertRaise();
        if (m_animation == ANIM_IDLE || m_animation == ANIM_IDLE_FIDGET) PlayAnimation(ANIM_COMBAT_IDLE);
    }
    AddTrigger(AV_TRIGGER_LEAVE_COMBAT, COMBAT_SECONDS);
}

void CAvChar::LeaveCombat(CombatEnd cause) {
    if (!std::exchange(m_isInCombat, false)) return;
    if (cause == FORCED) CancelFirstTrigger(AV_TRIGGER_LEAVE_COMBAT);
    if (m_isPartyMember) ManagerAlertLower();
    if (m_animation == ANIM_COMBAT_IDLE || m_animation == ANIM_COMBAT_FIDGET) PlayAnimation(ANIM_IDLE);
}

void CAvChar::SetAttackInterval(f32 seconds, f32 modifier) {
    constexpr f32 MIN_INTERVAL = 0.1f, MAX_INTERVAL = 20;  // limits for invalid values from servers
    if (seconds >= MIN_INTERVAL && seconds <= MAX_INTERVAL) m_attackInterval = seconds;
    if (modifier >= MIN_INTERVAL && modifier <= 1 / MIN_INTERVAL) m_attackModifier = modifier;
}

// --- Attacks ------------------------------------------------------------------------------------------

HandleOwner<HModel> CAvChar::OpenWeaponModel() const {
    const HComposite composite = m_transformComposite ? m_transformComposite : m_composite;
    if (m_handItemTypes[MAIN_HAND] == NO_ITEM_TYPE) return nullptr;
    return CpsGetSlotModel(composite, CPS_SLOT_MAIN_HAND);
}

void CAvChar::StartStreak(u32 streakClass, f32 seconds) {
    constexpr f32 MAX_SECONDS = 10;
    if (!streakClass || !(seconds > 0) || !m_fadeAlpha || !IsPosed()) return;
    const HandleOwner<HModel> weapon = OpenWeaponModel();
    AvStreakCreate(streakClass, weapon ? weapon.Get() : m_model, std::min(seconds, MAX_SECONDS));
}

// The server sends the duration of an attack, and the impact is in the middle of it. If the swing is shorter than the
// time until the impact, the character winds up first; if it is longer, it is played faster.
void CAvChar::TimeAttack(u32 animation, const AvSequence & sequence, f32 seconds, u32 streak, bool isSlow,
                         f32 * impactSeconds) {
    constexpr f32 MIN_WIND_UP = 0.05f, REACTION_LEAD = 0.05f, SLOW_IMPACT_FRACTION = 0.4f,
                  IMPACT_FRACTION = 0.5f, SLOW_RECOVERY_FRACTION = 0.3f;
    const auto eventTime = [&](AvEventKey key) { return AvSeqGetEventTime(m_model, sequence.index, key); };
    const f32 impact = seconds * (isSlow ? SLOW_IMPACT_FRACTION : IMPACT_FRACTION);
    const f32 swingSeconds =
        std::isfinite(eventTime(AV_EVENT_EXECUTE)) ? std::max(eventTime(AV_EVENT_EXECUTE), 0.001f) : 0.001f;
    f32 arrow = m_handItemTypes[MAIN_HAND] == ITEM_TYPE_BOW ? eventTime(AV_EVENT_ARROW) : NEVER;
    f32 recovery = eventTime(AV_EVENT_RECOVER);
    if (swingSeconds + MIN_WIND_UP < impact) {
        const f32 windUp = impact - swingSeconds;
        PlayAnimation(ANIM_WIND_UP);
        AddTrigger(AV_TRIGGER_ATTACK, windUp)->sequence = {.id = sequence.id,
                                                           .index = sequence.index,
                                                           .animation = animation,
                                                           .streak = streak,
                                                           .isTransformed = m_transformClass != 0};
        arrow += windUp;
        recovery += windUp;
    } else {
        const f32 scale = impact / swingSeconds;
        SetAnimation(animation, sequence, AvSeqGetDuration(m_model, sequence.index) * scale);
        StartStreak(streak, impact);
        arrow *= scale;
        recovery *= scale;
    }
    if (isSlow && !std::isfinite(recovery)) recovery = impact + SLOW_RECOVERY_FRACTION * seconds;
    AddTrigger(AV_TRIGGER_IMPACT_REACTION, impact - REACTION_LEAD);
    AddTrigger(AV_TRIGGER_IMPACT, impact);
    if (std::isfinite(arrow)) AddTrigger(AV_TRIGGER_ARROW, arrow);
    if (std::isfinite(recovery)) AddTrigger(AV_TRIGGER_REACTION, recovery);
    *impactSeconds = impact;
}

void CAvChar::PlayStoredSequence(const AvTrigger & trigger) {
    const AvStoredSequence & stored = trigger.sequence;
    if (AnimationPriority() > AvAnimationGet(stored.animation).priority) return;  // knocked down meanwhile
    const bool isSameBody = stored.isTransformed == (m_transformClass != 0);
    SetAnimation(stored.animation,
                 isSameBody ? AvSequence{stored.id, stored.index} : FindSequence(stored.animation), UNSCALED);
    const AvTrigger * const impactTrigger = FindTrigger(AV_TRIGGER_IMPACT);
    if (impactTrigger) StartStreak(stored.streak, static_cast<f32>(impactTrigger->time - AvTriggerClock()));
}

constexpr f32 SLOW_FACTOR = 1.25f;  // duration of slow attacks

void CAvChar::Attack(AvAction * action) {
    constexpr u32 DEFAULT_STREAK = 1, PROJECTILE_STREAK = 2, LIGHT_WEAPON = 2;
    const bool isSlow = action->flags;  // the only flag of an attack
    const f32 attackSeconds =
        (m_attackInterval ? m_attackInterval : 1) * m_attackModifier * (isSlow ? SLOW_FACTOR : 1);
    u32 streak = DEFAULT_STREAK, projectileStreak = m_handItemTypes[MAIN_HAND] == ITEM_TYPE_BOW ||
                                                            m_handItemTypes[MAIN_HAND] == ITEM_TYPE_THROWN
                                                        ? PROJECTILE_STREAK
                                                        : 0;
    if (AvCharCarriedOffHandObject(m_shownData.status) == LIGHT_WEAPON) {
        static constexpr u32 STREAKS[][2] = {
            {ITEM_TYPE_SPEAR, 10}, {ITEM_TYPE_SWORD, 10}, {ITEM_TYPE_SCYTHE, 9}, {ITEM_TYPE_HAMMER, 11}};
        for (const auto & [type, lightStreak] : STREAKS)
            if (type == m_handItemTypes[MAIN_HAND]) streak = lightStreak;
        if (m_handItemTypes[MAIN_HAND] == ITEM_TYPE_SPEAR) projectileStreak = streak;
    }
    const u32 animation = isSlow                            ? ANIM_ATTACK_SLOW
                          : m_animFlags & ANIM_WEAPON_READY ? ANIM_ATTACK_AGAIN
                                                            : ANIM_ATTACK;
    f32 impactSeconds;
    TimeAttack(animation, FindSequence(animation), attackSeconds, streak, isSlow, &impactSeconds);
    m_projectileStreak = projectileStreak;
    if (CAvChar * target = ManagerFind<CAvChar>(action->target)) target->EnterCombat();
}

// --- Skills -------------------------------------------------------------------------------------------

static const ConstSkill & GetSkillRow(u32 skill) { return ConstSkillGet(skill < SKILLS ? skill : 0); }

// Called when the skill starts, so that its files are loaded by the time of the impact.
void AvCharPreloadEffect(u32 effect) {
    char16_t path[FILE_ID_MAX_PATH];
    if (const u32 file = AvCharEffectFile(effect)) {
        FileIdToPath(file, path);
        ModelPreload(path);
    }
}
static void PreloadSkill(const ConstSkill & skill) {
    for (const u32 effect : skill.effects)
        if (effect) AvCharPreloadEffect(effect);
    AvCharPreloadEffect(skill.projectile);
}

// Effects of the activation itself, before the impact.
void CAvChar::ShowCastEffects(u32 skill, f32 seconds) {
    constexpr u32 EFFECT_ATTACK = 620, EFFECT_RITUAL = 1587, EFFECT_LONG_RITUAL = 1588;
    constexpr f32 LONG_RITUAL_SECONDS = 1.5f;
    const ConstSkill & row = GetSkillRow(skill);
    if (row.type == SKILL_TYPE_RITUAL && (m_player || GetClass().flags & COMPANIONS))
        AttachGhost(AvCharEffectFile(seconds < LONG_RITUAL_SECONDS ? EFFECT_RITUAL : EFFECT_LONG_RITUAL),
                    m_agent);
    if (row.type == SKILL_TYPE_ATTACK) AttachGhost(AvCharEffectFile(EFFECT_ATTACK), m_agent);
    if (row.castEffect) AttachGhost(AvCharEffectFile(row.castEffect), m_agent);
}

// Software renderers stall when they compile a new shader. The first frame, which the loading screen still covers,
// therefore draws everything that the player's first fight will show, too small to be visible.
void CAvChar::WarmUpCombatShaders(TArray<HGrModel> * renderables) {
    constexpr u32 FIRST_SEQUENCE = 0;
    constexpr f32 SECONDS = 1, SCALE = 0.001f;
    const auto createTinyGhost = [this](u32 file) {
        if (file && FileExists(nullptr, file))
            AvGhostSetScale(
                AvGhostCreateFromFile(file, FIRST_SEQUENCE, SECONDS, m_position, AV_GHOST_LOAD_SYNC), SCALE);
    };
    for (const u32 file : {AV_FILE_HIT, AV_FILE_HIT_HEAVY, AV_FILE_HIT_PARRIED, AV_FILE_DAMAGE, AV_FILE_HEAL})
        createTinyGhost(file);
    m_bar.Draw(m_position, renderables);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill, copyIndex;
        CharCliSkillGetHotKey(m_agent, slot, &skill, &copyIndex);
        const ConstSkill & row = GetSkillRow(skill);
        for (const u32 effect :
             {row.castEffect, row.effects[0], row.effects[1], row.effects[2], row.effects[3], row.projectile})
            if (effect) createTinyGhost(AvCharEffectFile(effect));
    }
}

void CAvChar::SkillAttack(AvAction * action) {
    constexpr u32 PROJECTILE_STREAK = 2;
    const ConstSkill & row = GetSkillRow(m_skillId = action->id);
    const bool isSlow = action->flags;  // the only flag of an attack
    const f32 serverSeconds = AvCharTakeSkillDuration();
    f32 seconds = row.activation, impactSeconds = seconds;
    PreloadSkill(row);
    ShowCastEffects(m_skillId, seconds);
    if (row.type == SKILL_TYPE_ATTACK) {
        const f32 defaultSeconds = seconds ? seconds : m_attackInterval ? m_attackInterval : 1;
        seconds = std::isfinite(serverSeconds) && serverSeconds > 0
                      ? serverSeconds
                      : defaultSeconds * m_attackModifier * (isSlow ? SLOW_FACTOR : 1);
        AvSequence sequence = AvAnimDataFindSkill(m_animData, m_animClass, row.animations[0]);
        if (sequence.index == SEQ_INDEX_UNDEFINED)
            sequence = AvAnimDataFindSkill(m_animData, m_animClass, row.animations[1]);
        if (sequence.index == SEQ_INDEX_UNDEFINED)
            sequence = FindSequence(isSlow ? ANIM_ATTACK_SLOW : ANIM_ATTACK);
        TimeAttack(ANIM_ATTACK_SKILL, sequence, seconds, row.streak, isSlow, &impactSeconds);
        const bool isRanged =
            m_handItemTypes[MAIN_HAND] == ITEM_TYPE_BOW || m_handItemTypes[MAIN_HAND] == ITEM_TYPE_THROWN;
        m_projectileStreak = !isRanged ? 0 : row.streak ? row.streak : PROJECTILE_STREAK;
        if (CAvChar * target = ManagerFind<CAvChar>(action->target)) target->EnterCombat();
    }
    FrameBroadcast(SkillActivating{
        .agent = m_agent, .skill = m_skillId, .impactSeconds = impactSeconds, .seconds = seconds});
}

void CAvChar::SkillActivate(AvAction * action) {
    constexpr f32 INSTANT_SECONDS = 0.1f, SHORT_SECONDS = 0.667f, MEDIUM_SECONDS = 1.5f;
    const ConstSkill & row = GetSkillRow(m_skillId = action->id);
    const f32 serverSeconds = AvCharTakeSkillDuration();
    const f32 fullSeconds =
        std::isfinite(serverSeconds) && serverSeconds >= 0 ? serverSeconds : row.activation;
    // The server has not waited for this queue, so the time spent in it is subtracted.
    const f32 queuedSeconds = static_cast<f32>(AvTriggerClock() - action->time);
    const f32 seconds =
        queuedSeconds < INSTANT_SECONDS ? fullSeconds : std::max(fullSeconds - queuedSeconds, 0.0f);
    const bool isOther = action->target && action->target != m_agent,
               isGlobal = row.type == SKILL_TYPE_GLOBAL;
    PreloadSkill(row);
    ShowCastEffects(m_skillId, seconds);
    if (seconds < INSTANT_SECONDS) {
        AddTrigger(AV_TRIGGER_IMPACT, seconds);
        return FrameBroadcast(SkillActivating{
            .agent = m_agent, .skill = m_skillId, .impactSeconds = seconds, .seconds = seconds});
    }
    u32 cast = isOther ? ANIM_CAST_OTHER : ANIM_CAST_SELF, release;
    if (row.flags & SKILL_SHORT_CAST) {
        cast = isGlobal ? ANIM_CAST_GLOBAL : ANIM_CAST_BRIEF;
        release = isGlobal ? ANIM_RELEASE_GLOBAL : ANIM_RELEASE_BRIEF;
    } else if (fullSeconds <= SHORT_SECONDS) {
        release = ANIM_RELEASE_SHORT;
    } else if (fullSeconds <= MEDIUM_SECONDS) {
        release = isOther ? ANIM_RELEASE_OTHER : ANIM_RELEASE_SELF;
    } else {
        release = isOther ? ANIM_RELEASE_LONG_OTHER : ANIM_RELEASE_LONG_SELF;
    }
    AvSequence sequence = AvAnimDataFindSkill(m_animData, m_animClass, row.animations[0]);
    if (sequence.index == SEQ_INDEX_UNDEFINED)
        sequence = AvAnimDataFindSkill(m_animData, m_animClass, row.animations[1]);
    if (sequence.index == SEQ_INDEX_UNDEFINED) sequence = FindSequence(release);
    const f32 releaseEvent = AvSeqGetEventTime(m_model, sequence.index, AV_EVENT_EXECUTE);
    const f32 releaseSeconds = std::isfinite(releaseEvent) ? releaseEvent : 0,
              castSeconds = seconds - releaseSeconds;
    if (castSeconds > INSTANT_SECONDS) {
        PlayAnimation(cast);
        AddTrigger(AV_TRIGGER_CAST, castSeconds)->sequence = {.id = sequence.id,
                                                              .index = sequence.index,
                                                              .animation = release,
                                                              .streak = 0,
                                                              .isTransformed = m_transformClass != 0};
    } else {
        SetAnimation(release, sequence, AvSeqGetDuration(m_model, sequence.index) * seconds / releaseSeconds);
    }
    AddTrigger(AV_TRIGGER_IMPACT, seconds);
    FrameBroadcast(
        SkillActivating{.agent = m_agent, .skill = m_skillId, .impactSeconds = seconds, .seconds = seconds});
}

void CAvChar::LaunchProjectile(const AvAction & action) {
    constexpr u32 EFFECT_OWN_SPEAR = 143;
    constexpr f32 PROBE_RADIUS = 5, CHEST_HEIGHT = 24, MIN_AUDIBLE_SECONDS = 0.25f;
    Coord3f start = GetActionPoint(
        AvAnimDataHasAttachKey(m_animData, AV_ATTACH_LAUNCH) ? AV_ATTACH_LAUNCH : AV_ATTACH_HAND_RIGHT);
    start.z = std::min(start.z, MapGetAltitude({start.x, start.y}, PROBE_RADIUS) - 1);
    const Coord3f end = {action.point.x, action.point.y,
                         MapGetAltitude(action.point, PROBE_RADIUS) - CHEST_HEIGHT};
    DetachLinked(AV_LINK_ARROW);
    u32 file = AvCharEffectFile(action.value);
    if (m_handItemTypes[MAIN_HAND] == ITEM_TYPE_SPEAR && action.value == EFFECT_OWN_SPEAR) {
        const ItemData item = ItemCliGetData(m_handItems[MAIN_HAND]);
        file = item.flags & ITEM_COMPOSITE ? CpsGetCompositeFile(item.file) : item.file;
    }
    if (AvProjectile * projectile = file ? AvProjCreate(file, start, end, action.seconds) : nullptr) {
        AvProjSetStreak(projectile, m_projectileStreak);
        if (m_animClass == ANIM_CLASS_BOW && action.seconds > MIN_AUDIBLE_SECONDS)
            AvSoundPlayIncoming(action.seconds, start, end, m_isFocus);
    }
    AddTrigger(AV_TRIGGER_LANDING, action.seconds)->param = action.id;
}

// --- Damage -------------------------------------------------------------------------------------------

void CAvChar::FlashOnHit() {
    constexpr f32 FLASH_SECONDS = 0.15f;
    if (!AvIsShown() || std::exchange(m_isFlashing, true)) return;
    ModelEffectAdd(m_model, MODEL_EFFECT_HIT);
    AddTrigger(AV_TRIGGER_FLASH_END, FLASH_SECONDS);
}

void CAvChar::ShowDamageNumber(u32 source, f32 change, f32 appliedChange, u32 skill, bool isGain) {
    constexpr u32 COLOR_GAIN = 0xFF00FFFF, COLOR_OWN_LOSS = 0xFFFF8080, COLOR_FOE_LOSS = 0xFFFFFF00;
    AvStatBlock & health = m_shownData.stats[AV_STAT_HEALTH];
    const bool isObserver = MissionCliIsObserver();
    const CAvChar * const sourceView = ManagerFind<CAvChar>(source);
    if (m_isControlled || (isObserver && m_isFocus) || (sourceView && sourceView->IsControlled())) {
        const i32 points = MathRoundToInt(change * static_cast<f32>(health.max));
        const u32 color = isGain                                     ? COLOR_GAIN
                          : isObserver || m_allegiance != CHAR_ENEMY ? COLOR_OWN_LOSS
                                                                     : COLOR_FOE_LOSS;
        if ((isObserver || m_isControlled) && (points < 0 || (!points && !isGain)))
            FrameBroadcast(PlayerDamaged{0u - static_cast<u32>(points), skill});
        if (m_fadeAlpha)
            skill ? ShowSkillText(skill, points, source) : ShowNumber(points, source, COLORED_NUMBER);
        else if (!isObserver && color == COLOR_OWN_LOSS)
            FrameBroadcast(ScreenFlash{.color = COLOR_OWN_LOSS, .isOn = true});
    }
    if (!m_shownData.IsDead()) health.ChangeShownValue(appliedChange);
}

void CAvChar::PlayDamage(const AvEffect & effect) {
    static constexpr AvSoundKey PAIN_SOUNDS[] = {AV_SOUND_PAIN_2, AV_SOUND_PAIN_3, AV_SOUND_PAIN_4};
    constexpr f32 MEDIUM_DAMAGE = -0.25f, HEAVY_DAMAGE = -0.5f;
    const f32 amount = effect.amount;
    if (!(effect.flags & AV_HIT_SILENT))
        ShowDamageNumber(effect.source, amount, effect.appliedAmount, effect.id);
    FlashOnHit();
    EnterCombat();
    const f32 randomFraction = static_cast<f32>(RandomUnsigned() >> 8) / (1 << 24);
    if (amount && randomFraction < -2 * amount)
        AvSoundPlayModelKey(m_model,
                            PAIN_SOUNDS[amount <= HEAVY_DAMAGE    ? 2
                                        : amount <= MEDIUM_DAMAGE ? 1
                                                                  : 0],
                            m_position, m_isFocus);

    const AvAction * const action = effect.action;
    CAvChar * const attacker = action ? ManagerFind<CAvChar>(action->agent) : nullptr;
    if (!attacker) return;
    attacker->EnterCombat();
    if (attacker->m_isPartyMember != m_isPartyMember) AvMusicResetCombatTimer();
    if (effect.flags & AV_HIT_REACTION_SHOWN) return;
    const bool isProjectile = action->code == AV_ACTION_PROJECTILE_HIT;
    const u32 flags = effect.flags | (action->code == AV_ACTION_SKILL_HIT ? AV_HIT_BY_SKILL : 0) |
                      (isProjectile ? AV_HIT_BY_PROJECTILE : 0);
    attacker->HitReaction(m_agent, flags, isProjectile ? action->value : 0);
}

void CAvChar::HitReaction(u32 targetAgent, u32 flags, u32 damageKind) {
    constexpr f32 RANGED_DISTANCE_SCALE = 2000;  // makes the player's own distant hits audible
    CAvChar * const target = ManagerFind<CAvChar>(targetAgent);
    if (!target) return;
    const bool isHeavy = flags & AV_HIT_HEAVY;
    const AvCharData * data = AvCharDataFind(targetAgent);
    // A projectile without a kind of damage sounds like the attacker's weapon.
    const bool usesDamageKind = flags & AV_HIT_BY_PROJECTILE && (damageKind || !m_hitSoundClass);
    const AvHitSound sound = {.hitClass =
                                  usesDamageKind ? AvSoundHitClassFromDamage(damageKind) : m_hitSoundClass,
                              .materials = target->PickMaterialFlags(),
                              .isHeavy = isHeavy,
                              .isFatal = data && data->stats[AV_STAT_HEALTH].DisplayedValue() <= 0};
    const bool isRanged =
        m_animClass == ANIM_CLASS_BOW || m_animClass == ANIM_CLASS_ROD || m_animClass == ANIM_CLASS_STAFF;
    if (!(flags & AV_HIT_BY_SKILL))
        AvSoundPlayHit(m_model, sound, target->m_position, m_isFocus && isRanged ? RANGED_DISTANCE_SCALE : 0,
                       m_isFocus || target->m_isFocus);
    target->HitGhost(this, isHeavy ? AV_FILE_HIT_HEAVY : AV_FILE_HIT);
    if (flags & AV_HIT_NO_FLINCH || target->m_animFlags & ANIM_IS_KNOCKED_DOWN || target->m_isDead) return;
    const AvSequence flinch = target->FindSequence(
        target->m_shownData.status & CHAR_STATUS_KNEELING ? ANIM_KNEEL_FLINCH : ANIM_FLINCH);
    if (flinch.index == SEQ_INDEX_UNDEFINED) return;
    const f32 fadeInSeconds = isHeavy ? 0.1f : 0.05f, holdSeconds = isHeavy ? 0.3f : 0.2f,
              fadeOutSeconds = isHeavy ? 0.8f : 0.5f;
    ModelSeqPlayLayered(target->m_model, static_cast<u32>(flinch.index), fadeInSeconds, holdSeconds,
                        fadeOutSeconds);
}

void CAvChar::HitGhost(const CAvChar * other, u32 file) {  // on the side of the attacker
    constexpr f32 HEIGHT_FRACTION = 0.45f;
    const Coord3f offset = other->m_position - m_position;
    const f32 length = std::hypot(offset.x, offset.y), halfRadius = Radius() * 0.5f;
    const Coord2f direction = length > 0 ? Coord2f{offset.x / length, offset.y / length} : Coord2f{1, 0};
    AvGhostRequest * request = RequestGhost(file);
    request->isPlaced = true;
    request->position = {m_position.x + direction.x * halfRadius, m_position.y + direction.y * halfRadius,
                         m_position.z - HEIGHT_FRACTION * Height()};
    QueueGhost(request);
}

void CAvChar::PlayStatChange(const AvEffect & effect) {
    const bool isSilent = effect.flags;
    const bool isEnergy = effect.id == AV_STAT_ENERGY, isGain = effect.amount > 0, isLoss = effect.amount < 0;
    if (isEnergy) {
        if (!isSilent) m_shownData.stats[AV_STAT_ENERGY].ChangeShownValue(effect.appliedAmount);
    } else {
        if (isLoss) {
            EnterCombat();
            FlashOnHit();
        }
        if (!isSilent)
            ShowDamageNumber(effect.source, effect.amount, effect.appliedAmount, effect.value, isGain);
        if (!isGain && !isLoss) return;
    }
    AvGhostRequest * request = RequestGhost(isLoss && !isEnergy ? AV_FILE_DAMAGE : AV_FILE_HEAL);
    request->isScaled = request->isFollowing = true;
    QueueGhost(request);
}

void CAvChar::PlayDefence(const AvEffect & effect) {
    static constexpr TextId DEFENCE_TEXTS[] = {TextId{471}, TextId{473}, TextId{475},
                                               TextId{476}, TextId{478}, TextId{480}};
    constexpr u32 YELLOW = 0xFFFFFF00, TEXT_STYLE = 9, TEXT_KIND = 2;
    EnterCombat();
    if (CAvChar * source = ManagerFind<CAvChar>(effect.source)) {
        source->EnterCombat();
        AvSoundPlayImpact({source->m_hitSoundClass, PickMaterialFlags()}, effect.value, m_position,
                          m_isFocus || source->m_isFocus);
        if (!effect.value) HitGhost(source, AV_FILE_HIT_PARRIED);
    }
    if (effect.source && effect.source == AvGetFocusAgent())
        ShowText(TextEncode(DEFENCE_TEXTS[std::min<u32>(effect.value, ArrayLength(DEFENCE_TEXTS) - 1)]),
                 YELLOW, TEXT_STYLE, TEXT_KIND);
}

// --- Status, death and resurrection -------------------------------------------------------------------

void CAvChar::PlayStatus(u32 status) {
    const u32 changedBits = std::exchange(m_shownData.status, status) ^ status;
    if (!changedBits) return;
    if (changedBits & CHAR_STATUS_TINTED) UpdateModelEffects();
    if (changedBits & CHAR_STATUS_DEAD) status & CHAR_STATUS_DEAD ? OnDeath() : Resurrect();
    ApplyPostures(changedBits);
    if (changedBits & CHAR_STATUS_CARRIED_MASK)
        RefreshHandItems();
    else if (changedBits & CHAR_STATUS_EDGE)
        ShowEnchantedWeapon();
    if (changedBits & CHAR_STATUS_MARKED)
        status & CHAR_STATUS_MARKED ? AttachLinked(AV_LINK_STATUS, NO_KEY, AV_FILE_STATUS_MARKER)
                                    : DetachLinked(AV_LINK_STATUS);
    if (changedBits & CHAR_STATUS_UI_MASK)
        FrameBroadcast(
            AgentFlagsChanged{m_agent, status & CHAR_STATUS_UI_MASK, changedBits & CHAR_STATUS_UI_MASK});
}

void CAvChar::OnDeath() {
    m_shownData.SetStatus(m_shownData.status);  // empties the shown health and energy
    if (m_allegiance != CHAR_SELF) AvSelectOnViewRemoved(m_agent);
    DetachAllLinked(FADE_OUT, KEEP_AURAS);
    if (std::exchange(m_isFlashing, false)) ModelEffectRemove(m_model, MODEL_EFFECT_HIT);
    if (!m_player) ClearHandItems();
    AvItemRevealBound(m_agent);
    m_animFlags &= ~ANIM_BLOCKS_QUEUE;
    m_isDeathPending = true;
    if (AvGhost * wake = AvGhostFindWaterEffect(m_agent)) AvGhostEnd(wake);
    ShowCarriedObjects();
}

void CAvChar::Die() {
    const AvSequence lyingSequence =
        m_animation == ANIM_KNOCKED_DOWN || m_animation == ANIM_LIE ? FindSequence(ANIM_LIE) : AvSequence{};
    m_isDeathPending = false;
    m_animFlags &= ~ANIM_BLOCKS_QUEUE;
    LeaveCombat(FORCED);
    const bool wasFoundDead = std::exchange(m_isDead, true);  // already dead when the view was created
    ManagerRefreshMasks(this);
    Flush();
    SetGroundAlign(true);
    if (lyingSequence.index != SEQ_INDEX_UNDEFINED)
        SetAnimation(ANIM_DYING, lyingSequence, UNSCALED);  // dies lying, without getting up first
    else
        PlayAnimation(wasFoundDead ? ANIM_DEAD : ANIM_DYING);
    RecolorBar();
    RefreshNamePlate();
    AvSelectRefresh(m_agent);
}

void CAvChar::Resurrect() {
    if (HealthShown() != 0) AvLogCoded(LOG_ERROR, GetName(), "Health non-zero on resurrect");
    m_isDead = m_isDeathPending = false;
    if (!m_player) RestoreHandItems();
    ShowTeamObject();
    SetGroundAlign(false);
    ManagerRefreshMasks(this);
    RecolorBar();
    if (m_shadow) AvShadowFadeOut(m_shadow, AV_SHADOW_SHOW_AGAIN);
    PlayAnimation(ANIM_RESURRECT);
    ScheduleFidget();
    if (m_isFocus) FrameBroadcast(PlayerResurrected{});
    RefreshNamePlate();
    AvSelectRefresh(m_agent);
    ShowCarriedObjects();
}
