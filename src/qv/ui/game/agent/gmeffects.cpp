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

constexpr u32 SKILL_MISSION = 1912;  // the character's task here

// A square's child code tells its kind, and what it stands for.
constexpr u32 KIND_SHIFT = 24;
constexpr u32 CodeOf(GmEffect::Kind kind, u32 id) {
    return (kind + 1) << KIND_SHIFT | (id & ((1u << KIND_SHIFT) - 1));
}
constexpr GmEffect::Kind KindOf(u32 code) { return static_cast<GmEffect::Kind>((code >> KIND_SHIFT) - 1); }

u32 GroupOf(u32 code) {  // they stand in this order
    const GmEffect::Kind kind = KindOf(code);
    if (kind != GmEffect::SKILL) return kind;
    constexpr SkillType ORDER[] = {SKILL_TYPE_KNACK, SKILL_TYPE_BANE,    SKILL_TYPE_GLOBAL,
                                   SKILL_TYPE_OATH,  SKILL_TYPE_SPELL,   SKILL_TYPE_FOOTING,
                                   SKILL_TYPE_PLAIN, SKILL_TYPE_PITFALL, SKILL_TYPE_VOW};
    const SkillType type = ConstSkillGet(code & ((1u << KIND_SHIFT) - 1)).type;
    return GmEffect::SKILL + static_cast<u32>(std::ranges::find(ORDER, type) - std::begin(ORDER));
}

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

    void SetAgent(const GmSetAgent & set);

    // What happens
    void OnBuff(const BuffAdded & event) {
        if (event.agent == m_agent) AddSkill(event.buff->skill);
    }
    void OnRenewed() { UpdateAll(GmEffect::SKILL); }
    void OnRemoved() {
        UpdateAll(GmEffect::SKILL);
        UpdateAll(GmEffect::MISSION);
    }
    void OnUpkeep(const UpkeepStarted & event) {
        if (event.agent == m_agent) Update(GmEffect::UPKEEP, event.buff->buff);
    }
    void OnUpkeepEnded(const UpkeepEnded & event) {
        if (event.agent == m_agent) UpdateAll(GmEffect::UPKEEP);
    }
    void OnCounter(const CounterChanged & event) {
        if (event.agent == m_agent) Update(GmEffect::COUNTER, 0);
    }
    void OnMorale(const MoraleChanged & event) {
        if (event.agent == m_agent) Update(GmEffect::MORALE, 0);
    }
    void OnMission() { UpdateAll(GmEffect::MISSION); }

    // Squares
    void AddSkill(u32 skill) {
        skill == SKILL_MISSION ? Update(GmEffect::MISSION, 0) : Update(GmEffect::SKILL, skill);
        if (skill < SKILLS && ConstSkillGet(skill).type != SKILL_TYPE_KNACK) HelpGuideNoteSkill(skill);
    }
    void Update(GmEffect::Kind kind, u32 id);
    void UpdateAll(GmEffect::Kind kind);
    void UpdateIcon(FrameId icon, bool isNew);
    void Place(FrameId icon, bool isNew);
    FrameId Next(FrameId icon) const { return FrameGetRelative(Id(), FRAME_NEXT, icon); }

    f32 Side(const Coord2f & room) const;
    void ShowTips(FrameId icon);
    bool Has(u32 style) const { return FrameTestStyles(Id(), style) != 0; }

    u32 m_agent = 0;
    f32 m_iconSize = 52;
    i32 m_depth = 0;
    GmScreenQuadrant m_side = {};
    bool m_isTall = false;
};

}  // namespace

void GmEffectsProc(const FrameMsg & msg) { UiCtlInstanceProc<CEffects>(msg); }
void GmEffectsSetIconSize(FrameId effects, f32 size) { CtlCall(effects, &CEffects::SetIconSize, size); }

void CEffects::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Handle<GmSetAgent>(&CEffects::SetAgent);
    if (Has(GM_EFFECTS_UPKEEP)) {
        Listen<UpkeepStarted>(&CEffects::OnUpkeep);
        Listen<UpkeepEnded>(&CEffects::OnUpkeepEnded);
        return;
    }
    Listen<BuffAdded>(&CEffects::OnBuff);
    Listen<BuffRenewed>(&CEffects::OnRenewed);
    Listen<BuffRemoved>(&CEffects::OnRemoved);
    Listen<CounterChanged>(&CEffects::OnCounter);
    Listen<MoraleChanged>(&CEffects::OnMorale);
    Listen<ObjectiveCountChanged>(&CEffects::OnMission);
    Listen<ProgressReward>(&CEffects::OnMission);
}

void CEffects::SetAgent(const GmSetAgent & set) {
    if (std::exchange(m_agent, set.agent) == set.agent) return;
    FrameDestroyChildren(Id());
    if (!m_agent) return;
    if (Has(GM_EFFECTS_UPKEEP)) {
        for (const BuffSource & upkeep : CharCliAgentGetUpkeeps(m_agent))
            Update(GmEffect::UPKEEP, upkeep.buff);
        return;
    }
    Update(GmEffect::COUNTER, 0);
    Update(GmEffect::MORALE, 0);
    for (const BuffTarget & buff : CharCliAgentGetBuffs(m_agent)) AddSkill(buff.skill);
}

// --- squares come, change, and go ---------------------------------------------------------------------------

void CEffects::Update(GmEffect::Kind kind, u32 id) {
    const u32 code = CodeOf(kind, id);
    const FrameId present = Child(code);
    if (present) return UpdateIcon(present, false);
    const GmEffect effect = {kind, id, m_agent};
    const u32 styles = FRAME_STYLE_SIZED | (Has(GM_EFFECTS_COMPACT) ? GM_EFFECT_ICON_COMPACT : 0);
    UpdateIcon(FrameCreate(Id(), styles, code, GmEffectIconProcOf(kind), &effect), true);
}

void CEffects::UpdateAll(GmEffect::Kind kind) {
    for (const FrameId icon : FrameGetChildren(Id()))
        if (KindOf(FrameGetChildId(icon)) == kind) UpdateIcon(icon, false);
}

void CEffects::UpdateIcon(FrameId icon, bool isNew) {
    if (!icon) return;
    const GmEffectUpdate update = GmEffectIconUpdate(icon);
    if (update.isGone) return FrameDestroy(icon);
    if (isNew) ShowTips(icon);
    if (isNew || update.hasRisen) Place(icon, isNew);
}

// Behind the others of its group. What stands there already needs no attention.
void CEffects::Place(FrameId icon, bool isNew) {
    const u32 group = GroupOf(FrameGetChildId(icon));
    FrameId behind = FrameGetRelative(Id(), FRAME_FIRST);
    while (behind && GroupOf(FrameGetChildId(behind)) <= group) behind = Next(behind);
    const bool isMoved = behind != Next(icon);
    if (isMoved) {
        FrameSetSiblingOrder(icon, FRAME_ORDER_BEFORE, behind);  // nothing behind it: at the end
        FrameInvalidateLayout(Id());
    }
    if (!isMoved && !isNew) return;
    GmEffectIconPop(icon);
    FrameSetDepth(icon, m_depth++);
}

// --- where they stand ---------------------------------------------------------------------------------------

void CEffects::ShowTips(FrameId icon) {
    const FrameTipAnchor left = FRAME_TIP_LEFT, right = FRAME_TIP_RIGHT, low = FRAME_TIP_BOTTOM,
                         top = FRAME_TIP_TOP;
    const FrameTipAnchor inner = m_side.isRight ? left : right, outer = m_side.isRight ? right : left;
    const FrameTipAnchor level = m_side.isUpper ? low : top, other = m_side.isUpper ? top : low;
    GmEffectIconSetTips(icon, m_isTall ? inner | other : outer | level, outer | other);
}

void CEffects::OnMoved(const FrameMsgMoved & moved) {
    const GmScreenQuadrant side = GmGetScreenQuadrant(Id());
    const bool isTall = moved.size.x < moved.size.y;
    if (side.isRight == m_side.isRight && side.isUpper == m_side.isUpper && isTall == m_isTall) return;
    m_side = side;
    m_isTall = isTall;
    for (const FrameId icon : FrameGetChildren(Id())) ShowTips(icon);
    FrameInvalidateLayout(Id());
}

// Where they have a room of their own, they are smaller when there are many: beyond it stands the party.
f32 CEffects::Side(const Coord2f & room) const {
    constexpr f32 SMALLEST = 24, STEP = 2;
    f32 side = std::max(std::min({room.x, room.y, m_iconSize}), 1.0f);
    const f32 count = static_cast<f32>(FrameGetChildren(Id()).size());
    while (Has(GM_EFFECTS_FILL) && side > SMALLEST &&
           std::floor(room.x / side) * std::floor(room.y / side) < count)
        side -= STEP;
    return side;
}

// From the corner that is nearest to the screen's, along the longer side first.
void CEffects::OnSize(const FrameMsgSize & msg) {
    const f32 side = Side(msg.size);
    const bool isTall = msg.size.x < msg.size.y;
    const u32 line = std::max(MathFloorToUnsigned((isTall ? msg.size.y : msg.size.x) / side), 1u);
    u32 index = 0;
    for (const FrameId icon : FrameGetChildren(Id())) {
        const f32 along = static_cast<f32>(index % line) * side,
                  across = static_cast<f32>(index / line) * side;
        const Coord2f at = isTall ? Coord2f{across, along} : Coord2f{along, across};
        FrameSetRect(icon,
                     {m_side.isRight ? msg.size.x - side - at.x : at.x,
                      m_side.isUpper ? msg.size.y - side - at.y : at.y},
                     {side, side});
        ++index;
    }
}

// Below something they are a row as wide as that, beside it a column as high.
void CEffects::OnMeasure(FrameMsgMeasure & msg) {
    if (Has(GM_EFFECTS_FILL)) {
        msg.size = msg.limit;
        return;
    }
    const f32 side = Side(msg.limit);
    const bool isTall = msg.limit.x < msg.limit.y;
    const u32 count = static_cast<u32>(FrameGetChildren(Id()).size());
    const u32 line = std::max(MathFloorToUnsigned((isTall ? msg.limit.x : msg.limit.y) / side), 1u);
    const f32 along = side * static_cast<f32>(std::min(count, line));
    const f32 across = side * static_cast<f32>((count + line - 1) / line);
    msg.size = isTall ? Coord2f{along, across} : Coord2f{across, along};
}
