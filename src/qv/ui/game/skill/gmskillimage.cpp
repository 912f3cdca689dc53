/*
 * Draws one skill icon with its frame art and manages the overlays on top of it, each a child
 * frame. The icon model is built only when a draw needs it and is thrown away when the skill or
 * the grey state changes. All images share the frame texture and one quad per frame cell, which
 * exist from class init to class shutdown. Setters mostly create or remove an overlay;
 * UpdateOverlayVisibility then decides which of them may be seen together. The requirements are
 * recomputed on a new skill or agent and, with one style, on game events as well.
 */
#include "qv/ui/game/skill/gmskillimage.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "base/rtl/rtlmath.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/download/dn.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/skill/gmskillicons.h"
#include "qv/ui/game/skill/gmskilloverlays.h"
#include "qv/ui/game/skill/gmskillrequirements.h"
#include "qv/ui/game/skill/skillart.h"
#include "qv/ui/uiart.h"

// --- shared icon geometry: quads with two textures, icon and frame art

static HandleOwner<HGrTexture> s_frameTexture;
// Indexed by frame cell, the value that GetFrameCell returns.
static HandleOwner<HGrGeoset> s_quads[SKILL_FRAMES];

static void OpenSharedIcons() {
    constexpr f32 CROPPED_FRACTION = 1.0f / 16;  // of the icon on each side; hidden below the frame art
    constexpr f32 ART_SIZE = 256, CELL_SIZE = 56;
    // Must come before the acquire, which insists on an open cache. The empty icon stays acquired
    // as long as the class exists, so every image without a skill can use it.
    GmSkillIconsOpen();
    GmSkillIconAcquire(SKILL_ART_EMPTY.file);
    s_frameTexture = GrTextureCreateFromFile(FilePath(SKILL_ART_FRAMES.file),
                                             GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    for (u32 i = 0; i < SKILL_FRAMES; ++i) {
        constexpr u32 COLUMNS = 4;
        // The cells fill the art row by row: cell 5 is column 1, row 1 and starts at (56, 56).
        const f32 x = CELL_SIZE * static_cast<f32>(i % COLUMNS),
                  y = CELL_SIZE * static_cast<f32>(i / COLUMNS);
        // Each entry is an origin and a size. The icon runs from 1/16 to 15/16. The frame cell is
        // inset by half a texel on each side, so cell 5 covers 56.5 to 111.5 and filtering does
        // not pick up the neighbouring cells.
        const FrameUvRect uvRects[] = {
            {{CROPPED_FRACTION, CROPPED_FRACTION}, {1 - 2 * CROPPED_FRACTION, 1 - 2 * CROPPED_FRACTION}},
            {{(x + 0.5f) / ART_SIZE, (y + 0.5f) / ART_SIZE},
             {(CELL_SIZE - 1) / ART_SIZE, (CELL_SIZE - 1) / ART_SIZE}}};
        // A unit quad; OnDraw stretches the model to the real size.
        s_quads[i] = UiGeosetBuildQuad({1, 1}, ArrayLength(uvRects), uvRects);
    }
}
static void CloseSharedIcons() {
    for (HandleOwner<HGrGeoset> & quad : s_quads) quad.Close();
    s_frameTexture.Close();
    // Releasing before the close leaves the empty icon without this user, so the last close can
    // free it.
    GmSkillIconRelease(SKILL_ART_EMPTY.file);
    GmSkillIconsClose();
}

// The icon must already be acquired by the caller. Returns null if either texture is missing;
// otherwise the caller owns the material.
static HGrMaterial BuildIconMaterial(u32 file, bool isGrey) {
    constexpr u32 LAYER_FLAGS = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR |
                                GR_TEXFLAG_CONSTANT_ALPHA | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
    constexpr GrTexOp OPS[] = {GR_TEXOP_BLEND_ALPHA, GR_TEXOP_BLEND_ALPHA};
    constexpr u32 FLAGS[] = {LAYER_FLAGS, LAYER_FLAGS};
    // The icon uses the first set of texture coordinates of the quad and the frame art the second.
    constexpr i32 TEX_COORDS[] = {0, 1};
    const HandleOwner<HGrTexture> icon = GmSkillIconGet(file, isGrey);
    const HGrTexture textures[] = {icon, s_frameTexture};
    if (!textures[0] || !textures[1]) return nullptr;
    return GrMaterialCreate(ArrayLength(OPS), textures, OPS, FLAGS, TEX_COORDS, GR_SAME_TEX_TRANSFORM,
                            FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

// The elite variant is the cell after the normal one. The normal cells must therefore be even, or
// GetDurationColor could not mask the bit off again.
constexpr u32 ELITE_FRAME_BIT = 1;
// Without a type frame all skills share the plain cell, but elite skills still get their own
// variant of it.
static u32 GetFrameCell(u32 skill, bool hasTypeFrame) {
    if (!skill) return SKILL_FRAME;
    const ConstSkill & skillData = ConstSkillGet(skill);
    const u32 frame = !hasTypeFrame                                   ? SKILL_FRAME
                      : skillData.type == SKILL_TYPE_KNACK            ? SKILL_FRAME_BLESSING
                      : skillData.type == SKILL_TYPE_BANE             ? SKILL_FRAME_BANE
                      : skillData.type != SKILL_TYPE_VOW              ? SKILL_FRAME_OTHER
                      : skillData.profession == PROFESSION_REEDKEEPER ? SKILL_FRAME_VOW_OF_REEDS
                                                                      : SKILL_FRAME_VOW;
    return frame + (skillData.flags & SKILL_ELITE ? ELITE_FRAME_BIT : 0);
}

static u32 GetDurationColor(u32 skill, bool hasTypeFrame) {
    if (!skill) return UI_WHITE;
    // The elite bit is removed, so an elite skill has the same colour as a normal one of its type.
    // The default case covers SKILL_FRAME_OTHER.
    switch (hasTypeFrame ? GetFrameCell(skill, hasTypeFrame) & ~ELITE_FRAME_BIT : u32{SKILL_FRAME}) {
    case SKILL_FRAME: return 0xFFC3C1BB;
    case SKILL_FRAME_BLESSING: return 0xFFDFB13E;
    case SKILL_FRAME_BANE: return 0xFFE93DB5;
    case SKILL_FRAME_VOW: return 0xFFA8D438;
    case SKILL_FRAME_VOW_OF_REEDS: return 0xFFBE9F49;
    default: return 0xFF4E9C49;
    }
}

// --- control

namespace {

// Whether an overlay is on is not stored in a member: its child frame either exists or it does
// not. Hidden is a third state, for an overlay that is on but has to give way to another one.
class CSkillImage final : public UiCtlInstance {
public:
    ~CSkillImage() noexcept override {}

    static void OnClassInit() { OpenSharedIcons(); }
    static void OnClassShutdown() { CloseSharedIcons(); }

    void SetSkill(u32 skill);
    void SetAgent(u32 agent);
    void SetKey(u32 key);
    void SetGrey(bool isGrey);
    void SetCharge(u32 current, u32 needed);
    // The timer belongs to the charge overlay, which exists only after SetCharge was called with
    // less than the needed charge.
    void SetChargeTimer(f32 seconds) {
        GmSkillOverlaySetDecayTimer(GetOverlay(GM_SKILL_OVERLAY_CHARGE), seconds);
    }
    void SetDuration(const GmSkillImageTimes & times);
    void SetRecharge(const GmSkillImageTimes & times);
    void SetOverlay(GmSkillOverlay overlay, bool isShown);
    void SetShowReady(bool isAllowed) {
        if (CtlSetIfChanged(&m_canShowReady, isAllowed)) UpdateOverlayVisibility();
    }

private:
    void OnCreate(FrameParam) override;
    void OnDestroy() override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnDraw(const FrameMsgDraw & draw) override;

    bool CreateModelIfNeeded();
    void DiscardModel();

    FrameId GetOverlay(GmSkillOverlay overlay) const { return Child(overlay); }
    // Unlike SetOverlay this does not update the visibility, so a caller whose overlay affects the
    // ready glow must do that itself.
    FrameId GetOrCreateOverlay(GmSkillOverlay overlay) {
        const FrameId frame = GetOverlay(overlay);
        return frame ? frame : GmSkillOverlayCreate(Id(), overlay);
    }
    void UpdateOverlayVisibility();

    bool HasTypeFrame() const { return FrameTestStyles(Id(), GM_SKILL_IMAGE_TYPE_FRAME); }
    void RefreshRequirements();
    void OnAgentFlags(const AgentFlagsChanged & changed) {
        // The first test matters when there is no agent: 0 must not match an empty target.
        if (changed.agent && changed.agent == AvSelectGetTarget()) RefreshRequirements();
    }
    template <class Event>
    void OnWeaponChanged(const Event & changed) {
        // Only slot 0 of this agent's own inventory counts; other equipment changes are ignored.
        if (m_agent && !changed.slot && changed.inventory == GmItemAgentGetInventory(m_agent))
            RefreshRequirements();
    }

    HandleOwner<HGrModel> m_model;
    GmSkillRequirements m_requirements;
    u32 m_skill = 0;
    u32 m_iconFile = 0;  // the skill's icon, which this frame has acquired
    u32 m_agent = 0;
    bool m_isGrey = false;
    bool m_canShowReady = false;
};

}  // namespace

void GmSkillImageProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillImage>(msg); }

void GmSkillImageSetSkill(FrameId image, u32 skill) { CtlCall(image, &CSkillImage::SetSkill, skill); }
void GmSkillImageSetAgent(FrameId image, u32 agent) { CtlCall(image, &CSkillImage::SetAgent, agent); }
void GmSkillImageSetKey(FrameId image, u32 key) { CtlCall(image, &CSkillImage::SetKey, key); }
void GmSkillImageSetCharge(FrameId image, u32 current, u32 needed) {
    CtlCall(image, &CSkillImage::SetCharge, current, needed);
}
void GmSkillImageSetChargeTimer(FrameId image, f32 seconds) {
    CtlCall(image, &CSkillImage::SetChargeTimer, seconds);
}
void GmSkillImageSetDuration(FrameId image, const GmSkillImageTimes & times) {
    CtlCall(image, &CSkillImage::SetDuration, times);
}
void GmSkillImageSetRecharge(FrameId image, const GmSkillImageTimes & times) {
    CtlCall(image, &CSkillImage::SetRecharge, times);
}
void GmSkillImageSetGrey(FrameId image, bool isGrey) { CtlCall(image, &CSkillImage::SetGrey, isGrey); }
void GmSkillImageSetShowReady(FrameId image, bool isAllowed) {
    CtlCall(image, &CSkillImage::SetShowReady, isAllowed);
}

static void SetOverlay(FrameId image, GmSkillOverlay overlay, bool isShown) {
    CtlCall(image, &CSkillImage::SetOverlay, overlay, isShown);
}
void GmSkillImageSetPending(FrameId image, bool isShown) {
    SetOverlay(image, GM_SKILL_OVERLAY_PENDING, isShown);
}
void GmSkillImageSetCasting(FrameId image, bool isShown) {
    SetOverlay(image, GM_SKILL_OVERLAY_CASTING, isShown);
}
void GmSkillImageSetDisabled(FrameId image, bool isShown) {
    SetOverlay(image, GM_SKILL_OVERLAY_DISABLED, isShown);
}
void GmSkillImageSetUnavailable(FrameId image, bool isShown) {
    SetOverlay(image, GM_SKILL_OVERLAY_DIMMED, isShown);
}
void GmSkillImageSetOutline(FrameId image, bool isShown) {
    SetOverlay(image, GM_SKILL_OVERLAY_OUTLINE, isShown);
}
void GmSkillImageSetSelected(FrameId image, bool isShown) {
    SetOverlay(image, GM_SKILL_OVERLAY_SELECTED, isShown);
}
void GmSkillImageSetHovered(FrameId image, bool isShown) {
    SetOverlay(image, GM_SKILL_OVERLAY_HOVERED, isShown);
}
// Does nothing while a capture overlay still exists, so a running effect is not restarted.
void GmSkillImagePlayCapture(FrameId image) { SetOverlay(image, GM_SKILL_OVERLAY_CAPTURE, true); }

void CSkillImage::OnCreate(FrameParam) {
    // Without this style the image does not follow events, and its requirements change only
    // through SetSkill and SetAgent.
    if (!FrameTestStyles(Id(), GM_SKILL_IMAGE_ONLY_FAILED_REQUIREMENTS)) return;
    Listen<AgentFlagsChanged>(&CSkillImage::OnAgentFlags);
    Listen<AgentComboChanged>(&CSkillImage::RefreshRequirements);
    Listen<TargetChanged>(&CSkillImage::RefreshRequirements);
    Listen<ItemEquipped>(&CSkillImage::OnWeaponChanged<ItemEquipped>);
    Listen<ItemUnequipped>(&CSkillImage::OnWeaponChanged<ItemUnequipped>);
}

void CSkillImage::OnDestroy() {
    // Balances the acquire in SetSkill. 0 means that no icon was acquired.
    if (m_iconFile) GmSkillIconRelease(m_iconFile);
}

// --- icon

void CSkillImage::SetSkill(u32 skill) {
    // Skills of other characters come from the server and may be invalid.
    if (skill >= SKILLS || skill == m_skill) return;
    m_skill = skill;
    DiscardModel();
    // This overlay belongs to the previous icon. While it exists, OnDraw would not check whether
    // the new file is present.
    SetOverlay(GM_SKILL_OVERLAY_DOWNLOADING, false);
    const u32 previousFile = std::exchange(m_iconFile, skill ? CharCliSkillGetIconFile(skill) : 0);
    // The new icon is acquired before the old one is released. If both skills use the same file,
    // its user count goes 1, 2, 1 and never drops to 0.
    if (m_iconFile) GmSkillIconAcquire(m_iconFile);
    if (previousFile) GmSkillIconRelease(previousFile);
    // Recolours a bar that is already showing; SetDuration colours one that is created later.
    GmSkillOverlaySetColor(GetOverlay(GM_SKILL_OVERLAY_DURATION), GetDurationColor(m_skill, HasTypeFrame()));
    RefreshRequirements();
}

void CSkillImage::SetAgent(u32 agent) {
    if (CtlSetIfChanged(&m_agent, agent)) RefreshRequirements();
}

void CSkillImage::SetGrey(bool isGrey) {
    if (CtlSetIfChanged(&m_isGrey, isGrey)) DiscardModel();
}

void CSkillImage::DiscardModel() {
    m_model.Close();
    // Clears only the image layer, so that OnDraw is asked for it again and builds the new model.
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_IMAGE));
}

bool CSkillImage::CreateModelIfNeeded() {
    // A failed attempt leaves m_model null, so the next draw tries again.
    if (m_model) return true;
    const HandleOwner<HGrMaterial> material =
        BuildIconMaterial(m_iconFile ? m_iconFile : SKILL_ART_EMPTY.file, m_isGrey);
    const HGrGeoset quad = s_quads[GetFrameCell(m_skill, HasTypeFrame())];
    if (material && quad) m_model = GrModelCreate(quad, material);
    return m_model != nullptr;
}

void CSkillImage::OnDraw(const FrameMsgDraw & draw) {
    // The model is tried last, so an empty rectangle or another layer does not cause one to be
    // built.
    if (!draw.Has(FRAME_LAYER_IMAGE) || MathRectIsEmpty(draw.clientRect) || !CreateModelIfNeeded()) return;
    FrameModelStretch(m_model, draw.clientRect);
    const HGrModel model = m_model;
    FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_IMAGE);
    // Comes after the drawing, so the image shows something while its file is fetched. The
    // downloading overlay also marks the request as made; without that test each draw would
    // request the file again.
    if (!m_iconFile || GetOverlay(GM_SKILL_OVERLAY_DOWNLOADING) || FileExists(nullptr, m_iconFile)) return;
    DnRequestFiles(1, &m_iconFile, DN_REQUEST_HIGH_PRIORITY);
    GmSkillOverlayCreate(Id(), GM_SKILL_OVERLAY_DOWNLOADING, &m_iconFile);
}

void CSkillImage::OnSize(const FrameMsgSize & msg) {
    constexpr FrameMargins CORNER = FRAME_MARGIN_BOTTOM | FRAME_MARGIN_RIGHT;
    if (const FrameId key = GetOverlay(GM_SKILL_OVERLAY_KEY)) {
        // A local copy, because the placing function takes the area by pointer.
        Rect2f layoutArea = {0, 0, msg.size.x, msg.size.y};
        FrameMarginsPlace(key, CORNER, &layoutArea);
    }
}

// --- overlays

void CSkillImage::SetOverlay(GmSkillOverlay overlay, bool isShown) {
    const FrameId frame = GetOverlay(overlay);
    // Nothing to do if the overlay already is as wanted. Repeated calls thus neither restart an
    // overlay nor run the visibility update.
    if (isShown == (frame != FRAME_NONE)) return;
    if (isShown)
        GmSkillOverlayCreate(Id(), overlay);
    else
        FrameDestroy(frame);
    // Any overlay that comes or goes can uncover another one or change the ready glow.
    UpdateOverlayVisibility();
}

void CSkillImage::SetCharge(u32 current, u32 needed) {
    // A skill that needs no charge is full at once, since current >= 0 always holds. The division
    // below therefore never has a zero divisor; 3 of 4 gives 0.75.
    const bool isFull = current >= needed;
    SetOverlay(GM_SKILL_OVERLAY_CHARGE, !isFull);
    if (isFull) return;
    GmSkillOverlaySetCharge(GetOverlay(GM_SKILL_OVERLAY_CHARGE),
                            static_cast<f32>(current) / static_cast<f32>(needed));
}

void CSkillImage::SetDuration(const GmSkillImageTimes & times) {
    // Written as a negation so that a NaN also removes the bar.
    if (!(times.secondsLeft > 0)) return SetOverlay(GM_SKILL_OVERLAY_DURATION, false);
    // Must be read before the next line creates the bar. Only a new bar needs its colour here,
    // because SetSkill recolours an existing one.
    const bool wasHidden = !GetOverlay(GM_SKILL_OVERLAY_DURATION);
    const FrameId bar = GetOrCreateOverlay(GM_SKILL_OVERLAY_DURATION);
    if (wasHidden) GmSkillOverlaySetColor(bar, GetDurationColor(m_skill, HasTypeFrame()));
    GmSkillOverlaySetDuration(bar, times);
}

void CSkillImage::SetRecharge(const GmSkillImageTimes & times) {
    // Creates the overlay first, so that the times below have a frame to go to. Zero or negative
    // time removes it instead.
    SetOverlay(GM_SKILL_OVERLAY_RECHARGE, times.secondsLeft > 0);
    if (times.secondsLeft > 0) GmSkillOverlaySetRecharge(GetOverlay(GM_SKILL_OVERLAY_RECHARGE), times);
}

void CSkillImage::SetKey(u32 key) {
    // OS_KEYS itself is allowed and means that no key is shown.
    if (!VERIFY(key <= OS_KEYS)) return;
    SetOverlay(GM_SKILL_OVERLAY_KEY, key != OS_KEYS);
    if (key != OS_KEYS) GmSkillOverlaySetKey(GetOverlay(GM_SKILL_OVERLAY_KEY), key);
}

void CSkillImage::OnNotify(const FrameNotifyMsg & notify) {
    // The image removes the overlay when the recharge is reported as done; the visibility update
    // in SetOverlay can then reveal a pending overlay or the ready glow.
    if (notify.Is<GmSkillRechargeDone>()) SetOverlay(GM_SKILL_OVERLAY_RECHARGE, false);
}

// Overlays hide each other by priority: not usable here, recharging, pending, charging. The ready glow needs all of
// them absent.
void CSkillImage::UpdateOverlayVisibility() {
    const auto hasOverlay = [&](GmSkillOverlay overlay) { return GetOverlay(overlay) != FRAME_NONE; };
    // Returns whether the overlay is now visible, not whether it exists, so each result below can
    // feed the next condition.
    const auto showOverlay = [&](GmSkillOverlay overlay, bool isShown) {
        if (hasOverlay(overlay)) FrameShow(GetOverlay(overlay), isShown);
        return hasOverlay(overlay) && isShown;
    };
    const bool isDimmed = hasOverlay(GM_SKILL_OVERLAY_DIMMED);
    const bool isRecharging = showOverlay(GM_SKILL_OVERLAY_RECHARGE, !isDimmed);
    // With both a recharge and a pending overlay, only the recharge shows and isPending is false.
    // Once the recharge is removed, the next update shows the pending one.
    const bool isPending = showOverlay(GM_SKILL_OVERLAY_PENDING, !isDimmed && !isRecharging);
    const bool isCharging = showOverlay(GM_SKILL_OVERLAY_CHARGE, !isDimmed && !isPending);
    const bool isReady = m_canShowReady && !isDimmed && !isRecharging && !isPending && !isCharging &&
                         !m_requirements.hasFailed;
    // The glow is created or destroyed only on a change, so one that is already showing is left
    // alone.
    if (isReady == hasOverlay(GM_SKILL_OVERLAY_READY)) return;
    if (isReady)
        GmSkillOverlayCreate(Id(), GM_SKILL_OVERLAY_READY);
    else
        FrameDestroy(GetOverlay(GM_SKILL_OVERLAY_READY));
}

void CSkillImage::RefreshRequirements() {
    const GmSkillRequirements requirements = GmSkillGetRequirements(
        m_skill, m_agent, FrameTestStyles(Id(), GM_SKILL_IMAGE_ONLY_FAILED_REQUIREMENTS));
    // m_requirements starts with default values, so a skill without requirements creates no
    // overlay at all.
    if (requirements == m_requirements) return;
    // Stored before any overlay changes, since UpdateOverlayVisibility reads hasFailed from it.
    m_requirements = requirements;
    if (requirements == GmSkillRequirements()) return SetOverlay(GM_SKILL_OVERLAY_REQUIREMENTS, false);
    GmSkillOverlaySetRequirements(GetOrCreateOverlay(GM_SKILL_OVERLAY_REQUIREMENTS), requirements);
    // Needed even if the overlay already existed: hasFailed may have changed and with it the ready
    // glow.
    UpdateOverlayVisibility();
}
