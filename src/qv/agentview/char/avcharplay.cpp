// Which animation plays, and what follows it.
#include "base/rtl/random.h"
#include "base/rtl/str.h"
#include "engine/frame/frame.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/cinematic/cicli.h"
#include <algorithm>
#include <cmath>

constexpr f32 NATURAL = std::numeric_limits<f32>::infinity();

// --- The choice ---------------------------------------------------------------------------------------

u32 CAvChar::FindMovement() const {
    // Ahead, then once around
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
    constexpr f32 SPRINTS = 315, RUNS = 150, STEP = 0.78539816f;

    const f32 speed = std::hypot(m_velocity.x, m_velocity.y);
    if (speed == 0)
        return m_flags & AV_FLAG_TURN_POS   ? ANIM_TURN_LEFT
               : m_flags & AV_FLAG_TURN_NEG ? ANIM_TURN_RIGHT
                                            : ANIMATIONS;
    const f32 ahead = m_facing.x * m_velocity.x + m_facing.y * m_velocity.y;
    const f32 side = m_velocity.x * m_facing.y - m_velocity.y * m_facing.x;  // above 0: to the right
    const u32 way = static_cast<u32>(std::lround(std::atan2(side, ahead) / STEP) + 8) % 8;
    if (m_shown.status & CHAR_STATUS_LIMPING) return LIMPING[way];
    if (m_player && speed >= SPRINTS) return SPRINTING[way];
    return speed < RUNS ? WALKING[way] : m_isInCombat ? FIGHTING[way] : RUNNING[way];
}

static u32 CombatIdle() {
    constexpr u32 FIDGETS = 5;  // of eight
    return (RandomUnsigned() & 7) < FIDGETS ? ANIM_COMBAT_FIDGET : ANIM_COMBAT_IDLE;
}

u32 CAvChar::FindIdle() const {
    if (m_isDead) return ANIM_DEAD;
    if (m_shown.status & CHAR_STATUS_KNEELING) return ANIM_KNEEL;
    if (m_shown.status & CHAR_STATUS_SITTING) return ANIM_SIT;
    const bool isRestless = Class().flags & CHAR_CLASS_RESTLESS && (RandomUnsigned() & 3) == 3;
    return m_isInCombat || isRestless ? CombatIdle() : u32{ANIM_IDLE};
}

u32 CAvChar::FindMoveOrIdle() const {
    const u32 movement = m_isDead ? u32{ANIM_DEAD} : FindMovement();
    return movement == ANIMATIONS ? FindIdle() : movement;
}

// --- Playing ------------------------------------------------------------------------------------------

void CAvChar::Play(u32 animation) { PlayTimed(animation, NATURAL); }
void CAvChar::PlayTimed(u32 animation, f32 seconds) { SetAnimation(animation, Resolve(animation), seconds); }

void CAvChar::SetAnimation(u32 animation, const AvSequence & sequence, f32 seconds) {
    if (!VERIFY(animation < ANIMATIONS)) return;
    const AvAnimationRow & row = AvAnimationGet(animation);
    m_animFlags &=
        ~((row.keepsReady ? 0 : ANIM_IS_READY) | (AvAnimationGet(m_animation).sets & ~ANIM_IS_READY));
    m_animFlags |= row.sets;
    m_animation = animation;
    PlaySequence(sequence, seconds);
}

void CAvChar::PlaySequence(const AvSequence & sequence, f32 seconds) {
    constexpr f32 FASTEST = 50;
    m_isNewSequence = true;
    m_isRestarted |= sequence.index != m_sequence.index || !m_isRepeating;
    m_sequence = sequence;
    if (m_isMonitored) Report();
    m_sequenceSeconds = AvSeqGetDuration(m_model, sequence.index);
    m_rate = seconds == NATURAL || sequence.index == SEQ_INDEX_UNDEFINED ? 1 : m_sequenceSeconds / seconds;
    if (m_rate > 0 && m_rate <= FASTEST) return;
    if (m_sequenceSeconds > 0) AvLogCoded(GetName(), "Animation scale limit exceeded");
    m_rate = 1;
}

// --- For developers

void CAvChar::SetMonitored(bool isOn) {
    if (std::exchange(m_isMonitored, isOn) == isOn) return;
    if (isOn)
        Report();
    else
        FrameBroadcast(AnimMonitorRemove{Agent()});
}
void CAvChar::Report() const {
    char16_t sequence[12];
    StrPrintf(sequence, ArrayLength(sequence), u"%08X", m_sequence.id);
    FrameBroadcast(AnimMonitorAdd{Agent(), GetName(), sequence, AvAnimationGetName(m_animation)});
}

// With the picture: a sequence that is asked for and taken back within a step never shows.
void CAvChar::ApplySequence() {
    if (!std::exchange(m_isNewSequence, false)) return;
    const u32 flags = AvAnimationGet(m_animation).playFlags;
    const bool goesOn = !std::exchange(m_isRestarted, false);
    if (!goesOn && m_sequence.index != SEQ_INDEX_UNDEFINED)
        ModelSeqPlayIndex(m_model, static_cast<u32>(m_sequence.index),
                          flags | (IsPosed() ? 0 : MODEL_PLAY_NO_BLEND));
    m_isRepeating = !(flags & MODEL_PLAY_ONCE);
    // The body goes on without a break, and so does what is heard of it: the round may be under way for long.
    AvTrigger * const end = FindTrigger(AV_TRIGGER_ANIMATION_END);
    if (goesOn && end && m_rate == 1) {
        end->param = m_animation;
        return;
    }
    const f64 since = (AvTriggerClock() - m_roundEnded) * f64{m_rate};
    const f32 passed =
        goesOn && m_sequenceSeconds > 0 ? static_cast<f32>(std::fmod(since, f64{m_sequenceSeconds})) : 0;
    CancelTriggers(AV_TRIGGER_ANIMATION_END);
    CancelTriggers(AV_TRIGGER_FOOTSTEP);
    const bool isHeard = AvGetMapKind() == AV_MAP_GAME ? m_isKept : m_isControlled;
    for (const auto & [event, foot] : {std::pair{AV_EVENT_FOOT_LEFT, 0u}, {AV_EVENT_FOOT_RIGHT, 1u}}) {
        const f32 time = isHeard ? AvSeqGetEventTime(m_model, m_sequence.index, event) : NATURAL;
        if (time != NATURAL) AddTrigger(AV_TRIGGER_FOOTSTEP, (time - passed) / m_rate)->param = foot;
    }
    AddTrigger(AV_TRIGGER_ANIMATION_END, (m_sequenceSeconds - passed) / m_rate)->param = m_animation;
}

void CAvChar::OnAnimationEnd(u32 animation) {
    constexpr f32 SHADOW_FADES = 5;
    switch (animation) {
    case ANIM_KNEEL:
    case ANIM_SIT:
    case ANIM_IDLE:
    case ANIM_LIE: return Play(animation);
    case ANIM_KNEEL_FIDGET: return Play(ANIM_KNEEL);
    case ANIM_SIT_FIDGET: return Play(ANIM_SIT);
    case ANIM_IDLE_FIDGET: return Play(ANIM_IDLE);
    case ANIM_COMBAT_FIDGET: return Play(ANIM_COMBAT_IDLE);
    case ANIM_COMBAT_IDLE: return Play(m_isInCombat ? CombatIdle() : FindIdle());
    case ANIM_EMOTE:
    case ANIM_GET_UP:
    case ANIM_SCRIPTED: return Play(FindIdle());
    case ANIM_EMOTE_LOOP:
    case ANIM_SCRIPTED_HELD: return SetAnimation(animation, m_sequence, NATURAL);
    case ANIM_READY:
    case ANIM_CAST_SELF:
    case ANIM_CAST_OTHER:
    case ANIM_CAST_GLOBAL:
    case ANIM_CAST_BRIEF:
    case ANIM_CAST_UNUSED: return Play(m_animation);
    case ANIM_FALL:  // unless he has begun to get up in the same picture
        if (m_animation == ANIM_FALL && Resolve(ANIM_LIE).index != SEQ_INDEX_UNDEFINED) Play(ANIM_LIE);
        return;
    case ANIM_DYING:
        if (!m_isDead) return;    // he was raised while nobody looked
        m_animation = ANIM_DEAD;  // and lies, also when he gets other looks
        while (AvAction * action = m_actions.Head()) {
            const bool isWorn = action->code == AV_ACTION_EQUIP || action->code == AV_ACTION_UNEQUIP;
            isWorn ? Dispatch(action) : RemoveAction(action);
        }
        m_animFlags &= ~ANIM_WAITS;  // he lies: what he takes up from now on holds up nobody
        if (m_isFocus) FrameBroadcast(PlayerDied{});
        if (m_shadow) AvShadowFadeOut(m_shadow, SHADOW_FADES);
        return;
    default: break;
    }
    if (animation >= ANIM_ATTACK && animation <= ANIM_RELEASE_SHORT) {
        EnterCombat();
        Play(FindMoveOrIdle());
    } else if (animation >= ANIM_WALK && animation <= ANIM_TURN_RIGHT) {
        PlaySequence(m_sequence, NATURAL);
    } else if (animation <= ANIM_EMERGE || animation == ANIM_STOOP || animation == ANIM_RISE ||
               animation == ANIM_STAGGER) {
        Play(FindMoveOrIdle());
    }
}

// --- Idle habits --------------------------------------------------------------------------------------

void CAvChar::ScheduleFidget() {
    CancelFirstTrigger(AV_TRIGGER_FIDGET);
    const f32 share = static_cast<f32>(RandomUnsigned() >> 8) / (1 << 24);
    const f32 delay = m_player                             ? 5 + 15 * share
                      : Class().flags & CHAR_CLASS_NEUTRAL ? 60 + 340 * share
                                                           : 5 + 10 * share;
    AddTrigger(AV_TRIGGER_FIDGET, delay);
}

void CAvChar::OnFidget() {
    if (!CinematicCliIsRunning()) {  // afterwards they go on
        const u32 habit = Class().flags & CHAR_CLASS_NEUTRAL ? AvAnimDataRandomIdle(m_animData) : SEQ_NONE;
        const i32 index = habit != SEQ_NONE ? AvSeqPickIndex(m_model, habit, 0) : SEQ_INDEX_UNDEFINED;
        if (m_animation == ANIM_SIT)
            Play(ANIM_SIT_FIDGET);
        else if (m_animation == ANIM_KNEEL)
            Play(ANIM_KNEEL_FIDGET);
        else if (m_animation == ANIM_IDLE && index != SEQ_INDEX_UNDEFINED)
            SetAnimation(ANIM_EMOTE, {habit, index}, NATURAL);
        else if (m_animation == ANIM_IDLE)
            Play(ANIM_IDLE_FIDGET);
    }
    ScheduleFidget();
}

// --- Postures -----------------------------------------------------------------------------------------

void CAvChar::ApplyPostures(u32 changed) {
    const u32 status = m_shown.status;
    if (changed & CHAR_STATUS_BURROWED) {
        if (status & CHAR_STATUS_BURROWED)
            Play(ANIM_BURROW);
        else if (!m_hasStance)
            Play(ANIM_EMERGE);
    }
    if (changed & CHAR_STATUS_SITTING) Play(status & CHAR_STATUS_SITTING ? ANIM_SIT_DOWN : ANIM_STAND_UP);
    if (changed & CHAR_STATUS_KNEELING) Play(status & CHAR_STATUS_KNEELING ? ANIM_KNEEL_DOWN : ANIM_KNEEL_UP);
}

void CAvChar::EnterStance() {
    static constexpr u32 STANCES[] = {0, 0xB0C99972, 0xD5AA4667, 0x592F606E, 0x3597DD74, 0x34EEBC0B};
    m_hasStance = true;
    const u32 stance = STANCES[m_shown.stance < ArrayLength(STANCES) ? m_shown.stance : 0];
    const i32 index = stance ? AvSeqPickIndex(m_model, stance, 0) : SEQ_INDEX_UNDEFINED;
    if (index != SEQ_INDEX_UNDEFINED)
        SetAnimation(ANIM_EMERGE, {stance, index}, NATURAL);
    else
        Play(ANIM_EMERGE);
}

// --- What scenes ask ----------------------------------------------------------------------------------

i32 CAvChar::PlayScripted(u32 sequence, bool isHeld, u32 variant) {
    const i32 index = AvSeqPickIndex(m_model, sequence, variant);
    if (Priority() > AvAnimationGet(ANIM_SCRIPTED).priority || index == SEQ_INDEX_UNDEFINED)
        return SEQ_INDEX_UNDEFINED;
    SetAnimation(isHeld ? ANIM_SCRIPTED_HELD : ANIM_SCRIPTED, {sequence, index}, NATURAL);
    return index;
}
void CAvChar::EndScripted() {
    if (m_animation == ANIM_SCRIPTED_HELD) Play(FindMoveOrIdle());
}
void CAvChar::StartLayer(u32 sequence, bool isOnce) {
    ModelSeqLayerAdd(m_model, sequence, 1, MODEL_PLAY_ONCE | (isOnce ? 0 : MODEL_PLAY_HOLD));
}
void CAvChar::StopLayer(u32 sequence) { ModelSeqLayerRemove(m_model, sequence); }
void CAvChar::SetLayerWeight(u32 sequence, f32 weight) { ModelSeqLayerSet(m_model, sequence, weight); }

// --- Gestures -----------------------------------------------------------------------------------------

void CAvChar::PlayEmote(AvAction * action) {
    constexpr u32 DANCE = 0x43394F1D, FIRST = 144780;
    // Things that professions bring, by their numbers; for a dance the last two have others
    static constexpr u32 PROPS[] = {FIRST,  144781, 144782, FIRST,  144779, 144776,
                                    175338, 175337, 175343, 275022, 275021};
    static constexpr u32 DANCE_PROPS[] = {272500, 272495};
    static constexpr u32 DANCERS[2][2] = {{193187, 193192},
                                          {193193, 193194}};  // to whom a man, or a woman, shows
    const u32 flags = action->flags, shown = Profession(), own = Class().profession;
    const bool isLoop = flags & AV_EMOTE_REPEAT, goesOn = flags & AV_EMOTE_CONTINUE;
    u32 sequence = action->id;
    if (Priority() > AvAnimationGet(ANIM_EMOTE).priority) return;
    if (isLoop && goesOn && sequence == m_sequence.id) return;
    if (isLoop && !goesOn) m_isRestarted = true;
    if (!goesOn) DestroyDancer();

    if (sequence == DANCE) {
        sequence = AV_SEQ_EMOTE_DANCE;
        if (flags & AV_EMOTE_DANCERS && (shown == 7 || shown == 8) && !m_transformClass) {
            if (!m_dancer && (own == 7 || own == 8))
                m_dancer = AvGhostCreateFromFile(DANCERS[own - 7][m_isWoman], DANCE, AV_GHOST_FOREVER,
                                                 m_position, AV_GHOST_LOAD_SYNC);
            if (m_dancer) {
                AvGhostSetFacing(m_dancer, m_facing);
                sequence = DANCE;
            }
        } else if (flags & AV_EMOTE_DANCE_PROP && (shown == 9 || shown == 10) && !m_transformClass &&
                   !m_hasProp && (own == 9 || own == 10)) {
            Link(AV_LINK_AURA, 0, DANCE_PROPS[own - 9], 1);
            m_hasProp = true;
            sequence = DANCE;
        }
    }
    if (sequence != DANCE && flags & AV_EMOTE_PROP && !m_transformClass && !m_hasProp) {
        Link(AV_LINK_PROP, 0, PROPS[own < ArrayLength(PROPS) ? own : 0], 1);
        m_hasProp = true;
    }
    const i32 index = AvSeqPickIndex(m_model, sequence, action->value);
    if (index != SEQ_INDEX_UNDEFINED)
        SetAnimation(isLoop ? ANIM_EMOTE_LOOP : ANIM_EMOTE, {sequence, index}, NATURAL);
    else
        Play(FindMoveOrIdle());
}

void CAvChar::PlayProfessionEmote(AvAction * action) {
    constexpr u32 USUAL = 0x3730E013, NOBODY = 0x3730E023, LIGHT = 352171, GREAT_LIGHT = 352174;
    static constexpr u32 WOMEN[] = {NOBODY,     USUAL,      USUAL,      0x4EF90442, 0x352AB742, 0x4FA342D5,
                                    0x51A96BB6, 0x3730E015, 0x3730E015, 0xD18C4B39, 0xD559E6F2};
    static constexpr u32 MEN[] = {NOBODY, NOBODY,     USUAL,      0x51A96BA6, USUAL,     0x352AB742,
                                  USUAL,  0x352AB742, 0x3730E015, 0xD18C4B3A, 0xD559E6F2};
    const u32 profession = Class().profession < ArrayLength(MEN) ? Class().profession : 0;
    const u32 sequence = (m_isWoman ? WOMEN : MEN)[profession];
    const i32 index = AvSeqPickIndex(m_model, sequence, 0);
    if (index != SEQ_INDEX_UNDEFINED) SetAnimation(ANIM_EMOTE, {sequence, index}, NATURAL);
    if (action->value) LinkGhost(action->value == 1 ? LIGHT : GREAT_LIGHT, m_agent);
}

// --- Knocked down -------------------------------------------------------------------------------------

void CAvChar::Fall(f32 seconds) {
    const u32 priority = AvAnimationGet(ANIM_FALL).priority;
    if (Priority() > priority || !(seconds > 0)) return;
    // Who looks through his own eyes does not see himself lie there.
    if (m_isFocus && !FadeAlpha()) FrameBroadcast(CameraShakeAtAgent{16, 0.5f, m_agent});
    const AvSequence fall = Resolve(ANIM_FALL), up = Resolve(ANIM_GET_UP);
    if (fall.index == SEQ_INDEX_UNDEFINED || up.index == SEQ_INDEX_UNDEFINED)
        return SetAnimation(ANIM_GET_UP, up, seconds);
    f32 falls = AvSeqGetDuration(m_model, fall.index), rises = AvSeqGetDuration(m_model, up.index);
    const f32 scale = std::min(seconds / (falls + rises), 1.0f);
    falls *= scale;
    rises *= scale;
    if (m_animation == ANIM_FALL || m_animation == ANIM_LIE)
        CancelFirstTrigger(AV_TRIGGER_KNOCK_DOWN_END);
    else
        SetAnimation(ANIM_FALL, fall, falls);
    AddTrigger(AV_TRIGGER_KNOCK_DOWN_END, seconds - rises)->seconds = rises;
}

void CAvChar::OnFallEnd(f32 seconds) {
    if (!(m_animFlags & ANIM_FALLS) || Priority() > AvAnimationGet(ANIM_FALL).priority) return;
    const AvSequence up = Resolve(ANIM_GET_UP);
    if (up.index != SEQ_INDEX_UNDEFINED)
        SetAnimation(ANIM_GET_UP, up, seconds);
    else
        Play(FindIdle());
}
