#include "qv/ui/game/agenttext/atbase.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avapi.h"
#include "qv/ui/game/agenttext/agenttext.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/view/gmview.h"
#include <algorithm>
#include <cmath>

static std::vector<CAgentText *> s_texts;  // in the order of their making

CAgentText::CAgentText() { s_texts.push_back(this); }
CAgentText::~CAgentText() { std::erase(s_texts, this); }

void CAgentText::SetSeen(bool isSeen) {
    if (isSeen != FrameIsShown(Id())) FrameShow(Id(), isSeen);
}

f32 CAgentText::CameraDistanceSquared() const {
    const Coord3f way = AvGetPosition(m_agent) - CamGetView().eye;
    return MathDot3(way, way);
}

bool CAgentText::Project() {
    constexpr f32 ABOVE = 12, BELOW = 2, BREAST = 0.75f;
    constexpr f32 SEEN = 5000;  // from farther away there is nobody below the text
    if (!AvValidate(m_agent) || CameraDistanceSquared() > SEEN * SEEN) return false;
    Coord3f point = AvGetPosition(m_agent);
    const f32 height = AvGetHeight(m_agent);
    point.z += m_height == ABOVE_HEAD  ? -(height + ABOVE)
               : m_height == AT_BREAST ? -(BREAST * height + ABOVE)
                                       : BELOW;
    GrTransformPoints(GR_TRANSFORM_VIEW, false, 1, &point);
    GrTransformPoints(GR_TRANSFORM_CAMERA, false, 1, &point);
    const Coord2f screen = {point.x / point.z, point.y / point.z};
    if (!(point.z > 0) || !(std::fabs(screen.x) <= 1) || !(std::fabs(screen.y) <= 1)) return false;
    m_anchor = FrameMapScreenPoint(FrameGetParent(Id()), screen);
    return true;
}

// Never beyond the sides of the view.
void CAgentText::PlaceBox(const Coord2f & size) {
    const Coord2f middle = {m_anchor.x + m_offset.x, m_anchor.y + m_offset.y};
    const f32 most = std::max(GmViewGetSize().x - 1 - size.x, 1.0f);
    const f32 x = std::clamp(middle.x - size.x / 2, 1.0f, most), y = middle.y - size.y / 2;
    m_rect = {x, y, x + size.x, y + size.y};
}

bool CAgentText::Place() {
    constexpr f32 AROUND = 3;
    const Coord2f size = BoxSize();
    const bool isSeen = size.x > 0 && Project();
    SetSeen(isSeen);
    if (isSeen) PlaceBox({size.x + AROUND, size.y + AROUND});
    return isSeen;
}

void CAgentText::Apply() { FrameMove(Id(), {m_rect.x0, m_rect.y0}); }

// --- All together -------------------------------------------------------------------------------------

// Those that are placed lie sorted by their lower edges, so one pass over them finds the first gap.
void AtResolveOverlaps(u32 count, Rect2f * const * rects) {
    static std::vector<Rect2f> s_placed;
    s_placed.clear();
    for (u32 i = 0; i < count; ++i) {
        Rect2f & rect = *rects[i];
        const f32 height = rect.y1 - rect.y0;
        for (const Rect2f & other : s_placed) {
            if (other.y0 >= rect.y1) break;
            if (other.y1 <= rect.y0 || other.x0 >= rect.x1 || other.x1 <= rect.x0) continue;
            rect.y0 = other.y1;
            rect.y1 = rect.y0 + height;
        }
        const auto isLower = [](const Rect2f & a, const Rect2f & b) { return a.y0 < b.y0; };
        s_placed.insert(std::ranges::upper_bound(s_placed, rect, isLower), rect);
    }
}

void AgentTextUpdate() {
    static std::vector<CAgentText *> s_seen;
    static std::vector<Rect2f *> s_rects;
    s_seen.clear(), s_rects.clear();
    for (CAgentText * text : s_texts) {
        if (text->IsDestroyed() || !text->Place()) continue;
        if (text->MakesRoom())
            s_seen.push_back(text);
        else
            text->Apply();
    }
    const auto middle = [](CAgentText * text) { return text->Rect().y0 + text->Rect().y1; };
    std::ranges::stable_sort(s_seen, {}, middle);
    for (CAgentText * text : s_seen) s_rects.push_back(&text->Rect());
    AtResolveOverlaps(static_cast<u32>(s_rects.size()), s_rects.data());
    for (CAgentText * text : s_seen) text->Apply();
}
