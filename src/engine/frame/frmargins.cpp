// Lays out children one by one in a shrinking rectangle of free space.
#include "engine/frame/frameint.h"
#include <algorithm>

using Params = FrameMarginsParams;

static constexpr bool MEASURE_FRAME = false, PLACE_FRAME = true;  // for DockFrame

static f32 ResolveLength(f32 requested, f32 measured, u32 inputMask, u32 exactFlag, u32 atMostFlag,
                         u32 atLeastFlag) {
    if (inputMask & exactFlag) return requested;
    if (inputMask & atMostFlag) return std::min(requested, measured);
    if (inputMask & atLeastFlag) return std::max(requested, measured);
    return measured;
}

static Coord2f CalcSize(Frame * frame, u32 flags, const Rect2f & freeRect, const Params & params) {
    const Coord2f available = {freeRect.x1 - freeRect.x0, freeRect.y1 - freeRect.y0};
    const u32 inputMask = params.inputMask;
    const bool isWidthKnown = (flags & FRAME_MARGIN_FILL_WIDTH) || (inputMask & Params::WIDTH_IS);
    const bool isHeightKnown = (flags & FRAME_MARGIN_FILL_HEIGHT) || (inputMask & Params::HEIGHT_IS);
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

static Coord2f CalcPosition(u32 flags, const Rect2f & freeRect, const Coord2f & size) {
    const bool isCentred = (flags & FRAME_MARGIN_CENTRE) != 0;
    Coord2f position = {};
    if (flags & (FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_LEFT))
        position.x = freeRect.x0;
    else if (flags & FRAME_MARGIN_RIGHT)
        position.x = freeRect.x1 - size.x;
    else if (VERIFY(isCentred))
        position.x = (freeRect.x0 + freeRect.x1 - size.x) / 2;
    if (flags & (FRAME_MARGIN_FILL_HEIGHT | FRAME_MARGIN_BOTTOM))
        position.y = freeRect.y0;
    else if (flags & FRAME_MARGIN_TOP)
        position.y = freeRect.y1 - size.y;
    else if (VERIFY(isCentred))
        position.y = (freeRect.y0 + freeRect.y1 - size.y) / 2;
    return position;
}

static void InsetFreeRect(f32 distance, u32 edges, Rect2f * freeRect) {
    if (edges & FRAME_MARGIN_BOTTOM) freeRect->y0 = std::min(freeRect->y0 + distance, freeRect->y1);
    if (edges & FRAME_MARGIN_LEFT) freeRect->x0 = std::min(freeRect->x0 + distance, freeRect->x1);
    if (edges & FRAME_MARGIN_RIGHT) freeRect->x1 = std::max(freeRect->x1 - distance, freeRect->x0);
    if (edges & FRAME_MARGIN_TOP) freeRect->y1 = std::max(freeRect->y1 - distance, freeRect->y0);
}

static void ConsumeSpace(u32 flags, const Coord2f & size, Rect2f * freeRect) {
    if (flags & FRAME_MARGIN_CONSUME_WIDTH) {
        if (flags & FRAME_MARGIN_FILL_WIDTH)
            freeRect->x0 = freeRect->x1 = (freeRect->x0 + freeRect->x1) / 2;
        else
            InsetFreeRect(size.x, flags & (FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT), freeRect);
    }
    if (flags & FRAME_MARGIN_CONSUME_HEIGHT) {
        if (flags & FRAME_MARGIN_FILL_HEIGHT)
            freeRect->y0 = freeRect->y1 = (freeRect->y0 + freeRect->y1) / 2;
        else
            InsetFreeRect(size.y, flags & (FRAME_MARGIN_BOTTOM | FRAME_MARGIN_TOP), freeRect);
    }
}

static bool DockFrame(FrameId id, u32 flags, Rect2f * freeRect, Params * params, bool isPlacing) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(freeRect) || !VERIFY(MathRectIsValid(*freeRect))) return false;
    if (!VERIFY(params->inputMask < Params::INPUT_ILLEGAL_BIT_FIRST)) return false;
    params->size = CalcSize(frame, flags, *freeRect, *params);
    if (frame->IsDestroyed()) return false;
    params->position = CalcPosition(flags, *freeRect, params->size);
    if (isPlacing) FrameSetRect(id, params->position, params->size);
    ConsumeSpace(flags, params->size, freeRect);
    return true;
}

void FrameMarginsPlace(FrameId frame, FrameMargins flags, Rect2f * freeRect, FrameMarginsParams * params) {
    Params defaults;
    DockFrame(frame, flags, freeRect, params ? params : &defaults, PLACE_FRAME);
}

void FrameMarginsMeasure(FrameId frame, FrameMargins flags, Rect2f * freeRect, Coord2f * occupied,
                         FrameMarginsParams * params) {
    Params defaults;
    if (!params) params = &defaults;
    if (!VERIFY(occupied) || !DockFrame(frame, flags, freeRect, params, MEASURE_FRAME)) return;
    const Coord2f & size = params->size;
    occupied->x = flags & FRAME_MARGIN_CONSUME_WIDTH ? occupied->x + size.x : std::max(occupied->x, size.x);
    occupied->y = flags & FRAME_MARGIN_CONSUME_HEIGHT ? occupied->y + size.y : std::max(occupied->y, size.y);
}

void FrameMarginsInset(f32 distance, FrameMargins edges, Rect2f * freeRect) {
    if (VERIFY(freeRect) && VERIFY(edges & FRAME_MARGIN_EDGES)) InsetFreeRect(distance, edges, freeRect);
}

void FrameMarginsAddSpace(f32 distance, FrameMargins edges, Rect2f * freeRect, Coord2f * occupied) {
    if (!VERIFY(freeRect && occupied)) return;
    const Rect2f oldRect = *freeRect;
    FrameMarginsInset(distance, edges, freeRect);
    occupied->x += freeRect->x0 - oldRect.x0 + oldRect.x1 - freeRect->x1;
    occupied->y += freeRect->y0 - oldRect.y0 + oldRect.y1 - freeRect->y1;
}
