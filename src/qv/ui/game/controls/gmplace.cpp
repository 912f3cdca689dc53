/*
 * Runs one description of a layout in two modes. When placing, children and spaces are cut from
 * m_free one after the other. When measuring, nothing is moved: m_used sums up what the edges have
 * taken, and Grow raises the size in m_measure to the furthest extent so far. Order matters in
 * both, since a child gets only what those before it have left.
 */
#include "qv/ui/game/controls/gmplace.h"
#include <algorithm>

void GmDockLayout::Add(FrameId child, FrameMargins flags, const Params & params) {
    if (!FrameIsValid(child) || !FrameIsShown(child)) return;
    if (m_measure) return Measure(child, flags, params);
    Params own = params;
    FrameMarginsPlace(child, flags, &m_free, &own);
}

void GmDockLayout::AddSpace(f32 distance, FrameMargins edges) {
    if (!m_measure) return FrameMarginsInset(distance, edges, &m_free);
    // Each named edge counts: a distance of 4 at left and right adds 8 to the width.
    for (const FrameMargins edge : {FRAME_MARGIN_LEFT, FRAME_MARGIN_RIGHT})
        if (edges & edge) m_used.x += distance;
    for (const FrameMargins edge : {FRAME_MARGIN_TOP, FRAME_MARGIN_BOTTOM})
        if (edges & edge) m_used.y += distance;
    // Makes a space count even if no child follows it.
    Grow({0, 0});
}

// --- measuring: what fills the free space counts with the size that it likes

static f32 Choose(f32 given, f32 liked, u32 mask, u32 is, u32 atMost, u32 atLeast) {
    if (mask & is) return given;
    if (mask & atMost) return std::min(given, liked);
    return mask & atLeast ? std::max(given, liked) : liked;
}

// As 0 stands for no limit, a limit that is used up stays at 1: with 100 given and 120 used, the
// result is 1.
Coord2f GmDockLayout::Limit() const {  // what is left; 0: there is none
    const Coord2f & limit = m_measure->limit;
    return {limit.x > 0 ? std::max(limit.x - m_used.x, 1.0f) : 0,
            limit.y > 0 ? std::max(limit.y - m_used.y, 1.0f) : 0};
}

void GmDockLayout::Measure(FrameId child, FrameMargins flags, const Params & params) {
    Coord2f limit = Limit(), size = params.given;
    const u32 mask = params.inputMask;
    if (mask & Params::WIDTH_IS) limit.x = size.x;
    if (mask & Params::HEIGHT_IS) limit.y = size.y;
    if (!(mask & Params::WIDTH_IS) || !(mask & Params::HEIGHT_IS)) {
        const Coord2f liked = FrameCalcSize(child, limit);
        size = {
            Choose(size.x, liked.x, mask, Params::WIDTH_IS, Params::WIDTH_AT_MOST, Params::WIDTH_AT_LEAST),
            Choose(size.y, liked.y, mask, Params::HEIGHT_IS, Params::HEIGHT_AT_MOST,
                   Params::HEIGHT_AT_LEAST)};
    }
    // Must come before m_used takes in the child, which would otherwise count twice. After a left
    // child 30 wide, a filling child that likes 50 makes the width 80.
    Grow(size);
    if (flags & FRAME_MARGIN_USE_WIDTH) m_used.x += size.x;
    if (flags & FRAME_MARGIN_USE_HEIGHT) m_used.y += size.y;
}

void GmDockLayout::Grow(const Coord2f & size) {
    m_measure->size.x = std::max(m_measure->size.x, m_used.x + size.x);
    m_measure->size.y = std::max(m_measure->size.y, m_used.y + size.y);
}
