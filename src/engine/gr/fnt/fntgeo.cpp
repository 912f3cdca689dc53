#include "engine/gr/fnt/fntgeo.h"
#include <algorithm>

FontProfile FontMakeCellProfile(u32 width) {
    FontProfile profile = {};
    std::fill_n(profile.inkWidth, FONT_ZONES, static_cast<u8>(width));
    return profile;
}

FontProfile FontMakeLetterProfile(const u8 * pixels, u32 top, u32 width, u32 height, u32 cellHeight,
                                  u32 inkThreshold) {
    FontProfile profile = {};
    profile.isLetter = true;
    for (u32 zone = 0, y = 0; zone < FONT_ZONES; ++zone) {
        u32 firstInk = width, lastInk = 0;
        for (; y < height && FONT_ZONES * (top + y) / cellHeight == zone; ++y) {
            const u8 * row = pixels + y * width;
            for (u32 x = 0; x < width; ++x) {
                if (row[x] < inkThreshold) continue;
                firstInk = std::min(firstInk, x);
                lastInk = std::max(lastInk, x);
            }
        }
        if (firstInk > lastInk) continue;
        profile.inkLeft[zone] = static_cast<u8>(firstInk);
        profile.inkWidth[zone] = static_cast<u8>(lastInk - firstInk + 1);
    }
    return profile;
}

i32 FontCursor::GetMaxInkEdge() const {
    return std::max(m_pen, *std::max_element(m_inkEdges, m_inkEdges + FONT_ZONES));
}

i32 FontCursor::AddBlank(i32 width) {
    const i32 x = GetMaxInkEdge();
    m_pen = x + width;
    std::fill_n(m_inkEdges, FONT_ZONES, m_pen);
    return x;
}

i32 FontCursor::PlaceGlyph(const FontProfile & glyph, i32 spacing, bool canKern) {
    if (!glyph.isLetter && !canKern) return m_pen = std::max(m_pen, m_inkEdges[0]) + spacing;
    i32 inkEnd = 0;
    for (u32 i = 0; i < FONT_ZONES; ++i) {
        if (!glyph.inkWidth[i]) continue;
        const i32 edge = m_inkEdges[i], left = glyph.inkLeft[i];
        m_pen = std::max(m_pen, left <= edge ? edge - left : edge);
        inkEnd = std::max(inkEnd, left + glyph.inkWidth[i]);
    }
    m_pen += spacing;
    const i32 maxOverlap = inkEnd / 3;
    for (const i32 edge : m_inkEdges) m_pen = std::max(m_pen, edge - maxOverlap);
    return m_pen;
}

i32 FontCursor::AdvancePast(const FontProfile & glyph, i32 spacing) {
    m_pen += spacing;
    if (!glyph.isLetter) {
        std::fill_n(m_inkEdges, FONT_ZONES, std::max(m_inkEdges[0] + spacing, m_pen + glyph.inkWidth[0]));
        return m_inkEdges[0];
    }
    for (u32 i = 0; i < FONT_ZONES; ++i) {
        const i32 inkEnd = glyph.inkWidth[i] ? glyph.inkLeft[i] + glyph.inkWidth[i] : 0;
        m_inkEdges[i] = std::max(m_inkEdges[i] + spacing, m_pen + inkEnd);
    }
    return GetMaxInkEdge();
}
