// Gadgets: doors, levers, chests and catapults.
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/agentview/avobject.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/agentview/fx/avproj.h"
#include "qv/agentview/fx/avsound.h"
#include "qv/const/constcolor.h"
#include "qv/gadget/gdcli.h"
#include "qv/mission/mscliteam.h"
#include <cmath>

constexpr u32 AV_FLAG_GADGET_BUSY = AV_FLAG_FIRST_DERIVED;
constexpr u32 AV_FLAG_GADGET_DISABLED = AV_FLAG_FIRST_DERIVED << 2;

class CAvGadget final : public CAvView {
public:
    static constexpr AvType TYPE = AV_TYPE_GADGET;

    CAvGadget(u32 agent, const GadgetData & data);

    AvSelectInfo GetSelectInfo(bool isTarget) override { return AvObjectSelectInfo(isTarget); }
    void GetLabels(AvLabel * first, AvLabel * second) override;
    void OnRemove() override;
    void OnModelLoaded() override {
        if (m_party || m_teamColor) ApplyTeamColors();
    }
    bool Animate(bool isCulled, f32 seconds, TArray<HGrModel> * renderables) override;
    bool Filter(AvMask mask, f32 * penalty) override;
    void OnAction(AvTrigger * trigger) override;

    u32 GadgetFlags() const { return m_gadgetFlags; }
    void Activate(u32 mode);
    void ReturnToIdle(u32 mode);
    void StartLaunch();
    void AddProjectile(u32 key, f32 seconds, u32 effect, const MapPos & target);
    bool HasPendingProjectile(u32 key) const;  // not launched yet
    void SetTeam(u32 party, u32 teamColor);    // 0: none

private:
    AvTrigger * AddTrigger(AvTriggerType type, f32 delay);
    void PlayMoveSound() { AvSoundPlayModelKey(m_model, AV_SOUND_IMPACT, m_position); }
    void LaunchProjectile(const AvAction & projectile);
    void ApplyTeamColors();

    u32 m_gadgetFlags;
    u32 m_party = 0;  // owner of the gadget
    u32 m_teamColor = 0;
    TList<AvTrigger, &AvTrigger::ownerLink> m_triggers;
};

static CAvGadget * FindGadget(u32 agent) { return ManagerFind<CAvGadget>(agent); }

// --- Creation and removal -----------------------------------------------------------------------------

CAvGadget::CAvGadget(u32 agent, const GadgetData & data) : CAvView(agent, TYPE), m_gadgetFlags(data.flags) {
    constexpr u32 UNSCALED_PERCENT = 100;
    const FilePath path(data.model);
    const HandleOwner<HModel> model = ModelLoad(path, m_position);
    SetModel(model);
    ModelSetCategory(m_model, MODEL_CATEGORY_OBJECT);
    if (data.percent != UNSCALED_PERCENT)
        SetScale(static_cast<f32>(data.percent) / UNSCALED_PERCENT, SCALE_MODEL);
    ModelSeqPlay(m_model, AV_SEQ_GADGET_IDLE, MODEL_PLAY_AT_END | MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
}

void AvCreateGadget(u32 agent, u32 gadget) {
    const GadgetData * const data = GadgetCliGetData(gadget);
    if (!VERIFY(agent && data) || AvGetMapKind() == AV_MAP_NONE) return;
    ManagerAddView(new CAvGadget(agent, *data));
}
void AvDestroyGadget(u32 agent) {
    if (CAvGadget * view = FindGadget(agent)) ManagerDestroyView(view);
}

void CAvGadget::OnRemove() {  // still launches pending projectiles
    const u64 firstNewSerial = AvTriggerNextSerial();
    while (AvTrigger * trigger = m_triggers.Head()) {
        if (trigger->type == AV_TRIGGER_GADGET_PROJECTILE && trigger->serial < firstNewSerial)
            AvTriggerFire(trigger);
        else
            AvTriggerCancel(trigger);
    }
}

// --- Appearance ---------------------------------------------------------------------------------------

bool CAvGadget::Animate(bool isCulled, f32 seconds, TArray<HGrModel> * renderables) {
    if (!isCulled) UpdateFade();
    const bool isDrawn = !isCulled && m_fadeAlpha;
    ModelAnimate(m_model, seconds, isDrawn ? renderables : nullptr);  // also advances off screen
    if (isDrawn) m_flags |= AV_FLAG_POSED;
    return isDrawn;
}

void CAvGadget::GetLabels(AvLabel * first, AvLabel * second) {
    constexpr u32 YELLOW = 0xFFFFFF00, DIMMED_YELLOW = 0xC0FFFF00;
    *first = {.text = GadgetCliGetName(m_agent), .color = YELLOW, .nearColor = DIMMED_YELLOW};
    if (second) *second = {};
}

bool CAvGadget::Filter(AvMask mask, f32 * penalty) {
    constexpr u32 SELECTABLE_FLAGS = 0x2 | 0x4;
    *penalty = 0;
    return mask & TYPE && m_gadgetFlags & SELECTABLE_FLAGS && !(m_flags & AV_FLAG_GADGET_DISABLED);
}

void CAvGadget::SetTeam(u32 party, u32 teamColor) {
    m_party = party;
    m_teamColor = teamColor;
    ApplyTeamColors();
}

// Shows the party's tabard if the model has a place for one, else the team's colour.
void CAvGadget::ApplyTeamColors() {
    HandleOwner<HGrTexture> modelTexture, fileTexture;
    const bool showsTabard =
        ModelGetBlitTexture(m_model, MODEL_BLIT_TABARD, modelTexture.Out(), fileTexture.Out());
    const GuildTabard * const tabard = showsTabard && m_party ? MissionCliGetPartyTabard(m_party) : nullptr;
    if (tabard) {
        const HandleOwner<HGrTexture> tabardTexture = CpsCreateEmblemTexture();
        CpsPaintEmblem(tabardTexture, m_teamColor, tabard);
        return ModelSetBlitTexture(m_model, MODEL_BLIT_TABARD, tabardTexture);
    }
    const u32 blit = showsTabard ? MODEL_BLIT_TABARD : MODEL_BLIT_DYE;
    ModelBlitTexRestore(m_model, blit);
    if (m_teamColor && ModelGetBlitTexture(m_model, blit, modelTexture.Out(), fileTexture.Out()))
        GrTextureAdjustColor(modelTexture, ConstColorGetTeamShift(m_teamColor));
}

void AvGadgetSetTeamColor(u32 agent, u32 teamColor) {
    if (CAvGadget * view = FindGadget(agent)) view->SetTeam(0, teamColor);
}
void AvGadgetSetTeam(u32 agent, u32 team) {
    CAvGadget * const view = FindGadget(agent);
    const u32 party = MissionCliGetTeamPartyId(team);
    if (view && party) view->SetTeam(party, MissionCliGetPartyTeamColor(party));
}

u32 AvGadgetGetFlags(u32 agent) {
    const CAvGadget * const view = FindGadget(agent);
    return view ? view->GadgetFlags() : 0;
}
void AvGadgetSetDisabled(u32 agent, bool isDisabled) {
    CAvGadget * const view = FindGadget(agent);
    if (!view) return;
    view->SetFlags(AV_FLAG_GADGET_DISABLED, isDisabled);
    if (isDisabled) AvSelectOnViewRemoved(agent);
    ManagerRefreshMasks(view);
}

// --- Animations ---------------------------------------------------------------------------------------

AvTrigger * CAvGadget::AddTrigger(AvTriggerType type, f32 delay) {
    AvTrigger * trigger = AvTriggerCreate(type, delay, m_agent);
    m_triggers.LinkTail(trigger);
    return trigger;
}

static u32 GetPlayFlags(u32 mode, u32 animateFlag) {
    return (mode & AV_GADGET_LOOP ? 0 : MODEL_PLAY_ONCE) |
           (mode & animateFlag ? 0 : MODEL_PLAY_AT_END | MODEL_PLAY_NO_BLEND);
}

static void PlaySequence(HModel model, i32 sequenceIndex, u32 sequence, u32 flags) {
    if (sequenceIndex != SEQ_INDEX_UNDEFINED)
        ModelSeqPlayIndex(model, static_cast<u32>(sequenceIndex), flags);
    else
        ModelSeqPlay(model, sequence, flags);  // the model may still be loading
}

void CAvGadget::Activate(u32 mode) {
    const i32 sequenceIndex = AvSeqPickIndex(m_model, AV_SEQ_GADGET_ACTIVATE);
    const f32 openSeconds = AvSeqGetEventTime(m_model, sequenceIndex, AV_EVENT_EXECUTE);
    PlaySequence(m_model, sequenceIndex, AV_SEQ_GADGET_ACTIVATE,
                 GetPlayFlags(mode, AV_GADGET_ANIMATE_ACTIVATION));
    if (mode & AV_GADGET_ANIMATE_ACTIVATION) PlayMoveSound();
    AddTrigger(AV_TRIGGER_GADGET_EXECUTE, std::isfinite(openSeconds) ? openSeconds : 0);
    SetFlags(AV_FLAG_GADGET_BUSY, true);
}

void CAvGadget::ReturnToIdle(u32 mode) {
    i32 sequenceIndex = AvSeqPickIndex(m_model, AV_SEQ_GADGET_IDLE);
    if (sequenceIndex == SEQ_INDEX_UNDEFINED) sequenceIndex = AvSeqPickIndex(m_model, AV_SEQ_FIRST);
    PlaySequence(m_model, sequenceIndex, AV_SEQ_GADGET_IDLE, GetPlayFlags(mode, AV_GADGET_ANIMATE_RETURN));
    if (mode & AV_GADGET_ANIMATE_RETURN) PlayMoveSound();
    SetFlags(AV_FLAG_GADGET_BUSY, false);
}

void CAvGadget::StartLaunch() {
    const i32 sequenceIndex = AvSeqPickIndex(m_model, AV_SEQ_GADGET_LAUNCH);
    const f32 releaseSeconds = AvSeqGetEventTime(m_model, sequenceIndex, AV_EVENT_EXECUTE);
    if (sequenceIndex == SEQ_INDEX_UNDEFINED)
        LogMsg(LOG_ERROR, "Gadget lacks launch animation");
    else if (!std::isfinite(releaseSeconds))
        LogMsg(LOG_ERROR, "Gadget launch animation lacks execute trigger");
    ModelSeqPlayIndex(m_model, sequenceIndex == SEQ_INDEX_UNDEFINED ? 0 : static_cast<u32>(sequenceIndex),
                      MODEL_PLAY_ONCE);
    AddTrigger(AV_TRIGGER_GADGET_PROJECTILE, std::isfinite(releaseSeconds) ? releaseSeconds : 0);
    PlayMoveSound();
}

void AvGadgetActivate(u32 agent, u32 mode) {
    if (CAvGadget * view = FindGadget(agent)) view->Activate(mode);
}
void AvGadgetIdle(u32 agent, u32 mode) {
    if (CAvGadget * view = FindGadget(agent)) view->ReturnToIdle(mode);
}
void AvGadgetLaunch(u32 agent) {
    if (CAvGadget * view = FindGadget(agent)) view->StartLaunch();
}

void CAvGadget::OnAction(AvTrigger * trigger) {
    trigger->ownerLink.Unlink();
    if (trigger->type == AV_TRIGGER_GADGET_EXECUTE) return AvItemRevealBound(m_agent);
    while (AvAction * projectile = trigger->actions.Head()) {
        LaunchProjectile(*projectile);
        AvActionFree(projectile);
    }
}

// --- Projectiles --------------------------------------------------------------------------------------

// Projectiles in flight. They land even if the gadget is removed.
static TList<AvTrigger, &AvTrigger::ownerLink> s_landings;

static void AddLanding(u32 projectileId, f32 seconds) {
    AvTrigger * landing = AvTriggerCreateCallback(AV_TRIGGER_LANDING, seconds, [](AvTrigger * trigger) {
        if (CAvChar * nullView = AvCharNullView()) nullView->PlayProjectileHit(trigger->param);
    });
    landing->param = projectileId;
    s_landings.LinkTail(landing);
}

void CAvGadget::AddProjectile(u32 projectileId, f32 seconds, u32 effect, const MapPos & target) {
    AvTrigger * launch = nullptr;
    for (AvTrigger * trigger : m_triggers)
        if (trigger->type == AV_TRIGGER_GADGET_PROJECTILE) launch = trigger;
    constexpr f32 NO_DELAY = 0;
    if (!launch) launch = AddTrigger(AV_TRIGGER_GADGET_PROJECTILE, NO_DELAY);
    AvAction * projectile = AvActionAlloc(AV_ACTION_PROJECTILE, m_agent);
    projectile->id = projectileId;
    projectile->seconds = seconds > 0 ? seconds : 0;
    projectile->value = effect;
    projectile->point = target;
    launch->actions.LinkTail(projectile);
}

bool CAvGadget::HasPendingProjectile(u32 projectileId) const {
    for (const AvTrigger * trigger : m_triggers)
        for (const AvAction * projectile : trigger->actions)
            if (projectile->id == projectileId) return true;
    return false;
}

void CAvGadget::LaunchProjectile(const AvAction & projectile) {
    constexpr f32 PROBE_RADIUS = 5;
    const u32 file = AvCharEffectFile(projectile.value);
    const Coord3f end = {projectile.point.x, projectile.point.y,
                         MapGetAltitude(projectile.point, PROBE_RADIUS)};
    if (file) AvProjCreate(file, GetActionPoint(AV_ATTACH_GADGET_LAUNCH), end, projectile.seconds);
    AddLanding(projectile.id, projectile.seconds);
}

void AvGadgetProjectile(u32 agent, u32 key, f32 seconds, u32 effect, const MapPos & target) {
    if (CAvGadget * view = FindGadget(agent)) view->AddProjectile(key, seconds, effect, target);
}

void AvGadgetProjectileHit(u32 agent, u32 projectileId, u32 damageKind) {
    CAvChar * const nullView = AvCharNullView();
    if (!nullView) return;  // no map
    AvAction * hit = nullView->PushAction(AV_ACTION_PROJECTILE_HIT);
    hit->id = projectileId;
    hit->value = damageKind;
    const CAvGadget * const view = FindGadget(agent);
    if (view && view->HasPendingProjectile(projectileId)) return;
    for (const AvTrigger * landing : s_landings)
        if (landing->param == projectileId) return;
    AddLanding(projectileId, 0);  // never launched here: it lands immediately
}
