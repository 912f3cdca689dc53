#include "qv/ui/game/controls/gmdocklayout.h"
#include <algorithm>

void GmDockLayout::Add(FrameId child, FrameMargins flags, const Params & params) {
    if (!FrameIsValid(child) || !FrameIsShown(child)) return;
    if (m_measureMsg) return MeasureChild(child, flags, params);
    Params childParams = params;
    FrameMarginsPlace(child, flags, &m_freeArea, &childParams);
}

void GmDockLayout::AddSpace(f32 space, FrameMargins edges) {
    if (!m_measureMsg) return FrameMarginsInset(space, edges, &m_freeArea);
    for (const FrameMargins edge : {FRAME_MARGIN_LEFT, FRAME_MARGIN_RIGHT})
        if (edges & edge) m_usedSize.x += space;
    for (const FrameMargins edge : {FRAME_MARGIN_TOP, FRAME_MARGIN_BOTTOM})
        if (edges & edge) m_usedSize.y += space;
    GrowToFit({0, 0});
}

// --- measuring: a child that fills the free space counts with its preferred size

static f32 ApplyConstraint(f32 requested, f32 preferred, u32 mask, u32 exactBit, u32 atMostBit,
                           u32 atLeastBit) {
    if (mask & exactBit) return requested;
    if (mask & atMostBit) return std::min(requested, preferred);
    return mask & atLeastBit ? std::max(requested, preferred) : preferred;
}

Coord2f GmDockLayout::GetRemainingLimit() const {  // remaining limit; 0: unlimited
    const Coord2f & limit = m_measureMsg->limit;
    return {limit.x > 0 ? std::max(limit.x - m_usedSize.x, 1.0f) : 0,
            limit.y > 0 ? std::max(limit.y - m_usedSize.y, 1.0f) : 0};
}

void GmDockLayout::MeasureChild(FrameId child, FrameMargins flags, const Params & params) {
    Coord2f limit = GetRemainingLimit(), size = params.childSize;
    const u32 mask = params.inputMask;
    if (mask & Params::WIDTH_IS) limit.x = size.x;
    if (mask & Params::HEIGHT_IS) limit.y = size.y;
    if (!(mask & Params::WIDTH_IS) || !(mask & Params::HEIGHT_IS)) {
        const Coord2f preferred = FrameCalcSize(child, limit);
        size = {ApplyConstraint(size.x, preferred.x, mask, Params::WIDTH_IS, Params::WIDTH_AT_MOST,
                                Params::WIDTH_AT_LEAST),
                ApplyConstraint(size.y, preferred.y, mask, Params::HEIGHT_IS, Params::HEIGHT_AT_MOST,
                                Params::HEIGHT_AT_LEAST)};
    }
    GrowToFit(size);
    if (flags & FRAME_MARGIN_CONSUME_WIDTH) m_usedSize.x += size.x;
    if (flags & FRAME_MARGIN_CONSUME_HEIGHT) m_usedSize.y += size.y;
}

void GmDockLayout::GrowToFit(const Coord2f & size) {
    m_measureMsg->size.x = std::max(m_measureMsg->size.x, m_usedSize.x + size.x);
    m_measureMsg->size.y = std::max(m_measureMsg->size.y, m_usedSize.y + size.y);
}
