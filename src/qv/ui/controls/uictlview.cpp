/*
 * Skins for the engine's views, message boxes and tabbed pages. These controls ask by message
 * which classes their inner frames shall have, and the procedures here answer with skinned ones
 * and pass on what they don't handle. The tabbed page hands out its two private procedures, for
 * the tabs and for the page area, together with its measures. Setting a view's text goes through
 * the view to its page.
 */
#include "qv/ui/controls/uictlview.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/uiart.h"

void UiCtlViewProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlViewProc;
    else if (msg.Is<CtlViewMsgScrollClass>())
        msg.Data<CtlViewMsgScrollClass>().proc = UiCtlScrollProc;
    else
        FrameCallBaseProc(msg);
}

void UiCtlViewSetText(FrameId view, const CodedChar * text) {
    const FrameId page = CtlViewGetPage(view);
    // Callers may set the same text repeatedly: it isn't laid out again, and the reader's scroll
    // position is kept.
    if (TextIsSame(CtlTextMlGetCodedText(page), text)) return;
    CtlViewSetScrollPosV(view, 0);
    CtlTextMlSetCodedText(page, text);
}

void UiCtlDlgMsgProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = DlgMsgProc;
    else if (msg.Is<DlgMsgMsgClasses>())
        msg.Data<DlgMsgMsgClasses>() = {.button = UiCtlBtnProc, .text = UiCtlViewProc};
    else
        FrameCallBaseProc(msg);
}

// --- tabbed pages: the selected tab is joined to the page below

static void TabProc(const FrameMsg & msg) {
    // A tab is a button, and its checked state marks the selected tab. Art and insets both depend
    // on it.
    const auto getArt = [&] { return CtlBtnIsChecked(msg.frame) ? SKIN_TAB_SELECTED : SKIN_TAB; };
    switch (msg.id) {
    case FrameMsgContentRequest::ID: return;  // no button background
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().outerRect, getArt(), FRAME_LAYER_BACKGROUND);
        break;
    case FrameMsgInsets::ID:
        // Both variants add up to 12 vertically, so the tabs are equally high, but the caption of
        // the selected one sits 2 units higher.
        msg.Data<FrameMsgInsets>().insets = CtlBtnIsChecked(msg.frame)
                                                ? FrameInsets{.left = 16, .bottom = 6, .right = 16, .top = 6}
                                                : FrameInsets{.left = 16, .bottom = 4, .right = 16, .top = 8};
        return;
    }
    if (const auto * caption = msg.As<CtlBtnMsgText>()) {
        // The message is read-only, so a copy is changed. Returning after drawing it keeps the
        // base class from handling the caption too.
        FrameText text = caption->text;
        text.color = FrameIsEnabled(msg.frame) ? UI_WHITE : UI_GREY;
        text.fontFlags |= GR_FONT_GLOW;
        return FrameContentAddText(msg.frame, text);
    }
    FrameCallBaseProc(msg);
}

static void PageProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().outerRect, SKIN_PAGE, FRAME_LAYER_BACKGROUND);
        break;
    case FrameMsgInsets::ID:
        msg.Data<FrameMsgInsets>().insets = {.left = 8, .bottom = 8, .right = 8, .top = 12};
        return;
    }
    FrameCallBaseProc(msg);
}

void UiCtlPageProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlPageProc;
    } else if (msg.id == FrameMsgInsets::ID) {
        // The tabs and the page reach the edges of the control; the space around the content comes
        // from PageProc.
        msg.Data<FrameMsgInsets>().insets = {0, 0, 0, 0};
    } else if (msg.Is<CtlPageMsgMetrics>()) {
        auto & metrics = msg.Data<CtlPageMsgMetrics>();
        // The message brings this flag in and takes the measures out. The assignment replaces the
        // whole struct, so the flag is read first and written back in both cases.
        const bool isTabRowHidden = metrics.isTabRowHidden;
        // Without a tab row, no page class is set either, so PageProc doesn't draw its background.
        // With one, the gap of -2 makes the tabs overlap the page by 2 units, which closes the
        // seam under the selected tab.
        metrics = isTabRowHidden ? CtlPageMsgMetrics{.isTabRowHidden = true, .gap = 0, .height = 0}
                                 : CtlPageMsgMetrics{.isTabRowHidden = false,
                                                     .pageClass = PageProc,
                                                     .tabClass = TabProc,
                                                     .left = 8,
                                                     .gap = 0,
                                                     .gapBelow = -2,
                                                     .height = 26};
    } else {
        FrameCallBaseProc(msg);
    }
}
