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
        const FrameTexels texels[] = {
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

    bool OnSkillMsg(const FrameMsg & msg);

private:
    void OnCreate(FrameParam) override;
    void OnDestroy() override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnDraw(const FrameMsgDraw & draw) override;

    void SetSkill(u32 skill);
    void SetGrey(bool isGrey);
    void SetCharge(const GmSkillImageSetCharge & charge);
    void SetDuration(const GmSkillImageTimes & seconds);
    void SetRecharge(const GmSkillImageTimes & seconds);
    void SetKey(u32 key);
    void SetFlag(bool * flag, bool isOn) {
        if (std::exchange(*flag, isOn) != isOn) ShowMarks();
    }
    bool EnsureModel();
    void DropModel();

    FrameId Mark(GmSkillMark mark) const { return Child(mark); }
    FrameId Need(GmSkillMark mark) {
        const FrameId frame = Mark(mark);
        return frame ? frame : GmSkillMarkCreate(Id(), mark);
    }
    void SetMark(GmSkillMark mark, bool isOn);
    void ShowMarks();

    bool IsByType() const { return FrameTestStyles(Id(), GM_SKILL_IMAGE_BY_TYPE); }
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

// Lists hold a thousand of these, so that what they hear stands here once, and not in each.
bool CSkillImage::OnSkillMsg(const FrameMsg & msg) {
    switch (msg.id) {
    case GmSkillImagePlayCapture::ID: SetMark(GM_SKILL_MARK_CAPTURE, true); return true;
    case GmSkillImageGetModel::ID:
        if (EnsureModel()) msg.Data<GmSkillImageGetModel>().model = GrModelClone(m_model);
        return true;
    case GmSkillImageSetAgent::ID:
        if (const u32 agent = msg.Data<GmSkillImageSetAgent>().agent; std::exchange(m_agent, agent) != agent)
            RefreshNeeds();
        return true;
    case GmSkillImageSetCharge::ID: SetCharge(msg.Data<GmSkillImageSetCharge>()); return true;
    case GmSkillImageSetChargeTimer::ID:
        if (const FrameId charge = Mark(GM_SKILL_MARK_CHARGE))
            FrameSend(charge, GmSkillMarkSetFading{msg.Data<GmSkillImageSetChargeTimer>().seconds});
        return true;
    case GmSkillImageSetCrossed::ID:
        SetMark(GM_SKILL_MARK_CROSSED, msg.Data<GmSkillImageSetCrossed>().isOn);
        return true;
    case GmSkillImageSetGrey::ID: SetGrey(msg.Data<GmSkillImageSetGrey>().isOn); return true;
    case GmSkillImageSetDuration::ID: SetDuration(msg.Data<GmSkillImageSetDuration>().seconds); return true;
    case GmSkillImageSetDimmed::ID:
        SetMark(GM_SKILL_MARK_DIMMED, msg.Data<GmSkillImageSetDimmed>().isOn);
        return true;
    case GmSkillImageSetOutline::ID:
        SetMark(GM_SKILL_MARK_OUTLINE, msg.Data<GmSkillImageSetOutline>().isOn);
        return true;
    case GmSkillImageSetKey::ID: SetKey(msg.Data<GmSkillImageSetKey>().key); return true;
    case GmSkillImageSetHot::ID: SetMark(GM_SKILL_MARK_HOT, msg.Data<GmSkillImageSetHot>().isOn); return true;
    case GmSkillImageSetPending::ID:
        SetMark(GM_SKILL_MARK_PENDING, msg.Data<GmSkillImageSetPending>().isOn);
        return true;
    case GmSkillImageSetCasting::ID:
        SetMark(GM_SKILL_MARK_CASTING, msg.Data<GmSkillImageSetCasting>().isOn);
        return true;
    case GmSkillImageSetRecharge::ID: SetRecharge(msg.Data<GmSkillImageSetRecharge>().seconds); return true;
    case GmSkillImageSetSelected::ID:
        SetMark(GM_SKILL_MARK_SELECTED, msg.Data<GmSkillImageSetSelected>().isOn);
        return true;
    case GmSkillImageSetShowReady::ID:
        SetFlag(&m_showsReady, msg.Data<GmSkillImageSetShowReady>().isOn);
        return true;
    case GmSkillImageSetSkill::ID: SetSkill(msg.Data<GmSkillImageSetSkill>().skill); return true;
    default: return false;
    }
}

void GmSkillImageProc(const FrameMsg & msg) {
    if (msg.id >= FRAME_MSG_EX && msg.id < FRAME_EVENT && msg.param && *msg.param)
        if (UiCtlInstanceGet<CSkillImage>(msg)->OnSkillMsg(msg)) return;
    UiCtlInstanceProc<CSkillImage>(msg);
}

void CSkillImage::OnCreate(FrameParam) {
    if (!FrameTestStyles(Id(), GM_SKILL_IMAGE_WARNS)) return;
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
    if (const FrameId bar = Mark(GM_SKILL_MARK_DURATION))
        FrameSend(bar, GmSkillMarkSetColor{ColorOf(m_skill, IsByType())});
    RefreshNeeds();
}

void CSkillImage::SetGrey(bool isGrey) {
    if (std::exchange(m_isGrey, isGrey) != isGrey) DropModel();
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
    FrameModelStretch(m_model, draw.size);
    const HGrModel model = m_model;
    FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_IMAGE);
    if (!m_file || Mark(GM_SKILL_MARK_WAITING) || FileExists(nullptr, m_file)) return;
    DnRequestFiles(1, &m_file, DN_REQUEST_FIRST);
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

void CSkillImage::SetCharge(const GmSkillImageSetCharge & charge) {
    const bool isFull = charge.current >= charge.needed;
    SetMark(GM_SKILL_MARK_CHARGE, !isFull);
    if (isFull) return;
    const f32 part = static_cast<f32>(charge.current) / static_cast<f32>(charge.needed);
    FrameSend(Mark(GM_SKILL_MARK_CHARGE), GmSkillMarkSetCharge{part});
}

void CSkillImage::SetDuration(const GmSkillImageTimes & seconds) {
    if (!(seconds.left > 0)) return SetMark(GM_SKILL_MARK_DURATION, false);
    const bool isNew = !Mark(GM_SKILL_MARK_DURATION);
    const FrameId bar = Need(GM_SKILL_MARK_DURATION);
    if (isNew) FrameSend(bar, GmSkillMarkSetColor{ColorOf(m_skill, IsByType())});
    FrameSend(bar, GmSkillMarkSetDuration{seconds});
}

void CSkillImage::SetRecharge(const GmSkillImageTimes & seconds) {
    SetMark(GM_SKILL_MARK_RECHARGE, seconds.left > 0);
    if (seconds.left > 0) FrameSend(Mark(GM_SKILL_MARK_RECHARGE), GmSkillMarkSetRecharge{seconds});
}

void CSkillImage::SetKey(u32 key) {
    if (!VERIFY(key <= OS_KEYS)) return;
    SetMark(GM_SKILL_MARK_KEY, key != OS_KEYS);
    if (key != OS_KEYS) FrameSend(Mark(GM_SKILL_MARK_KEY), GmSkillMarkSetKey{key});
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
    const GmSkillNeeds needs = GmSkillGetNeeds(m_skill, m_agent, FrameTestStyles(Id(), GM_SKILL_IMAGE_WARNS));
    if (needs == m_needs) return;
    m_needs = needs;
    if (needs == GmSkillNeeds()) return SetMark(GM_SKILL_MARK_NEEDS, false);
    FrameSend(Need(GM_SKILL_MARK_NEEDS), GmSkillMarkSetNeeds{needs});
    ShowMarks();
}
