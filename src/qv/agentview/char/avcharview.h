// avcharview.h - the view of a character: somebody who moves, fights, speaks and dies.
//
// The server says what begins and what comes of it; the view brings both into time. Actions (a blow, a skill, a gesture)
// wait in line, and each plays when the one before has landed. Effects (harm, a new state) wait for the action that they
// belong to, also one of somebody else. Triggers mark the moments in between. So the parts of this class are
//
//     avcharview.cpp    life, names, who is meant, a frame
//     avcharqueue.cpp   actions, effects and triggers in their order
//     avcharplay.cpp    which animation plays, and what follows it
//     avcharlook.cpp    clothes, what is in the hands, colours, other bodies
//     avcharfight.cpp   blows, skills, harm, death, and what one sees of it
//     avcharlink.cpp    what hangs on the body, effects around it, voice and steps
//
// and avchardata.h keeps what is known of him when he is out of sight.
#pragma once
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
    AV_ACTION_CALLBACK,  // in the line of all characters alone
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
    AV_EFFECT_FALL,
    AV_EFFECTS,
};

// Of a damage effect, beside AvHit: said when the blow lands
constexpr u32 AV_HIT_IS_LAST = 0x10000;   // he dies of it, or falls: he does not flinch
constexpr u32 AV_HIT_IS_SHOWN = 0x20000;  // ... did already
constexpr u32 AV_HIT_OF_SKILL = 0x40000;  // without a sound of its own
constexpr u32 AV_HIT_OF_MISSILE = 0x80000;

enum AvLinkKind : u32 {  // what hangs on a body
    AV_LINK_ARROW,
    AV_LINK_AURA,
    AV_LINK_TEAM_OBJECT,
    AV_LINK_MARKER,
    AV_LINK_PROP = 5,
    AV_LINK_STATUS,
    AV_LINK_PAIR,  // from here on what is carried, or an enchanted weapon: one in each hand
    AV_LINK_LEFT,
    AV_LINK_RIGHT,
    AV_LINK_SHIELD,
};

class CAvChar;

struct AvGhostRequest {  // an effect whose file may still be on its way
    CAvChar * owner;
    u32 file;
    u32 sequence = 0;
    f32 seconds = 0;  // 0: as long as its sequence
    u32 teamColor = 0;
    u32 ghostFlags = 0;
    Coord3f position = {};
    u32 other = 0;          // an agent that it reaches or faces
    bool isLinked = false;  // to the owner's model, where it has a place for it
    bool isScaled = false;  // as large as the owner
    bool isFollowing = false;
    bool isPlaced = false;  // at the position
    TLink link = {};
};

class CAvChar final : public CAvView {
public:
    static constexpr AvType TYPE = AV_TYPE_CHAR;

    // Agent 0: whom nobody sees.
    CAvChar(u32 agent, u32 charClass, CharAllegiance allegiance, PlayerId player);
    ~CAvChar() override;

    AvSelectInfo GetSelectInfo(bool isTarget) override;
    void GetLabels(AvLabel * first, AvLabel * second) override;
    void Update(f32 seconds) override;
    void OnRemove() override;
    bool Intersect(const AvRay & ray, f32 * distance) override;
    bool Animate(bool isCulled, f32 seconds, TArray<HGrModel> * shapes) override;
    bool Filter(AvMask mask, f32 * penalty) override;
    void OnAction(AvTrigger * trigger) override;

    PlayerId Player() const { return m_player; }
    CharAllegiance Allegiance() const { return m_allegiance; }
    u32 Combo() const { return m_combo; }
    const AvCharData & Shown() const { return m_shown; }
    const CharClass & Class() const;
    u32 Profession() const;
    u32 NameColor(bool isLight) const;
    f32 HealthShown() const { return m_shown.stats[AV_STAT_HEALTH].Shown(); }
    bool IsControlled() const { return m_isControlled; }
    bool IsDead() const { return m_isDead; }
    bool IsOfParty() const { return m_isKept; }
    bool IsGlowing() const { return m_isGlowing; }
    void SetFocus(bool isOn) { m_isFocus = isOn; }
    void FadeTo(f32 opacity, u32 ms);
    void UpdateParty();

    // Queues (avcharqueue.cpp)
    AvAction * PushAction(AvActionCode code);
    AvEffect * PushEffect(AvEffectCode code);
    void PlayDueEffects();            // that wait for no action
    void PlayProjectileHit(u32 key);  // of the view of nobody: what was to happen when it lands
    void SetLevel(u32 value);
    void SetProfessions(u32 primary, u32 secondary);
    void SetCombo(u32 value);
    void SetStatShown(AvStat stat, f32 value) { m_shown.stats[stat].shown = value; }
    void SetDeadNow(bool isDead);  // it lies down at once; how it died is shown in time

    // Animations (avcharplay.cpp)
    i32 PlayScripted(u32 sequence, bool isHeld, u32 variant);
    void EndScripted();
    void StartLayer(u32 sequence, bool isOnce);
    void StopLayer(u32 sequence);
    void SetLayerWeight(u32 sequence, f32 weight);

    // Looks (avcharlook.cpp)
    void RebuildAppearance();
    void Transform(u32 charClass);
    void Untransform();
    void ApplyColors();
    void SetColorsShown(bool isOn);
    void SetStance(u32 stance) { m_shown.stance = stance; }
    void Glow(u32 glow);
    void GetDoll(HModel * model, HComposite * composite);

    // Fights (avcharfight.cpp)
    void SetAttackInterval(f32 seconds, f32 modifier);

    // Around the body (avcharlink.cpp)
    void SetMarker(u32 marker);
    void ClearMarker();
    void SetMonitored(bool isOn);  // reports what it plays
    void PlayVoice(const char16_t * file, u32 soundFlags);
    void StartLipSync(HSound sound);
    void StopLipSync();

private:
    friend void AvCharPollGhosts();
    static constexpr u32 NO_ITEM_TYPE = 46;  // of an empty hand

    struct Linked {
        AvLinkKind kind;
        u32 key;
        u32 file;
        f32 scale;
        bool isFading;
        HModel models[2];
        u32 places[2];  // where they hang: keys of the body
    };

    // avcharview.cpp
    const CodedChar * GetName() const;
    void UpdateWater();
    void UpdateFadeTo(f32 seconds);
    void UpdateMovement();
    void UpdateBar();
    bool IsInPicture() const;
    bool AnimateBody(bool isCulled, f32 seconds, f32 rate, TArray<HGrModel> * shapes);
    void DrawBar(TArray<HGrModel> * shapes);
    void RecolorBar();

    // avcharqueue.cpp
    void LandShot();
    void RunQueue();
    void ProcessActions();
    void Dispatch(AvAction * action);
    void AttachToTrigger(AvAction * action);
    void Sideline(AvAction * action, bool isLeaving);
    void RemoveAction(AvAction * action);
    void PlayActionEffects(AvAction * action);
    void PlayEffectsUntil(AvEffect * last);
    void PlayEffect(AvEffect * effect);  // which is gone then
    bool MarkLast(AvEffect * last);      // whether he dies, or falls, by then
    void Flush();
    void SettleTriggers();
    AvTrigger * AddTrigger(AvTriggerType type, f32 delay);
    AvTrigger * FindTrigger(AvTriggerType type) const;
    AvTrigger * NeedTrigger(AvTriggerType type);  // made for now when there is none
    void CancelTriggers(AvTriggerType type);      // but for those that carry actions
    void CancelFirstTrigger(AvTriggerType type);
    void OnImpact(AvTrigger * trigger);
    void OnReaction(AvTrigger * trigger);
    void OnImpactReaction(AvTrigger * trigger);
    void Stop(AvAction * action, bool isFlash);
    void EndSkill();
    void PlayGesture(AvAction * action);

    // avcharplay.cpp
    AvSequence Resolve(u32 animation) { return AvAnimDataResolve(m_animData, m_animClass, animation); }
    u32 Priority() const { return AvAnimationGet(m_animation).priority; }
    u32 FindMovement() const;  // ANIMATIONS: it stands
    u32 FindIdle() const;
    u32 FindMoveOrIdle() const;
    void Play(u32 animation);
    void PlayTimed(u32 animation, f32 seconds);
    void SetAnimation(u32 animation, const AvSequence & sequence, f32 seconds);  // infinity: its own time
    void PlaySequence(const AvSequence & sequence, f32 seconds);
    void ApplySequence();
    void Report() const;
    void OnAnimationEnd(u32 animation);
    void ScheduleFidget();
    void OnFidget();
    void ApplyPostures(u32 changed);
    void EnterStance();
    void PlayEmote(AvAction * action);
    void PlayProfessionEmote(AvAction * action);
    void Fall(f32 seconds);
    void OnFallEnd(f32 seconds);

    // avcharlook.cpp
    void Rebuild();
    void Wear(HModel model, f32 scale);
    void Light();             // as all that lights him says
    void SetLight(u32 argb);  // of his team, or his own
    void ShowTeamObject();    // in arenas
    void SetEquipment(u32 main, u32 off);
    void Equip(u32 slot, u32 item);
    void Unequip(u32 slot);
    void PutInSlot(u32 slot, u32 item);
    void DropHands();
    void TakeHands();
    void ShowCarried();
    void ShowEdge();
    void ShowHands();  // whatever of these holds
    u32 Materials(u32 slot) const;
    u32 AnyMaterials() const;

    // avcharfight.cpp
    void EnterCombat();
    void LeaveCombat(bool isByTrigger);
    void Attack(AvAction * action);
    void SkillAttack(AvAction * action);
    void SkillActivate(AvAction * action);
    void TimeAttack(u32 animation, const AvSequence & sequence, f32 seconds, u32 streak, bool isSlow,
                    f32 * impact);
    void PlayStored(const AvTrigger & trigger);
    void StartStreak(u32 streak, f32 seconds);
    void CastEffects(u32 skill, f32 seconds);
    void RehearseFight(TArray<HGrModel> * shapes);
    void LaunchMissile(const AvAction & action);
    void PlayDamage(const AvEffect & effect);
    void ShowHealthChange(u32 source, f32 change, f32 applied, u32 skill, bool isGain);
    void HitReaction(u32 victim, u32 flags, u32 damageKind);
    void Spark(const CAvChar * other, u32 file);
    void Flash();
    void PlayStatChange(const AvEffect & effect);
    void PlayDefence(const AvEffect & effect);
    void PlayStatus(u32 status);
    void OnDeath();  // all but his fall
    void Die();      // ... which comes when his line is empty
    void Rise();

    // avcharlink.cpp
    u32 LinkKey(AvLinkKind kind, u32 index, HModel model) const;
    void Link(AvLinkKind kind, u32 key, u32 file, f32 scale);
    void UpdateLinked();
    void ShowSign();
    void RemoveLinked(u32 index);
    void Unlink(AvLinkKind kind, u32 key);
    void UnlinkAll(bool isAtOnce, bool keepsAuras = false);
    void OnUnlink(AvLinkKind kind, u32 key);
    AvGhostRequest * RequestGhost(u32 file);
    void QueueGhost(AvGhostRequest * request);
    void LinkGhost(u32 file, u32 other);  // an effect on the body
    void MakeGhost(const AvGhostRequest & request);
    void UpdateSounds();
    void Footstep(u32 foot);
    void DestroyDancer();

    TList<AvAction, &AvAction::queueLink> m_actions;
    TList<AvAction, &AvAction::queueLink> m_aside;  // until a trigger fires
    TList<AvEffect, &AvEffect::queueLink> m_effects;
    TList<AvTrigger, &AvTrigger::ownerLink> m_triggers;

    u32 m_class;
    PlayerId m_player;
    CharAllegiance m_allegiance;
    AvCharData m_shown;  // the record as far as it has been shown
    u32 m_combo = 0;
    AvEffect * m_nextMarker = nullptr;  // its next value, among the effects
    bool m_isControlled = false;
    bool m_isFocus = false;
    bool m_isDead = false;
    bool m_isDeathDue = false;
    bool m_isKept = false;  // of the player's party: his record stays when he goes
    bool m_isWoman = false;
    bool m_hasMarker = false;
    bool m_isInWater = false;
    bool m_isDeep = false;

    // What he does
    CAvAnimData * m_animData = nullptr;  // of the body that he wears; null: its file is still to come
    u32 m_animation = ANIMATIONS;
    u32 m_animFlags = 0;  // ANIM_...
    AvSequence m_sequence;
    f32 m_sequenceSeconds = 0;
    f32 m_rate = 1;
    f64 m_roundEnded = 0;        // the last one of the sequence, on the clock of triggers
    bool m_isRepeating = false;  // the sequence goes on when it is asked for again
    bool m_isNewSequence = false;
    bool m_isRestarted = false;
    bool m_hasStance = false;
    bool m_isMonitored = false;

    // Looks
    HComposite m_composite = nullptr;
    HComposite m_transformComposite = nullptr;
    u32 m_transformClass = 0;
    u32 m_lateThing = 0;  // a file that his disguise waits for
    u32 m_hands[2] = {};  // items
    u32 m_handTypes[2] = {NO_ITEM_TYPE, NO_ITEM_TYPE};
    AvAnimClass m_animClass = ANIM_CLASS_UNARMED;
    bool m_hasTeamGlow = false;
    u32 m_lightColor = 0;  // of that
    bool m_isGlowing = false;
    bool m_hidesColors = false;

    // Fights
    bool m_isInCombat = false;
    bool m_isFlashing = false;
    f32 m_attackSeconds = 0;
    f32 m_attackModifier = 1;
    u32 m_skill = 0;
    u32 m_missileStreak = 0;
    u32 m_hitClass = 0;

    // Around the body
    TArray<Linked> m_linked;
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

// --- All of them ------------------------------------------------------------------------------------

void AvCharStartup();
void AvCharShutdown();
void AvCharUpdateAll(f32 seconds);  // records, and a line of actions that is stuck
void AvCharPollGhosts();            // effects whose files have come
void AvCharSetFocus(u32 agent, bool isOn);
CAvChar * AvCharNullView();  // null before AvCharStartup

void AvCharMarkAction(u32 agent, u32 code);  // what comes of it is told next
void AvCharPushCallback(void (*callback)());
void AvCharClearActionQueue();
void AvCharForgetRequests(const CAvChar * owner);
u32 AvCharEffectFile(u32 effect);  // 0: there is none
void AvCharPreloadEffect(u32 effect);
f32 AvCharTakeSkillDuration();  // infinity: the skill's own; good for one skill
void AvCharSetSkillDuration(f32 seconds);
