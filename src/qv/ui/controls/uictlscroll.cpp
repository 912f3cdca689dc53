/*
 * Frame procedures that put skins on the engine's slider and scroll bar. Each names the engine
 * control as its base class, draws the parts it has art for, fills in the sizes when asked and
 * passes other messages on to the base procedure. The arrow images are shared by the scroll bars
 * of the class and are open from the class's init message to its shutdown message. The scroll
 * bar's drawing takes its art as a parameter, so that a class with another skin can reuse it.
 */
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/uiart.h"

// --- slider

void UiCtlSliderProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlSliderProc; return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        const bool isEnabled = FrameIsEnabled(msg.frame);
        // Other parts leave the switch here and end up at the base procedure.
        if (request.part != CTLSLIDER_PART_TRACK && request.part != CTLSLIDER_PART_THUMB) break;
        const SkinArt & art = request.part == CTLSLIDER_PART_TRACK
                                  ? isEnabled ? SKIN_SLIDER : SKIN_SLIDER_DISABLED
                              : isEnabled ? SKIN_SLIDER_THUMB
                                          : SKIN_SLIDER_THUMB_DISABLED;
        UiArtDraw(msg.frame, request.rect, art, request.layer, UI_ART_BLEND, request.model);
        return;
    }
    // The track and thumb have separate art for the disabled state, so what was drawn before is
    // out of date. The break lets the base class see the message too.
    case FrameMsgEnable::ID: FrameContentClear(msg.frame); break;
    }
    if (auto * metrics = msg.As<CtlSliderMsgMetrics>()) {
        metrics->trackThickness = 16;
        metrics->thumbSize = {32, 32};
        return;
    }
    FrameCallBaseProc(msg);
}

// --- scroll bar

static UiArtList s_verticalArrows(SKIN_SCROLL_ARROWS_VERTICAL),
    s_horizontalArrows(SKIN_SCROLL_ARROWS_HORIZONTAL);

bool UiCtlScrollDraw(const FrameMsg & msg, const UiScrollArt & art) {
    const auto & request = msg.Data<FrameMsgContentRequest>();
    // Only the arrows have a pressed image: drawArrow compares this element with its own. The
    // track and thumb look the same while pressed.
    const CtlScrollElement pressedElement = CtlScrollGetElement(msg.frame);
    const auto drawImage = [&](const SkinArt & image) {
        UiArtDraw(msg.frame, request.rect, image, request.layer, UI_ART_BLEND, request.model);
        return true;
    };
    const auto drawArrow = [&](SkinArrow normalCell, SkinArrow pressedCell, CtlScrollElement element) {
        const SkinArrow cell = pressedElement == element ? pressedCell : normalCell;
        art.arrows.Draw(msg.frame, request.rect, cell, request.layer, request.model);
        return true;
    };
    switch (request.part) {
    case CTLSCROLL_PART_FORWARD:
        return drawArrow(SKIN_ARROW_FORWARD, SKIN_ARROW_FORWARD_PRESSED, CTLSCROLL_ELEMENT_FORWARD);
    case CTLSCROLL_PART_BACK:
        return drawArrow(SKIN_ARROW_BACK, SKIN_ARROW_BACK_PRESSED, CTLSCROLL_ELEMENT_BACK);
    case CTLSCROLL_PART_TRACK: return drawImage(art.track);
    case CTLSCROLL_PART_THUMB: return drawImage(art.thumb);
    }
    // The caller must then pass the request on, as UiCtlScrollProc does by going to its base
    // procedure.
    return false;
}

void UiCtlScrollProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlScrollProc; return;
    case FrameMsgClassInit::ID:
        s_verticalArrows.Open();
        s_horizontalArrows.Open();
        return;
    case FrameMsgClassShutdown::ID:
        s_verticalArrows.Close();
        s_horizontalArrows.Close();
        return;
    case FrameMsgContentRequest::ID: {
        // One style bit picks arrows, track and thumb together. The temporary UiScrollArt holds
        // references and lives until the call returns, so UiCtlScrollDraw must not keep its
        // address.
        const bool isHorizontal = msg.styles & CTLSCROLL_STYLE_HORIZONTAL;
        if (UiCtlScrollDraw(msg, isHorizontal ? UiScrollArt{s_horizontalArrows, SKIN_SCROLL_TRACK_HORIZONTAL,
                                                            SKIN_SCROLL_THUMB_HORIZONTAL}
                                              : UiScrollArt{s_verticalArrows, SKIN_SCROLL_TRACK_VERTICAL,
                                                            SKIN_SCROLL_THUMB_VERTICAL}))
            return;
        break;
    }
    }
    if (auto * metrics = msg.As<CtlScrollMsgMetrics>()) {
        *metrics = {.thickness = 16, .arrowLength = 16};
        return;
    }
    FrameCallBaseProc(msg);
}
