// Lays out children one by one in a shrinking rectangle of free space.
#include "engine/frame/frameint.h"
#include <algorithm>

using Params = FrameMarginsParams;

// When more than one flag is set, exact beats at most, and at most beats at least. For a request
// of 100 and a measured 140, exact and at most both give 100, and at least gives 140.
static f32 ResolveLength(f32 requested, f32 measured, u32 inputMask, u32 exactFlag, u32 atMostFlag,
                         u32 atLeastFlag) {
    if (inputMask & exactFlag) return requested;
    if (inputMask & atMostFlag) return std::min(requested, measured);
    if (inputMask & atLeastFlag) return std::max(requested, measured);
    return measured;
}

// A filled axis takes the whole free length and ignores childSize. Measuring sends messages to the
// frame, so it is skipped when both lengths are known; otherwise the frame may be destroyed on
// return.
static Coord2f CalcSize(Frame * frame, u32 flags, const Rect2f & margins, const Params & params) {
    const Coord2f available = {margins.x1 - margins.x0, margins.y1 - margins.y0};
    const u32 inputMask = params.inputMask;
    const bool isWidthKnown = (flags & FRAME_MARGIN_FILL_WIDTH) || (inputMask & Params::WIDTH_IS);
    const bool isHeightKnown = (flags & FRAME_MARGIN_FILL_HEIGHT) || (inputMask & Params::HEIGHT_IS);
    // An exact length replaces the free length as the limit, so that the other axis is measured
    // for the length the child will get.
    const Coord2f limit = {inputMask & Params::WIDTH_IS ? params.childSize.x : available.x,
                           inputMask & Params::HEIGHT_IS ? params.childSize.y : available.y};
    const Coord2f measured = isWidthKnown && isHeightKnown ? Coord2f{} : FrameCalcSize(frame, limit);
    return {flags & FRAME_MARGIN_FILL_WIDTH
                ? available.x
                : ResolveLength(params.childSize.x, measured.x, inputMask, Params::WIDTH_IS,
                                Params::WIDTH_AT_MOST, Params::WIDTH_AT_LEAST),
            flags & FRAME_MARGIN_FILL_HEIGHT
                ? available.y
                : ResolveLength(params.childSize.y, measured.y, inputMask, Params::HEIGHT_IS,
                                Params::HEIGHT_AT_MOST, Params::HEIGHT_AT_LEAST)};
}

// y grows upwards, so bottom goes with y0. In free space from 0 to 200, a length of 50 starts at 0
// for left, 150 for right and 75 for centre. Fill and left win over right, which wins over centre.
static Coord2f CalcPosition(u32 flags, const Rect2f & margins, const Coord2f & size) {
    const bool isCentred = (flags & FRAME_MARGIN_CENTRE) != 0;
    Coord2f position = {};
    if (flags & (FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_LEFT))
        position.x = margins.x0;
    else if (flags & FRAME_MARGIN_RIGHT)
        position.x = margins.x1 - size.x;
    else if (VERIFY(isCentred))
        position.x = (margins.x0 + margins.x1 - size.x) / 2;
    if (flags & (FRAME_MARGIN_FILL_HEIGHT | FRAME_MARGIN_BOTTOM))
        position.y = margins.y0;
    else if (flags & FRAME_MARGIN_TOP)
        position.y = margins.y1 - size.y;
    else if (VERIFY(isCentred))
        position.y = (margins.y0 + margins.y1 - size.y) / 2;
    return position;
}

// Each edge stops at the opposite one, so a valid rectangle can become empty but not inverted.
// Insetting 0 to 30 by 50 from the left gives 30 to 30.
static void InsetFreeRect(f32 distance, u32 edges, Rect2f * margins) {
    if (edges & FRAME_MARGIN_BOTTOM) margins->y0 = std::min(margins->y0 + distance, margins->y1);
    if (edges & FRAME_MARGIN_LEFT) margins->x0 = std::min(margins->x0 + distance, margins->x1);
    if (edges & FRAME_MARGIN_RIGHT) margins->x1 = std::max(margins->x1 - distance, margins->x0);
    if (edges & FRAME_MARGIN_TOP) margins->y1 = std::max(margins->y1 - distance, margins->y0);
}

// A filled axis is used up, so it collapses to its middle. A child that is only centred has no
// edge to inset from and leaves the free space as it was.
static void ConsumeSpace(u32 flags, const Coord2f & size, Rect2f * margins) {
    if (flags & FRAME_MARGIN_CONSUME_WIDTH) {
        if (flags & FRAME_MARGIN_FILL_WIDTH)
            margins->x0 = margins->x1 = (margins->x0 + margins->x1) / 2;
        else
            InsetFreeRect(size.x, flags & (FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT), margins);
    }
    if (flags & FRAME_MARGIN_CONSUME_HEIGHT) {
        if (flags & FRAME_MARGIN_FILL_HEIGHT)
            margins->y0 = margins->y1 = (margins->y0 + margins->y1) / 2;
        else
            InsetFreeRect(size.y, flags & (FRAME_MARGIN_BOTTOM | FRAME_MARGIN_TOP), margins);
    }
}

static bool DockFrame(FrameId id, u32 flags, Rect2f * margins, Params * params, FrameLayoutMode mode) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(margins) || !VERIFY(MathRectIsValid(*margins))) return false;
    if (!VERIFY(params->inputMask < Params::INPUT_ILLEGAL_BIT_FIRST)) return false;
    params->size = CalcSize(frame, flags, *margins, *params);
    // Handlers that run during measuring may destroy the frame. The free rectangle is still
    // unchanged then, so the next child gets that space.
    if (frame->IsDestroyed()) return false;
    params->position = CalcPosition(flags, *margins, params->size);
    if (mode == FRAME_PLACE) FrameSetRect(id, params->position, params->size);
    ConsumeSpace(flags, params->size, margins);
    return true;
}

void FrameMarginsPlace(FrameId frame, FrameMargins flags, Rect2f * margins, FrameMarginsParams * params) {
    Params defaults;
    DockFrame(frame, flags, margins, params ? params : &defaults, FRAME_PLACE);
}

void FrameMarginsMeasure(FrameId frame, FrameMargins flags, Rect2f * margins, Coord2f * occupied,
                         FrameMarginsParams * params) {
    Params defaults;
    if (!params) params = &defaults;
    if (!VERIFY(occupied) || !DockFrame(frame, flags, margins, params, FRAME_MEASURE)) return;
    const Coord2f & size = params->size;
    // Lengths add up along a consumed axis; on the other, the largest counts. Starting from zero,
    // children of 50 x 20 and 70 x 30 that consume height occupy 70 x 50.
    occupied->x = flags & FRAME_MARGIN_CONSUME_WIDTH ? occupied->x + size.x : std::max(occupied->x, size.x);
    occupied->y = flags & FRAME_MARGIN_CONSUME_HEIGHT ? occupied->y + size.y : std::max(occupied->y, size.y);
}

void FrameMarginsInset(f32 distance, FrameMargins edges, Rect2f * margins) {
    if (VERIFY(margins) && VERIFY(edges & FRAME_MARGIN_EDGES)) InsetFreeRect(distance, edges, margins);
}

void FrameMarginsAddSpace(f32 distance, FrameMargins edges, Rect2f * margins, Coord2f * occupied) {
    if (!VERIFY(margins && occupied)) return;
    // The difference to the old rectangle counts only space that was really taken: 50 from a free
    // width of 30 adds 30.
    const Rect2f oldRect = *margins;
    FrameMarginsInset(distance, edges, margins);
    occupied->x += margins->x0 - oldRect.x0 + oldRect.x1 - margins->x1;
    occupied->y += margins->y0 - oldRect.y0 + oldRect.y1 - margins->y1;
}
