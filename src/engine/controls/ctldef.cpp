#include "engine/controls/ctldef.h"
#include <algorithm>
#include <vector>

// --- the way of the focus -----------------------------------------------------------------------------

// Those in a frame come before it.
static void Collect(FrameId parent, bool isBackward, std::vector<FrameId> * order) {
    std::vector<FrameId> children = FrameGetChildren(parent);
    if (isBackward) std::ranges::reverse(children);
    for (const FrameId child : children) {
        Collect(child, isBackward, order);
        order->push_back(child);
    }
}

static bool IsTabStop(FrameId frame) {
    return FrameTestStyles(frame, CTL_STYLE_TAB_STOP) && FrameHasClass(frame, CtlDefProc) &&
           FrameIsEnabledInTree(frame) && FrameIsVisible(frame);
}

// To the next control of the dialog; `from` none: to its first. The last one leads to the first.
static void MoveFocus(FrameId dialog, FrameId from, bool isBackward) {
    std::vector<FrameId> order;
    Collect(dialog, isBackward, &order);
    const auto start = std::ranges::find(order, from);
    if (start != order.end()) std::rotate(order.begin(), start, order.end());
    for (const FrameId frame : order) {
        const bool isAround = from && (FrameIsDescendant(frame, from) || FrameIsDescendant(from, frame));
        if (isAround || !IsTabStop(frame)) continue;
        FrameSetFocus(frame);
        return;
    }
}

static FrameId FindDialog(FrameId frame) {
    do frame = FrameGetParent(frame);
    while (frame && !FrameHasClass(frame, CtlDefDlgProc));
    return frame;
}

static void OnTab(FrameId frame, u32 modifiers) {
    if (modifiers && modifiers != FRAME_MODIFIER_SHIFT) return;
    if (const FrameId dialog = FindDialog(frame)) MoveFocus(dialog, frame, modifiers != 0);
}

// --- the classes --------------------------------------------------------------------------------------

void CtlDefProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = FrameDefProc; return;
    case FrameMsgContentRequest::ID:
        if (!msg.Data<FrameMsgContentRequest>().kind) return;  // a control has no ground but that of its skin
        break;
    case FrameMsgKeyDown::ID: {
        const FrameKey & key = msg.Data<FrameMsgKeyDown>().key;
        if (key.key == OS_KEY_TAB) OnTab(msg.frame, key.modifiers);
        break;
    }
    case FrameMsgMouseDown::ID:
        if (msg.Data<FrameMsgMouseDown>().button == FRAME_BUTTON_LEFT && (msg.styles & CTL_STYLE_TAB_STOP))
            FrameSetFocus(msg.frame);
        break;
    }
    FrameCallBaseProc(msg);
}

static void EnableChildren(FrameId parent, bool isEnabled) {
    for (const FrameId child : FrameGetChildren(parent)) {
        if (!FrameIsValid(child) || FrameTestStyles(child, FRAME_STYLE_POPUP)) continue;
        FrameEnable(child, isEnabled);
        if (FrameIsValid(child)) EnableChildren(child, isEnabled);
    }
}

static void TakeFocus(FrameId dialog) {  // unless it is there already
    if (!FrameIsDescendant(dialog, FrameGetFocus())) MoveFocus(dialog, FRAME_NONE, false);
}

static void HandOnFocus(FrameId dialog) {
    MoveFocus(dialog, FRAME_NONE, false);
    if (FrameIsValid(dialog) && FrameHasFocus(dialog)) FrameSetFocus(FRAME_NONE);
}

void CtlDefDlgProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgActivate::ID:
        if (msg.Data<FrameMsgActivate>().isActive) TakeFocus(msg.frame);
        break;
    case FrameMsgMouseDown::ID: TakeFocus(msg.frame); break;
    case FrameMsgEnable::ID: EnableChildren(msg.frame, msg.Data<FrameMsgEnable>().isEnabled); break;
    case FrameMsgFocus::ID:
        if (msg.Data<FrameMsgFocus>().hasFocus) HandOnFocus(msg.frame);
        break;
    }
    FrameCallBaseProc(msg);
}
