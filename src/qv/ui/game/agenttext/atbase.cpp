/*
 * Places texts at their agents' positions on the screen and moves them apart where they overlap.
 * Each CAgentText enters itself in s_texts when constructed and leaves it when destroyed.
 * AgentTextUpdate walks that list and lets UpdatePlacement calculate the rectangles; texts that do
 * not avoid overlap are moved at once, the others only after sorting and AtResolveOverlaps.
 */
#include "qv/ui/game/agenttext/atbase.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avapi.h"
#include "qv/ui/game/agenttext/agenttext.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/view/gmview.h"
#include <algorithm>
#include <cmath>

// Does not own the texts; the destructor removes the pointer.
static std::vector<CAgentText *> s_texts;  // in order of creation

CAgentText::CAgentText() { s_texts.push_back(this); }
CAgentText::~CAgentText() { std::erase(s_texts, this); }

void CAgentText::SetVisible(bool isVisible) {
    if (isVisible != FrameIsShown(Id())) FrameShow(Id(), isVisible);
}

f32 CAgentText::CameraDistanceSquared() const {
    const Coord3f offset = AvGetPosition(m_agent) - CamGetView().eye;
    return MathDot3(offset, offset);
}

bool CAgentText::ProjectAnchor() {
    // For an agent of height 80, the anchor is 92 above its position for AT_ABOVE_HEAD, 60 + 12 =
    // 72 above for AT_CHEST, and 2 below for AT_FEET.
    constexpr f32 OFFSET_ABOVE = 12, OFFSET_BELOW = 2, CHEST_FRACTION = 0.75f;
    constexpr f32 MAX_DISTANCE = 5000;  // farther away, agents are not drawn
    if (!AvValidate(m_agent) || CameraDistanceSquared() > MAX_DISTANCE * MAX_DISTANCE) return false;
    Coord3f point = AvGetPosition(m_agent);
    const f32 height = AvGetHeight(m_agent);
    // Negative z is up.
    point.z += m_anchorHeight == AT_ABOVE_HEAD ? -(height + OFFSET_ABOVE)
               : m_anchorHeight == AT_CHEST    ? -(CHEST_FRACTION * height + OFFSET_ABOVE)
                                               : OFFSET_BELOW;
    GrTransformPoints(GR_TRANSFORM_VIEW, GR_FORWARD, 1, &point);
    GrTransformPoints(GR_TRANSFORM_CAMERA, GR_FORWARD, 1, &point);
    const Coord2f screenPoint = {point.x / point.z, point.y / point.z};
    // The comparisons are negated so that NaN, which 0 / 0 gives for a point at the eye, also
    // counts as not visible.
    if (!(point.z > 0) || !(std::fabs(screenPoint.x) <= 1) || !(std::fabs(screenPoint.y) <= 1)) return false;
    m_anchor = FrameMapScreenPoint(FrameGetParent(Id()), screenPoint);
    return true;
}

void CAgentText::UpdateRect(const Coord2f & size) {
    constexpr f32 MARGIN = 1;
    const Coord2f centre = {m_anchor.x + m_offset.x, m_anchor.y + m_offset.y};
    // If the text is wider than the view, this falls back to MARGIN; std::clamp needs an upper
    // bound that is not below the lower one.
    const f32 maxX = std::max(GmViewGetSize().x - MARGIN - size.x, MARGIN);
    // Clamped to the left and right edge of the view.
    const f32 x = std::clamp(centre.x - size.x / 2, MARGIN, maxX), y = centre.y - size.y / 2;
    m_rect = {x, y, x + size.x, y + size.y};
}

bool CAgentText::UpdatePlacement() {
    constexpr f32 SPACING = 3;
    const Coord2f size = GetBoxSize();
    const bool isVisible = size.x > 0 && ProjectAnchor();
    SetVisible(isVisible);
    // The spacing is part of the rectangle, so texts that end up touching in AtResolveOverlaps
    // still have a gap on the screen.
    if (isVisible) UpdateRect({size.x + SPACING, size.y + SPACING});
    return isVisible;
}

void CAgentText::ApplyPlacement() { FrameMove(Id(), {m_rect.x0, m_rect.y0}); }

// --- overlap avoidance

void AtResolveOverlaps(u32 count, Rect2f * const * rects) {
    static std::vector<Rect2f> s_placedRects;
    s_placedRects.clear();
    for (u32 i = 0; i < count; ++i) {
        Rect2f & rect = *rects[i];
        const f32 height = rect.y1 - rect.y0;
        // The placed rectangles are sorted by their lower edges, so a single pass finds the first gap.
        for (const Rect2f & other : s_placedRects) {
            // All further rectangles start at least as high, so none of them can overlap.
            if (other.y0 >= rect.y1) break;
            if (other.y1 <= rect.y0 || other.x0 >= rect.x1 || other.x1 <= rect.x0) continue;
            // Moves up to the top of the obstacle and goes on with the new position. With 0 to 10
            // and 10 to 20 placed, a rectangle at 5 to 15 moves to 10 to 20, then to 20 to 30.
            rect.y0 = other.y1;
            rect.y1 = rect.y0 + height;
        }
        const auto isLower = [](const Rect2f & a, const Rect2f & b) { return a.y0 < b.y0; };
        s_placedRects.insert(std::ranges::upper_bound(s_placedRects, rect, isLower), rect);
    }
}

void AgentTextUpdate() {
    static std::vector<CAgentText *> s_avoidingTexts;
    static std::vector<Rect2f *> s_rects;
    s_avoidingTexts.clear(), s_rects.clear();
    for (CAgentText * text : s_texts) {
        if (text->IsDestroyed() || !text->UpdatePlacement()) continue;
        if (text->AvoidsOverlap())
            s_avoidingTexts.push_back(text);
        else
            text->ApplyPlacement();
    }
    const auto getDoubledCentreY = [](CAgentText * text) { return text->Rect().y0 + text->Rect().y1; };
    // Sorts by twice the centre, which gives the same order as the centre. The sort is stable, so
    // texts at equal height keep their order of creation and do not swap places from frame to
    // frame.
    std::ranges::stable_sort(s_avoidingTexts, {}, getDoubledCentreY);
    // These are pointers to the texts' own rectangles, so AtResolveOverlaps changes what
    // ApplyPlacement reads.
    for (CAgentText * text : s_avoidingTexts) s_rects.push_back(&text->Rect());
    AtResolveOverlaps(static_cast<u32>(s_rects.size()), s_rects.data());
    for (CAgentText * text : s_avoidingTexts) text->ApplyPlacement();
}
