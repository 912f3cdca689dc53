// Chooses and plays the animations of characters.
#include "base/rtl/random.h"
#include "base/rtl/str.h"
#include "engine/frame/frame.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/cinematic/cicli.h"
#include <algorithm>
#include <cmath>

constexpr f32 NEVER = std::numeric_limits<f32>::infinity();

// --- Choice of the animation --------------------------------------------------------------------------

u32 CAvChar::GetMoveAnimation() const {
    // By direction: forward, then clockwise in steps of 45 degrees
    static constexpr u8 LIMPING[] = {ANIM_LIMP, ANIM_LIMP,      ANIM_LIMP, ANIM_BACK_RIGHT,
                                     ANIM_BACK, ANIM_BACK_LEFT, ANIM_LIMP, ANIM_LIMP};
    static constexpr u8 SPRINTING[] = {ANIM_SPRINT, ANIM_SPRINT,    ANIM_SIDE_RIGHT, ANIM_BACK_RIGHT,
                                       ANIM_BACK,   ANIM_BACK_LEFT, ANIM_SIDE_LEFT,  ANIM_SPRINT};
    static constexpr u8 RUNNING[] = {ANIM_RUN,  ANIM_RUN_RIGHT, ANIM_SIDE_RIGHT, ANIM_BACK_RIGHT,
                                     ANIM_BACK, ANIM_BACK_LEFT, ANIM_SIDE_LEFT,  ANIM_RUN_LEFT};
    static constexpr u8 FIGHTING[] = {
        ANIM_COMBAT_RUN, ANIM_COMBAT_RUN_RIGHT, ANIM_SIDE_RIGHT, ANIM_BACK_RIGHT,
        ANIM_BACK,       ANIM_BACK_LEFT,        ANIM_SIDE_LEFT,  ANIM_COMBAT_RUN_LEFT};
    static constexpr u8 WALKING[] = {ANIM_WALK, ANIM_WALK,      ANIM_WALK, ANIM_BACK_RIGHT,
                                     ANIM_BACK, ANIM_BACK_LEFT, ANIM_WALK, ANIM_WALK};
    constexpr f32 SPRINT_SPEED = 315, RUN_SPEED = 150, SECTOR_ANGLE = 0.78539816f;

    const f32 speed = std::hypot(m_velocity.x, m_velocity.y);
    if (speed == 0)
        return m_flags & AV_FLAG_TURN_POS   ? ANIM_TURN_LEFT
               : m_flags & AV_FLAG_TURN_NEG ? ANIM_TURN_RIGHT
                                            : ANIM_NONE;
    const f32 forwardSpeed = m_facing.x * m_velocity.x + m_facing.y * m_velocity.y;
    const f32 sideSpeed = m_velocity.x * m_facing.y - m_velocity.y * m_facing.x;  // above 0: to the right
    const u32 sector =
        static_cast<u32>(std::lround(std::atan2(sideSpeed, forwardSpeed) / SECTOR_ANGLE) + 8) % 8;
    if (m_shownData.status & CHAR_STATUS_LIMPING) return LIMPING[sector];
    if (m_player && speed >= SPRINT_SPEED) return SPRINTING[sector];
    return speed < RUN_SPEED ? WALKING[sector] : m_isInCombat ? FIGHTING[sector] : RUNNING[sector];
}

static u32 PickCombatIdle() {
    constexpr u32 FIDGET_ODDS = 5;  // out of 8
    return (RandomUnsigned() & 7) < FIDGET_ODDS ? ANIM_COMBAT_FIDGET : ANIM_COMBAT_IDLE;
}

u32 CAvChar::GetIdleAnimation() const {
    if (m_isDead) return ANIM_DEAD;
    if (m_shownData.status & CHAR_STATUS_KNEELING) return ANIM_KNEEL;
    if (m_shownData.status & CHAR_STATUS_SITTING) return ANIM_SIT;
    const bool isRestless =  // one time in four
        GetClass().flags & CHAR_CLASS_RESTLESS && (RandomUnsigned() & 3) == 3;
    return m_isInCombat || isRestless ? PickCombatIdle() : u32{ANIM_IDLE};
}

u32 CAvChar::GetMoveOrIdleAnimation() const {
    const u32 moveAnimation = m_isDead ? u32{ANIM_DEAD} : GetMoveAnimation();
    return moveAnimation == ANIM_NONE ? GetIdleAnimation() : moveAnimation;
}

// --- Playing ------------------------------------------------------------------------------------------

void CAvChar::PlayAnimation(u32 animation) { PlayAnimationTimed(animation, UNSCALED); }
void CAvChar::PlayAnimationTimed(u32 animation, f32 seconds) {
    SetAnimation(animation, FindSequence(animation), seconds);
}

void CAvChar::SetAnimation(u32 animation, const AvSequence & sequence, f32 seconds) {
    if (!VERIFY(animation < ANIMATIONS)) return;
    const AvAnimationRow & row = AvAnimationGet(animation);
    m_animFlags &= ~((row.keepsWeaponReady ? 0 : ANIM_WEAPON_READY) |
                     (AvAnimationGet(m_animation).flags & ~ANIM_WEAPON_READY));
    m_animFlags |= row.flags;
    m_animation = animation;
    PlaySequence(sequence, seconds);
}

void CAvChar::PlaySequence(const AvSequence & sequence, f32 seconds) {
    constexpr f32 MAX_PLAY_RATE = 50;
    m_hasNewSequence = true;
    m_needsRestart |= sequence.index != m_sequence.index || !m_isLooping;
    m_sequence = sequence;
    if (m_isMonitored) ReportAnimation();
    m_sequenceSeconds = AvSeqGetDuration(m_model, sequence.index);
    m_playRate =
        seconds == UNSCALED || sequence.index == SEQ_INDEX_UNDEFINED ? 1 : m_sequenceSeconds / seconds;
    if (m_playRate > 0 && m_playRate <= MAX_PLAY_RATE) return;
    if (m_sequenceSeconds > 0) AvLogCoded(LOG_ERROR, GetName(), "Animation scale limit exceeded");
    m_playRate = 1;
}

// --- Monitor for developers

void CAvChar::SetMonitored(bool isOn) {
    if (std::exchange(m_isMonitored, isOn) == isOn) return;
    if (isOn)
        ReportAnimation();
    else
        FrameBroadcast(AnimMonitorRemove{Agent()});
}
void CAvChar::ReportAnimation() const {
    char16_t sequence[12];
    StrPrintf(sequence, ArrayLength(sequence), u"%08X", m_sequence.id);
    FrameBroadcast(AnimMonitorAdd{Agent(), GetName(), sequence, AvAnimationGetName(m_animation)});
}

// The moving parts of a weapon, such as the string of a bow, have sequences with the same ids as the body's. They return
// to rest when the body plays another one.
void CAvChar::PlayWeaponSequence(u32 flags) const {
    const HandleOwner<HModel> weapon = OpenWeaponModel();
    if (!weapon) return;
    u32 count, first;
    if (ModelSeqGetRange(weapon, m_sequence.id, &count, &first))
        ModelSeqPlayIndex(weapon, first, flags);
    else if (ModelSeqGetRange(weapon, AV_SEQ_FIRST, &count, &first))
        ModelSeqPlayIndex(weapon, first, MODEL_PLAY_NO_RESTART);
}

// Called once per frame, so that a sequence replaced within the same step never starts.
void CAvChar::ApplySequenceChange() {
    if (!std::exchange(m_hasNewSequence, false)) return;
    const u32 flags = AvAnimationGet(m_animation).playFlags;
    const bool isContinued = !std::exchange(m_needsRestart, false);
    if (!isContinued && m_sequence.index != SEQ_INDEX_UNDEFINED) {
        const u32 startFlags = flags | (IsPosed() ? 0 : MODEL_PLAY_NO_BLEND);
        ModelSeqPlayIndex(m_model, static_cast<u32>(m_sequence.index), startFlags);
        PlayWeaponSequence(startFlags);
    }
    m_isLooping = !(flags & MODEL_PLAY_ONCE);
    // The same loop continues without a break, and so do its footsteps.
    AvTrigger * const endTrigger = FindTrigger(AV_TRIGGER_ANIMATION_END);
    if (isContinued && endTrigger && m_playRate == 1) {
        endTrigger->param = m_animation;
        return;
    }
    const f64 secondsSinceLoopEnd = (AvTriggerClock() - m_lastLoopEnd) * f64{m_playRate};
    const f32 elapsedSeconds = isContinued && m_sequenceSeconds > 0
                                   ? static_cast<f32>(std::fmod(secondsSinceLoopEnd, f64{m_sequenceSeconds}))
                                   : 0;
    CancelTriggers(AV_TRIGGER_ANIMATION_END);
    CancelTriggers(AV_TRIGGER_FOOTSTEP);
    const bool hasFootsteps = AvGetMapKind() == AV_MAP_GAME ? m_isPartyMember : m_isControlled;
    for (const auto & [event, foot] : {std::pair{AV_EVENT_FOOT_LEFT, 0u}, {AV_EVENT_FOOT_RIGHT, 1u}}) {
        const f32 eventSeconds = hasFootsteps ? AvSeqGetEventTime(m_model, m_sequence.index, event) : NEVER;
        if (eventSeconds != NEVER)
            AddTrigger(AV_TRIGGER_FOOTSTEP, (eventSeconds - elapsedSeconds) / m_playRate)->param = foot;
    }
    AddTrigger(AV_TRIGGER_ANIMATION_END, (m_sequenceSeconds - elapsedSeconds) / m_playRate)->param =
        m_animation;
}

void CAvChar::OnAnimationEnd(u32 animation) {
    constexpr f32 SHADOW_FADE_SECONDS = 5;
    switch (animation) {
    case ANIM_KNEEL:
    case ANIM_SIT:
    case ANIM_IDLE:
    case ANIM_LIE: return PlayAnimation(animation);
    case ANIM_KNEEL_FIDGET: return PlayAnimation(ANIM_KNEEL);
    case ANIM_SIT_FIDGET: return PlayAnimation(ANIM_SIT);
    case ANIM_IDLE_FIDGET: return PlayAnimation(ANIM_IDLE);
    case ANIM_COMBAT_FIDGET: return PlayAnimation(ANIM_COMBAT_IDLE);
    case ANIM_COMBAT_IDLE: return PlayAnimation(m_isInCombat ? PickCombatIdle() : GetIdleAnimation());
    case ANIM_EMOTE:
    case ANIM_GET_UP:
    case ANIM_SCRIPTED: return PlayAnimation(GetIdleAnimation());
    case ANIM_EMOTE_LOOP:
    case ANIM_SCRIPTED_HELD: return SetAnimation(animation, m_sequence, UNSCALED);
    case ANIM_WIND_UP:
    case ANIM_CAST_SELF:
    case ANIM_CAST_OTHER:
    case ANIM_CAST_GLOBAL:
    case ANIM_CAST_BRIEF:
    case ANIM_CAST_UNUSED: return PlayAnimation(m_animation);
    case ANIM_KNOCKED_DOWN:  // unless another animation started in the same frame
        if (m_animation == ANIM_KNOCKED_DOWN && FindSequence(ANIM_LIE).index != SEQ_INDEX_UNDEFINED)
            PlayAnimation(ANIM_LIE);
        return;
    case ANIM_DYING:
        if (!m_isDead) return;    // resurrected meanwhile
        m_animation = ANIM_DEAD;  // stays dead after a change of appearance
        while (AvAction * action = m_actions.Head()) {
            const bool isEquipment = action->code == AV_ACTION_EQUIP || action->code == AV_ACTION_UNEQUIP;
            isEquipment ? Dispatch(action) : RemoveAction(action);
        }
        m_animFlags &= ~ANIM_BLOCKS_QUEUE;  // actions of the dead do not block the queue
        if (m_isFocus) FrameBroadcast(PlayerDied{});
        if (m_shadow) AvShadowFadeOut(m_shadow, SHADOW_FADE_SECONDS);
        return;
    default: break;
    }
    if (animation >= ANIM_ATTACK && animation <= ANIM_RELEASE_SHORT) {
        EnterCombat();
        PlayAnimation(GetMoveOrIdleAnimation());
    } else if (animation >= ANIM_WALK && animation <= ANIM_TURN_RIGHT) {
        PlaySequence(m_sequence, UNSCALED);
    } else if (animation <= ANIM_EMERGE || animation == ANIM_PICK_UP || animation == ANIM_RESURRECT ||
               animation == ANIM_STAGGER) {
        PlayAnimation(GetMoveOrIdleAnimation());
    }
}

// --- Idle animations ----------------------------------------------------------------------------------

void CAvChar::ScheduleFidget() {
    constexpr f32 MIN_DELAY = 5, PLAYER_DELAY_RANGE = 15, DELAY_RANGE = 10, NEUTRAL_MIN_DELAY = 60,
                  NEUTRAL_DELAY_RANGE = 340;
    CancelFirstTrigger(AV_TRIGGER_FIDGET);
    const f32 randomFraction = static_cast<f32>(RandomUnsigned() >> 8) / (1 << 24);
    const f32 delay = m_player ? MIN_DELAY + PLAYER_DELAY_RANGE * randomFraction
                      : GetClass().flags & CHAR_CLASS_NEUTRAL
                          ? NEUTRAL_MIN_DELAY + NEUTRAL_DELAY_RANGE * randomFraction
                          : MIN_DELAY + DELAY_RANGE * randomFraction;
    AddTrigger(AV_TRIGGER_FIDGET, delay);
}

void CAvChar::OnFidget() {
    if (!CinematicCliIsRunning()) {  // the timer continues during cinematics
        const u32 idleHabit =
            GetClass().flags & CHAR_CLASS_NEUTRAL ? AvAnimDataPickIdleHabit(m_animData) : SEQ_NONE;
        const i32 index = idleHabit != SEQ_NONE ? AvSeqPickIndex(m_model, idleHabit) : SEQ_INDEX_UNDEFINED;
        if (m_animation == ANIM_SIT)
            PlayAnimation(ANIM_SIT_FIDGET);
        else if (m_animation == ANIM_KNEEL)
            PlayAnimation(ANIM_KNEEL_FIDGET);
        else if (m_animation == ANIM_IDLE && index != SEQ_INDEX_UNDEFINED)
            SetAnimation(ANIM_EMOTE, {idleHabit, index}, UNSCALED);
        else if (m_animation == ANIM_IDLE)
            PlayAnimation(ANIM_IDLE_FIDGET);
    }
    ScheduleFidget();
}

// --- Postures -----------------------------------------------------------------------------------------

void CAvChar::ApplyPostures(u32 changedStatus) {
    const u32 status = m_shownData.status;
    if (changedStatus & CHAR_STATUS_BURROWED) {
        if (status & CHAR_STATUS_BURROWED)
            PlayAnimation(ANIM_BURROW);
        else if (!m_hasStance)
            PlayAnimation(ANIM_EMERGE);
    }
    if (changedStatus & CHAR_STATUS_SITTING)
        PlayAnimation(status & CHAR_STATUS_SITTING ? ANIM_SIT_DOWN : ANIM_STAND_UP);
    if (changedStatus & CHAR_STATUS_KNEELING)
        PlayAnimation(status & CHAR_STATUS_KNEELING ? ANIM_KNEEL_DOWN : ANIM_KNEEL_UP);
}

void CAvChar::EnterStance() {
    static constexpr u32 STANCE_SEQUENCES[] = {0, 0xB0C99972, 0xD5AA4667, 0x592F606E, 0x3597DD74, 0x34EEBC0B};
    m_hasStance = true;
    const u32 stanceSequence =
        STANCE_SEQUENCES[m_shownData.stance < ArrayLength(STANCE_SEQUENCES) ? m_shownData.stance : 0];
    const i32 index = stanceSequence ? AvSeqPickIndex(m_model, stanceSequence) : SEQ_INDEX_UNDEFINED;
    if (index != SEQ_INDEX_UNDEFINED)
        SetAnimation(ANIM_EMERGE, {stanceSequence, index}, UNSCALED);
    else
        PlayAnimation(ANIM_EMERGE);
}

// --- Cinematics ---------------------------------------------------------------------------------------

i32 CAvChar::PlayScripted(u32 sequence, bool isHeld, u32 variant) {
    const i32 index = AvSeqPickIndex(m_model, sequence, variant);
    if (AnimationPriority() > AvAnimationGet(ANIM_SCRIPTED).priority || index == SEQ_INDEX_UNDEFINED)
        return SEQ_INDEX_UNDEFINED;
    SetAnimation(isHeld ? ANIM_SCRIPTED_HELD : ANIM_SCRIPTED, {sequence, index}, UNSCALED);
    return index;
}
void CAvChar::EndScripted() {
    if (m_animation == ANIM_SCRIPTED_HELD) PlayAnimation(GetMoveOrIdleAnimation());
}
void CAvChar::StartLayer(u32 sequence, bool isOnce) {
    ModelSeqLayerAdd(m_model, sequence, 1, MODEL_PLAY_ONCE | (isOnce ? 0 : MODEL_PLAY_HOLD));
}
void CAvChar::StopLayer(u32 sequence) { ModelSeqLayerRemove(m_model, sequence); }
void CAvChar::SetLayerWeight(u32 sequence, f32 weight) { ModelSeqLayerSet(m_model, sequence, weight); }

// --- Emotes -------------------------------------------------------------------------------------------

void CAvChar::PlayEmote(AvAction * action) {
    constexpr u32 DANCE = 0x43394F1D, DEFAULT_PROP = 144780;
    // Props by profession; the last two professions have others for dances
    static constexpr u32 PROPS[] = {DEFAULT_PROP, 144781, 144782, DEFAULT_PROP, 144779, 144776,
                                    175338,       175337, 175343, 275022,       275021};
    static constexpr u32 DANCE_PROPS[] = {272500, 272495};
    static constexpr u32 DANCERS[2][2] = {{193187, 193192}, {193193, 193194}};  // for men, for women
    const u32 flags = action->flags, shownProfession = Profession(), ownProfession = GetClass().profession;
    const bool isLoop = flags & AV_EMOTE_REPEAT, isContinued = flags & AV_EMOTE_CONTINUE;
    u32 sequence = action->id;
    if (AnimationPriority() > AvAnimationGet(ANIM_EMOTE).priority) return;
    if (isLoop && isContinued && sequence == m_sequence.id) return;
    if (isLoop && !isContinued) m_needsRestart = true;
    if (!isContinued) DestroyDancer();

    if (sequence == DANCE) {
        sequence = AV_SEQ_EMOTE_DANCE;
        if (flags & AV_EMOTE_DANCERS && (shownProfession == 7 || shownProfession == 8) && !m_transformClass) {
            if (!m_dancer && (ownProfession == 7 || ownProfession == 8))
                m_dancer = AvGhostCreateFromFile(DANCERS[ownProfession - 7][m_isWoman], DANCE,
                                                 AV_GHOST_FOREVER, m_position, AV_GHOST_LOAD_SYNC);
            if (m_dancer) {
                AvGhostSetFacing(m_dancer, m_facing);
                sequence = DANCE;
            }
        } else if (flags & AV_EMOTE_DANCE_PROP && (shownProfession == 9 || shownProfession == 10) &&
                   !m_transformClass && !m_hasProp && (ownProfession == 9 || ownProfession == 10)) {
            AttachLinked(AV_LINK_AURA, NO_KEY, DANCE_PROPS[ownProfession - 9]);
            m_hasProp = true;
            sequence = DANCE;
        }
    }
    if (sequence != DANCE && flags & AV_EMOTE_PROP && !m_transformClass && !m_hasProp) {
        AttachLinked(AV_LINK_PROP, NO_KEY, PROPS[ownProfession < ArrayLength(PROPS) ? ownProfession : 0]);
        m_hasProp = true;
    }
    const i32 index = AvSeqPickIndex(m_model, sequence, action->value);
    if (index != SEQ_INDEX_UNDEFINED)
        SetAnimation(isLoop ? ANIM_EMOTE_LOOP : ANIM_EMOTE, {sequence, index}, UNSCALED);
    else
        PlayAnimation(GetMoveOrIdleAnimation());
}

void CAvChar::PlayProfessionEmote(AvAction * action) {
    constexpr u32 DEFAULT_SEQUENCE = 0x3730E013, NO_PROFESSION_SEQUENCE = 0x3730E023, EFFECT_FILE = 352171,
                  STRONG_EFFECT_FILE = 352174;
    static constexpr u32 FEMALE_SEQUENCES[] = {NO_PROFESSION_SEQUENCE,
                                               DEFAULT_SEQUENCE,
                                               DEFAULT_SEQUENCE,
                                               0x4EF90442,
                                               0x352AB742,
                                               0x4FA342D5,
                                               0x51A96BB6,
                                               0x3730E015,
                                               0x3730E015,
                                               0xD18C4B39,
                                               0xD559E6F2};
    static constexpr u32 MALE_SEQUENCES[] = {NO_PROFESSION_SEQUENCE,
                                             NO_PROFESSION_SEQUENCE,
                                             DEFAULT_SEQUENCE,
                                             0x51A96BA6,
                                             DEFAULT_SEQUENCE,
                                             0x352AB742,
                                             DEFAULT_SEQUENCE,
                                             0x352AB742,
                                             0x3730E015,
                                             0xD18C4B3A,
                                             0xD559E6F2};
    const u32 profession = GetClass().profession < ArrayLength(MALE_SEQUENCES) ? GetClass().profession : 0;
    const u32 sequence = (m_isWoman ? FEMALE_SEQUENCES : MALE_SEQUENCES)[profession];
    const i32 index = AvSeqPickIndex(m_model, sequence);
    if (index != SEQ_INDEX_UNDEFINED) SetAnimation(ANIM_EMOTE, {sequence, index}, UNSCALED);
    if (action->value) AttachGhost(action->value == 1 ? EFFECT_FILE : STRONG_EFFECT_FILE, m_agent);
}

// --- Knocked down -------------------------------------------------------------------------------------

void CAvChar::KnockDown(f32 seconds) {
    const u32 priority = AvAnimationGet(ANIM_KNOCKED_DOWN).priority;
    if (AnimationPriority() > priority || !(seconds > 0)) return;
    const AvSequence fallSequence = FindSequence(ANIM_KNOCKED_DOWN),
                     getUpSequence = FindSequence(ANIM_GET_UP);
    if (fallSequence.index == SEQ_INDEX_UNDEFINED || getUpSequence.index == SEQ_INDEX_UNDEFINED)
        return SetAnimation(ANIM_GET_UP, getUpSequence, seconds);
    f32 fallSeconds = AvSeqGetDuration(m_model, fallSequence.index),
        getUpSeconds = AvSeqGetDuration(m_model, getUpSequence.index);
    const f32 timeScale = std::min(seconds / (fallSeconds + getUpSeconds), 1.0f);
    fallSeconds *= timeScale;
    getUpSeconds *= timeScale;
    if (m_animation == ANIM_KNOCKED_DOWN || m_animation == ANIM_LIE)
        CancelFirstTrigger(AV_TRIGGER_KNOCK_DOWN_END);
    else
        SetAnimation(ANIM_KNOCKED_DOWN, fallSequence, fallSeconds);
    AddTrigger(AV_TRIGGER_KNOCK_DOWN_END, seconds - getUpSeconds)->seconds = getUpSeconds;
}

void CAvChar::OnKnockDownEnd(f32 getUpSeconds) {
    if (!(m_animFlags & ANIM_IS_KNOCKED_DOWN) ||
        AnimationPriority() > AvAnimationGet(ANIM_KNOCKED_DOWN).priority)
        return;
    const AvSequence getUpSequence = FindSequence(ANIM_GET_UP);
    if (getUpSequence.index != SEQ_INDEX_UNDEFINED)
        SetAnimation(ANIM_GET_UP, getUpSequence, getUpSeconds);
    else
        PlayAnimation(GetIdleAnimation());
}
