/*
 * Implements the game's buttons as layers of frame classes. Each class names its base in
 * FrameMsgClassQuery, answers the messages whose look or size it changes, and passes the rest down
 * with FrameCallBaseProc; the standard button rests on CtlBtnProc, and the flat, plus and expand
 * buttons rest on the standard one. The last class is a tip panel that holds a standard button as
 * its child and relays messages and notifications between the two. Image lists are static, shared
 * by all buttons of a class, and are open from FrameMsgClassInit to FrameMsgClassShutdown.
 */
#include "qv/ui/controls/uictlbtn.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/uiart.h"
#include <algorithm>

static bool IsPushedOrChecked(FrameId btn) { return CtlBtnIsPushed(btn) || CtlBtnIsChecked(btn); }

// --- standard button

static UiArtList s_checkMarks(SKIN_CHECK);

static const SkinArt & GetBackgroundArt(const FrameMsg & msg) {
    const bool isEnabled = FrameIsEnabled(msg.frame), isDown = IsPushedOrChecked(msg.frame);
    // Light buttons are decided first, so the default-button styles do not change their look. In
    // both sets, disabled wins over pressed.
    if (msg.classFlags & UI_BTN_LIGHT)
        return !isEnabled ? SKIN_BTN_LIGHT_DISABLED : isDown ? SKIN_BTN_LIGHT_DOWN : SKIN_BTN_LIGHT_UP;
    if (!isEnabled) return SKIN_BTN_DISABLED;
    if (msg.styles & (CTLBTN_STYLE_DEFAULT | CTLBTN_STYLE_DEFAULT_LAST))
        return isDown ? SKIN_BTN_DEFAULT_DOWN : SKIN_BTN_DEFAULT_UP;
    return isDown ? SKIN_BTN_DOWN : SKIN_BTN_UP;
}

static void DrawBackground(const FrameMsg & msg, const FrameMsgContentRequest & request) {
    if (!(msg.styles & CTLBTN_STYLE_PLAIN)) return;
    UiArtDraw(msg.frame, request.rect, GetBackgroundArt(msg), request.layer, UI_ART_BLEND, request.model);
    // The highlight is a second layer that modulates the first. It passes no model, so
    // request.model stays that of the background.
    if (FrameHasMouseFocus(msg.frame))
        UiArtDraw(msg.frame, request.rect, SKIN_HOVER, request.layer, UI_ART_MODULATE);
}

static void DrawCheckMark(const FrameMsg & msg, const FrameMsgContentRequest & request) {
    const bool isChecked = CtlBtnIsChecked(msg.frame), isPushed = CtlBtnIsPushed(msg.frame);
    // Disabled wins over pressed, and pressed over the idle look; the checked state then selects
    // one of two cells in each case.
    const u32 cell = !FrameIsEnabled(msg.frame) ? isChecked ? SKIN_CHECK_ON_DISABLED : SKIN_CHECK_OFF_DISABLED
                     : isPushed                 ? isChecked ? SKIN_CHECK_ON_PRESSED : SKIN_CHECK_OFF_PRESSED
                     : isChecked                ? SKIN_CHECK_ON
                                                : SKIN_CHECK_OFF;
    s_checkMarks.Draw(msg.frame, request.rect, cell, request.layer, request.model);
}

// The caption of a pressed button moves with it to the right and down.
static FrameInsets GetInsets(const FrameMsg & msg) {
    if (!(msg.styles & CTLBTN_STYLE_PLAIN)) return {0, 0, 0, 0};
    const bool isDown = IsPushedOrChecked(msg.frame);
    // Light captions move only down, by 1. In both sets, opposite insets keep their sum when
    // pressed (6 + 5 and 7 + 4 for a light button's height), so the button does not change its
    // size.
    if (msg.classFlags & UI_BTN_LIGHT)
        return isDown ? FrameInsets{.left = 6, .bottom = 4, .right = 8, .top = 7}
                      : FrameInsets{.left = 6, .bottom = 5, .right = 8, .top = 6};
    return isDown ? FrameInsets{.left = 11, .bottom = 10, .right = 9, .top = 10}
                  : FrameInsets{.left = 10, .bottom = 11, .right = 10, .top = 9};
}

static void DrawCaption(const FrameMsg & msg, const CtlBtnMsgText & caption) {
    constexpr u32 ENABLED_COLOR = 0xFFFFFFFF;
    // A copy, because the message is const and the flag and the colour are changed below.
    FrameText text = caption.text;
    text.fontFlags |= GR_FONT_GLOW;
    // A blinking caption is grey instead of hidden.
    text.color = caption.isHidden || !FrameIsEnabled(msg.frame) ? UI_GREY : ENABLED_COLOR;
    FrameContentAddText(msg.frame, text);
}

void UiCtlBtnProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlBtnProc; return;
    case FrameMsgClassInit::ID: s_checkMarks.Open(); return;
    case FrameMsgClassShutdown::ID: s_checkMarks.Close(); return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        if (request.part == CTLBTN_PART_FACE) return DrawBackground(msg, request);
        if (request.part == CTLBTN_PART_CHECK_MARK) return DrawCheckMark(msg, request);
        // Parts other than the face and the check mark are left to the base class.
        break;
    }
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = GetInsets(msg); return;
    case FrameMsgNotify::ID:
        if (msg.Data<FrameMsgNotify>().notify.Is<BtnClicked>())
            FrameBroadcast(BtnClicked{});  // for GmEditProc
        // A receiver of the broadcast may have destroyed this button, in which case the base class
        // must not be called with it.
        if (!FrameIsValid(msg.frame)) return;
        break;
    case FrameMsgMeasure::ID: {
        // The base class measures the caption first, then the flags raise the width to a minimum.
        // With both flags set, the result is at least 120.
        FrameCallBaseProc(msg);
        f32 & width = msg.Data<FrameMsgMeasure>().size.x;
        if (msg.classFlags & UI_BTN_WIDE) width = std::max(width, 100.0f);
        if (msg.classFlags & UI_BTN_WIDER) width = std::max(width, 120.0f);
        return;
    }
    }
    if (const auto * caption = msg.As<CtlBtnMsgText>()) return DrawCaption(msg, *caption);
    if (auto * mark = msg.As<CtlBtnMsgCheckMark>()) {
        mark->size = {18, 18};
        mark->gap = 4;
        return;
    }
    FrameCallBaseProc(msg);
}

// --- flat button

static void DrawFlatPart(const FrameMsg & msg, const FrameMsgContentRequest & request) {
    constexpr FrameArtRegion TICK_REGION = {{32, 0}, {32, 32}};
    // A flat button shows no check mark when unchecked and no background when idle. The face
    // follows only the pushed state and the mouse, so a checked button is recognised by its mark
    // alone.
    if (request.part == CTLBTN_PART_CHECK_MARK) {
        if (CtlBtnIsChecked(msg.frame))
            UiArtDrawPart(msg.frame, request.rect, SKIN_MARK, TICK_REGION, request.layer, request.model);
    } else if (CtlBtnIsPushed(msg.frame)) {
        UiArtDraw(msg.frame, request.rect, SKIN_PANEL_SUNKEN, request.layer, UI_ART_BLEND, request.model);
    } else if (FrameHasMouseFocus(msg.frame)) {
        UiArtDraw(msg.frame, request.rect, SKIN_PANEL_RAISED, request.layer, UI_ART_BLEND, request.model);
    }
}

void UiCtlFlatBtnProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlBtnProc; return;
    case FrameMsgContentRequest::ID:
        // The comparison takes the face and the check mark together, so it relies on no other part
        // having a value up to CTLBTN_PART_CHECK_MARK.
        if (msg.Data<FrameMsgContentRequest>().part > CTLBTN_PART_CHECK_MARK) break;
        return DrawFlatPart(msg, msg.Data<FrameMsgContentRequest>());
    case FrameMsgInsets::ID:
        // A pushed caption moves by 2 to the right and down; both insets of an axis still add up
        // to 20.
        msg.Data<FrameMsgInsets>().insets = CtlBtnIsPushed(msg.frame)
                                                ? FrameInsets{.left = 12, .bottom = 8, .right = 8, .top = 12}
                                                : FrameInsets{10, 10, 10, 10};
        return;
    }
    // Answered here, before the base class can reply with its own smaller mark of 18 by 18.
    if (auto * mark = msg.As<CtlBtnMsgCheckMark>()) {
        mark->size = {32, 32};
        mark->gap = 8;
        return;
    }
    FrameCallBaseProc(msg);
}

// --- buttons with a symbol

void UiCtlPlusBtnProc(const FrameMsg & msg) {
    constexpr f32 PADDING = 16;
    switch (msg.id) {
    // The styles, the light look and the "+" caption are set here for every button of the class,
    // so the creator need not supply them.
    case FrameMsgClassQuery::ID: {
        auto & query = msg.Data<FrameMsgClassQuery>();
        *query.styles |= CTLBTN_STYLE_PLAIN;
        query.baseProc = UiCtlBtnProc;
        query.baseFlags = UI_BTN_LIGHT;
        query.baseParam = TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"+"}});
        return;
    }
    case FrameMsgMeasure::ID:
        // The base class must write its size first; a measured width of 20 then becomes 36.
        FrameCallBaseProc(msg);
        msg.Data<FrameMsgMeasure>().size.x += PADDING;
        return;
    }
    FrameCallBaseProc(msg);
}

static UiArtList s_expandArrows(SKIN_EXPAND, UI_ART_COLORED);

void UiCtlBtnExpandProc(const FrameMsg & msg) {
    switch (msg.id) {
    // As a toggle, the button keeps its open or closed state in the checked flag, which selects
    // the arrow below.
    case FrameMsgClassQuery::ID: {
        auto & query = msg.Data<FrameMsgClassQuery>();
        *query.styles |= CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_ON_PRESS;
        query.baseProc = UiCtlBtnProc;
        return;
    }
    case FrameMsgClassInit::ID: s_expandArrows.Open(); return;
    case FrameMsgClassShutdown::ID: s_expandArrows.Close(); return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        const bool isHovered = FrameHasMouseFocus(msg.frame);
        const u32 arrow = CtlBtnIsChecked(msg.frame) ? isHovered ? SKIN_EXPAND_OPEN_HOVERED : SKIN_EXPAND_OPEN
                          : isHovered                ? SKIN_EXPAND_CLOSED_HOVERED
                                                     : SKIN_EXPAND_CLOSED;
        // The arrow stands in for the whole face. Other parts are swallowed by the return, so the
        // base class draws neither a background nor a check mark.
        if (request.part == CTLBTN_PART_FACE)
            s_expandArrows.Draw(msg.frame, request.rect, arrow, request.layer, request.model);
        return;
    }
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {0, 0, 0, 0}; return;
    }
    FrameCallBaseProc(msg);
}

// --- button with the border of a tip

static constexpr u32 CHILD_BTN = 0;

static void EnableTipBtn(FrameId panel, bool isEnabled) {
    const FrameId btn = FrameGetChild(panel, CHILD_BTN);
    // Without the child there is nothing to switch, for example if its creation failed.
    if (!btn) return;
    FrameEnable(btn, isEnabled);
    // The panel and the button must change together, since the button fills the panel and both
    // take part in mouse input.
    for (const FrameId frame : {panel, btn})
        if (isEnabled)
            FrameSetMouseFlags(frame, FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER);
        else
            FrameIgnoreMouse(frame);
}

void UiCtlTipBtnProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlTipProc; return;
    case FrameMsgCreate::ID: {
        constexpr u32 FRAME_STYLES = FRAME_STYLE_EX - 1;  // common to all classes
        // Styles specific to the class go to the button, while the common frame styles stay with
        // the panel. The two added styles tie the sizes of button and panel together.
        const u32 styles = (msg.styles & ~FRAME_STYLES) | FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT;
        const FrameId btn =
            FrameCreate(msg.frame, styles, CHILD_BTN, UiCtlBtnProc, msg.Data<FrameMsgCreate>().param);
        // UiCtlBtnProc reads UI_BTN_LIGHT from its class flags, not from the styles, so it is set
        // separately after creation.
        if (btn) FrameSubclassFlags(btn, UiCtlBtnProc, UI_BTN_LIGHT);
        return;
    }
    case FrameMsgEnable::ID: return EnableTipBtn(msg.frame, msg.Data<FrameMsgEnable>().isEnabled);
    case FrameMsgInsets::ID: {
        FrameCallBaseProc(msg);
        FrameInsets & insets = msg.Data<FrameMsgInsets>().insets;
        // The button reaches 2 units further out on each side than the normal content of a tip.
        insets = {.left = insets.left - 2,
                  .bottom = insets.bottom - 2,
                  .right = insets.right - 2,
                  .top = insets.top - 2};
        return;
    }
    case FrameMsgChildNotify::ID:
        // The panel passes on the button's notifications as its own, so the owner handles a click
        // as if the panel were the button.
        return FrameForwardNotify(msg.frame, msg.Data<FrameMsgChildNotify>().notify);
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        // The size is that of the button within the same limit; the tip's own measuring is not
        // used.
        if (const FrameId btn = FrameGetChild(msg.frame, CHILD_BTN))
            measure.size = FrameCalcSize(btn, measure.limit);
        return;
    }
    }
    // Messages in this range are meant for the control class, so the button answers them for the
    // panel. All others, and those that arrive while there is no button, go to the tip class.
    const FrameId btn =
        msg.id >= FRAME_MSG_EX && msg.id < FRAME_MSG_EVENT ? FrameGetChild(msg.frame, CHILD_BTN) : FRAME_NONE;
    if (btn)
        FrameForward(btn, msg);
    else
        FrameCallBaseProc(msg);
}
