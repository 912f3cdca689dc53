#include "qv/ui/game/agent/gmeffects.h"
#include "base/rtl/rtlmath.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclireward.h"
#include "qv/const/constskill.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/agent/gmeffecticon.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/panels/gmpanels.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr u32 SKILL_MISSION = 1912;  // pseudo skill that stands for the mission

// An icon's child code contains its kind and id.
constexpr u32 KIND_SHIFT = 24, ID_MASK = (1u << KIND_SHIFT) - 1;
constexpr u32 ToChildCode(GmEffect::Kind kind, u32 id) { return (kind + 1) << KIND_SHIFT | (id & ID_MASK); }
constexpr GmEffect::Kind GetKind(u32 code) { return static_cast<GmEffect::Kind>((code >> KIND_SHIFT) - 1); }

// Returns the position in the sort order.
u32 GetSortGroup(u32 code) {
    const GmEffect::Kind kind = GetKind(code);
    if (kind != GmEffect::SKILL) return kind;
    constexpr SkillType TYPE_ORDER[] = {SKILL_TYPE_KNACK, SKILL_TYPE_BANE,    SKILL_TYPE_GLOBAL,
                                        SKILL_TYPE_OATH,  SKILL_TYPE_SPELL,   SKILL_TYPE_FOOTING,
                                        SKILL_TYPE_PLAIN, SKILL_TYPE_PITFALL, SKILL_TYPE_VOW};
    const SkillType type = ConstSkillGet(code & ID_MASK).type;
    return GmEffect::SKILL + static_cast<u32>(std::ranges::find(TYPE_ORDER, type) - std::begin(TYPE_ORDER));
}

enum IconAge : bool {
    EXISTING_ICON,
    NEW_ICON,
};

class CEffects final : public UiCtlInstance {
public:
    void SetIconSize(f32 size) {
        if (CtlSetIfChanged(&m_iconSize, size)) FrameRelayout(Id());
    }

private:
    void OnCreate(FrameParam) override;
    void OnMoved(const FrameMsgMoved & moved) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;

    void SetAgent(const GmSetAgent & msg);

    // --- events
    void OnBuffAdded(const BuffAdded & event) {
        if (event.agent == m_agent) AddOrUpdateSkill(event.buff->skill);
    }
    void OnBuffRenewed() { UpdateIconsOfKind(GmEffect::SKILL); }
    void OnBuffRemoved() {
        UpdateIconsOfKind(GmEffect::SKILL);
        UpdateIconsOfKind(GmEffect::MISSION);
    }
    void OnUpkeepStarted(const UpkeepStarted & event) {
        if (event.agent == m_agent) AddOrUpdateEffect(GmEffect::UPKEEP, event.buff->buffId);
    }
    void OnUpkeepEnded(const UpkeepEnded & event) {
        if (event.agent == m_agent) UpdateIconsOfKind(GmEffect::UPKEEP);
    }
    void OnCounterChanged(const CounterChanged & event) {
        if (event.agent == m_agent) AddOrUpdateEffect(GmEffect::COUNTER);
    }
    void OnMoraleChanged(const MoraleChanged & event) {
        if (event.agent == m_agent) AddOrUpdateEffect(GmEffect::MORALE);
    }
    void OnMissionChanged() { UpdateIconsOfKind(GmEffect::MISSION); }

    // --- icons
    void AddOrUpdateSkill(u32 skill) {
        skill == SKILL_MISSION ? AddOrUpdateEffect(GmEffect::MISSION)
                               : AddOrUpdateEffect(GmEffect::SKILL, skill);
        if (skill < SKILLS && ConstSkillGet(skill).type != SKILL_TYPE_KNACK) HelpGuideNoteSkill(skill);
    }
    void AddOrUpdateEffect(GmEffect::Kind kind, u32 id = 0);
    void UpdateIconsOfKind(GmEffect::Kind kind);
    void UpdateOrRemoveIcon(FrameId icon, IconAge age);
    void MoveToGroupEndAndPop(FrameId icon, IconAge age);
    FrameId GetNextIcon(FrameId icon) const { return FrameGetRelative(Id(), FRAME_NEXT, icon); }

    f32 CalcIconSize(const Coord2f & area) const;
    void RefreshTipAnchors(FrameId icon);
    bool HasStyle(u32 style) const { return FrameTestStyles(Id(), style) != 0; }

    u32 m_agent = 0;
    f32 m_iconSize = 52;
    i32 m_topDepth = 0;
    GmScreenQuadrant m_quadrant = {};
    bool m_isVertical = false;
};

}  // namespace

void GmEffectsProc(const FrameMsg & msg) { UiCtlInstanceProc<CEffects>(msg); }
void GmEffectsSetIconSize(FrameId effects, f32 size) { CtlCall(effects, &CEffects::SetIconSize, size); }

void CEffects::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Handle<GmSetAgent>(&CEffects::SetAgent);
    if (HasStyle(GM_EFFECTS_UPKEEP)) {
        Listen<UpkeepStarted>(&CEffects::OnUpkeepStarted);
        Listen<UpkeepEnded>(&CEffects::OnUpkeepEnded);
        return;
    }
    Listen<BuffAdded>(&CEffects::OnBuffAdded);
    Listen<BuffRenewed>(&CEffects::OnBuffRenewed);
    Listen<BuffRemoved>(&CEffects::OnBuffRemoved);
    Listen<CounterChanged>(&CEffects::OnCounterChanged);
    Listen<MoraleChanged>(&CEffects::OnMoraleChanged);
    Listen<ObjectiveCountChanged>(&CEffects::OnMissionChanged);
    Listen<ProgressReward>(&CEffects::OnMissionChanged);
}

void CEffects::SetAgent(const GmSetAgent & msg) {
    if (std::exchange(m_agent, msg.agent) == msg.agent) return;
    FrameDestroyChildren(Id());
    if (!m_agent) return;
    if (HasStyle(GM_EFFECTS_UPKEEP)) {
        for (const ActiveUpkeep & upkeep : CharCliAgentGetUpkeeps(m_agent))
            AddOrUpdateEffect(GmEffect::UPKEEP, upkeep.buffId);
        return;
    }
    AddOrUpdateEffect(GmEffect::COUNTER);
    AddOrUpdateEffect(GmEffect::MORALE);
    for (const ActiveBuff & buff : CharCliAgentGetBuffs(m_agent)) AddOrUpdateSkill(buff.skill);
}

// --- updates

void CEffects::AddOrUpdateEffect(GmEffect::Kind kind, u32 id) {
    const u32 code = ToChildCode(kind, id);
    const FrameId existingIcon = Child(code);
    if (existingIcon) return UpdateOrRemoveIcon(existingIcon, EXISTING_ICON);
    const GmEffect effect = {.kind = kind, .id = id, .agent = m_agent};
    const u32 styles = FRAME_STYLE_SIZED | (HasStyle(GM_EFFECTS_COMPACT) ? GM_EFFECT_ICON_COMPACT : 0);
    UpdateOrRemoveIcon(FrameCreate(Id(), styles, code, GmEffectGetIconProc(kind), &effect), NEW_ICON);
}

void CEffects::UpdateIconsOfKind(GmEffect::Kind kind) {
    for (const FrameId icon : FrameGetChildren(Id()))
        if (GetKind(FrameGetChildId(icon)) == kind) UpdateOrRemoveIcon(icon, EXISTING_ICON);
}

void CEffects::UpdateOrRemoveIcon(FrameId icon, IconAge age) {
    if (!icon) return;
    const GmEffectUpdate update = GmEffectIconUpdate(icon);
    if (update.hasEnded) return FrameDestroy(icon);
    if (age == NEW_ICON) RefreshTipAnchors(icon);
    if (age == NEW_ICON || update.isRenewed) MoveToGroupEndAndPop(icon, age);
}

// Moves the icon to the end of its group. Plays the animation if it is new or has moved.
void CEffects::MoveToGroupEndAndPop(FrameId icon, IconAge age) {
    const u32 group = GetSortGroup(FrameGetChildId(icon));
    FrameId next = FrameGetRelative(Id(), FRAME_FIRST);
    while (next && GetSortGroup(FrameGetChildId(next)) <= group) next = GetNextIcon(next);
    const bool isMoved = next != GetNextIcon(icon);
    if (isMoved) {
        FrameSetSiblingOrder(icon, FRAME_ORDER_BEFORE, next);  // no next icon: moves it to the end
        FrameInvalidateLayout(Id());
    }
    if (!isMoved && age == EXISTING_ICON) return;
    GmEffectIconPlayPopAnimation(icon);
    FrameSetDepth(icon, m_topDepth++);
}

// --- layout

void CEffects::RefreshTipAnchors(FrameId icon) {
    const FrameTipAnchor left = FRAME_TIP_LEFT, right = FRAME_TIP_RIGHT, bottom = FRAME_TIP_BOTTOM,
                         top = FRAME_TIP_TOP;
    const FrameTipAnchor innerX = m_quadrant.isRight ? left : right,
                         outerX = m_quadrant.isRight ? right : left;
    const FrameTipAnchor innerY = m_quadrant.isUpper ? bottom : top,
                         outerY = m_quadrant.isUpper ? top : bottom;
    GmEffectIconSetTips(icon, m_isVertical ? innerX | outerY : outerX | innerY, outerX | outerY);
}

void CEffects::OnMoved(const FrameMsgMoved & moved) {
    const GmScreenQuadrant quadrant = GmGetScreenQuadrant(Id());
    const bool isVertical = moved.size.x < moved.size.y;
    if (quadrant.isRight == m_quadrant.isRight && quadrant.isUpper == m_quadrant.isUpper &&
        isVertical == m_isVertical)
        return;
    m_quadrant = quadrant;
    m_isVertical = isVertical;
    for (const FrameId icon : FrameGetChildren(Id())) RefreshTipAnchors(icon);
    FrameInvalidateLayout(Id());
}

// With GM_EFFECTS_FILL, icons shrink until all fit, because the skill bar is next to them.
f32 CEffects::CalcIconSize(const Coord2f & area) const {
    constexpr f32 MIN_SIZE = 24, SIZE_STEP = 2;
    f32 iconSize = std::max(std::min({area.x, area.y, m_iconSize}), 1.0f);
    const f32 iconCount = static_cast<f32>(FrameGetChildren(Id()).size());
    while (HasStyle(GM_EFFECTS_FILL) && iconSize > MIN_SIZE &&
           std::floor(area.x / iconSize) * std::floor(area.y / iconSize) < iconCount)
        iconSize -= SIZE_STEP;
    return iconSize;
}

void CEffects::OnSize(const FrameMsgSize & msg) {
    const f32 iconSize = CalcIconSize(msg.size);
    const bool isVertical = msg.size.x < msg.size.y;
    const u32 iconsPerLine =
        std::max(MathFloorToUnsigned((isVertical ? msg.size.y : msg.size.x) / iconSize), 1u);
    u32 index = 0;
    // Starts at the corner nearest to the screen's, and fills the longer side first.
    for (const FrameId icon : FrameGetChildren(Id())) {
        const f32 offsetInLine = static_cast<f32>(index % iconsPerLine) * iconSize,
                  lineOffset = static_cast<f32>(index / iconsPerLine) * iconSize;
        const Coord2f offset =
            isVertical ? Coord2f{lineOffset, offsetInLine} : Coord2f{offsetInLine, lineOffset};
        FrameSetRect(icon,
                     {m_quadrant.isRight ? msg.size.x - iconSize - offset.x : offset.x,
                      m_quadrant.isUpper ? msg.size.y - iconSize - offset.y : offset.y},
                     {iconSize, iconSize});
        ++index;
    }
}

// Icons are a row in a wide area, and a column in a high one.
void CEffects::OnMeasure(FrameMsgMeasure & msg) {
    if (HasStyle(GM_EFFECTS_FILL)) {
        msg.size = msg.limit;
        return;
    }
    const f32 iconSize = CalcIconSize(msg.limit);
    const bool isVertical = msg.limit.x < msg.limit.y;
    const u32 iconCount = static_cast<u32>(FrameGetChildren(Id()).size());
    const u32 iconsPerLine =
        std::max(MathFloorToUnsigned((isVertical ? msg.limit.x : msg.limit.y) / iconSize), 1u);
    const f32 lineLength = iconSize * static_cast<f32>(std::min(iconCount, iconsPerLine));
    const f32 totalThickness = iconSize * static_cast<f32>((iconCount + iconsPerLine - 1) / iconsPerLine);
    msg.size = isVertical ? Coord2f{lineLength, totalThickness} : Coord2f{totalThickness, lineLength};
}
