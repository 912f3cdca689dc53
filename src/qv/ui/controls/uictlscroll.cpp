#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/uiart.h"

// --- slider

void UiCtlSliderProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlSliderProc; return;
    case FrameMsgContentRequest::ID: {
        const auto & part = msg.Data<FrameMsgContentRequest>();
        const bool isEnabled = FrameIsEnabled(msg.frame);
        if (part.kind != CTLSLIDER_PART_TRACK && part.kind != CTLSLIDER_PART_THUMB) break;
        const SkinArt & art = part.kind == CTLSLIDER_PART_TRACK
                                  ? isEnabled ? SKIN_SLIDER : SKIN_SLIDER_DISABLED
                              : isEnabled ? SKIN_SLIDER_KNOB
                                          : SKIN_SLIDER_KNOB_DISABLED;
        UiArtDraw(msg.frame, part.rect, art, part.layer, UI_ART_BLEND, part.model);
        return;
    }
    case FrameMsgEnable::ID: FrameContentClear(msg.frame); break;
    }
    if (auto * metrics = msg.As<CtlSliderMsgMetrics>()) {
        metrics->trackThickness = 16;
        metrics->thumb = {32, 32};
        return;
    }
    FrameCallBaseProc(msg);
}

// --- scroll bar

static UiArtList s_upright(SKIN_SCROLL_ARROWS_VERTICAL), s_level(SKIN_SCROLL_ARROWS_HORIZONTAL);

bool UiCtlScrollDraw(const FrameMsg & msg, const UiScrollArt & art) {
    const auto & part = msg.Data<FrameMsgContentRequest>();
    const CtlScrollElement pressed = CtlScrollGetElement(msg.frame);
    const auto draw = [&](const SkinArt & drawn) {
        UiArtDraw(msg.frame, part.rect, drawn, part.layer, UI_ART_BLEND, part.model);
        return true;
    };
    const auto arrow = [&](SkinArrow plain, SkinArrow down, CtlScrollElement element) {
        art.arrows.Draw(msg.frame, part.rect, pressed == element ? down : plain, part.layer, part.model);
        return true;
    };
    switch (part.kind) {
    case CTLSCROLL_PART_FORWARD:
        return arrow(SKIN_ARROW_FORWARD, SKIN_ARROW_FORWARD_PRESSED, CTLSCROLL_ELEMENT_FORWARD);
    case CTLSCROLL_PART_BACK: return arrow(SKIN_ARROW_BACK, SKIN_ARROW_BACK_PRESSED, CTLSCROLL_ELEMENT_BACK);
    case CTLSCROLL_PART_TRACK: return draw(art.track);
    case CTLSCROLL_PART_THUMB: return draw(art.thumb);
    }
    return false;
}

void UiCtlScrollProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlScrollProc; return;
    case FrameMsgClassInit::ID:
        s_upright.Open();
        s_level.Open();
        return;
    case FrameMsgClassShutdown::ID:
        s_upright.Close();
        s_level.Close();
        return;
    case FrameMsgContentRequest::ID: {
        const bool isLevel = msg.styles & CTLSCROLL_STYLE_HORIZONTAL;
        if (UiCtlScrollDraw(
                msg, isLevel
                         ? UiScrollArt{s_level, SKIN_SCROLL_TRACK_HORIZONTAL, SKIN_SCROLL_THUMB_HORIZONTAL}
                         : UiScrollArt{s_upright, SKIN_SCROLL_TRACK_VERTICAL, SKIN_SCROLL_THUMB_VERTICAL}))
            return;
        break;
    }
    }
    if (auto * metrics = msg.As<CtlScrollMsgMetrics>()) {
        *metrics = {16, 16};
        return;
    }
    FrameCallBaseProc(msg);
}
