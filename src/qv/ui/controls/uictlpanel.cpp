#include "qv/ui/controls/uictlpanel.h"
#include "base/rtl/handle.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/ui/uiart.h"

// --- panels

static void DrawPanel(const FrameMsg & msg, const FrameMsgDraw & draw) {
    constexpr u32 FADED = 0x80FFFFFF;
    const u32 look = msg.classFlags;
    const bool isOver = look & UI_PANEL_RIM, glows = look & UI_PANEL_GLOW;
    const auto layer = isOver ? FRAME_LAYER_TOP : FRAME_LAYER_BACKGROUND;
    const SkinArt & art = isOver                   ? SKIN_PANEL_RIM
                          : glows                  ? SKIN_PANEL_GLOW
                          : look & UI_PANEL_RAISED ? SKIN_PANEL_RAISED
                          : look & UI_PANEL_INPUT  ? SKIN_PANEL_INPUT_METHOD
                          : look & UI_PANEL_PLAIN  ? SKIN_PANEL_PLAIN
                                                   : SKIN_PANEL_WELL;
    HGrModel model;
    if (!draw.Has(layer)) return;
    UiArtDraw(msg.frame, draw.outer, art, layer, glows && !isOver ? UI_ART_ADD : UI_ART_BLEND, &model);
    if (!model) return;
    if (look & UI_PANEL_FADED) GrModelSetColor(model, FADED);
    HandleClose(model);
}

void UiCtlPanelSkinProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgDraw::ID: DrawPanel(msg, msg.Data<FrameMsgDraw>()); break;
    case FrameMsgInsets::ID:
        if (msg.classFlags & UI_PANEL_RIM) break;
        msg.Data<FrameMsgInsets>().insets =
            msg.classFlags & UI_PANEL_GLOW ? FrameInsets{4, 9, 4, 10} : FrameInsets{6, 4, 6, 4};
        return;
    }
    FrameCallBaseProc(msg);
}

static void DrawTitledPanel(const FrameMsg & msg, const FrameMsgDraw & draw) {
    constexpr f32 STRIP = 32, STRIP_INSET = 8, BAR = 20, TITLE_INSET = 32;
    constexpr u32 COLOR = 0xFFDCDCDC;
    constexpr auto OVER = SKIN_WINDOW_OVERHANG;
    const Rect2f & outer = draw.outer;
    const f32 top = outer.y1 + OVER.top, side = OVER.left - STRIP_INSET;
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        UiArtDraw(msg.frame, {outer.x0 - side, top - STRIP, outer.x1 + side, top}, SKIN_PANEL_TITLE,
                  FRAME_LAYER_BACKGROUND);
    const char16_t * title = FrameGetTitle(msg.frame);
    if (draw.Has(FRAME_LAYER_TITLE) && *title)
        FrameContentAddText(
            msg.frame,
            {.text = title,
             .rect = {outer.x0 + TITLE_INSET, outer.y1 - BAR, outer.x1 - TITLE_INSET, outer.y1},
             .layout = FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE,
             .color = COLOR},
            FRAME_LAYER_TITLE);
}

void UiCtlTitledPanelProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {0, 0, 0, 20}; return;
    case FrameMsgDraw::ID: DrawTitledPanel(msg, msg.Data<FrameMsgDraw>()); break;
    }
    FrameCallBaseProc(msg);
}

// --- lines

static constexpr f32 THICK = 12;  // in pixels

// The art is level; an upright line is drawn so and then turned.
static void Upend(HGrModel model) {
    constexpr f32 EXCHANGE[3][4] = {{0, 1, 0, 0.5f}, {1, 0, 0, 0.5f}, {0, 0, 1, 0}};
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformMultiply(GR_TRANSFORM_MODEL, EXCHANGE);
    GrModelSetTransform(model, 0);
}

static void DrawSeparator(const FrameMsg & msg, const FrameMsgDraw & draw) {
    const bool isUpright = msg.styles & UI_SEPARATOR_VERTICAL;
    Rect2f rect = draw.client;
    HGrModel model;
    if (isUpright) rect = {0, 0, draw.size.y, draw.size.x};
    if (msg.styles & UI_SEPARATOR_THICK) {
        UiArtDraw(msg.frame, MathRectAdd(rect, {-7, 0, 8, 0}), SKIN_LINE_THICK, FRAME_LAYER_BACKGROUND,
                  UI_ART_BLEND, &model);
    } else {
        const SkinArt & art = msg.styles & UI_SEPARATOR_STRONG ? SKIN_LINE_STRONG : SKIN_LINE;
        UiArtDrawPart(msg.frame, rect, art, {{0, 0}, {art.dims.x, 1}}, FRAME_LAYER_BACKGROUND, &model);
    }
    if (!model) return;
    if (isUpright) Upend(model);
    HandleClose(model);
}

void UiCtlSeparatorProc(const FrameMsg & msg) {
    const bool isUpright = msg.styles & UI_SEPARATOR_VERTICAL, isThick = msg.styles & UI_SEPARATOR_THICK;
    const f32 pixel = FrameGetPixelSize();
    switch (msg.id) {
    case FrameMsgCreate::ID: FrameIgnoreMouse(msg.frame); break;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            DrawSeparator(msg, msg.Data<FrameMsgDraw>());
        break;
    case FrameMsgInsets::ID:
        msg.Data<FrameMsgInsets>().insets = isThick     ? FrameInsets{0, 0, 0, 0}
                                            : isUpright ? FrameInsets{3 * pixel, 0, 3 * pixel, 0}
                                                        : FrameInsets{0, 3 * pixel, 0, 4 * pixel};
        break;
    case FrameMsgMeasure::ID: {
        Coord2f & size = msg.Data<FrameMsgMeasure>().size;
        (isUpright ? size.x : size.y) = isThick ? THICK * pixel : pixel;
        break;
    }
    }
}
