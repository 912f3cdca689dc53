// What a frame is at the moment: shown, enabled, and the words that others keep in it.
#include "engine/frame/frameint.h"

void FrameChangeState(Frame * frame, u32 set, u32 clear, u32 toggle) {
    const u32 before = frame->state;
    frame->state = (set | (before & ~clear)) ^ toggle;
    const u32 changed = before ^ frame->state;
    if (!changed) return;
    FrameCacheOnState(frame, changed);
    FrameContentOnState(frame, changed);
    FrameKeyOnState(frame, changed);
    if (frame->IsDead()) return;
    FrameMouseOnState(frame, changed);
}

bool FrameIsVisible(const Frame * frame) {
    for (; frame; frame = frame->parent)
        if (frame->Is(FRAME_STATES_INVISIBLE)) return false;
    return true;
}

bool FrameIsEnabledInTree(const Frame * frame) {
    for (; frame; frame = frame->IsOnTop() ? nullptr : frame->parent)
        if (frame->Is(FRAME_STATE_DISABLED)) return false;
    return true;
}

static bool Test(FrameId id, u32 anyState) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->Is(anyState);
}

static bool TestNot(FrameId id, u32 anyState) {
    const Frame * frame = FrameFromId(id);
    return frame && !frame->Is(anyState);
}

bool FrameIsShown(FrameId id) { return TestNot(id, FRAME_STATE_HIDDEN); }
bool FrameIsEnabled(FrameId id) { return TestNot(id, FRAME_STATE_DISABLED); }
bool FrameHasFocus(FrameId id) { return Test(id, FRAME_STATE_FOCUS); }
bool FrameHasMouseFocus(FrameId id) { return Test(id, FRAME_STATE_MOUSE_FOCUS); }

bool FrameIsVisible(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && FrameIsVisible(frame);
}

bool FrameIsEnabledInTree(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && FrameIsEnabledInTree(frame);
}

bool FrameEnable(FrameId id, bool enable) {
    Frame * frame = FrameFromId(id);
    if (!frame) return false;
    if (enable != frame->Is(FRAME_STATE_DISABLED)) return enable;
    FrameChangeState(frame, 0, 0, FRAME_STATE_DISABLED);
    if (!frame->IsDead()) FrameSend<FrameMsgEnable>(frame, {enable});
    return enable;
}

bool FrameShow(FrameId id, bool show) {
    Frame * frame = FrameFromId(id);
    if (!frame) return false;
    if (show != frame->Is(FRAME_STATE_HIDDEN)) return show;
    FrameChangeState(frame, 0, 0, FRAME_STATE_HIDDEN);
    if (!frame->IsDead()) FrameSend<FrameMsgShow>(frame, {show});
    return show;
}

static void Set(FrameId id, u32 state, bool on) {
    if (Frame * frame = FrameFromId(id)) FrameChangeState(frame, on ? state : 0, on ? 0 : state);
}

void FrameSetOwnOpacity(FrameId id, bool own) { Set(id, FRAME_STATE_OWN_OPACITY, own); }
void FrameSetCustomDraw(FrameId id, bool on) { Set(id, FRAME_STATE_NO_RENDER, !on); }
void FrameSetHideWithUi(FrameId id, bool hide) { Set(id, FRAME_STATE_HIDE_WITH_UI, hide); }

u32 FrameTestStyles(FrameId id, u32 mask) {
    const Frame * frame = FrameFromId(id);
    return frame ? frame->styles & mask : 0;
}

void FrameSetUserData(FrameId id, uptr data) {
    if (Frame * frame = FrameFromId(id)) frame->userData = data;
}

uptr FrameGetUserData(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame ? frame->userData : 0;
}
