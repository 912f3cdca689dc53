/*
 * Draws skin images for panels, bullets, age ratings and two kinds of buttons. The frame
 * procedures answer the messages that concern the image and hand the rest to FrameCallBaseProc.
 * Those that only add an image pass the draw message on afterwards, while the button procedures
 * answer content requests themselves, so the base never gets to them. Each button class has a
 * static image list, opened on class init and closed on class shutdown, and it must be open
 * whenever a button draws.
 */
#include "qv/ui/shared/uiartframes.h"
#include "engine/controls/ctlbtn.h"
#include "qv/const/constpregame.h"
#include "qv/ui/uiart.h"

void UiPanelProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().outerRect, SKIN_PANEL_FRAMED,
                      FRAME_LAYER_BACKGROUND);
        break;
    case FrameMsgInsets::ID:
        msg.Data<FrameMsgInsets>().insets = {.left = 8, .bottom = 14, .right = 16, .top = 10};
        return;
    case FrameMsgHitTest::ID: msg.Data<FrameMsgHitTest>().element = FRAME_ELEMENT_NONE; return;
    }
    FrameCallBaseProc(msg);
}

void UiBulletProc(const FrameMsg & msg) {
    // The bullet ends at the text's left edge and so lies outside the client rectangle: its
    // surroundings must leave 16 units free there. With x0 = 20 and y1 = 100, it covers x from 4
    // to 20 and y from 88 to 104.
    constexpr f32 BULLET_SIZE = 16, OFFSET_Y = 4;
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_FACE)) {
        const Rect2f & rect = msg.Data<FrameMsgDraw>().clientRect;
        UiArtDraw(msg.frame,
                  {rect.x0 - BULLET_SIZE, rect.y1 + OFFSET_Y - BULLET_SIZE, rect.x0, rect.y1 + OFFSET_Y},
                  SKIN_TEXT_BULLET, FRAME_LAYER_FACE);
    }
    FrameCallBaseProc(msg);
}

// --- age rating

static void HandleAgeRatingMsg(const FrameMsg & msg, const SkinArt & art) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_FACE))
        UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().clientRect, art, FRAME_LAYER_FACE);
    FrameCallBaseProc(msg);
}

void UiRatingProc(const FrameMsg & msg) { HandleAgeRatingMsg(msg, PREGAME_AGE_RATING); }
void UiRatingReasonProc(const FrameMsg & msg) { HandleAgeRatingMsg(msg, PREGAME_AGE_RATING_REASON); }

// --- buttons ------------------------------------------------------------------------------------------

static UiArtList s_switchImages(SKIN_SWITCH), s_captionImages(SKIN_CAPTION);

static u32 GetSwitchCell(FrameId btn) {
    // Disabled comes first, so a disabled switch looks the same whether it is checked or not.
    // Otherwise, mouse focus alone is enough to show it as on.
    if (!FrameIsEnabled(btn)) return SKIN_SWITCH_DISABLED;
    const bool isOn = FrameHasMouseFocus(btn) || CtlBtnIsChecked(btn) || CtlBtnIsPushed(btn);
    return isOn ? SKIN_SWITCH_ON : SKIN_SWITCH_OFF;
}

void UiCheckImageProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassInit::ID: s_switchImages.Open(); return;
    case FrameMsgClassShutdown::ID: s_switchImages.Close(); return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        if (request.layer == FRAME_LAYER_BACKGROUND)
            s_switchImages.Draw(msg.frame, request.rect, GetSwitchCell(msg.frame), request.layer,
                                request.model);
        // Requests for other layers end here too, without an image, which keeps the base from
        // drawing its own content over the switch.
        return;
    }
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {}; return;
    case FrameMsgMeasure::ID: {
        const Coord2u cell = SKIN_SWITCH.CellDims();
        msg.Data<FrameMsgMeasure>().size = {static_cast<f32>(cell.x), static_cast<f32>(cell.y)};
        return;
    }
    }
    FrameCallBaseProc(msg);
}

void UiCaptionButtonProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlBtnProc; return;
    case FrameMsgClassInit::ID: s_captionImages.Open(); return;
    case FrameMsgClassShutdown::ID: s_captionImages.Close(); return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        // If both styles are set, minimize wins.
        const u32 cell = msg.styles & UI_CAPTION_MINIMIZE  ? SKIN_CAPTION_MINIMIZE
                         : msg.styles & UI_CAPTION_RESTORE ? SKIN_CAPTION_RESTORE
                                                           : SKIN_CAPTION_EXIT;
        // In the image, the pressed state follows each normal one.
        if (request.layer == FRAME_LAYER_BACKGROUND)
            s_captionImages.Draw(msg.frame, request.rect, cell + CtlBtnIsPushed(msg.frame), request.layer,
                                 request.model);
        return;
    }
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {}; return;
    }
    FrameCallBaseProc(msg);
}
