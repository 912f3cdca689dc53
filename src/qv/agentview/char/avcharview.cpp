#include "qv/agentview/char/avcharview.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "engine/agent/agent.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/mdlfile.h"
#include "qv/agentview/fx/avfootprint.h"
#include "qv/agentview/fx/avmusic.h"
#include "qv/char/chclititle.h"
#include "qv/const/constcolor.h"
#include "qv/const/constmission.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliteam.h"
#include "qv/party/pycli.h"
#include <algorithm>
#include <cmath>

// --- Creation and removal -----------------------------------------------------------------------------

CAvChar::CAvChar(u32 agent, u32 charClass, CharAllegiance allegiance, PlayerId player)
    : CAvView(agent, TYPE), m_charClass(charClass), m_player(player), m_allegiance(allegiance) {
    if (!agent) return;
    m_isControlled = player && player == MissionCliGetPlayerId();
    AvCharData * data = AvCharDataGet(agent);
    if (data->level == AV_LEVEL_UNKNOWN) data->level = GetClass().level;
    m_shownData = *data;
    m_isDead = m_shownData.IsDead();
    RebuildComposite();
    constexpr u32 NO_ITEM = 0;
    SetEquipment(NO_ITEM, NO_ITEM);
    ScheduleFidget();
    m_bar.Create(NameColor());

    SetGroundAlign(m_isDead);
    if (m_shownData.status & CHAR_STATUS_BURROWED)
        EnterStance();
    else
        PlayAnimation(GetIdleAnimation());
    if (m_shownData.status & CHAR_STATUS_MARKED) AttachLinked(AV_LINK_STATUS, NO_KEY, AV_FILE_STATUS_MARKER);
    UpdatePartyMembership();
}

CAvChar::~CAvChar() {
    for (const HSound sound : {m_lipSync, m_voice}) HandleCloseSafe(sound);
    while (AvEffect * effect = m_effects.Head()) AvEffectFree(effect);
    while (AvAction * action = m_actions.Head()) AvActionFree(action);
    while (AvAction * action = m_sidelinedActions.Head()) AvActionFree(action);
    while (AvTrigger * trigger = m_triggers.Head()) AvTriggerCancel(trigger);
    if (m_isInCombat && m_isPartyMember) ManagerAlertLower();
    if (m_agent && !m_isPartyMember) AvCharDataGet(m_agent)->Reset();
    DestroyDancer();
    if (m_isDead) AvItemRevealBound(m_agent);
    AvAnimDataRelease(m_animData);
    DetachAllLinked(IMMEDIATELY);
    HandleCloseSafe(m_composite);
    HandleCloseSafe(m_transformComposite);
    HandleCloseSafe(m_shadow);
    AvCharCancelGhostRequests(this);
}

void CAvChar::OnRemove() {
    while (AvEffect * effect = m_effects.Head()) PlayEffect(effect);
    Flush();
}

const CharClass & CAvChar::GetClass() const {
    static constexpr CharClass NONE = {};
    const CharClass * const classData = CharCliClassGetData(m_charClass);
    return classData ? *classData : NONE;
}

// Records outlive the views of the player's party, and in outposts those of all players and henchmen.
void CAvChar::UpdatePartyMembership() {
    const u32 flags = GetClass().flags;
    bool isPartyMember;
    if (AvGetMapKind() != AV_MAP_GAME)
        isPartyMember = m_player || flags & CHAR_CLASS_HENCHMAN;
    else if (m_player)
        isPartyMember = PartyCliFindPlayer(OWN_PARTY, m_player, nullptr);
    else if (flags & CHAR_CLASS_HENCHMAN)
        isPartyMember = PartyCliFindHenchman(OWN_PARTY, m_agent, nullptr);
    else if (flags & CHAR_CLASS_HERO)
        isPartyMember = PartyCliFindHero(OWN_PARTY, m_agent, nullptr);
    else
        isPartyMember = CharCliAgentIsMinion(m_agent);
    if (std::exchange(m_isPartyMember, isPartyMember) == isPartyMember || !m_isInCombat) return;
    isPartyMember ? ManagerAlertRaise() : ManagerAlertLower();
}

// --- Names --------------------------------------------------------------------------------------------

constexpr u32 Darken(u32 argb) {  // to 75 %
    constexpr u32 ALPHA_MASK = 0xFF000000;
    u32 darkened = argb & ALPHA_MASK;
    for (u32 shift = 0; shift < 24; shift += 8) darkened |= (argb >> shift & 0xFF) * 3 / 4 << shift;
    return darkened;
}

u32 CAvChar::Profession() const {
    constexpr u32 HAS_PROFESSION_MASK = CHAR_CLASS_HENCHMAN | CHAR_CLASS_HERO | 0x2000;
    return m_shownData.primary || !(GetClass().flags & HAS_PROFESSION_MASK) ? m_shownData.primary
                                                                            : GetClass().profession;
}

u32 CAvChar::NameColor(AvNameTone tone) const {
    constexpr u32 GRAY = 0xFFA0A0A0, RED = 0xFFFF0000, YELLOW_GREEN = 0xFFA0FF00, GREEN = 0xFF00FF00,
                  LIGHT_GREEN = 0xFF40FF40, LIGHT_BLUE = 0xFF9BBEFF, BLUE = 0xFF6060FF;
    u32 color = m_isDead                       ? GRAY
                : m_allegiance == CHAR_ENEMY   ? RED
                : m_allegiance == CHAR_NEUTRAL ? YELLOW_GREEN
                                               : GREEN;
    if (m_player && AvGetMapKind() == AV_MAP_OUTPOST)
        return m_isControlled ? LIGHT_GREEN : CharCliPlayerGetPartySize(m_player) < 2 ? LIGHT_BLUE : BLUE;
    if (AvGetMapKind() != AV_MAP_GAME || !(AvGetMapFlags() & MISSION_IS_TEAM_MAP)) return color;
    if (const u32 team = m_shownData.teamColor) {
        color = tone == AV_NAME_LIGHT ? ConstColorGetTeamColorLight(team) : ConstColorGetTeamColor(team);
        return m_isDead ? Darken(color) : color;
    }
    return m_allegiance == CHAR_ENEMY && MissionCliGetTeamCount() >= 2 ? GRAY : color;
}

const CodedChar * CAvChar::GetName() const {
    constexpr TextId TEXT_WITH_TAG{2067}, TEXT_WITH_OWN_TAG{2068}, TEXT_WITH_ALLIED_TAG{32577},
        TEXT_CORPSE{2027};
    const CodedChar * const name = CharCliAgentGetName(m_agent);
    if (!m_player) return m_isDead && name ? TextEncode(TEXT_CORPSE, {{TEXT_CODED1, name}}) : name;
    const u32 guild = m_shownData.guild;
    const char16_t * const tag = guild ? GuildCliGetTag(guild) : nullptr;
    if (!name || !tag || !*tag || (m_isControlled && CharCliGetOwnTagHidden())) return name;
    TextId text = TEXT_WITH_TAG;
    if (AvGetMapKind() == AV_MAP_OUTPOST) {
        if (guild == GuildCliGetPlayerGuildId())
            text = TEXT_WITH_OWN_TAG;
        else if (GuildCliIsAlly(guild))
            text = TEXT_WITH_ALLIED_TAG;
    }
    return TextEncode(text, {{TEXT_CODED1, name}, {TEXT_STR2, tag}});
}

AvSelectInfo CAvChar::GetSelectInfo(bool isTarget) {
    constexpr u32 TARGET_ALPHA = 192, HOVER_ALPHA = 96, RGB_MASK = 0xFFFFFF;
    const bool isFoe = AvGetMapFlags() & MISSION_IS_TEAM_MAP && m_allegiance == CHAR_ENEMY;
    return {.color = (NameColor() & RGB_MASK) | (isTarget ? TARGET_ALPHA : HOVER_ALPHA) << 24,
            .style = isFoe ? AV_RING_DASHED : AV_RING_PULSING};
}

void CAvChar::GetLabels(AvLabel * first, AvLabel * second) {
    constexpr u32 NEAR_ALPHA = 192, RGB_MASK = 0xFFFFFF;
    const u32 color = NameColor(AV_NAME_LIGHT), nearColor = (color & RGB_MASK) | NEAR_ALPHA << 24;
    *first = {.text = GetName(), .color = color, .nearColor = nearColor};
    if (!second) return;
    *second = {};
    const u32 title =
        m_player && AvGetMapKind() == AV_MAP_OUTPOST ? CharCliPlayerGetDisplayedTitle(m_player) : 0;
    if (title)
        *second = {.text = CharCliTitleTierName(title, m_isWoman),
                   .color = Darken(color),
                   .nearColor = Darken(color)};
}

void CAvChar::RecolorBar() { m_bar.SetColor(NameColor()); }

// --- Filters ------------------------------------------------------------------------------------------

bool CAvChar::Filter(AvMask mask, f32 * penalty) {
    *penalty = 0;
    const bool hasAllegiance = m_allegiance >= CHAR_SELF && m_allegiance <= CHAR_NEUTRAL;
    const bool isSelected = (hasAllegiance && mask & AvAllegianceMask(m_allegiance)) ||
                            (mask & AV_MASK_PLAYERS && m_player) || (mask & AV_MASK_MARKED && m_hasMarker);
    const bool isExcluded = hasAllegiance && mask & (m_isDead ? AvMaskExcludeDead(m_allegiance)
                                                              : AvMaskExcludeLiving(m_allegiance));
    // Most agents end here, without a look-up of their class.
    if (isExcluded || !(isSelected || mask & AV_MASK_HENCHMEN)) return false;
    const u32 flags = GetClass().flags;
    if (flags & CHAR_CLASS_NEVER_ENUMERATED || !(isSelected || flags & CHAR_CLASS_HENCHMAN)) return false;
    if (m_isDead) {
        if (!(flags & CHAR_CLASS_TARGET_WHEN_DEAD)) return false;
        if (mask & AV_MASK_NO_USED_CORPSES && m_shownData.status & CHAR_STATUS_TINTED) return false;
        if (mask & AV_MASK_DEAD_LAST) *penalty = 1;
    }
    if (mask & AV_MASK_NO_FOCUS && m_isFocus) return false;
    if (mask & AV_MASK_NEUTRAL_LAST && m_allegiance == CHAR_NEUTRAL) *penalty = 1;
    return true;
}

bool CAvChar::Intersect(const AvRay & ray, f32 * distance) {  // around the torso, or the body on the ground
    const f32 bottomFraction = m_isDead ? 0 : 0.2f, topFraction = m_isDead ? 0.2f : 0.8f;
    return m_fadeAlpha &&
           AvRayCylinder({m_position.x, m_position.y}, Radius(), m_position.z - topFraction * Height(),
                         m_position.z - bottomFraction * Height(), ray, distance);
}

// --- Update -------------------------------------------------------------------------------------------

void CAvChar::UpdateWater() {
    constexpr f32 MIN_DEEP_WATER = 24;
    constexpr u32 FILE_SPLASH = 3121060, FILE_WAKE = 3121070;
    static constexpr struct {
        u32 splash;
        u32 wake;
    } FILES[] = {{FILE_SPLASH, FILE_WAKE}, {FILE_SPLASH, FILE_WAKE}, {FILE_SPLASH, FILE_WAKE}, {0, 0}};
    const f32 waterZ = MapGetWaterHeight();
    const bool isInWater = m_position.z > waterZ;
    m_isInDeepWater = m_position.z > waterZ + MIN_DEEP_WATER;
    if (std::exchange(m_isInWater, isInWater) == isInWater) return;
    if (!isInWater) {
        if (AvGhost * wake = AvGhostFindWaterEffect(m_agent)) AvGhostEnd(wake);
        return;
    }
    const auto & files = FILES[std::min<u32>(MapGetWaterTechnique(), ArrayLength(FILES) - 1)];
    if (!m_isFocus || !files.splash) return;
    AttachGhost(files.splash, m_agent);
    AvGhostRequest * request = RequestGhost(files.wake);
    request->sequence = m_animFlags & ANIM_IS_MOVING ? AV_SEQ_WAKE_MOVING : AV_SEQ_WAKE_STILL;
    request->seconds = AV_GHOST_FOREVER;
    request->ghostFlags = AV_GHOST_WATER;
    request->otherAgent = m_agent;
    QueueGhost(request);
}

void CAvChar::UpdateMovement() {
    const u32 moveAnimation = GetMoveAnimation();
    const bool isMoving = moveAnimation != ANIM_NONE;  // includes turning on the spot
    if (AvGhost * wake = m_isInWater ? AvGhostFindWaterEffect(m_agent) : nullptr)
        AvGhostPlaySequence(wake, isMoving ? AV_SEQ_WAKE_MOVING : AV_SEQ_WAKE_STILL);
    if (moveAnimation == ANIM_NONE) {
        if (m_animFlags & ANIM_IS_MOVING) {
            if (m_player) ScheduleFidget();
            PlayAnimation(GetIdleAnimation());
        }
        return;
    }
    // Running interrupts standing up and picking up; slow corrections of the position do not.
    constexpr f32 RUN_SPEED = 150;
    const bool isRisingOrPickingUp = m_animation == ANIM_RESURRECT || m_animation == ANIM_PICK_UP;
    const Coord2f velocity = isRisingOrPickingUp ? AgentGetVelocity(m_agent) : Coord2f{};
    const bool isRunning = std::hypot(velocity.x, velocity.y) >= RUN_SPEED;
    if (moveAnimation != m_animation &&
        (isRunning || AvAnimationGet(moveAnimation).priority >= AnimationPriority()))
        PlayAnimation(moveAnimation);
    if (m_isControlled && !ManagerIsObservingOther()) AvFootprintMarkExplored({m_position.x, m_position.y});
}

void CAvChar::FadeTo(f32 opacity, u32 ms) {
    m_alphaTarget = std::clamp(opacity, 0.0f, 1.0f);
    m_alphaRate = ms ? (m_alphaTarget - m_alpha) * 1000 / static_cast<f32>(ms) : 0;
    if (!ms) m_alpha = m_alphaTarget;
    AdvanceFadeTo(0);
}
void CAvChar::AdvanceFadeTo(f32 seconds) {
    m_alpha += m_alphaRate * seconds;
    if (m_alphaRate > 0 ? m_alpha >= m_alphaTarget : m_alpha <= m_alphaTarget) {
        m_alpha = m_alphaTarget;
        m_alphaRate = 0;
    }
    const u32 alpha = static_cast<u32>(m_alpha * 255);
    SetBaseAlpha(alpha);
    SetFlags(AV_FLAG_KEEP_ALPHA, alpha < 255);
}

void CAvChar::UpdateBar() {
    const f32 health = HealthShown();
    if (!(m_flags & AV_FLAGS_SELECTED) && health >= 1) return;
    m_bar.SetFraction(std::clamp(health, 0.0f, 1.0f));
}

void CAvChar::Update(f32 seconds) {
    CAvView::Update(seconds);
    if (m_isFocus) ManagerSetFocusPoint(m_position);
    if (!m_animData && ModelIsLoaded(m_model))  // the file has been loaded
        m_transformComposite ? Transform(m_transformClass) : RebuildAppearance();
    if (m_missingDisguiseFile && !m_transformComposite && FileExists(nullptr, m_missingDisguiseFile))
        RebuildAppearance();
    UpdateWater();
    PlayDueEffects();
    RunActionQueue();
    UpdateMovement();
    UpdateSounds();
    UpdateAttachPoints();
    if (m_alpha != m_alphaTarget) AdvanceFadeTo(seconds);
    if (m_animation != ANIM_EMOTE && m_animation != ANIM_EMOTE_LOOP) {
        if (std::exchange(m_hasProp, false)) {
            DetachLinked(AV_LINK_PROP);
            DetachLinked(AV_LINK_AURA);
        }
        DestroyDancer();
    }
    if (m_isDead) return;
    for (AvStatBlock & block : m_shownData.stats) block.Advance(seconds);
    UpdateBar();
}

// --- Frame --------------------------------------------------------------------------------------------

// Includes its reflection in the water.
bool CAvChar::IsInView() const {
    constexpr f32 RADIUS_FACTOR = 2;  // allows for movement and long shadows
    const f32 radius = RADIUS_FACTOR * ModelGetDrawRadius(m_model);
    const Coord3f mirrored = {m_position.x, m_position.y, 2 * MapGetWaterHeight() - m_position.z};
    return GrCullSphere({m_position, radius}) || GrCullSphere({mirrored, radius});
}

bool CAvChar::AnimateBody(bool isCulled, f32 seconds, f32 rate, TArray<HGrModel> * renderables) {
    const f32 distance = AvCameraDistance(m_position);
    const bool isDrawn = !isCulled && IsInView();
    const bool hasShadow = !isCulled && !(ModelGetFlags(m_model) & MDL_FLAG_NO_SHADOW) && Height() > 0 &&
                           distance < AvShadowMaxDistance() && !(m_shownData.status & CHAR_STATUS_BURROWED);
    f32 animationSeconds = seconds * rate;
    if (!hasShadow) {
        HandleCloseSafe(std::exchange(m_shadow, nullptr));
    } else {
        if (!m_shadow) m_shadow = AvShadowCreate(m_model, m_position, m_agent == AvGetFocusAgent());
        // Characters off screen keep their shadows, which would otherwise return as blobs.
        if (AvShadowUpdateAgent(m_shadow, isDrawn ? m_model : nullptr, m_position, m_plane, seconds,
                                animationSeconds, distance, m_alpha))
            animationSeconds = 0;
    }
    ModelAnimate(m_model, animationSeconds, isDrawn ? renderables : nullptr);
    return isDrawn;
}

void CAvChar::DrawBar(TArray<HGrModel> * renderables) {
    constexpr f32 MIN_DISTANCE = 100, MAX_DISTANCE = 3000;
    if (m_isDead || m_isControlled || AvGetMapKind() == AV_MAP_OUTPOST || m_flags & AV_FLAG_HIDDEN) return;
    const f32 distance = AvCameraDistance(m_position);
    const bool isSelected = m_flags & AV_FLAGS_SELECTED;
    if (distance < MIN_DISTANCE || distance > MAX_DISTANCE || (!isSelected && HealthShown() >= 1)) return;
    m_bar.Draw({m_position.x, m_position.y, m_position.z - Height()}, renderables, isSelected,
               m_flags & AV_FLAG_TARGET);
}

bool CAvChar::Animate(bool isCulled, f32 seconds, TArray<HGrModel> * renderables) {
    constexpr f32 MAX_STEP = 10000;
    if (!m_model) return false;
    // Outside of cinematics the camera itself fades the agent that it follows.
    const f32 opacity = m_isFocus && !ManagerIsForceOpaque() ? 1 : OpacityNearCamera();
    UpdateFade(opacity);
    SetFlags(AV_FLAG_HIDDEN, !AvIsShown() || opacity == 0);
    UpdateMarkerOpacity();
    f32 rate = m_playRate ? m_playRate : 1;
    if (!(seconds * rate >= 0 && seconds * rate < MAX_STEP)) {
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "scale=%g elapsed=%g", f64{rate}, f64{seconds});
        rate = seconds = 0;
    }
    ApplySequenceChange();
    const bool warmsUpShaders = m_isControlled && !IsPosed();
    if (warmsUpShaders) {
        ModelEffectAdd(m_model, MODEL_EFFECT_HOVER);
        ModelSetAlpha(m_model, m_fadeAlpha / 2);
    }
    const bool isDrawn = AnimateBody(isCulled, seconds, rate, renderables);
    if (warmsUpShaders) {
        ModelEffectRemove(m_model, MODEL_EFFECT_HOVER);
        ModelSetAlpha(m_model, m_fadeAlpha);
    }
    if (!isDrawn) return false;
    DrawBar(renderables);
    if (!IsPosed()) {
        if (warmsUpShaders) WarmUpCombatShaders(renderables);
        SetFlags(AV_FLAG_POSED, true);
        ApplyColors();
    }
    return true;
}

// --- All characters -----------------------------------------------------------------------------------

static CAvChar * s_nullView;
CAvChar * AvCharNullView() { return s_nullView; }

void AvCharStartup() {
    AvCharBarStartup();
    s_nullView = new CAvChar(0, 0, CHAR_SELF, {});
}
void AvCharShutdown() {
    delete std::exchange(s_nullView, nullptr);
    AvCharClearActionQueue();
    AvCharBarShutdown();
    AvCharDataShutdown();
    AvAnimDataShutdown();
}

void AvCharSetFocus(u32 agent, bool isOn) {
    if (CAvChar * view = ManagerFind<CAvChar>(agent)) view->SetFocus(isOn);
}
