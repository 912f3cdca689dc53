// Tips: a frame that is there as long as the pointer is over its owner. There is one at a time.
#include "engine/frame/frameint.h"
#include <utility>

struct FrameTip {
    u32 styles = 0;
    FrameProc proc = nullptr;
    FrameParam param;  // the caller's, when nothing was copied
    std::vector<u64> copy;
    FrameTipAnchor ownerAnchor = FRAME_TIP_RIGHT | FRAME_TIP_TOP;
    FrameTipAnchor tipAnchor = FRAME_TIP_LEFT | FRAME_TIP_BOTTOM;
    Coord2f offset = {};
};

static Frame * s_owner;  // the frame under the pointer, when it has a tip
static struct {
    Coord2f at;  // on the screen
    u32 by;      // FrameTipAnchor
} s_hangs;       // the tip that is shown

Frame * FrameGetTip() { return FrameRoot() ? FrameFindChild(FrameRoot(), FRAME_CHILD_TIP) : nullptr; }

bool FrameIsTip(const Frame * frame) {
    return frame->childCode == FRAME_CHILD_TIP && frame->parent == FrameRoot();
}

static void Hide() {
    if (Frame * tip = FrameGetTip()) FrameDestroyRecord(tip);
}

static f32 PointOn(f32 a, f32 b, bool isNear, bool isFar) { return isNear ? a : isFar ? b : (a + b) / 2; }

Coord2f FrameGetTipPosition(const Coord2f & size) {
    const u32 by = s_hangs.by;
    return {s_hangs.at.x - PointOn(0, size.x, by & FRAME_TIP_LEFT, by & FRAME_TIP_RIGHT),
            s_hangs.at.y - PointOn(0, size.y, by & FRAME_TIP_BOTTOM, by & FRAME_TIP_TOP)};
}

static void Show() {
    const FrameTip & tip = *s_owner->tip;
    if (!tip.proc) return;
    FrameParam param = tip.param;
    if (!tip.copy.empty()) param.data = tip.copy.data();
    const u32 at = tip.ownerAnchor;
    const Rect2f & rect = s_owner->outer;
    s_hangs = {{PointOn(rect.x0, rect.x1, at & FRAME_TIP_LEFT, at & FRAME_TIP_RIGHT) + tip.offset.x,
                PointOn(rect.y0, rect.y1, at & FRAME_TIP_BOTTOM, at & FRAME_TIP_TOP) + tip.offset.y},
               tip.tipAnchor};
    FrameCreate(FRAME_ROOT, tip.styles | FRAME_STYLE_POPUP, FRAME_CHILD_TIP, tip.proc, param);
}

void FrameTipShowOf(Frame * owner) {
    if (owner && (owner->IsDead() || !owner->tip)) owner = nullptr;
    if (owner == s_owner) return;
    s_owner = owner;
    Hide();
    if (owner && owner == s_owner) Show();
}

// A tip that is showing goes before its description changes, and comes again after it.
template <class Proc>
static void Change(FrameId id, Proc change) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    if (frame == s_owner) Hide();
    if (frame->isDying) return;
    if (!frame->tip) {
        frame->tip = new FrameTip;
        FrameMouseInvalidateHover();
    }
    change(frame->tip);
    if (frame == s_owner) Show();
}

void FrameSetTip(FrameId id, u32 styles, FrameProc proc, FrameParam createParam, u32 createBytes) {
    if (!VERIFY(proc) || !VERIFY(!createBytes || createParam)) return;
    Change(id, [&](FrameTip * tip) {
        std::vector<u64> copy((createBytes + sizeof(u64) - 1) / sizeof(u64));
        if (createBytes) MemCopy(copy.data(), createParam.data, createBytes);
        tip->styles = styles;
        tip->proc = proc;
        tip->param = createParam;
        tip->copy = std::move(copy);
    });
}

void FrameSetTipPlacement(FrameId id, FrameTipAnchor ownerAnchor, FrameTipAnchor tipAnchor,
                          const Coord2f & offset) {
    Change(id, [&](FrameTip * tip) {
        tip->ownerAnchor = ownerAnchor;
        tip->tipAnchor = tipAnchor;
        tip->offset = offset;
    });
}

void FrameClearTip(FrameId id) {  // where it would stand is kept
    if (!FrameHasTip(id)) return;
    Change(id, [](FrameTip * tip) { tip->proc = nullptr; });
}

bool FrameHasTip(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->tip && frame->tip->proc;
}

void FrameTipOnDestroy(Frame * frame) {
    if (frame == s_owner) {
        s_owner = nullptr;
        Hide();
    }
    delete std::exchange(frame->tip, nullptr);
}
