/*
 * Skins for two kinds of popup panel, each with an optional close button near its upper right
 * corner. The button is not a frame: the hit test reports its square as the close element, a
 * change in that element's state clears the layer it is drawn on, and the next draw chooses its
 * image. Hit test and drawing must use the same distance, or the visible button and the square
 * that reacts would drift apart. Class flags select the variant, and the button images are opened
 * and closed with the class.
 */
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/uiart.h"

static constexpr f32 CLOSE_SIZE = 16;

// --- close button, at a distance from the upper right corner

static bool IsOnCloseButton(const FrameMsgHitTest & hit, const Coord2f & distance) {
    // Measures inwards from the button's right and upper edges, with y growing upwards. At a width
    // of 200 and a distance of 4, the point 190 gives 6 and is on the button, while 197 gives -1
    // and 179 gives 17, which are not.
    const f32 x = hit.size.x - distance.x - hit.point.x, y = hit.size.y - distance.y - hit.point.y;
    return x > 0 && x <= CLOSE_SIZE && y > 0 && y <= CLOSE_SIZE;
}
static Rect2f GetCloseRect(const Rect2f & outer, const Coord2f & distance) {
    // The same square as in the hit test: a width of 200 and a distance of 4 give 180 to 196.
    const f32 right = outer.x1 - distance.x, top = outer.y1 - distance.y;
    return {right - CLOSE_SIZE, top - CLOSE_SIZE, right, top};
}
static void RedrawCloseButtonIfChanged(const FrameMsg & msg) {
    // The shift binds tighter than the &, so this tests the close element's bit. Only the button's
    // layer is cleared; the panel's background stays.
    if (msg.Data<FrameMsgElementState>().changed & 1 << FRAME_ELEMENT_CLOSE)
        FrameContentClearLayers(msg.frame, FrameLayerBit(FRAME_LAYER_BACKGROUND_3));
}

// --- tips

static constexpr Coord2f TIP_CLOSE_DISTANCE = {4, 4};
static UiArtList s_tipCloseImages(SKIN_CLOSE);

static void DrawTip(const FrameMsg & msg, const FrameMsgDraw & draw) {
    constexpr f32 BORDER = 2;
    // The colour lies beneath the art and stays 2 units inside the outer rectangle on each side,
    // so that it doesn't show beyond the panel's edge.
    if (draw.Has(FRAME_LAYER_BACKGROUND) && UiCtlHasTint(msg))
        FrameContentAddColor(msg.frame, MathRectAdd(draw.outerRect, {BORDER, BORDER, -BORDER, -BORDER}),
                             UiCtlGetTint(msg), FRAME_LAYER_BACKGROUND);
    if (draw.Has(FRAME_LAYER_BACKGROUND_2))
        UiArtDraw(msg.frame, draw.outerRect, UiCtlHasTint(msg) ? SKIN_TIP_TINTED : SKIN_TIP,
                  FRAME_LAYER_BACKGROUND_2);
    if (draw.Has(FRAME_LAYER_BACKGROUND_3) && msg.classFlags & UI_TIP_CLOSE)
        s_tipCloseImages.Draw(msg.frame, GetCloseRect(draw.outerRect, TIP_CLOSE_DISTANCE),
                              UiArtGetCloseCell(draw), FRAME_LAYER_BACKGROUND_3);
}

void UiCtlTipProc(const FrameMsg & msg) {
    const bool hasCloseButton = msg.classFlags & UI_TIP_CLOSE;
    switch (msg.id) {
    case FrameMsgClassInit::ID: s_tipCloseImages.Open(); return;
    case FrameMsgClassShutdown::ID: s_tipCloseImages.Close(); return;
    case FrameMsgInsets::ID:
        // 20 is the button's distance of 4 plus its size of 16, so the content starts right below
        // the button.
        msg.Data<FrameMsgInsets>().insets = {
            .left = 7, .bottom = 9, .right = 7, .top = hasCloseButton ? 20.0f : 9.0f};
        return;
    case FrameMsgHitTest::ID:
        // Elsewhere the message keeps the element it came with.
        if (hasCloseButton && IsOnCloseButton(msg.Data<FrameMsgHitTest>(), TIP_CLOSE_DISTANCE))
            msg.Data<FrameMsgHitTest>().element = FRAME_ELEMENT_CLOSE;
        return;
    case FrameMsgDraw::ID: DrawTip(msg, msg.Data<FrameMsgDraw>()); break;
    case FrameMsgElementState::ID: RedrawCloseButtonIfChanged(msg); break;
    }
    // Gets only the messages that didn't return above. A new case for a message that the tint
    // needs must break, not return.
    UiCtlHandleTintMsg(msg);
    FrameCallBaseProc(msg);
}

// --- hints

static constexpr Coord2f HINT_CLOSE_DISTANCE = {2, 10};
static UiArtList s_hintCloseImages(SKIN_HINT_CLOSE), s_warningCloseImages(SKIN_HINT_CLOSE_WARNING);

static void DrawHint(const FrameMsg & msg, const FrameMsgDraw & draw) {
    const bool isWarning = msg.classFlags & UI_HINT_WARNING, isMinor = msg.classFlags & UI_HINT_MINOR;
    if (draw.Has(FRAME_LAYER_BACKGROUND_2)) {
        // If both flags are set, the warning wins.
        const SkinArt & art = isWarning ? SKIN_HINT_WARNING : isMinor ? SKIN_HINT_MINOR : SKIN_HINT;
        UiArtDraw(msg.frame, draw.outerRect, art, FRAME_LAYER_BACKGROUND_2);
    }
    if (draw.Has(FRAME_LAYER_BACKGROUND_3) && msg.classFlags & UI_HINT_CLOSE) {
        // Cell 0 is the normal button, cell 1 the hovered one.
        const bool isHovered =
            draw.hoveredElement == FRAME_ELEMENT_CLOSE || draw.pressedElement == FRAME_ELEMENT_CLOSE;
        (isWarning || isMinor ? s_warningCloseImages : s_hintCloseImages)
            .Draw(msg.frame, GetCloseRect(draw.outerRect, HINT_CLOSE_DISTANCE), isHovered,
                  FRAME_LAYER_BACKGROUND_3);
    }
}

void UiCtlHintProc(const FrameMsg & msg) {
    const bool hasCloseButton = msg.classFlags & UI_HINT_CLOSE;
    switch (msg.id) {
    case FrameMsgClassInit::ID:
        // The flags aren't looked at here, so both lists are ready whichever variant is drawn.
        s_hintCloseImages.Open();
        s_warningCloseImages.Open();
        return;
    case FrameMsgClassShutdown::ID:
        s_hintCloseImages.Close();
        s_warningCloseImages.Close();
        return;
    case FrameMsgInsets::ID:
        // As for tips, the button decides the upper inset: a distance of 10 plus a size of 16 is
        // 26.
        msg.Data<FrameMsgInsets>().insets = {
            .left = 10, .bottom = 12, .right = 10, .top = hasCloseButton ? 26.0f : 12.0f};
        return;
    case FrameMsgHitTest::ID:
        if (hasCloseButton && IsOnCloseButton(msg.Data<FrameMsgHitTest>(), HINT_CLOSE_DISTANCE))
            msg.Data<FrameMsgHitTest>().element = FRAME_ELEMENT_CLOSE;
        return;
    case FrameMsgDraw::ID: DrawHint(msg, msg.Data<FrameMsgDraw>()); break;
    case FrameMsgElementState::ID: RedrawCloseButtonIfChanged(msg); break;
    }
    FrameCallBaseProc(msg);
}
