// The queues of actions and effects, and the triggers that release them.
#include "base/rtl/log.h"
#include "engine/agent/agrecord.h"
#include "engine/frame/frame.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/const/consteffect.h"
#include "qv/mission/mscli.h"
#include <algorithm>
#include <cmath>

constexpr f32 NO_DELAY = 0;

// Actions of all characters, in the order in which the server reported them.
static TList<AvAction, &AvAction::sequenceLink> s_globalQueue;

// The action to which newly reported effects belong.
static struct {
    u32 agent = 0;
    u32 code = 0;
} s_effectCause;

static f32 s_skillDuration = std::numeric_limits<f32>::infinity();

void AvCharSetSkillDuration(f32 seconds) { s_skillDuration = seconds; }
f32 AvCharTakeSkillDuration() { return std::exchange(s_skillDuration, std::numeric_limits<f32>::infinity()); }

struct ActionRow {
    AvTriggerType trigger = AV_CHAR_TRIGGERS;  // starts the action; AV_CHAR_TRIGGERS: it starts in its turn
    enum : u8 {
        CLEARS_EFFECT_CAUSE,  // later effects belong to no action
        SETS_EFFECT_CAUSE,    // later effects belong to this action
        KEEPS_EFFECT_CAUSE,   // later effects still belong to the previous action
    } effects = CLEARS_EFFECT_CAUSE;
};
static const ActionRow & GetActionRow(u32 code) {
    constexpr AvTriggerType NO_TRIGGER = AV_CHAR_TRIGGERS;
    static constexpr auto ROWS = [] {
        struct {
            ActionRow rows[AV_ACTIONS];
        } table = {};
        table.rows[AV_ACTION_IMPACT] = {AV_TRIGGER_IMPACT_REACTION, ActionRow::SETS_EFFECT_CAUSE};
        table.rows[AV_ACTION_SKILL_IMPACT] = {AV_TRIGGER_IMPACT_REACTION, ActionRow::SETS_EFFECT_CAUSE};
        table.rows[AV_ACTION_REACTION] = {AV_TRIGGER_REACTION, ActionRow::SETS_EFFECT_CAUSE};
        table.rows[AV_ACTION_SKILL_REACTION] = {AV_TRIGGER_REACTION, ActionRow::SETS_EFFECT_CAUSE};
        table.rows[AV_ACTION_PROJECTILE] = {AV_TRIGGER_IMPACT, ActionRow::SETS_EFFECT_CAUSE};
        table.rows[AV_ACTION_SKILL_HIT] = {AV_TRIGGER_IMPACT, ActionRow::SETS_EFFECT_CAUSE};
        table.rows[AV_ACTION_PROJECTILE_HIT] = {NO_TRIGGER, ActionRow::SETS_EFFECT_CAUSE};
        for (const AvActionCode code :
             {AV_ACTION_STOP, AV_ACTION_STOP_FLASH, AV_ACTION_SKILL_END, AV_ACTION_SKILL_DURATION})
            table.rows[code] = {NO_TRIGGER, ActionRow::KEEPS_EFFECT_CAUSE};
        return table;
    }();
    return ROWS.rows[VERIFY(code < AV_ACTIONS) ? code : 0];
}

// --- Queueing -----------------------------------------------------------------------------------------

void AvCharSetEffectCause(u32 agent, u32 code) {
    const auto effects = GetActionRow(code).effects;
    if (effects == ActionRow::SETS_EFFECT_CAUSE)
        s_effectCause = {agent, code};
    else if (effects == ActionRow::CLEARS_EFFECT_CAUSE)
        s_effectCause = {};
}

AvAction * CAvChar::PushAction(AvActionCode code) {
    AvAction * action = AvActionAlloc(code, m_agent);
    m_actions.LinkTail(action);
    s_globalQueue.LinkTail(action);
    AvCharSetEffectCause(m_agent, code);
    return action;
}

AvEffect * CAvChar::PushEffect(AvEffectCode code) {
    AvEffect * effect = AvEffectAlloc(code, m_agent);
    m_effects.LinkTail(effect);
    const CAvChar * const cause =
        s_effectCause.agent ? ManagerFind<CAvChar>(s_effectCause.agent) : AvCharNullView();
    constexpr u32 MAX_SEARCHED_ACTIONS = 1000;  // a longer queue is stuck anyway
    AvAction * action = cause ? cause->m_actions.Tail() : nullptr;
    for (u32 i = 0; action && i < MAX_SEARCHED_ACTIONS; ++i, action = cause->m_actions.Prev(action)) {
        if (action->code != s_effectCause.code) continue;
        effect->action = action;
        action->effects.LinkTail(effect);
        break;
    }
    return effect;
}

static void RunCallbacks() {
    while (AvAction * action = s_globalQueue.Head()) {
        if (action->code != AV_ACTION_CALLBACK) return;
        const auto callback = action->callback;
        AvActionFree(action);
        callback();
    }
}

void AvCharPushCallback(void (*callback)()) {
    if (s_globalQueue.IsEmpty()) return callback();
    AvAction * action = AvActionAlloc(AV_ACTION_CALLBACK, NO_AGENT);
    action->callback = callback;
    s_globalQueue.LinkTail(action);
}

void AvCharClearActionQueue() {
    while (AvAction * action = s_globalQueue.Head()) AvActionFree(action);
    s_effectCause = {};
    AvCharTakeSkillDuration();  // discards it
}

void CAvChar::RemoveAction(AvAction * action) {
    AvActionFree(action);
    RunCallbacks();
}

void CAvChar::SidelineAction(AvAction * action, GlobalQueueChange change) {
    action->queueLink.Unlink();
    m_sidelinedActions.LinkTail(action);
    if (change == STAY_IN_GLOBAL_QUEUE) return;
    action->sequenceLink.Unlink();
    RunCallbacks();
}

void AvCharUpdateAll(f32 seconds) {
    constexpr f64 STUCK_SECONDS = 5, START_UP_SECONDS = 30;
    AvCharDataUpdate(seconds);
    AvCharBarUpdate(seconds);
    if (CAvChar * nullView = AvCharNullView())
        nullView->PlayDueEffects();  // effects of projectiles whose shooter has died
    const AvAction * head = s_globalQueue.Head();
    if (!head || AvTriggerClock() < START_UP_SECONDS || AvTriggerClock() - head->time < STUCK_SECONDS) return;
    LogMsg(LOG_ERROR, "Sequence queue congestion");
    if (CAvChar * nullView = AvCharNullView()) nullView->OnRemove();  // performs all that is waiting
    TArray<u32> agents;
    ManagerEnumChars(&agents);
    for (const u32 agent : agents)
        if (CAvChar * view = ManagerFind<CAvChar>(agent)) view->OnRemove();
}

// --- Triggers -----------------------------------------------------------------------------------------

AvTrigger * CAvChar::AddTrigger(AvTriggerType type, f32 delay) {
    AvTrigger * trigger = m_agent ? AvTriggerCreate(type, delay, m_agent)
                                  : AvTriggerCreateCallback(type, delay, [](AvTrigger * each) {
                                        if (CAvChar * nullView = AvCharNullView()) nullView->OnAction(each);
                                    });
    m_triggers.LinkTail(trigger);
    return trigger;
}
AvTrigger * CAvChar::FindTrigger(AvTriggerType type) const {
    for (AvTrigger * trigger : m_triggers)
        if (trigger->type == type) return trigger;
    return nullptr;
}
AvTrigger * CAvChar::GetOrAddTrigger(AvTriggerType type) {
    AvTrigger * trigger = FindTrigger(type);
    return trigger ? trigger : AddTrigger(type, NO_DELAY);
}
void CAvChar::CancelTriggers(AvTriggerType type) {
    for (AvTrigger * trigger : m_triggers)
        if (trigger->type == type && trigger->actions.IsEmpty()) AvTriggerCancel(trigger);
}
void CAvChar::CancelFirstTrigger(AvTriggerType type) {
    for (AvTrigger * trigger : m_triggers)
        if (trigger->type == type && trigger->actions.IsEmpty()) return AvTriggerCancel(trigger);
}

void CAvChar::OnAction(AvTrigger * trigger) {
    trigger->ownerLink.Unlink();
    switch (trigger->type) {
    case AV_TRIGGER_LEAVE_COMBAT: return LeaveCombat(TIMED_OUT);
    case AV_TRIGGER_ARROW: return AttachLinked(AV_LINK_ARROW, NO_KEY, AV_FILE_ARROW_IN_HAND);
    case AV_TRIGGER_ANIMATION_END: m_lastLoopEnd = trigger->time; return OnAnimationEnd(trigger->param);
    case AV_TRIGGER_ATTACK:
    case AV_TRIGGER_CAST: return PlayStoredSequence(*trigger);
    case AV_TRIGGER_IMPACT: return OnImpact(trigger);
    case AV_TRIGGER_REACTION: return OnReaction(trigger);
    case AV_TRIGGER_IMPACT_REACTION: return OnImpactReaction(trigger);
    case AV_TRIGGER_FIDGET: return OnFidget();
    case AV_TRIGGER_FOOTSTEP: return Footstep(trigger->param);
    case AV_TRIGGER_FLASH_END: m_isFlashing = false; return ModelEffectRemove(m_model, MODEL_EFFECT_HIT);
    case AV_TRIGGER_LANDING:
        while (AvAction * action = trigger->actions.Head()) {
            PlayActionEffects(action);
            RemoveAction(action);
        }
        return;
    case AV_TRIGGER_PICK_UP: return AvItemPickup(m_agent);
    case AV_TRIGGER_KNOCK_DOWN_END: return OnKnockDownEnd(trigger->seconds);
    case AV_TRIGGER_UNLINK: return RemoveFadedLinks(static_cast<AvLinkKind>(trigger->param), trigger->key);
    default: VERIFY(!"No trigger of characters");
    }
}

void CAvChar::OnImpact(AvTrigger * trigger) {
    m_animFlags &= ~ANIM_BLOCKS_QUEUE;
    const bool hasActions = !trigger->actions.IsEmpty();
    while (AvAction * action = trigger->actions.Head()) {
        if (action->code == AV_ACTION_IMPACT) DetachLinked(AV_LINK_ARROW);
        if (action->code == AV_ACTION_PROJECTILE) LaunchProjectile(*action);
        if (action->code == AV_ACTION_SKILL_IMPACT || action->code == AV_ACTION_SKILL_HIT)
            FrameBroadcast(SkillExecuted{m_agent, m_skillId});
        PlayActionEffects(action);
        RemoveAction(action);
    }
    if (hasActions && !FindTrigger(AV_TRIGGER_REACTION)) m_skillId = m_projectileStreak = 0;
}

void CAvChar::OnReaction(AvTrigger * trigger) {
    if (trigger->param) HitReaction(trigger->param, AV_HIT_NO_FLINCH);
    // The previous attack can recover while the next one has not landed yet. So the state is reset only if actions
    // waited for it.
    if (!trigger->actions.IsEmpty()) {
        m_animFlags &= ~ANIM_BLOCKS_QUEUE;
        m_skillId = m_projectileStreak = 0;
    }
    while (AvAction * action = trigger->actions.Head()) {
        PlayActionEffects(action);
        RemoveAction(action);
    }
}

// The victim reacts shortly before the impact.
void CAvChar::OnImpactReaction(AvTrigger * trigger) {
    if (trigger->actions.IsEmpty()) return;
    AvEffect * damage = nullptr;
    bool isFalling = false;
    for (AvAction * action : trigger->actions)
        for (AvEffect * effect : action->effects) {
            if (effect->code == AV_EFFECT_DAMAGE) damage = effect;
            isFalling |= effect->code == AV_EFFECT_KNOCK_DOWN ||
                         (effect->code == AV_EFFECT_STATUS && effect->value & CHAR_STATUS_DEAD);
        }
    if (damage && IsPosed()) {
        if (isFalling) damage->flags |= AV_HIT_NO_FLINCH;
        HitReaction(damage->agent, damage->flags);
        damage->flags |= AV_HIT_REACTION_SHOWN;
        if (AvTrigger * reaction = FindTrigger(AV_TRIGGER_REACTION)) reaction->param = damage->agent;
    }
    AvTrigger * const impact = GetOrAddTrigger(AV_TRIGGER_IMPACT);
    while (AvAction * action = trigger->actions.PopHead()) impact->actions.LinkTail(action);
}

// --- Actions ------------------------------------------------------------------------------------------

void CAvChar::AttachToTrigger(AvAction * action) {
    GetOrAddTrigger(GetActionRow(action->code).trigger)->actions.LinkTail(action);
    EnterCombat();
    SidelineAction(action, STAY_IN_GLOBAL_QUEUE);
    m_animFlags |= ANIM_BLOCKS_QUEUE;
}

void CAvChar::StopAttack(AvAction * action, StopCause cause) {
    DetachLinked(AV_LINK_ARROW);
    AvCharTakeSkillDuration();  // discards it
    for (const AvTriggerType type : {AV_TRIGGER_ATTACK, AV_TRIGGER_ARROW, AV_TRIGGER_IMPACT_REACTION,
                                     AV_TRIGGER_IMPACT, AV_TRIGGER_REACTION})
        CancelFirstTrigger(type);
    const bool isAttacking =
        m_animation == ANIM_WIND_UP || (m_animation >= ANIM_ATTACK && m_animation <= ANIM_ATTACK_AGAIN);
    if (cause == INTERRUPTED ? m_animation == ANIM_ATTACK_SKILL : isAttacking)
        PlayAnimation(GetMoveOrIdleAnimation());
    if (cause == INTERRUPTED) {
        AttachGhost(AV_FILE_INTERRUPT, m_agent);
        FrameBroadcast(SkillInterrupted{m_agent, m_skillId});
    }
    m_skillId = m_projectileStreak = 0;
    RemoveAction(action);
}

void CAvChar::EndSkill() {
    AvCharTakeSkillDuration();  // discards it
    CancelFirstTrigger(AV_TRIGGER_CAST);
    CancelFirstTrigger(AV_TRIGGER_IMPACT);
    if (m_animFlags & ANIM_IS_CASTING) PlayAnimation(GetMoveOrIdleAnimation());
    AttachGhost(AV_FILE_INTERRUPT, m_agent);
    AvSoundPlaySkillEnd(m_position, m_isFocus);
    FrameBroadcast(SkillInterrupted{m_agent, m_skillId});
    m_skillId = m_projectileStreak = 0;
}

void CAvChar::PlayRankEmote(AvAction * action) {
    static constexpr u32 FIVE_RANK_FILES[] = {143808, 143811, 151825, 157995, 345363};
    static constexpr u32 TWELVE_RANK_FILES[] = {344776, 344787, 344798, 344801, 344804, 344807,
                                                344810, 344813, 344816, 344819, 344822, 344825};
    const i32 index = AvSeqPickIndex(m_model, action->id);
    if (index != SEQ_INDEX_UNDEFINED) SetAnimation(ANIM_EMOTE, {action->id, index}, UNSCALED);
    constexpr u32 RANKS_PER_FILE = 3, LAST_FILE = 4, MAX_RANK = 12;
    const u32 rank = action->value;
    if (action->code == AV_ACTION_EMOTE_MODEL)
        AttachGhost(FIVE_RANK_FILES[rank < RANKS_PER_FILE
                                        ? 0
                                        : std::min((rank - RANKS_PER_FILE) / RANKS_PER_FILE, LAST_FILE)],
                    m_agent);
    else if (rank)
        AttachGhost(TWELVE_RANK_FILES[std::min(rank, MAX_RANK) - 1], m_agent);
}

void CAvChar::Dispatch(AvAction * action) {
    switch (action->code) {
    case AV_ACTION_STOP: return StopAttack(action, STOPPED);
    case AV_ACTION_STOP_FLASH: return StopAttack(action, INTERRUPTED);
    case AV_ACTION_ATTACK: Attack(action); break;
    case AV_ACTION_SKILL_ATTACK: SkillAttack(action); break;
    case AV_ACTION_SKILL_ACTIVATE: SkillActivate(action); break;
    case AV_ACTION_SKILL_END: EndSkill(); break;
    case AV_ACTION_SKILL_DURATION: AvCharSetSkillDuration(action->seconds); break;
    case AV_ACTION_EMOTE: PlayEmote(action); break;
    case AV_ACTION_EMOTE_PROFESSION: PlayProfessionEmote(action); break;
    case AV_ACTION_EMOTE_MODEL:
    case AV_ACTION_EMOTE_MODEL_2: PlayRankEmote(action); break;
    case AV_ACTION_EQUIP: Equip(action->value, action->id); break;
    case AV_ACTION_UNEQUIP: Unequip(action->value); break;
    case AV_ACTION_BIND: CpsBindAgent(m_composite, m_agent); break;
    case AV_ACTION_PICK_UP: {
        if (AnimationPriority() < AvAnimationGet(ANIM_PICK_UP).priority) PlayAnimation(ANIM_PICK_UP);
        const f32 grasp = AvSeqGetEventTime(m_model, m_sequence.index, AV_EVENT_EXECUTE);
        AddTrigger(AV_TRIGGER_PICK_UP, std::isfinite(grasp) ? grasp / m_playRate : 0);
        break;
    }
    case AV_ACTION_PROJECTILE_HIT: {
        const u32 projectileId = action->id;
        SidelineAction(action, LEAVE_GLOBAL_QUEUE);
        for (AvTrigger * trigger : m_triggers)
            if (trigger->type == AV_TRIGGER_LANDING && trigger->param == projectileId)
                return trigger->actions.LinkTail(action);
        AvTrigger * trigger = AddTrigger(AV_TRIGGER_LANDING, NO_DELAY);
        trigger->param = projectileId;
        return trigger->actions.LinkTail(action);
    }
    default:
        if (GetActionRow(action->code).trigger != AV_CHAR_TRIGGERS) return AttachToTrigger(action);
        VERIFY(!"No action of characters");
    }
    RemoveAction(action);
}

void CAvChar::ProcessActions() {
    constexpr u32 MAX_ACTIONS = 500;
    for (u32 i = 0; i < MAX_ACTIONS; ++i) {
        AvAction * head = m_actions.Head();
        if (!head) return;
        Dispatch(head);
        if (!(m_animFlags & ANIM_BLOCKS_QUEUE)) continue;
        // The following actions belong to the same impact
        while ((head = m_actions.Head()) && GetActionRow(head->code).trigger != AV_CHAR_TRIGGERS)
            AttachToTrigger(head);
        return;
    }
}

// Projectiles in flight land even while the queue is blocked.
void CAvChar::LandProjectile() {
    const auto containsLaunch = [](const auto & queue, u32 projectileId) {
        for (const AvAction * action : queue)
            if (action->code == AV_ACTION_PROJECTILE && action->id == projectileId) return true;
        return false;
    };
    for (AvAction * action : m_actions)
        if (action->code == AV_ACTION_PROJECTILE_HIT && !containsLaunch(m_actions, action->id) &&
            !containsLaunch(m_sidelinedActions, action->id))
            return Dispatch(action);
}

void CAvChar::RunActionQueue() {
    constexpr f64 BLOCK_TIMEOUT = 6, LATE_SECONDS = 2, CAUGHT_UP_SECONDS = 0.05;
    if (m_isDeathPending) return Die();
    const AvAction * head = m_actions.Head();
    if (!head) return;
    const f64 now = AvTriggerClock();
    if (m_animFlags & ANIM_BLOCKS_QUEUE) {
        if (now - head->time <= BLOCK_TIMEOUT) return LandProjectile();
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "ActionChar queue congestion");
        m_animFlags &= ~ANIM_BLOCKS_QUEUE;
    }
    if (now - head->time < LATE_SECONDS) return ProcessActions();
    // Too late for animations: catches up by performing everything immediately
    for (u32 i = 0; i < 100 && (head = m_actions.Head()) && now - head->time >= CAUGHT_UP_SECONDS; ++i) {
        const u64 firstNewSerial = AvTriggerNextSerial();
        while (AvTrigger * trigger = m_triggers.Head()) {
            if (trigger->serial >= firstNewSerial) break;
            AvTriggerFire(trigger);
        }
        ProcessActions();
    }
}

// Fires all pending triggers, except fidgets and footsteps, which it cancels.
void CAvChar::FirePendingTriggers() {
    const u64 firstNewSerial = AvTriggerNextSerial();
    while (AvTrigger * trigger = m_triggers.Head()) {
        if (trigger->serial >= firstNewSerial) return;
        if (trigger->type == AV_TRIGGER_FIDGET || trigger->type == AV_TRIGGER_FOOTSTEP)
            AvTriggerCancel(trigger);
        else
            AvTriggerFire(trigger);
    }
}

void CAvChar::Flush() {
    constexpr u32 MAX_ROUNDS = 100;
    if (!(m_animFlags & ANIM_BLOCKS_QUEUE)) ProcessActions();
    for (u32 i = 0; i < MAX_ROUNDS && (!m_triggers.IsEmpty() || !m_actions.IsEmpty()); ++i) {
        FirePendingTriggers();
        ProcessActions();
    }
    while (AvAction * action = m_sidelinedActions.Head()) RemoveAction(action);
    while (AvAction * action = m_actions.Head()) RemoveAction(action);
    while (AvTrigger * trigger = m_triggers.Head()) AvTriggerCancel(trigger);
}

void CAvChar::PlayProjectileHit(u32 projectileId) {
    for (AvAction * action : m_actions) {
        if (action->code != AV_ACTION_PROJECTILE_HIT || action->id != projectileId) continue;
        PlayActionEffects(action);
        return RemoveAction(action);
    }
}

// --- Effects ------------------------------------------------------------------------------------------

// A victim that dies or is knocked down does not flinch.
bool CAvChar::SuppressFlinchIfFalling(AvEffect * lastEffect) {
    AvEffect * damage = nullptr;
    bool isFalling = false;
    for (AvEffect * effect : m_effects) {
        if (effect->code == AV_EFFECT_DAMAGE) damage = effect;
        isFalling |= effect->code == AV_EFFECT_KNOCK_DOWN ||
                     (effect->code == AV_EFFECT_STATUS && effect->value & CHAR_STATUS_DEAD);
        if (effect == lastEffect) break;
    }
    if (damage && isFalling) damage->flags |= AV_HIT_NO_FLINCH;
    return isFalling;
}

// Plays all earlier effects first, in order. Damage by other attacks keeps waiting for them, unless the character dies
// or is knocked down.
void CAvChar::PlayEffectsUntil(AvEffect * lastEffect) {
    if (!m_agent) return PlayEffect(lastEffect);  // effects of the null view are independent
    const bool isFalling = SuppressFlinchIfFalling(lastEffect);
    const AvAction * const cause = lastEffect->action;
    const auto findNextEffect = [&]() -> AvEffect * {
        for (AvEffect * effect : m_effects)
            if (isFalling || effect->code != AV_EFFECT_DAMAGE || !effect->action || effect->action == cause)
                return effect;
        return nullptr;
    };
    bool hasMore = true;
    while (AvEffect * const effect = hasMore ? findNextEffect() : nullptr) {
        hasMore = effect != lastEffect;
        PlayEffect(effect);
    }
    PlayDueEffects();
}

void CAvChar::PlayActionEffects(AvAction * action) {
    while (AvEffect * effect = action->effects.Head()) {
        CAvChar * const view = effect->agent ? ManagerFind<CAvChar>(effect->agent) : AvCharNullView();
        if (view)
            view->PlayEffectsUntil(effect);
        else
            AvEffectFree(effect);
    }
}

void CAvChar::PlayDueEffects() {
    if (!m_agent) {
        for (AvEffect * effect : m_effects)
            if (!effect->action) PlayEffect(effect);
        return;
    }
    while (AvEffect * effect = m_effects.Head()) {
        if (effect->action) return;
        PlayEffect(effect);
    }
    const AvCharData * const data = AvCharDataFind(m_agent);
    for (u32 i = 0; data && i < AV_STATS; ++i)
        m_shownData.stats[i].shownValue = data->stats[i].DisplayedValue();
}

u32 AvCharEffectFile(u32 effect) {
    if (effect >= CONST_EFFECTS) return 0;
    const ConstEffect & row = ConstEffectGet(effect);
    return MissionCliIsRegionVariant() && row.fileVariant ? row.fileVariant : row.file;
}

void CAvChar::ShowNumberAsSpeech(TextId text, u32 number, u32 color) {
    constexpr u32 SPEECH = 2, SPEECH_STYLE = 8;
    ShowSpeech(SPEECH, TextEncode(text, {{TEXT_NUM1, number}}), color, SPEECH_STYLE, 0);
}

void CAvChar::PlayLevelUp(u32 level) {
    m_shownData.level = level;
    AvGhostRequest * request = RequestGhost(AV_FILE_LEVEL_UP);
    request->ghostFlags = AV_GHOST_CENTERED;
    QueueGhost(request);
    FrameBroadcast(AgentLevelChanged{m_agent, level});
}

void CAvChar::ChangeAllegiance(CharAllegiance allegiance) {
    m_allegiance = allegiance;
    AvSelectRefresh(m_agent);
    ManagerRefreshMasks(this);
    RecolorBar();
}

void CAvChar::PlayMapGhost(const AvEffect & effect) {
    AvGhostRequest * request = RequestGhost(AvCharEffectFile(effect.id));
    request->isPlaced = true;
    request->position = AvMapPoint(effect.point);
    request->teamColor = effect.value;
    QueueGhost(request);
}

void CAvChar::PlayEffect(AvEffect * effect) {
    static constexpr u32 KIND_COLORS[] = {0xFF0000FF, 0xFFFF0000, 0xFFFADC46, 0xFF7D6E96, 0xFFFFFFFF};
    constexpr TextId TEXT_NUMBER{1149}, TEXT_KIND_NUMBER{1150};
    AvStatBlock & stat = m_shownData.stats[effect->id < AV_STATS ? effect->id : 0];
    effect->queueLink.Unlink();
    switch (effect->code) {
    case AV_EFFECT_AURA:
        if (!effect->value)
            DetachLinked(AV_LINK_AURA, effect->id);
        else if (VERIFY(effect->id < CONST_AURAS))
            AttachLinked(AV_LINK_AURA, effect->id, ConstAuraGet(effect->id).file, Radius() / 14);
        break;
    case AV_EFFECT_PULSE:
        FrameBroadcast(CameraShakeAtAgent{.magnitude = 16, .seconds = 0.25f, .agent = m_agent});
        break;
    case AV_EFFECT_DAMAGE: PlayDamage(*effect); break;
    case AV_EFFECT_COMBO:
        m_pendingCombo = nullptr;
        m_combo = effect->value;
        FrameBroadcast(AgentComboChanged{m_agent, m_combo});
        break;
    case AV_EFFECT_NUMBER: ShowNumberAsSpeech(TEXT_NUMBER, effect->value, 0xFF00FF00); break;
    case AV_EFFECT_KIND_NUMBER:
        ShowNumberAsSpeech(TEXT_KIND_NUMBER, effect->value,
                           KIND_COLORS[std::min<u32>(effect->id, ArrayLength(KIND_COLORS) - 1)]);
        break;
    case AV_EFFECT_LEVEL: PlayLevelUp(effect->value); break;
    case AV_EFFECT_DEFENCE: PlayDefence(*effect); break;
    case AV_EFFECT_ALLEGIANCE: ChangeAllegiance(static_cast<CharAllegiance>(effect->value)); break;
    case AV_EFFECT_GHOST: AttachGhost(AvCharEffectFile(effect->id), effect->source); break;
    case AV_EFFECT_MAP_GHOST: PlayMapGhost(*effect); break;
    case AV_EFFECT_STAT_CHANGE: PlayStatChange(*effect); break;
    case AV_EFFECT_STAT_VALUE:
        stat.serverValue = effect->amount;
        stat.serverRate = effect->appliedAmount;
        break;
    case AV_EFFECT_SECOND_VALUE: ShowNumber(static_cast<i32>(effect->value), m_agent, PLAIN_NUMBER); break;
    case AV_EFFECT_STAT_MAX:
        if (m_shownData.IsDead())
            stat.max = effect->value;
        else
            stat.SetMax(effect->value);
        if (AvGetMapKind() == AV_MAP_OUTPOST) stat.shownValue = 1;
        break;
    case AV_EFFECT_SHOWN_RATE: stat.shownRate = effect->amount; break;
    case AV_EFFECT_ENERGY_CHANGE: m_shownData.stats[AV_STAT_ENERGY].ChangeShownValue(effect->amount); break;
    case AV_EFFECT_STATUS: PlayStatus(effect->value); break;
    case AV_EFFECT_KNOCK_DOWN: KnockDown(effect->amount); break;
    default: VERIFY(!"No effect of characters");
    }
    AvEffectFree(effect);
}

// --- Immediate changes --------------------------------------------------------------------------------

void CAvChar::SetLevel(u32 value) { m_shownData.level = value; }
void CAvChar::SetProfessions(u32 primary, u32 secondary) {
    m_shownData.primary = primary;
    m_shownData.secondary = secondary;
}
void CAvChar::SetCombo(u32 value) {
    if (AvEffect * previous = std::exchange(m_pendingCombo, nullptr)) AvEffectFree(previous);
    if (value) {
        m_pendingCombo = PushEffect(AV_EFFECT_COMBO);
        m_pendingCombo->value = value;
        return;
    }
    m_combo = 0;
    FrameBroadcast(AgentComboChanged{m_agent, 0});
}
void CAvChar::SetDeadNow(bool isDead) {
    m_isDead = isDead;
    SetGroundAlign(isDead);
}
