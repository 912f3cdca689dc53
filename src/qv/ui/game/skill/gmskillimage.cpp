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
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/skill/gmskillicons.h"
#include "qv/ui/game/skill/gmskillmarks.h"
#include "qv/ui/game/skill/gmskillneeds.h"
#include "qv/ui/game/skill/skillart.h"
#include "qv/ui/uiart.h"

// --- the icon within its frame: one square with two pictures ----------------------------------------------

static HandleOwner<HGrTexture> s_frames;
static HandleOwner<HGrGeoset> s_squares[SKILL_FRAMES];

static void OpenIcons() {
    constexpr f32 EDGE = 1.0f / 16;  // of the icon's file: what is within it shows
    constexpr f32 SIDE = 256, CELL = 56;
    GmSkillIconsOpen();
    GmSkillIconHold(SKILL_ART_EMPTY.file);
    s_frames = GrTextureCreateFromFile(FilePath(SKILL_ART_FRAMES.file),
                                       GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    for (u32 i = 0; i < SKILL_FRAMES; ++i) {
        constexpr u32 COLUMNS = 4;
        const f32 x = CELL * static_cast<f32>(i % COLUMNS), y = CELL * static_cast<f32>(i / COLUMNS);
        const FrameUvRect texels[] = {
            {{EDGE, EDGE}, {1 - 2 * EDGE, 1 - 2 * EDGE}},
            {{(x + 0.5f) / SIDE, (y + 0.5f) / SIDE}, {(CELL - 1) / SIDE, (CELL - 1) / SIDE}}};
        s_squares[i] = UiGeosetBuildQuad({1, 1}, ArrayLength(texels), texels);
    }
}
static void CloseIcons() {
    for (HandleOwner<HGrGeoset> & square : s_squares) square.Close();
    s_frames.Close();
    GmSkillIconRelease(SKILL_ART_EMPTY.file);
    GmSkillIconsClose();
}

static HGrMaterial BuildMaterial(u32 file, bool isGrey) {
    constexpr u32 FLAG = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA |
                         GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
    constexpr GrTexOp OPS[] = {GR_TEXOP_BLEND_ALPHA, GR_TEXOP_BLEND_ALPHA};
    constexpr u32 FLAGS[] = {FLAG, FLAG};
    constexpr i32 COORDS[] = {0, 1};
    const HandleOwner<HGrTexture> icon = GmSkillIconGet(file, isGrey);
    const HGrTexture textures[] = {icon, s_frames};
    if (!textures[0] || !textures[1]) return nullptr;
    return GrMaterialCreate(2, textures, OPS, FLAGS, COORDS, nullptr, FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

static u32 FrameOf(u32 skill, bool isByType) {
    if (!skill) return SKILL_FRAME;
    const ConstSkill & row = ConstSkillGet(skill);
    const u32 frame = !isByType                                 ? SKILL_FRAME
                      : row.type == SKILL_TYPE_KNACK            ? SKILL_FRAME_BLESSING
                      : row.type == SKILL_TYPE_BANE             ? SKILL_FRAME_BANE
                      : row.type != SKILL_TYPE_VOW              ? SKILL_FRAME_OTHER
                      : row.profession == PROFESSION_REEDKEEPER ? SKILL_FRAME_VOW_OF_REEDS
                                                                : SKILL_FRAME_VOW;
    return frame + (row.flags & SKILL_ELITE ? 1 : 0);
}

static u32 ColorOf(u32 skill, bool isByType) {  // of the bar that tells how long it lasts
    if (!skill) return 0xFFFFFFFF;
    switch (isByType ? FrameOf(skill, true) & ~1u : u32{SKILL_FRAME}) {
    case SKILL_FRAME: return 0xFFC3C1BB;
    case SKILL_FRAME_BLESSING: return 0xFFDFB13E;
    case SKILL_FRAME_BANE: return 0xFFE93DB5;
    case SKILL_FRAME_VOW: return 0xFFA8D438;
    case SKILL_FRAME_VOW_OF_REEDS: return 0xFFBE9F49;
    default: return 0xFF4E9C49;
    }
}

// --- the control ------------------------------------------------------------------------------------------

namespace {

class CSkillImage final : public UiCtlInstance {
public:
    ~CSkillImage() noexcept override {}

    static void OnClassInit() { OpenIcons(); }
    static void OnClassShutdown() { CloseIcons(); }

    void SetSkill(u32 skill);
    void SetAgent(u32 agent);
    void SetKey(u32 key);
    void SetGrey(bool isGrey);
    void SetCharge(u32 current, u32 needed);
    void SetChargeTimer(f32 seconds) { GmSkillMarkSetFading(Mark(GM_SKILL_MARK_CHARGE), seconds); }
    void SetDuration(const GmSkillImageTimes & times);
    void SetRecharge(const GmSkillImageTimes & times);
    void SetMark(GmSkillMark mark, bool isOn);
    void SetShowReady(bool isOn) {
        if (CtlSetIfChanged(&m_showsReady, isOn)) ShowMarks();
    }

private:
    void OnCreate(FrameParam) override;
    void OnDestroy() override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnDraw(const FrameMsgDraw & draw) override;

    bool EnsureModel();
    void DropModel();

    FrameId Mark(GmSkillMark mark) const { return Child(mark); }
    FrameId Need(GmSkillMark mark) {
        const FrameId frame = Mark(mark);
        return frame ? frame : GmSkillMarkCreate(Id(), mark);
    }
    void ShowMarks();

    bool IsByType() const { return FrameTestStyles(Id(), GM_SKILL_IMAGE_TYPE_FRAME); }
    void RefreshNeeds();
    void OnAgentFlags(const AgentFlagsChanged & changed) {
        if (changed.agent && changed.agent == AvSelectGetTarget()) RefreshNeeds();
    }
    template <class M>
    void OnWeapon(const M & changed) {
        if (m_agent && !changed.slot && changed.inventory == GmItemAgentGetInventory(m_agent)) RefreshNeeds();
    }

    HandleOwner<HGrModel> m_model;
    GmSkillNeeds m_needs;
    u32 m_skill = 0;
    u32 m_file = 0;  // of its icon, which is held
    u32 m_agent = 0;
    bool m_isGrey = false;
    bool m_showsReady = false;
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
void GmSkillImageSetGrey(FrameId image, bool isOn) { CtlCall(image, &CSkillImage::SetGrey, isOn); }
void GmSkillImageSetShowReady(FrameId image, bool isOn) { CtlCall(image, &CSkillImage::SetShowReady, isOn); }

static void SetMark(FrameId image, GmSkillMark mark, bool isOn) {
    CtlCall(image, &CSkillImage::SetMark, mark, isOn);
}
void GmSkillImageSetPending(FrameId image, bool isOn) { SetMark(image, GM_SKILL_MARK_PENDING, isOn); }
void GmSkillImageSetCasting(FrameId image, bool isOn) { SetMark(image, GM_SKILL_MARK_CASTING, isOn); }
void GmSkillImageSetCrossed(FrameId image, bool isOn) { SetMark(image, GM_SKILL_MARK_CROSSED, isOn); }
void GmSkillImageSetDimmed(FrameId image, bool isOn) { SetMark(image, GM_SKILL_MARK_DIMMED, isOn); }
void GmSkillImageSetOutline(FrameId image, bool isOn) { SetMark(image, GM_SKILL_MARK_OUTLINE, isOn); }
void GmSkillImageSetSelected(FrameId image, bool isOn) { SetMark(image, GM_SKILL_MARK_SELECTED, isOn); }
void GmSkillImageSetHovered(FrameId image, bool isOn) { SetMark(image, GM_SKILL_MARK_HOT, isOn); }
void GmSkillImagePlayCapture(FrameId image) { SetMark(image, GM_SKILL_MARK_CAPTURE, true); }

void CSkillImage::OnCreate(FrameParam) {
    if (!FrameTestStyles(Id(), GM_SKILL_IMAGE_ONLY_UNMET_NEEDS)) return;
    Listen<AgentFlagsChanged>(&CSkillImage::OnAgentFlags);
    Listen<AgentComboChanged>(&CSkillImage::RefreshNeeds);
    Listen<TargetChanged>(&CSkillImage::RefreshNeeds);
    Listen<ItemEquipped>(&CSkillImage::OnWeapon<ItemEquipped>);
    Listen<ItemUnequipped>(&CSkillImage::OnWeapon<ItemUnequipped>);
}

void CSkillImage::OnDestroy() {
    if (m_file) GmSkillIconRelease(m_file);
}

// --- its icon

void CSkillImage::SetSkill(u32 skill) {
    if (skill >= SKILLS || skill == m_skill) return;  // what others use is told by the server
    m_skill = skill;
    DropModel();
    SetMark(GM_SKILL_MARK_WAITING, false);
    const u32 before = std::exchange(m_file, skill ? CharCliSkillGetIconFile(skill) : 0);
    if (m_file) GmSkillIconHold(m_file);
    if (before) GmSkillIconRelease(before);
    GmSkillMarkSetColor(Mark(GM_SKILL_MARK_DURATION), ColorOf(m_skill, IsByType()));
    RefreshNeeds();
}

void CSkillImage::SetAgent(u32 agent) {
    if (CtlSetIfChanged(&m_agent, agent)) RefreshNeeds();
}

void CSkillImage::SetGrey(bool isGrey) {
    if (CtlSetIfChanged(&m_isGrey, isGrey)) DropModel();
}

void CSkillImage::DropModel() {
    m_model.Close();
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_IMAGE));
}

bool CSkillImage::EnsureModel() {
    if (m_model) return true;
    const HandleOwner<HGrMaterial> material = BuildMaterial(m_file ? m_file : SKILL_ART_EMPTY.file, m_isGrey);
    const HGrGeoset square = s_squares[FrameOf(m_skill, IsByType())];
    if (material && square) m_model = GrModelCreate(square, material);
    return m_model != nullptr;
}

void CSkillImage::OnDraw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_IMAGE) || MathRectIsEmpty(draw.client) || !EnsureModel()) return;
    FrameModelStretch(m_model, draw.client);
    const HGrModel model = m_model;
    FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_IMAGE);
    if (!m_file || Mark(GM_SKILL_MARK_WAITING) || FileExists(nullptr, m_file)) return;
    DnRequestFiles(1, &m_file, DN_REQUEST_HIGH_PRIORITY);
    GmSkillMarkCreate(Id(), GM_SKILL_MARK_WAITING, &m_file);
}

void CSkillImage::OnSize(const FrameMsgSize & msg) {
    constexpr FrameMargins CORNER = FRAME_MARGIN_BOTTOM | FRAME_MARGIN_RIGHT;
    if (const FrameId key = Mark(GM_SKILL_MARK_KEY)) {
        Rect2f room = {0, 0, msg.size.x, msg.size.y};
        FrameMarginsPlace(key, CORNER, &room);
    }
}

// --- marks

void CSkillImage::SetMark(GmSkillMark mark, bool isOn) {
    const FrameId frame = Mark(mark);
    if (isOn == (frame != FRAME_NONE)) return;
    if (isOn)
        GmSkillMarkCreate(Id(), mark);
    else
        FrameDestroy(frame);
    ShowMarks();
}

void CSkillImage::SetCharge(u32 current, u32 needed) {
    const bool isFull = current >= needed;
    SetMark(GM_SKILL_MARK_CHARGE, !isFull);
    if (isFull) return;
    GmSkillMarkSetCharge(Mark(GM_SKILL_MARK_CHARGE), static_cast<f32>(current) / static_cast<f32>(needed));
}

void CSkillImage::SetDuration(const GmSkillImageTimes & times) {
    if (!(times.left > 0)) return SetMark(GM_SKILL_MARK_DURATION, false);
    const bool isNew = !Mark(GM_SKILL_MARK_DURATION);
    const FrameId bar = Need(GM_SKILL_MARK_DURATION);
    if (isNew) GmSkillMarkSetColor(bar, ColorOf(m_skill, IsByType()));
    GmSkillMarkSetDuration(bar, times);
}

void CSkillImage::SetRecharge(const GmSkillImageTimes & times) {
    SetMark(GM_SKILL_MARK_RECHARGE, times.left > 0);
    if (times.left > 0) GmSkillMarkSetRecharge(Mark(GM_SKILL_MARK_RECHARGE), times);
}

void CSkillImage::SetKey(u32 key) {
    if (!VERIFY(key <= OS_KEYS)) return;
    SetMark(GM_SKILL_MARK_KEY, key != OS_KEYS);
    if (key != OS_KEYS) GmSkillMarkSetKey(Mark(GM_SKILL_MARK_KEY), key);
}

void CSkillImage::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<GmSkillMarkDone>()) SetMark(GM_SKILL_MARK_RECHARGE, false);
}

// What weighs more hides the rest: not here, not yet, about to happen, not charged.
void CSkillImage::ShowMarks() {
    const auto has = [&](GmSkillMark mark) { return Mark(mark) != FRAME_NONE; };
    const auto show = [&](GmSkillMark mark, bool isShown) {
        if (has(mark)) FrameShow(Mark(mark), isShown);
        return has(mark) && isShown;
    };
    const bool isDimmed = has(GM_SKILL_MARK_DIMMED);
    const bool recharges = show(GM_SKILL_MARK_RECHARGE, !isDimmed);
    const bool isPending = show(GM_SKILL_MARK_PENDING, !isDimmed && !recharges);
    const bool isCharging = show(GM_SKILL_MARK_CHARGE, !isDimmed && !isPending);
    const bool isReady =
        m_showsReady && !isDimmed && !recharges && !isPending && !isCharging && !m_needs.isMissing;
    if (isReady == has(GM_SKILL_MARK_READY)) return;
    if (isReady)
        GmSkillMarkCreate(Id(), GM_SKILL_MARK_READY);
    else
        FrameDestroy(Mark(GM_SKILL_MARK_READY));
}

void CSkillImage::RefreshNeeds() {
    const GmSkillNeeds needs =
        GmSkillGetNeeds(m_skill, m_agent, FrameTestStyles(Id(), GM_SKILL_IMAGE_ONLY_UNMET_NEEDS));
    if (needs == m_needs) return;
    m_needs = needs;
    if (needs == GmSkillNeeds()) return SetMark(GM_SKILL_MARK_NEEDS, false);
    GmSkillMarkSetNeeds(Need(GM_SKILL_MARK_NEEDS), needs);
    ShowMarks();
}
