/*
 * Arranges a fixed number of skill slots as child frames and keeps them matched to the screen edge
 * that the bar sits at. OnCreate makes the slots first, since the agent, the tip placement and the
 * layout are all passed on to these children. A move picks the edge, which decides the tip
 * placement and the background art; a resize only recomputes the grid. Measuring and layout share
 * CalcGrid, so the size the bar asks for fits the cells it later places.
 */
#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/char/chcliskill.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmskillslot.h"
#include "qv/ui/game/skill/skillart.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

// EDGES is the count and also the start value of m_edge, so that the first SetEdge is always a
// change.
enum Edge : u32 {  // the screen edge next to the bar
    EDGE_BOTTOM,
    EDGE_LEFT,
    EDGE_RIGHT,
    EDGE_TOP,
    EDGES,
};
struct EdgeLayout {  // The art is that of the bottom or the left edge, mirrored for the others.
    FrameInsets padding;
    GmSkillTipPlacement tipPlacement;
    bool isVertical;
};
constexpr FrameTipAnchor TOP_LEFT = FRAME_TIP_TOP | FRAME_TIP_LEFT,
                         TOP_RIGHT = FRAME_TIP_TOP | FRAME_TIP_RIGHT,
                         BOTTOM_LEFT = FRAME_TIP_BOTTOM | FRAME_TIP_LEFT;
// Indexed by Edge, so the rows must keep the order of the enum. The offset in each tip placement
// points away from the screen edge: (0, 18) at the bottom, (0, -18) at the top.
constexpr EdgeLayout EDGE_LAYOUTS[EDGES] = {
    {{16, 11, 16, 7}, {TOP_LEFT, BOTTOM_LEFT, {0, 18}}, false},
    {{11, 16, 7, 16}, {TOP_RIGHT, TOP_LEFT, {18, 0}}, true},
    {{7, 16, 11, 16}, {TOP_LEFT, TOP_RIGHT, {-18, 0}}, true},
    {{16, 7, 16, 11}, {BOTTOM_LEFT, TOP_LEFT, {0, -18}}, false},
};

class CSkillBar final : public UiCtlInstance {
public:
    void SetAgent(u32 agent);
    // Slot 0 stands for all, as OnSize gives every slot the same cell size.
    Coord2f GetIconSize() const { return FrameGetGeometry(Child(0)).size; }

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMoved(const FrameMsgMoved & moved) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;

    void SetEdge(Edge edge);

    GmGrid CalcGrid(const Coord2f & size) const {
        if (!FrameTestStyles(Id(), GM_SKILL_BAR_ONE_ROW)) return GmGridFit(size, SKILL_SLOTS);
        // The cell is limited by the height or by an equal share of the width: with eight slots,
        // 400 x 60 gives cells of 50, and 800 x 60 gives cells of 60.
        const f32 side = std::min(size.y, size.x / SKILL_SLOTS);
        return {.columns = SKILL_SLOTS, .rows = 1, .cellSize = side, .cellDistance = side};
    }

    u32 m_agent = 0;
    Edge m_edge = EDGES;
    bool m_isOutpost = false;
};

}  // namespace

void GmSkillBarProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillBar>(msg); }
void GmSkillBarSetAgent(FrameId bar, u32 agent) { CtlCall(bar, &CSkillBar::SetAgent, agent); }
Coord2f GmSkillBarGetIconSize(FrameId bar) { return CtlCall(bar, &CSkillBar::GetIconSize); }

void CSkillBar::OnCreate(FrameParam) {
    constexpr u32 SLOT_STYLES = GM_SKILL_BAR_ALWAYS_TIPS | GM_SKILL_BAR_OPENS_DECK | GM_SKILL_BAR_USES_SKILLS;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        FrameCreate(Id(), FrameTestStyles(Id(), SLOT_STYLES), slot, GmSkillSlotProc, &slot);
    m_isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    SetEdge(EDGE_BOTTOM);
}

void CSkillBar::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) GmSkillSlotSetAgent(Child(slot), agent);
}

void CSkillBar::SetEdge(Edge edge) {
    if (!CtlSetIfChanged(&m_edge, edge)) return;
    // The slots take the placement only here, so they must exist before the first call.
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        GmSkillSlotSetTipPlacement(Child(slot), EDGE_LAYOUTS[edge].tipPlacement);
    // OnDraw chooses the art by m_edge; without this the background of the previous edge would
    // stay.
    FrameContentClear(Id());
}

void CSkillBar::OnDraw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_BACKGROUND) || !FrameTestStyles(Id(), GM_SKILL_BAR_BACKGROUND)) return;
    const EdgeLayout & layout = EDGE_LAYOUTS[m_edge];
    // The art extends beyond the frame by the padding. y grows upwards, so the bottom padding
    // lowers y0.
    Rect2f rect = {draw.outerRect.x0 - layout.padding.left, draw.outerRect.y0 - layout.padding.bottom,
                   draw.outerRect.x1 + layout.padding.right, draw.outerRect.y1 + layout.padding.top};
    // A rectangle with swapped edges mirrors the image.
    if (m_edge == EDGE_RIGHT) std::swap(rect.x0, rect.x1);
    if (m_edge == EDGE_TOP) std::swap(rect.y0, rect.y1);
    UiArtDraw(Id(), rect, SKILL_ART_BAR[m_isOutpost][layout.isVertical], FRAME_LAYER_BACKGROUND);
}

void CSkillBar::OnMoved(const FrameMsgMoved & moved) {
    // A square bar counts as horizontal. The bar's centre is compared with the parent's: a 400 x
    // 50 bar at y = 20 in a parent 800 high has its centre at 45, below 400, and gets EDGE_BOTTOM.
    const bool isVertical = moved.size.x < moved.size.y;
    const bool isRight = moved.position.x + moved.size.x / 2 > moved.parentSize.x / 2;
    const bool isTop = moved.position.y + moved.size.y / 2 > moved.parentSize.y / 2;
    SetEdge(isVertical ? (isRight ? EDGE_RIGHT : EDGE_LEFT) : (isTop ? EDGE_TOP : EDGE_BOTTOM));
}

void CSkillBar::OnSize(const FrameMsgSize & msg) {
    const GmGrid grid = CalcGrid(msg.size);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        FrameSetRect(Child(slot), GmGridGetPosition(grid, slot, msg.size.y), {grid.cellSize, grid.cellSize});
}

void CSkillBar::OnMeasure(FrameMsgMeasure & msg) { msg.size = GmGridGetSize(CalcGrid(msg.limit)); }
