/*
 * Draws the parts that structure a window: panel backgrounds and rims, title bars and separator
 * lines. The procedures react to the frame's draw message and draw only on the layers it asks for.
 * The insets they report keep the content clear of the art, so art sizes and insets belong
 * together. Where a drawn model has to be changed afterwards, the draw function asks for its
 * handle, changes it and closes it.
 */
#include "qv/ui/controls/uictlpanel.h"
#include "base/rtl/handle.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/ui/uiart.h"

// --- panels

static void DrawPanel(const FrameMsg & msg, const FrameMsgDraw & draw) {
    constexpr u32 HALF_TRANSPARENT = 0x80FFFFFF;
    const u32 flags = msg.classFlags;
    const bool isRim = flags & UI_PANEL_RIM, isGlow = flags & UI_PANEL_GLOW;
    const auto layer = isRim ? FRAME_LAYER_TOP : FRAME_LAYER_BACKGROUND;
    // The order of the tests is the precedence of the flags: 0x12, which is RAISED and PLAIN,
    // gives the raised art.
    const SkinArt & art = isRim                     ? SKIN_PANEL_RIM
                          : isGlow                  ? SKIN_PANEL_GLOW
                          : flags & UI_PANEL_RAISED ? SKIN_PANEL_RAISED
                          : flags & UI_PANEL_INPUT  ? SKIN_PANEL_INPUT_METHOD
                          : flags & UI_PANEL_PLAIN  ? SKIN_PANEL_PLAIN
                                                    : SKIN_PANEL_SUNKEN;
    HGrModel model;
    if (!draw.Has(layer)) return;
    // A glow is added to what lies behind it, but if RIM is set as well, the rim art is drawn and
    // must blend normally.
    UiArtDraw(msg.frame, draw.outerRect, art, layer, isGlow && !isRim ? UI_ART_ADD : UI_ART_BLEND, &model);
    if (!model) return;
    // Alpha 0x80 is 128 of 255, about half; the colour channels stay full.
    if (flags & UI_PANEL_TRANSPARENT) GrModelSetColor(model, HALF_TRANSPARENT);
    // The handle belongs to this function once UiArtDraw has filled it in, so it is closed after
    // its last use.
    HandleClose(model);
}

void UiCtlPanelSkinProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgDraw::ID: DrawPanel(msg, msg.Data<FrameMsgDraw>()); break;
    case FrameMsgInsets::ID:
        // A rim lies over the content and claims no space, so the base decides the insets.
        if (msg.classFlags & UI_PANEL_RIM) break;
        msg.Data<FrameMsgInsets>().insets = msg.classFlags & UI_PANEL_GLOW
                                                ? FrameInsets{.left = 4, .bottom = 9, .right = 4, .top = 10}
                                                : FrameInsets{.left = 6, .bottom = 4, .right = 6, .top = 4};
        return;
    }
    FrameCallBaseProc(msg);
}

static void DrawTitledPanel(const FrameMsg & msg, const FrameMsgDraw & draw) {
    constexpr f32 ART_HEIGHT = 32, ART_INSET = 8, TITLE_HEIGHT = 20, TITLE_PADDING = 32;
    constexpr u32 TITLE_COLOR = 0xFFDCDCDC;
    constexpr auto OVERHANG = SKIN_WINDOW_OVERHANG;
    const Rect2f & outer = draw.outerRect;
    // y grows upwards, so y1 is the upper edge and the art hangs 32 units down from top. The art
    // reaches beyond the panel by the window's overhang less 8 on each side: an overhang of 8
    // would make it exactly as wide as the panel.
    const f32 top = outer.y1 + OVERHANG.top, overhangX = OVERHANG.left - ART_INSET;
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        UiArtDraw(msg.frame, {outer.x0 - overhangX, top - ART_HEIGHT, outer.x1 + overhangX, top},
                  SKIN_PANEL_TITLE, FRAME_LAYER_BACKGROUND);
    const char16_t * title = FrameGetTitle(msg.frame);
    // An empty title adds no text. In a panel 200 wide the title has from 32 to 168, that is 136
    // units.
    if (draw.Has(FRAME_LAYER_TITLE) && *title)
        FrameContentAddText(
            msg.frame,
            {.text = title,
             .rect = {outer.x0 + TITLE_PADDING, outer.y1 - TITLE_HEIGHT, outer.x1 - TITLE_PADDING, outer.y1},
             .layout = FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE,
             .color = TITLE_COLOR},
            FRAME_LAYER_TITLE);
}

void UiCtlTitledPanelProc(const FrameMsg & msg) {
    switch (msg.id) {
    // The same 20 as TITLE_HEIGHT in DrawTitledPanel. Change both together, or the title and the
    // content no longer meet.
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {.top = 20}; return;
    case FrameMsgDraw::ID: DrawTitledPanel(msg, msg.Data<FrameMsgDraw>()); break;
    }
    FrameCallBaseProc(msg);
}

// --- separator lines

static constexpr f32 THICK_LINE_PIXELS = 12;

// The art is horizontal, so a vertical line is drawn horizontally and then rotated.
static void RotateToVertical(HGrModel model) {
    // Each row gives one new coordinate, with the shift in its last column: x becomes y + 0.5 and
    // y becomes x + 0.5, so (10, 0) lands on (0.5, 10.5).
    constexpr f32 SWAP_XY[3][4] = {{0, 1, 0, 0.5f}, {1, 0, 0, 0.5f}, {0, 0, 1, 0}};
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformMultiply(GR_TRANSFORM_MODEL, SWAP_XY);
    GrModelSetTransform(model);
}

static void DrawSeparator(const FrameMsg & msg, const FrameMsgDraw & draw) {
    constexpr f32 OVERHANG_LEFT = 7, OVERHANG_RIGHT = 8;  // of the thick line's ends
    const bool isVertical = msg.styles & UI_SEPARATOR_VERTICAL;
    Rect2f rect = draw.clientRect;
    HGrModel model;
    // The sides are exchanged here because RotateToVertical exchanges them back: a frame 1 wide
    // and 100 high is drawn as 100 by 1.
    if (isVertical) rect = {0, 0, draw.size.y, draw.size.x};
    if (msg.styles & UI_SEPARATOR_THICK) {
        UiArtDraw(msg.frame, MathRectAdd(rect, {-OVERHANG_LEFT, 0, OVERHANG_RIGHT, 0}), SKIN_LINE_THICK,
                  FRAME_LAYER_BACKGROUND, UI_ART_BLEND, &model);
    } else {
        const SkinArt & art = msg.styles & UI_SEPARATOR_STRONG ? SKIN_LINE_STRONG : SKIN_LINE;
        // Takes a strip of the art one unit high over its full width, while the thick line uses
        // the whole art.
        UiArtDrawPart(msg.frame, rect, art, {{0, 0}, {art.dims.x, 1}}, FRAME_LAYER_BACKGROUND, &model);
    }
    if (!model) return;
    // The transform has to be set while the handle is still open.
    if (isVertical) RotateToVertical(model);
    HandleClose(model);
}

void UiCtlSeparatorProc(const FrameMsg & msg) {
    const bool isVertical = msg.styles & UI_SEPARATOR_VERTICAL, isThick = msg.styles & UI_SEPARATOR_THICK;
    const f32 pixel = FrameGetPixelSize();
    switch (msg.id) {
    // A separator is only decoration and should not take the mouse from what is around it.
    case FrameMsgCreate::ID: FrameIgnoreMouse(msg.frame); break;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            DrawSeparator(msg, msg.Data<FrameMsgDraw>());
        break;
    case FrameMsgInsets::ID:
        // The space around a thin line. A horizontal one has 3 pixels below and 4 above, 8 with
        // the line itself; a thick line has none.
        msg.Data<FrameMsgInsets>().insets = isThick      ? FrameInsets{0, 0, 0, 0}
                                            : isVertical ? FrameInsets{.left = 3 * pixel, .right = 3 * pixel}
                                                         : FrameInsets{.bottom = 3 * pixel, .top = 4 * pixel};
        break;
    case FrameMsgMeasure::ID: {
        // Sets only the thickness and leaves the length as it came. Where a pixel is 0.5 units, a
        // thin line is 0.5 and a thick one 6.
        Coord2f & size = msg.Data<FrameMsgMeasure>().size;
        (isVertical ? size.x : size.y) = isThick ? THICK_LINE_PIXELS * pixel : pixel;
        break;
    }
    }
}
