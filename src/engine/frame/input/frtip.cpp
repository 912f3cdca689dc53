// Tips: frames that exist while the pointer is over their owner. Only one is shown at a time.
#include "engine/frame/frameint.h"
#include <utility>

struct FrameTip {
    u32 styles = 0;
    FrameProc proc = nullptr;
    FrameParam param;  // points to `paramCopy`, or to the caller's data
    std::vector<u64> paramCopy;
    FrameTipAnchor ownerAnchor = FRAME_TIP_RIGHT | FRAME_TIP_TOP;
    FrameTipAnchor tipAnchor = FRAME_TIP_LEFT | FRAME_TIP_BOTTOM;
    Coord2f offset = {};
};

static Frame * s_tipOwner;  // the frame under the pointer, if it has a tip
static struct {
    Coord2f anchorPoint;  // screen point to which the tip is attached
    u32 tipAnchor;        // the point of the tip that is placed there
} s_placement;            // placement of the current tip

Frame * FrameGetTip() { return FrameRoot() ? FrameFindChild(FrameRoot(), FRAME_CHILD_TIP) : nullptr; }

bool FrameIsTip(const Frame * frame) {
    return frame->childCode == FRAME_CHILD_TIP && frame->parent == FrameRoot();
}

static void DestroyTip() {
    if (Frame * tip = FrameGetTip()) FrameDestroy(tip);
}

static f32 GetAnchorCoord(f32 a, f32 b, bool isAtStart, bool isAtEnd) {
    return isAtStart ? a : isAtEnd ? b : (a + b) / 2;
}

Coord2f FrameGetTipPosition(const Coord2f & size) {
    const u32 tipAnchor = s_placement.tipAnchor;
    return {s_placement.anchorPoint.x -
                GetAnchorCoord(0, size.x, tipAnchor & FRAME_TIP_LEFT, tipAnchor & FRAME_TIP_RIGHT),
            s_placement.anchorPoint.y -
                GetAnchorCoord(0, size.y, tipAnchor & FRAME_TIP_BOTTOM, tipAnchor & FRAME_TIP_TOP)};
}

static void CreateTip() {
    const FrameTip & tip = *s_tipOwner->tip;
    if (!tip.proc) return;
    FrameParam param = tip.param;
    if (!tip.paramCopy.empty()) param.data = tip.paramCopy.data();
    const u32 ownerAnchor = tip.ownerAnchor;
    const Rect2f & rect = s_tipOwner->outer;
    s_placement = {
        {GetAnchorCoord(rect.x0, rect.x1, ownerAnchor & FRAME_TIP_LEFT, ownerAnchor & FRAME_TIP_RIGHT) +
             tip.offset.x,
         GetAnchorCoord(rect.y0, rect.y1, ownerAnchor & FRAME_TIP_BOTTOM, ownerAnchor & FRAME_TIP_TOP) +
             tip.offset.y},
        tip.tipAnchor};
    FrameCreate(FRAME_ROOT, tip.styles | FRAME_STYLE_POPUP, FRAME_CHILD_TIP, tip.proc, param);
}

void FrameTipShowFor(Frame * owner) {
    if (owner && (owner->IsDestroyed() || !owner->tip)) owner = nullptr;
    if (owner == s_tipOwner) return;
    s_tipOwner = owner;
    DestroyTip();
    if (owner && owner == s_tipOwner) CreateTip();
}

// If the tip is currently shown, it is destroyed before the change, and created again afterwards.
template <class Proc>
static void ChangeTip(FrameId id, Proc change) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    if (frame == s_tipOwner) DestroyTip();
    if (frame->isTearingDown) return;
    if (!frame->tip) {
        frame->tip = new FrameTip;
        FrameMouseInvalidateHover();
    }
    change(frame->tip);
    if (frame == s_tipOwner) CreateTip();
}

void FrameSetTip(FrameId id, u32 styles, FrameProc proc, FrameParam createParam, u32 createBytes) {
    if (!VERIFY(proc) || !VERIFY(!createBytes || createParam)) return;
    ChangeTip(id, [&](FrameTip * tip) {
        std::vector<u64> paramCopy((createBytes + sizeof(u64) - 1) / sizeof(u64));
        if (createBytes) MemCopy(paramCopy.data(), createParam.data, createBytes);
        tip->styles = styles;
        tip->proc = proc;
        tip->param = createParam;
        tip->paramCopy = std::move(paramCopy);
    });
}

void FrameSetTipPlacement(FrameId id, FrameTipAnchor ownerAnchor, FrameTipAnchor tipAnchor,
                          const Coord2f & offset) {
    ChangeTip(id, [&](FrameTip * tip) {
        tip->ownerAnchor = ownerAnchor;
        tip->tipAnchor = tipAnchor;
        tip->offset = offset;
    });
}

void FrameClearTip(FrameId id) {  // keeps the placement for the next tip
    if (!FrameHasTip(id)) return;
    ChangeTip(id, [](FrameTip * tip) { tip->proc = nullptr; });
}

bool FrameHasTip(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->tip && frame->tip->proc;
}

void FrameTipOnDestroy(Frame * frame) {
    if (frame == s_tipOwner) {
        s_tipOwner = nullptr;
        DestroyTip();
    }
    delete std::exchange(frame->tip, nullptr);
}
