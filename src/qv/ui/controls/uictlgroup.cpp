/*
 * Builds a group's header from two child buttons, an arrow and a name. The arrow's check state is
 * the only record of whether the group is open: a click on the name is passed on as a click on the
 * arrow, and the arrow's notification leaves the header as GroupOpened. The functions for other
 * code look up the child by its code and act on it directly. The second part is independent: a
 * panel that fades between two opacities as the mouse enters and leaves it.
 */
#include "qv/ui/controls/uictlgroup.h"
#include "engine/controls/ctltextbtn.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"

// --- header

namespace {

enum Child : u32 {
    CHILD_ARROW,
    CHILD_NAME,
};

class CGroupHeader final : public UiCtlInstance {
    void OnCreate(FrameParam param) override;
    void OnArrowChecked(const BtnChecked & open) { Notify(GroupOpened{open.isChecked}); }
    void OnNameTextDecoded(const TextDecoded & decoded) { Notify(decoded); }
    void OnNamePressed(const ChildPressed & pressed) {
        // Clicks the arrow instead of setting its state, so that a click on the name takes the
        // same path as one on the arrow.
        if (pressed.mouse.button == FRAME_BUTTON_LEFT) CtlBtnClick(Child(CHILD_ARROW));
    }
};

}  // namespace

void CGroupHeader::OnCreate(FrameParam param) {
    constexpr u32 HOVER_COLOR = 0xFFFFF5DF;
    const UiChild children[] = {
        {CHILD_ARROW, u"CheckOpen", UiCtlBtnExpandProc},
        {.code = CHILD_NAME, .name = u"TxtName", .proc = CtlTextBtnProc, .param = param},
    };
    // False means that the window is gone, so nothing below may use its children or its id.
    if (!CreateChildren(children)) return;
    const FrameId name = Child(CHILD_NAME);
    CtlTextBtnSetColor(name, UI_CREAM);
    CtlTextBtnSetHoverColor(name, HOVER_COLOR);
    CtlTextBtnSetTextFlags(name, GR_FONT_SHADOW);
    FrameSetTextStyle(name, CONST_STYLE_HEADER_2);
    // Without mouse input the name reports no press, which leaves the arrow as the only way to
    // toggle.
    if (FrameTestStyles(Id(), UI_GROUP_TOGGLE_BY_ARROW)) FrameIgnoreMouse(name);
    FrameSetForm(Id(), u"UiCtlGroupHeader");
    if (FrameTestStyles(Id(), UI_GROUP_ALWAYS_OPEN)) {
        FrameShow(Child(CHILD_ARROW), false);
        FrameEnable(name, false);
    }
    HandleChild(CHILD_ARROW, &CGroupHeader::OnArrowChecked);
    // Both handlers for the name stay registered, because they differ in the type of the
    // notification.
    HandleChild(CHILD_NAME, &CGroupHeader::OnNameTextDecoded);
    HandleChild(CHILD_NAME, &CGroupHeader::OnNamePressed);
}

void UiCtlGroupHeaderProc(const FrameMsg & msg) { UiCtlInstanceProc<CGroupHeader>(msg); }
bool UiCtlGroupHeaderIsOpen(FrameId header) { return CtlBtnIsChecked(FrameGetChild(header, CHILD_ARROW)); }
void UiCtlGroupHeaderSetOpen(FrameId header, bool isOpen) {
    CtlBtnSetChecked(FrameGetChild(header, CHILD_ARROW), isOpen);
}
void UiCtlGroupHeaderSetName(FrameId header, const CodedChar * name) {
    CtlTextBtnSetCodedText(FrameGetChild(header, CHILD_NAME), name);
}
const char16_t * UiCtlGroupHeaderGetName(FrameId header) {
    return CtlTextBtnGetText(FrameGetChild(header, CHILD_NAME));
}

// --- panel that fades

void UiCtlFadePanelProc(const FrameMsg & msg) {
    constexpr f32 OPACITY_UNFOCUSED = 0.7f, FADE_SECONDS = 0.2f;
    switch (msg.id) {
    case FrameMsgCreate::ID:
        FrameSetOpacity(msg.frame, OPACITY_UNFOCUSED);
        // The panel has to hear about every move of the mouse focus, also between frames that are
        // not its own.
        FrameSubscribe<FrameMsgMouseFocusMoved>(msg.frame);
        break;
    case FrameMsgMouseFocusMoved::ID: {
        const auto & moved = msg.Data<FrameMsgMouseFocusMoved>();
        const auto isInPanel = [&](FrameId frame) {
            // The mouse may come from or go to no frame at all, so the id is checked before its
            // ancestors are.
            return FrameIsValid(frame) && FrameIsDescendant(msg.frame, frame);
        };
        // When the mouse moves from one child to another, both are true and no fade starts.
        const bool wasHovered = isInPanel(moved.oldFrame), isHovered = isInPanel(moved.newFrame);
        if (!wasHovered && isHovered) FrameFadeOpacity(msg.frame, OPACITY_UNFOCUSED, 1, FADE_SECONDS);
        if (wasHovered && !isHovered) FrameFadeOpacity(msg.frame, 1, OPACITY_UNFOCUSED, FADE_SECONDS);
        break;
    }
    }
    FrameCallBaseProc(msg);
}
