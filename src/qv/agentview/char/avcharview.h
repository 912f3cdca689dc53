// avcharview.h - the view of a character.
//
// The server reports actions (an attack, a skill, an emote) and their effects (damage, a new status), and the view
// times both. Each action waits in the character's queue until the previous attack has landed. Each effect waits for
// the action that caused it, possibly one of another character. Triggers mark the moments in between. The files are
//
//     avcharview.cpp    creation, names, filters, frames
//     avcharqueue.cpp   queues of actions and effects, triggers
//     avcharplay.cpp    choice and playback of animations
//     avcharlook.cpp    body, equipment, colours, transformations
//     avcharfight.cpp   attacks, skills, damage, death
//     avcharlink.cpp    attached models, effects, voice, footsteps
//
// avchardata.h has the state that outlives the view.
#pragma once
#include "base/rtl/owner.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avview.h"
#include "qv/agentview/char/avanimation.h"
#include "qv/agentview/char/avcharbar.h"
#include "qv/agentview/char/avchardata.h"
#include "qv/agentview/fx/avghost.h"
#include "qv/agentview/fx/avshadow.h"
#include "qv/agentview/fx/avsound.h"
#include "qv/composite/cps.h"

enum AvActionCode : u32 {
    AV_ACTION_IMPACT,
    AV_ACTION_REACTION,
    AV_ACTION_STOP,
    AV_ACTION_ATTACK,
    AV_ACTION_EMOTE,
    AV_ACTION_EMOTE_PROFESSION,
    AV_ACTION_EMOTE_MODEL,
    AV_ACTION_EMOTE_MODEL_2,
    AV_ACTION_EQUIP,
    AV_ACTION_UNEQUIP,
    AV_ACTION_PROJECTILE,
    AV_ACTION_PROJECTILE_HIT,
    AV_ACTION_PICK_UP,
    AV_ACTION_BIND,
    AV_ACTION_CALLBACK,  // only in the queue of all characters
    AV_ACTION_SKILL_IMPACT,
    AV_ACTION_SKILL_REACTION,
    AV_ACTION_STOP_FLASH,
    AV_ACTION_SKILL_ATTACK,
    AV_ACTION_SKILL_HIT,
    AV_ACTION_SKILL_END,
    AV_ACTION_SKILL_DURATION,
    AV_ACTION_SKILL_ACTIVATE,
    AV_ACTIONS,
};

enum AvEffectCode : u32 {
    AV_EFFECT_AURA,
    AV_EFFECT_PULSE,
    AV_EFFECT_DAMAGE,
    AV_EFFECT_COMBO,
    AV_EFFECT_NUMBER,
    AV_EFFECT_KIND_NUMBER,
    AV_EFFECT_LEVEL,
    AV_EFFECT_DEFENCE,
    AV_EFFECT_ALLEGIANCE,
    AV_EFFECT_GHOST,
    AV_EFFECT_MAP_GHOST,
    AV_EFFECT_STAT_CHANGE,
    AV_EFFECT_STAT_VALUE,
    AV_EFFECT_SECOND_VALUE,
    AV_EFFECT_STAT_MAX,
    AV_EFFECT_SHOWN_RATE,
    AV_EFFECT_ENERGY_CHANGE,
    AV_EFFECT_STATUS,
    AV_EFFECT_KNOCK_DOWN,
    AV_EFFECTS,
};

// Flags of a damage effect beside AvHit, set when the attack lands
constexpr u32 AV_HIT_NO_FLINCH = 0x10000;       // the target dies or is knocked down
constexpr u32 AV_HIT_REACTION_SHOWN = 0x20000;  // the attack has already shown the target's reaction
constexpr u32 AV_HIT_BY_SKILL = 0x40000;        // plays no hit sound
constexpr u32 AV_HIT_BY_PROJECTILE = 0x80000;

enum AvLinkKind : u32 {  // models attached to the body
    AV_LINK_ARROW,
    AV_LINK_AURA,
    AV_LINK_TEAM_OBJECT,
    AV_LINK_MARKER,
    AV_LINK_PROP = 5,
    AV_LINK_STATUS,
    AV_LINK_PAIR,  // one per hand. This and the following are carried objects and enchanted weapons
    AV_LINK_LEFT,
    AV_LINK_RIGHT,
    AV_LINK_SHIELD,
};

// Objects that a character carries instead of its hand items, from its status
constexpr u32 AvCharCarriedMainHandObject(u32 status) { return status >> 16 & 0xFF; }
constexpr u32 AvCharCarriedOffHandObject(u32 status) { return status >> 24 & 0x7F; }

class CAvChar;

struct AvGhostRequest {  // a visual effect; waits for its file if necessary
    CAvChar * owner;
    u32 file;
    u32 sequence = 0;
    f32 seconds = 0;  // 0: length of the sequence
    u32 teamColor = 0;
    u32 ghostFlags = 0;
    Coord3f position = {};
    u32 otherAgent = 0;     // another agent, which a beam reaches or the effect faces
    bool isLinked = false;  // attached to the owner's model, if the file names an attach point
    bool isScaled = false;  // scaled to the owner's size
    bool isFollowing = false;
    bool isPlaced = false;  // at the given position, not at the owner's
    TLink link = {};
};

class CAvChar final : public CAvView {
public:
    static constexpr AvType TYPE = AV_TYPE_CHAR;

    // Agent 0 makes the null view, which plays effects that belong to no visible agent.
    CAvChar(u32 agent, u32 charClass, CharAllegiance allegiance, PlayerId player);
    ~CAvChar() override;

    AvSelectInfo GetSelectInfo(bool isTarget) override;
    void GetLabels(AvLabel * first, AvLabel * second) override;
    void Update(f32 seconds) override;
    void OnRemove() override;
    bool Intersect(const AvRay & ray, f32 * distance) override;
    bool Animate(bool isCulled, f32 seconds, TArray<HGrModel> * renderables) override;
    bool Filter(AvMask mask, f32 * penalty) override;
    void OnAction(AvTrigger * trigger) override;

    PlayerId Player() const { return m_player; }
    CharAllegiance Allegiance() const { return m_allegiance; }
    u32 Combo() const { return m_combo; }
    const AvCharData & ShownData() const { return m_shownData; }
    const CharClass & GetClass() const;
    u32 Profession() const;
    u32 NameColor(AvNameTone tone = AV_NAME_NORMAL) const;
    f32 HealthShown() const { return m_shownData.stats[AV_STAT_HEALTH].DisplayedValue(); }
    bool IsControlled() const { return m_isControlled; }
    bool IsDead() const { return m_isDead; }
    bool IsPartyMember() const { return m_isPartyMember; }
    bool IsGlowing() const { return m_isGlowing; }
    void SetFocus(bool isOn) { m_isFocus = isOn; }
    void FadeTo(f32 opacity, u32 ms);
    void UpdatePartyMembership();

    // Queues (avcharqueue.cpp)
    AvAction * PushAction(AvActionCode code);
    AvEffect * PushEffect(AvEffectCode code);
    void PlayDueEffects();            // effects that wait for no action
    void PlayProjectileHit(u32 key);  // for the null view: plays the effects of the hit
    void SetLevel(u32 value);
    void SetProfessions(u32 primary, u32 secondary);
    void SetCombo(u32 value);
    void SetStatShown(AvStat stat, f32 value) { m_shownData.stats[stat].shownValue = value; }
    void SetDeadNow(bool isDead);  // changes the state immediately; the animation waits in the queue

    // Animations (avcharplay.cpp)
    i32 PlayScripted(u32 sequence, bool isHeld, u32 variant);
    void EndScripted();
    void StartLayer(u32 sequence, bool isOnce);
    void StopLayer(u32 sequence);
    void SetLayerWeight(u32 sequence, f32 weight);

    // Appearance (avcharlook.cpp)
    void RebuildAppearance();
    void Transform(u32 charClass);
    void Untransform();
    void ApplyColors();
    void SetColorsShown(bool isOn);
    void SetStance(u32 stance) { m_shownData.stance = stance; }
    void Glow(u32 glow);
    void CreateDoll(HModel * model, HComposite * composite);

    // Combat (avcharfight.cpp)
    void SetAttackInterval(f32 seconds, f32 modifier);

    // Attached models and sounds (avcharlink.cpp)
    void SetMarker(u32 marker);
    void ClearMarker();
    void SetMonitored(bool isOn);  // reports its animations to developers
    void PlayVoice(const char16_t * file, u32 soundFlags);
    void StartLipSync(HSound sound);
    void StopLipSync();

private:
    friend void AvCharCreateLoadedGhosts();
    static constexpr u32 NO_ITEM_TYPE = 46;            // type of an empty hand
    static constexpr u32 MAIN_HAND = 0, OFF_HAND = 1;  // indices of m_handItems and m_handItemTypes
    static constexpr f32 UNSCALED = std::numeric_limits<f32>::infinity();  // an animation at normal speed
    static constexpr u32 NO_KEY = 0;                                       // for kinds with only one model

    struct LinkedModel {
        AvLinkKind kind;
        u32 key;
        u32 file;
        f32 scale;
        bool isFading;
        HModel models[2];
        u32 attachKeys[2];  // attach points of the body
    };

    // avcharview.cpp
    const CodedChar * GetName() const;
    void UpdateWater();
    void AdvanceFadeTo(f32 seconds);
    void UpdateMovement();
    void UpdateBar();
    bool IsInView() const;
    bool AnimateBody(bool isCulled, f32 seconds, f32 rate, TArray<HGrModel> * renderables);
    void DrawBar(TArray<HGrModel> * renderables);
    void RecolorBar();

    // avcharqueue.cpp
    void LandProjectile();
    void RunActionQueue();
    void ProcessActions();
    void Dispatch(AvAction * action);
    void AttachToTrigger(AvAction * action);
    // The queue of all characters, see AvCharPushCallback
    enum GlobalQueueChange : bool {
        STAY_IN_GLOBAL_QUEUE,
        LEAVE_GLOBAL_QUEUE
    };
    void SidelineAction(AvAction * action, GlobalQueueChange change);
    void RemoveAction(AvAction * action);
    void PlayActionEffects(AvAction * action);
    void PlayEffectsUntil(AvEffect * lastEffect);
    void PlayEffect(AvEffect * effect);  // also frees the effect
    void ShowNumberAsSpeech(TextId text, u32 number, u32 color);
    void PlayLevelUp(u32 level);
    void ChangeAllegiance(CharAllegiance allegiance);
    void PlayMapGhost(const AvEffect & effect);
    bool
    SuppressFlinchIfFalling(AvEffect * lastEffect);  // true: the character dies or is knocked down by then
    void Flush();
    void FirePendingTriggers();
    AvTrigger * AddTrigger(AvTriggerType type, f32 delay);
    AvTrigger * FindTrigger(AvTriggerType type) const;
    AvTrigger * GetOrAddTrigger(AvTriggerType type);  // a new one fires in this frame
    void CancelTriggers(AvTriggerType type);          // except those with actions
    void CancelFirstTrigger(AvTriggerType type);
    void OnImpact(AvTrigger * trigger);
    void OnReaction(AvTrigger * trigger);
    void OnImpactReaction(AvTrigger * trigger);
    enum StopCause : bool {
        STOPPED,
        INTERRUPTED
    };
    void StopAttack(AvAction * action, StopCause cause);
    void EndSkill();
    void PlayRankEmote(AvAction * action);

    // avcharplay.cpp
    AvSequence FindSequence(u32 animation) { return AvAnimDataResolve(m_animData, m_animClass, animation); }
    u32 AnimationPriority() const { return AvAnimationGet(m_animation).priority; }
    u32 GetMoveAnimation() const;  // ANIM_NONE: not moving
    u32 GetIdleAnimation() const;
    u32 GetMoveOrIdleAnimation() const;
    void PlayAnimation(u32 animation);
    void PlayAnimationTimed(u32 animation, f32 seconds);
    // seconds: the duration, or UNSCALED.
    void SetAnimation(u32 animation, const AvSequence & sequence, f32 seconds);
    void PlaySequence(const AvSequence & sequence, f32 seconds);
    void PlayWeaponSequence(u32 flags) const;
    void ApplySequenceChange();
    void ReportAnimation() const;
    void OnAnimationEnd(u32 animation);
    void ScheduleFidget();
    void OnFidget();
    void ApplyPostures(u32 changed);
    void EnterStance();
    void PlayEmote(AvAction * action);
    void PlayProfessionEmote(AvAction * action);
    void KnockDown(f32 seconds);
    void OnKnockDownEnd(f32 seconds);

    // avcharlook.cpp
    void RebuildComposite();
    void SetBodyModel(HModel model, f32 scale);
    void UpdateModelEffects();
    void SetGlowColor(u32 argb);  // of the team, or the character's own
    void ShowTeamObject();        // on maps for matches and in capitals
    void SetEquipment(u32 mainItem, u32 offItem);
    void Equip(u32 slot, u32 item);
    void Unequip(u32 slot);
    void SetSlotItem(u32 slot, u32 item);
    void ClearHandItems();
    void RestoreHandItems();
    void ShowCarriedObjects();
    void ShowEnchantedWeapon();
    void RefreshHandItems();
    u32 GetMaterialFlags(u32 slot) const;
    u32 PickMaterialFlags() const;

    // avcharfight.cpp
    void EnterCombat();
    enum CombatEnd : bool {
        FORCED,
        TIMED_OUT
    };
    void LeaveCombat(CombatEnd cause);
    void Attack(AvAction * action);
    void SkillAttack(AvAction * action);
    void SkillActivate(AvAction * action);
    void TimeAttack(u32 animation, const AvSequence & sequence, f32 seconds, u32 streak, bool isSlow,
                    f32 * impactSeconds);
    void PlayStoredSequence(const AvTrigger & trigger);
    HandleOwner<HModel> OpenWeaponModel() const;  // null if unarmed
    void StartStreak(u32 streakClass, f32 seconds);
    void ShowCastEffects(u32 skill, f32 seconds);
    void WarmUpCombatShaders(TArray<HGrModel> * renderables);
    void LaunchProjectile(const AvAction & action);
    void PlayDamage(const AvEffect & effect);
    void ShowDamageNumber(u32 source, f32 change, f32 appliedChange, u32 skill, bool isGain = false);
    void HitReaction(u32 targetAgent, u32 flags, u32 damageKind = 0);
    void HitGhost(const CAvChar * other, u32 file);
    void FlashOnHit();
    void PlayStatChange(const AvEffect & effect);
    void PlayDefence(const AvEffect & effect);
    void PlayStatus(u32 status);
    void OnDeath();  // everything except the death animation
    void Die();      // plays the death animation, after it has finished all queued actions
    void Resurrect();

    // avcharlink.cpp
    u32 GetLinkAttachKey(AvLinkKind kind, u32 index, HModel model) const;
    void AttachLinked(AvLinkKind kind, u32 key, u32 file, f32 scale = 1);
    void UpdateAttachPoints();
    void UpdateMarkerOpacity();
    void RemoveLinked(u32 index);
    void DetachLinked(AvLinkKind kind, u32 key = NO_KEY);
    enum DetachMode : bool {
        FADE_OUT,
        IMMEDIATELY
    };
    enum AuraMode {
        DETACH_AURAS,
        KEEP_AURAS
    };
    void DetachAllLinked(DetachMode mode, AuraMode auraMode = DETACH_AURAS);
    void RemoveFadedLinks(AvLinkKind kind, u32 key);
    AvGhostRequest * RequestGhost(u32 file);
    void QueueGhost(AvGhostRequest * request);
    void AttachGhost(u32 file, u32 otherAgent);
    void CreateGhost(const AvGhostRequest & request);
    void UpdateSounds();
    void Footstep(u32 foot);
    void DestroyDancer();

    TList<AvAction, &AvAction::queueLink> m_actions;
    TList<AvAction, &AvAction::queueLink> m_sidelinedActions;  // wait for a trigger
    TList<AvEffect, &AvEffect::queueLink> m_effects;
    TList<AvTrigger, &AvTrigger::ownerLink> m_triggers;

    u32 m_charClass;
    PlayerId m_player;
    CharAllegiance m_allegiance;
    AvCharData m_shownData;  // copy of the record, as far as it has been shown
    u32 m_combo = 0;
    AvEffect * m_pendingCombo = nullptr;  // queued in m_effects
    bool m_isControlled = false;
    bool m_isFocus = false;
    bool m_isDead = false;
    bool m_isDeathPending = false;
    bool m_isPartyMember = false;  // the record outlives the view. In outposts: all players and henchmen
    bool m_isWoman = false;
    bool m_hasMarker = false;
    bool m_isInWater = false;
    bool m_isInDeepWater = false;

    // Animation
    CAvAnimData * m_animData = nullptr;  // of the current body; null: the file is still loading
    u32 m_animation = ANIM_NONE;
    u32 m_animFlags = 0;  // ANIM_...
    AvSequence m_sequence;
    f32 m_sequenceSeconds = 0;
    f32 m_playRate = 1;
    f64 m_lastLoopEnd = 0;     // on the clock of triggers
    bool m_isLooping = false;  // playing the same sequence again continues it
    bool m_hasNewSequence = false;
    bool m_needsRestart = false;
    bool m_hasStance = false;
    bool m_isMonitored = false;

    // Appearance
    HComposite m_composite = nullptr;
    HComposite m_transformComposite = nullptr;
    u32 m_transformClass = 0;
    u32 m_missingDisguiseFile = 0;  // the disguise is incomplete until this file exists
    u32 m_handItems[2] = {};        // item ids
    u32 m_handItemTypes[2] = {NO_ITEM_TYPE, NO_ITEM_TYPE};
    AvAnimClass m_animClass = ANIM_CLASS_UNARMED;
    bool m_hasGlowColor = false;
    u32 m_glowColor = 0;
    bool m_isGlowing = false;
    bool m_hidesColors = false;

    // Combat
    bool m_isInCombat = false;
    bool m_isFlashing = false;
    f32 m_attackInterval = 0;
    f32 m_attackModifier = 1;
    u32 m_skillId = 0;
    u32 m_projectileStreak = 0;
    u32 m_hitSoundClass = 0;

    // Attached models, sounds and visibility
    TArray<LinkedModel> m_linked;
    HSound m_voice = nullptr;
    HSound m_lipSync = nullptr;
    HShadow m_shadow = nullptr;
    AvGhost * m_dancer = nullptr;
    bool m_hasProp = false;

    f32 m_alpha = 1;
    f32 m_alphaRate = 0;
    f32 m_alphaTarget = 1;
    CAvCharBar m_bar;
};

// --- All characters ---------------------------------------------------------------------------------

void AvCharStartup();
void AvCharShutdown();
void AvCharUpdateAll(f32 seconds);  // updates the records, and resolves a blocked queue
void AvCharCreateLoadedGhosts();    // creates the effects whose files have been loaded
void AvCharSetFocus(u32 agent, bool isOn);
CAvChar * AvCharNullView();  // null before AvCharStartup

void AvCharSetEffectCause(u32 agent, u32 code);  // the effects reported next belong to this action
void AvCharPushCallback(void (*callback)());
void AvCharClearActionQueue();
void AvCharCancelGhostRequests(const CAvChar * owner);
u32 AvCharEffectFile(u32 effect);  // 0: none
void AvCharPreloadEffect(u32 effect);
f32 AvCharTakeSkillDuration();  // returns and resets the duration. Infinity: the skill's own
void AvCharSetSkillDuration(f32 seconds);
