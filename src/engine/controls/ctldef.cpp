#include "engine/controls/ctldef.h"
#include <algorithm>
#include <vector>

// --- focus order --------------------------------------------------------------------------------------

// The children of a frame come before it.
static void CollectFocusOrder(FrameId parent, bool isBackward, std::vector<FrameId> * order) {
    std::vector<FrameId> children = FrameGetChildren(parent);
    if (isBackward) std::ranges::reverse(children);
    for (const FrameId child : children) {
        CollectFocusOrder(child, isBackward, order);
        order->push_back(child);
    }
}

static bool IsTabStop(FrameId frame) {
    return FrameTestStyles(frame, CTL_STYLE_TAB_STOP) && FrameHasClass(frame, CtlDefProc) &&
           FrameIsEnabledInTree(frame) && FrameIsVisible(frame);
}

// Moves the focus to the next tab stop of the dialog, and from the last to the first. current = FRAME_NONE: to the
// first.
static void MoveFocus(FrameId dialog, FrameId current, bool isBackward = false) {
    std::vector<FrameId> order;
    CollectFocusOrder(dialog, isBackward, &order);
    const auto start = std::ranges::find(order, current);
    if (start != order.end()) std::rotate(order.begin(), start, order.end());
    for (const FrameId frame : order) {
        const bool isRelated =
            current && (FrameIsDescendant(frame, current) || FrameIsDescendant(current, frame));
        if (isRelated || !IsTabStop(frame)) continue;
        FrameSetFocus(frame);
        return;
    }
}

static FrameId FindDialog(FrameId frame) {
    do frame = FrameGetParent(frame);
    while (frame && !FrameHasClass(frame, CtlDefDlgProc));
    return frame;
}

static void MoveFocusByTab(FrameId frame, u32 modifiers) {
    if (modifiers && modifiers != FRAME_MODIFIER_SHIFT) return;
    if (const FrameId dialog = FindDialog(frame)) MoveFocus(dialog, frame, modifiers != 0);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlDefProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = FrameDefProc; return;
    case FrameMsgContentRequest::ID:
        if (!msg.Data<FrameMsgContentRequest>().part) return;  // only skins draw backgrounds
        break;
    case FrameMsgKeyDown::ID: {
        const FrameKey & key = msg.Data<FrameMsgKeyDown>().key;
        if (key.key == OS_KEY_TAB) MoveFocusByTab(msg.frame, key.modifiers);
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

static void MoveFocusInside(FrameId dialog) {  // does nothing if the focus is already in the dialog
    if (!FrameIsDescendant(dialog, FrameGetFocus())) MoveFocus(dialog, FRAME_NONE);
}

static void PassFocusToChild(FrameId dialog) {
    MoveFocus(dialog, FRAME_NONE);
    if (FrameIsValid(dialog) && FrameHasFocus(dialog)) FrameSetFocus(FRAME_NONE);
}

void CtlDefDlgProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgActivate::ID:
        if (msg.Data<FrameMsgActivate>().isActive) MoveFocusInside(msg.frame);
        break;
    case FrameMsgMouseDown::ID: MoveFocusInside(msg.frame); break;
    case FrameMsgEnable::ID: EnableChildren(msg.frame, msg.Data<FrameMsgEnable>().isEnabled); break;
    case FrameMsgFocus::ID:
        if (msg.Data<FrameMsgFocus>().hasFocus) PassFocusToChild(msg.frame);
        break;
    }
    FrameCallBaseProc(msg);
}
