// State and styles of a frame, and the owner's data.
#include "engine/frame/frameint.h"

void FrameChangeState(Frame * frame, u32 set, u32 clear, u32 toggle) {
    const u32 oldStates = frame->state;
    frame->state = (set | (oldStates & ~clear)) ^ toggle;
    const u32 changedStates = oldStates ^ frame->state;
    if (!changedStates) return;
    FrameCacheOnStateChange(frame, changedStates);
    FrameContentOnStateChange(frame, changedStates);
    FrameKeyOnStateChange(frame, changedStates);
    if (frame->IsDestroyed()) return;
    FrameMouseOnStateChange(frame, changedStates);
}

bool FrameIsVisible(const Frame * frame) {
    for (; frame; frame = frame->parent)
        if (frame->Is(FRAME_STATES_INVISIBLE)) return false;
    return true;
}

bool FrameIsEnabledInTree(const Frame * frame) {
    for (; frame; frame = frame->IsPopupOrOverlay() ? nullptr : frame->parent)
        if (frame->Is(FRAME_STATE_DISABLED)) return false;
    return true;
}

static bool HasState(FrameId id, u32 states) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->Is(states);
}

static bool HasNoState(FrameId id, u32 states) {
    const Frame * frame = FrameFromId(id);
    return frame && !frame->Is(states);
}

bool FrameIsShown(FrameId id) { return HasNoState(id, FRAME_STATE_HIDDEN); }
bool FrameIsEnabled(FrameId id) { return HasNoState(id, FRAME_STATE_DISABLED); }
bool FrameHasFocus(FrameId id) { return HasState(id, FRAME_STATE_FOCUS); }
bool FrameHasMouseFocus(FrameId id) { return HasState(id, FRAME_STATE_MOUSE_FOCUS); }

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
    if (enable != frame->Is(FRAME_STATE_DISABLED)) return enable;  // already in this state
    FrameToggleStates(frame, FRAME_STATE_DISABLED);
    if (!frame->IsDestroyed()) FrameSend<FrameMsgEnable>(frame, {enable});
    return enable;
}

bool FrameShow(FrameId id, bool show) {
    Frame * frame = FrameFromId(id);
    if (!frame) return false;
    if (show != frame->Is(FRAME_STATE_HIDDEN)) return show;  // already in this state
    FrameToggleStates(frame, FRAME_STATE_HIDDEN);
    if (!frame->IsDestroyed()) FrameSend<FrameMsgShow>(frame, {show});
    return show;
}

static void SetState(FrameId id, u32 state, bool on) {
    if (Frame * frame = FrameFromId(id)) FrameChangeState(frame, on ? state : 0, on ? 0 : state);
}

void FrameSetHandlesOpacity(FrameId id, bool handlesOpacity) {
    SetState(id, FRAME_STATE_OWN_OPACITY, handlesOpacity);
}
void FrameSetCustomDraw(FrameId id, bool on) { SetState(id, FRAME_STATE_NO_RENDER, !on); }
void FrameSetHideWithUi(FrameId id, bool hide) { SetState(id, FRAME_STATE_HIDE_WITH_UI, hide); }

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
