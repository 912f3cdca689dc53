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

enum Edge : u32 {  // of the screen, at which it lies
    EDGE_BOTTOM,
    EDGE_LEFT,
    EDGE_RIGHT,
    EDGE_TOP,
    EDGES,
};
struct EdgeLook {  // the art is that of the bottom or the left, mirrored
    FrameInsets around;
    GmSkillTips tips;
    bool isUpright;
};
constexpr FrameTipAnchor TOP_LEFT = FRAME_TIP_TOP | FRAME_TIP_LEFT,
                         TOP_RIGHT = FRAME_TIP_TOP | FRAME_TIP_RIGHT,
                         LOW_LEFT = FRAME_TIP_BOTTOM | FRAME_TIP_LEFT;
constexpr EdgeLook LOOKS[EDGES] = {
    {{16, 11, 16, 7}, {TOP_LEFT, LOW_LEFT, {0, 18}}, false},
    {{11, 16, 7, 16}, {TOP_RIGHT, TOP_LEFT, {18, 0}}, true},
    {{7, 16, 11, 16}, {TOP_LEFT, TOP_RIGHT, {-18, 0}}, true},
    {{16, 7, 16, 11}, {LOW_LEFT, TOP_LEFT, {0, -18}}, false},
};

class CSkillBar final : public UiCtlInstance {
public:
    void SetAgent(u32 agent);
    Coord2f IconSize() const { return FrameGetGeometry(Child(0)).size; }

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMoved(const FrameMsgMoved & moved) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;

    void SetEdge(Edge edge);

    GmGrid Grid(const Coord2f & size) const {
        if (!FrameTestStyles(Id(), GM_SKILL_BAR_ONE_ROW)) return GmGridFit(size, SKILL_SLOTS);
        const f32 side = std::min(size.y, size.x / SKILL_SLOTS);
        return {SKILL_SLOTS, 1, side, side};
    }

    u32 m_agent = 0;
    Edge m_edge = EDGES;
    bool m_isTown = false;
};

}  // namespace

void GmSkillBarProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillBar>(msg); }
void GmSkillBarSetAgent(FrameId bar, u32 agent) { CtlCall(bar, &CSkillBar::SetAgent, agent); }
Coord2f GmSkillBarGetIconSize(FrameId bar) { return CtlCall(bar, &CSkillBar::IconSize); }

void CSkillBar::OnCreate(FrameParam) {
    constexpr u32 OF_SLOTS = GM_SKILL_BAR_ALWAYS_TIPS | GM_SKILL_BAR_OPENS_DECK | GM_SKILL_BAR_USES_SKILLS;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        FrameCreate(Id(), FrameTestStyles(Id(), OF_SLOTS), slot, GmSkillSlotProc, &slot);
    m_isTown = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    SetEdge(EDGE_BOTTOM);
}

void CSkillBar::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) GmSkillSlotSetAgent(Child(slot), agent);
}

void CSkillBar::SetEdge(Edge edge) {
    if (!CtlSetIfChanged(&m_edge, edge)) return;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) GmSkillSlotSetTips(Child(slot), LOOKS[edge].tips);
    FrameContentClear(Id());
}

void CSkillBar::OnDraw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_BACKGROUND) || !FrameTestStyles(Id(), GM_SKILL_BAR_BACKGROUND)) return;
    const EdgeLook & look = LOOKS[m_edge];
    Rect2f rect = {draw.outer.x0 - look.around.left, draw.outer.y0 - look.around.bottom,
                   draw.outer.x1 + look.around.right, draw.outer.y1 + look.around.top};
    if (m_edge == EDGE_RIGHT) std::swap(rect.x0, rect.x1);
    if (m_edge == EDGE_TOP) std::swap(rect.y0, rect.y1);
    UiArtDraw(Id(), rect, SKILL_ART_BAR[m_isTown][look.isUpright], FRAME_LAYER_BACKGROUND);
}

void CSkillBar::OnMoved(const FrameMsgMoved & moved) {
    const bool isUpright = moved.size.x < moved.size.y;
    const bool isRight = moved.position.x + moved.size.x / 2 > moved.parentSize.x / 2;
    const bool isUpper = moved.position.y + moved.size.y / 2 > moved.parentSize.y / 2;
    SetEdge(isUpright ? (isRight ? EDGE_RIGHT : EDGE_LEFT) : (isUpper ? EDGE_TOP : EDGE_BOTTOM));
}

void CSkillBar::OnSize(const FrameMsgSize & msg) {
    const GmGrid grid = Grid(msg.size);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
        FrameSetRect(Child(slot), GmGridPosition(grid, slot, msg.size.y), {grid.side, grid.side});
}

void CSkillBar::OnMeasure(FrameMsgMeasure & msg) { msg.size = GmGridSize(Grid(msg.limit)); }
