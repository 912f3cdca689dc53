// Windows, tips, hints and panels.
#include "sandbox/content/skin/skin.h"

// Width of the shadow around the window.
static constexpr f64 SHADOW_LEFT = SKIN_WINDOW_OVERHANG.left, SHADOW_RIGHT = SKIN_WINDOW_OVERHANG.right - 1,
                     SHADOW_BOTTOM = SKIN_WINDOW_OVERHANG.bottom - 1, SHADOW_TOP = SKIN_WINDOW_OVERHANG.top;
// Nearly opaque, so that texts behind a window do not show through.
static constexpr Color TRANSLUCENT_FILL = Fade(WINDOW_FILL, 0.97);
// PaintWindowBody insets its inner border by these widths, so they also decide how much of the
// centre is left for the window's fill.
static constexpr f64 BORDER_WIDTH = 6,
                     BORDER_WIDTH_BOTTOM = 8;  // texels between the outer and the inner border

// Paints a bronze plate with a rivet over a corner. directionX, directionY: 1 or -1, towards the window's centre
static void PaintCorner(const Brush & brush, const Point & corner, f64 directionX, f64 directionY) {
    // Mirrors the plate, so one set of coordinates serves all four corners. With a corner at x =
    // 100 and directionX = -1, the point 14 lands at 86.
    const auto pointAt = [&](f64 x, f64 y) {
        return Point{corner.x + directionX * x, corner.y + directionY * y};
    };
    // The triangle's corner is cut by one texel to follow the rounded border. The bronze on top
    // reaches 12.2 instead of 14, which leaves a dark edge along the diagonal side.
    brush.FillPolygon({pointAt(1, 0), pointAt(14, 0), pointAt(0, 14), pointAt(0, 1)}, OUTLINE);
    brush.FillPolygon({pointAt(1, 0), pointAt(12.2, 0), pointAt(0, 12.2), pointAt(0, 1)},
                      {Hex(0xC6AB72), Hex(0x7A6438)});
    // A light line just inside the diagonal edge makes the plate look raised.
    brush.StrokeLine({pointAt(11, 0.7), pointAt(0.7, 11)}, Hex(0xEED9A4, 0.55), 0.8);
    // The rivet: a dark disc, then a smaller bright one slightly higher, so that the dark shows
    // mainly below it.
    brush.FillCircle(pointAt(3.8, 3.8), 1.6, Fade(OUTLINE, 0.7));
    brush.FillCircle(pointAt(3.8, 3.4), 1.1, Hex(0xF6E3AE));
}

// --- windows with a title: the title bar, and the body below it

static void PaintTitleBar(const Brush & brush, const Box & bar, const Gradient & face) {
    // The negative inset carries the shadow's box nine texels past the lower end of the bar, so
    // the shadow does not close there but runs on into the body. Its settings must match those in
    // PaintWindowBody, or a step would show at the sides where the two pictures meet.
    brush.Shadow(bar.Inset(0, 0, 0, -9), 3, 0.45, 4, 0);
    brush.DrawPanel(bar, {.face = face,
                          .rim = {Hex(0xCBB07A), Hex(0x8A7346)},
                          .cornerRadius = 4,
                          .highlight = 0.14,
                          .isOpenBottom = true});
    // The last two rows separate the title from the body. They are drawn narrower than the bar to
    // stay within its side borders.
    brush.FillRect({bar.x + 2, bar.Bottom() - 2, bar.w - 4, 1}, BRONZE);
    brush.FillRect({bar.x + 1, bar.Bottom() - 1, bar.w - 2, 1}, OUTLINE);
}

static void PaintWindowTitle(const Brush & brush, u32) {
    // There is no inset at the bottom: the bar ends at the edge of the picture, where the body
    // continues.
    const Box bar = brush.Bounds().Inset(SHADOW_LEFT, SHADOW_TOP, SHADOW_RIGHT, 0);
    PaintTitleBar(brush, bar, {Hex(0x3B4452), Hex(0x1D232C)});
    // studs at both ends, next to the close button
    for (const f64 x : {bar.x + 5.5, bar.Right() - 5.5}) {
        // A dark diamond with a smaller gold one inside, centred in row 21.5. This height is fixed
        // and does not follow the bar.
        brush.FillPolygon({{x, 17.5}, {x + 3, 21.5}, {x, 25.5}, {x - 3, 21.5}}, OUTLINE);
        brush.FillPolygon({{x, 19}, {x + 1.8, 21.5}, {x, 24}, {x - 1.8, 21.5}}, GOLD_RIM);
    }
}

static void PaintPanelTitle(const Brush & brush, u32) {
    PaintTitleBar(brush, brush.Bounds().Inset(SHADOW_LEFT, SHADOW_TOP, SHADOW_RIGHT, 0),
                  {Hex(0x2B323D), Hex(0x1A1F27)});
}

// Selects which lines PaintResizeGrip draws in the lower right corner: diagonal, upright or level
// ones.
enum ResizeDirection {
    RESIZES_WIDTH,
    RESIZES_HEIGHT,
    RESIZES_BOTH
};

static void PaintResizeGrip(const Brush & brush, ResizeDirection direction) {
    // Fixed positions in the picture, not derived from its bounds. They have to be adjusted when
    // the size of the sprite or its borders change.
    const f64 right = 114, bottom = 111;
    // The shadow is wider, 1.6 against 1.2, and one texel lower, so it frames the gold line drawn
    // after it.
    const auto strokeWithShadow = [&](const Point & from, const Point & to) {
        brush.StrokeLine({{from.x, from.y + 1}, {to.x, to.y + 1}}, Fade(BLACK, 0.8), 1.6);
        brush.StrokeLine({from, to}, Fade(GOLD, 0.9), 1.2);
    };
    // Lengths of 4, 8 and 12 give three diagonals, the first from (110, 111) to (114, 107). For a
    // single direction the length serves as a distance instead: with + 3.5 the upright lines stand
    // at x = 113.5, 109.5 and 105.5, each 12 texels high.
    for (f64 i = 1; i <= 3; ++i) {
        const f64 length = 4 * i;
        if (direction == RESIZES_BOTH)
            strokeWithShadow({right - length, bottom}, {right, bottom - length});
        else if (direction == RESIZES_WIDTH)
            strokeWithShadow({right - length + 3.5, bottom - 12}, {right - length + 3.5, bottom});
        else
            strokeWithShadow({right - 12, bottom - length + 3.5}, {right, bottom - length + 3.5});
    }
}

// Paints the frame below a title bar and fills its middle with centreColor, whose opacity decides
// how much shows through the window. Grips are added by the callers afterwards.
static void PaintWindowBody(const Brush & brush, const Color & centreColor) {
    // The second box starts eight texels above the picture. The shadow and the inner border use
    // it, so their upper edges fall outside and the sides run straight up to the title bar.
    const Box body = brush.Bounds().Inset(SHADOW_LEFT, 0, SHADOW_RIGHT, SHADOW_BOTTOM),
              open = body.Inset(0, -8, 0, 0);
    brush.Shadow(open, 3, 0.45, 4, 0);
    brush.DrawPanel(body, {.face = {Hex(0x262D37), Hex(0x1F252E)},
                           .rim = {Hex(0x8A7346), Hex(0x6B5833)},
                           .cornerRadius = 4,
                           .highlight = 0,
                           .isOpenTop = true});
    const Box inner = open.Inset(BORDER_WIDTH, 0, BORDER_WIDTH, BORDER_WIDTH_BOTTOM);
    brush.StrokeRect(inner, OUTLINE, 2);
    brush.StrokeRect(inner.Inset(1), Fade(BRONZE, 0.45), 1);
    // SOURCE replaces the texels instead of blending with them. Blended over the opaque face, a
    // fill with an opacity of 0.97 would end up opaque, and a clear one would change nothing.
    cairo_set_operator(brush.Cairo(), CAIRO_OPERATOR_SOURCE);
    brush.FillRect(inner.Inset(2), centreColor);
    // Has to be restored before the corners are painted, as their translucent parts and soft edges
    // would otherwise cut into the frame.
    cairo_set_operator(brush.Cairo(), CAIRO_OPERATOR_OVER);
    // Only the lower corners have plates, since the upper edge joins the title. They come last to
    // cover the corners of the inner border, which lie 5 and 7 texels inwards: 5 + 7 = 12 is less
    // than the 14 of the plate's diagonal edge.
    PaintCorner(brush, {body.x + 1, body.Bottom() - 1}, 1, -1);
    PaintCorner(brush, {body.Right() - 1, body.Bottom() - 1}, -1, -1);
}

static void PaintPlainBody(const Brush & brush, u32) { PaintWindowBody(brush, TRANSLUCENT_FILL); }
static void PaintBodyGrip(const Brush & brush, u32) {
    PaintWindowBody(brush, TRANSLUCENT_FILL);
    PaintResizeGrip(brush, RESIZES_BOTH);
}
static void PaintBodyGripWidth(const Brush & brush, u32) {
    PaintWindowBody(brush, TRANSLUCENT_FILL);
    PaintResizeGrip(brush, RESIZES_WIDTH);
}
static void PaintBodyGripHeight(const Brush & brush, u32) {
    PaintWindowBody(brush, TRANSLUCENT_FILL);
    PaintResizeGrip(brush, RESIZES_HEIGHT);
}
static void PaintBodyTinted(const Brush & brush, u32) {
    // Leaves the middle empty, so that a colour beneath the window shows unchanged. The grip is
    // painted afterwards and therefore stays visible over the gap.
    PaintWindowBody(brush, CLEAR);
    PaintResizeGrip(brush, RESIZES_BOTH);
}

// --- windows without a title

static void PaintWindowWithoutTitle(const Brush & brush, u32) {
    // The top is inset by a plain 4 texels, as there is no title bar to line up with. The sides
    // and the bottom match the windows that have one.
    const Box window = brush.Bounds().Inset(SHADOW_LEFT, 4, SHADOW_RIGHT, SHADOW_BOTTOM);
    brush.Shadow(window, 4, 0.45, 4, 0);
    brush.DrawPanel(window, {.face = TRANSLUCENT_FILL, .cornerRadius = 4, .highlight = 0.06});
}

static void PaintBanner(const Brush & brush, u32) {
    // The banner fades in and out over 170 columns at its ends, and leaves four rows free above
    // and below.
    const f64 width = brush.Bounds().w, fade = 170, top = 4, bottom = brush.Bounds().h - 4;
    for (f64 x = 0; x < width; ++x) {
        // The distance from the centre of the column to the nearer end, as a share of the fade and
        // at most 1. Column 0 gives 0.5 / 170, about 0.003, and column 84 gives about 0.5. The
        // half texel makes both ends mirror images. Below a width of 340 the middle does not reach
        // full strength.
        const f64 edge = std::min(1.0, std::min(x + 0.5, width - x - 0.5) / fade),
                  opacity = edge * edge * (3 - 2 * edge);
        // Painted column by column, because the gradient already runs from top to bottom and the
        // fade has to run across it.
        brush.FillRect({x, top, 1, bottom - top},
                       Fade(Gradient{Hex(0x3B4452), Hex(0x171B22)}, opacity * 0.85));
        brush.FillRect({x, top, 1, 1}, Fade(GOLD, opacity * 0.8));
        brush.FillRect({x, bottom - 1, 1, 1}, Fade(BRONZE, opacity * 0.8));
    }
}

// --- close buttons

static void PaintCross(const Brush & brush, const Point & centre, f64 size, const Color & color, f64 width) {
    brush.StrokeLine({{centre.x - size, centre.y - size}, {centre.x + size, centre.y + size}}, color, width);
    brush.StrokeLine({{centre.x + size, centre.y - size}, {centre.x - size, centre.y + size}}, color, width);
}

// The cell selects the state; cells other than hovered and pressed get the normal look. Pressed
// buttons have a face that is darker at the top and a negative highlight, the reverse of the
// raised ones.
static void PaintCloseButton(const Brush & brush, u32 cell) {
    const bool isHovered = cell == SKIN_CLOSE_HOVERED, isPressed = cell == SKIN_CLOSE_PRESSED;
    const Box box = {0, 0, 15, 15};
    brush.DrawPanel(box, {.face = isPressed   ? Gradient{Hex(0x4A1511), Hex(0x7A2A22)}
                                  : isHovered ? Gradient{Hex(0xB5463A), Hex(0x74241D)}
                                              : Gradient{Hex(0x353D49), Hex(0x20262E)},
                          .rim = isHovered || isPressed ? GOLD_RIM : BRONZE_RIM,
                          .highlight = isPressed ? -0.4 : 0.12});
    // A pressed button moves its cross down by half a texel. The shadow is placed relative to the
    // same centre and follows.
    const Point centre = {7.5, isPressed ? 8.0 : 7.5};
    PaintCross(brush, {centre.x, centre.y + 1}, 2.5, Fade(BLACK, 0.7), 1.8);
    PaintCross(brush, centre, 2.5, isHovered || isPressed ? Hex(0xFFF3D6) : Hex(0xD8C8A0), 1.6);
}

// The cell is used as a flag: 0 is the normal cross, other values the hovered one. There is no
// button face, so a glow behind the cross marks the hovered state.
static void PaintHintCloseButton(const Brush & brush, u32 isHovered) {
    const Point centre = {5.5, 7.5};  // off-centre, since the hint's border is close
    if (isHovered) brush.FillGlow(centre, 7.5, Fade(GOLD, 0.6));
    PaintCross(brush, {centre.x, centre.y + 1}, 3, Fade(BLACK, 0.7), 2);
    PaintCross(brush, centre, 3, isHovered ? Hex(0xFFF3D6) : GOLD, 1.7);
}
static void PaintWarningCloseButton(const Brush & brush, u32 isHovered) {
    const Point centre = {5.5, 7.5};
    // The glow has to come before the cross, or it would tint it.
    if (isHovered) brush.FillGlow(centre, 7.5, Fade(ORANGE, 0.8));
    PaintCross(brush, {centre.x, centre.y + 1}, 3, Fade(BLACK, 0.7), 2);
    PaintCross(brush, centre, 3, isHovered ? Hex(0xFFF3D6) : Hex(0xF0B068), 1.7);
}

// --- tips and hints

static void PaintTooltip(const Brush & brush, u32) {
    brush.DrawPanel(brush.Bounds(), {.face = {Hex(0x1B2029, 0.96), Hex(0x11151B, 0.96)}, .highlight = 0.07});
}
static void PaintTintedTooltip(const Brush & brush, u32) {  // darkens the tint beneath
    brush.DrawPanel(brush.Bounds(), {.face = {Hex(0x1B2029, 0.55), Hex(0x11151B, 0.55)}, .highlight = 0.07});
}

// Shared by the three kinds of hints, which differ in their colours alone.
static void PaintHintBalloon(const Brush & brush, const Gradient & face, const Gradient & rim,
                             const Color & glow) {
    // Two texels are left free on all sides for the glow. It is painted first, so the panel covers
    // the part that falls inside.
    const Box box = brush.Bounds().Inset(2, 2, 2, 2);
    brush.Glow(box, glow, 2, 4);
    brush.DrawPanel(box, {.face = face, .rim = rim, .cornerRadius = 4, .highlight = 0.10});
}
static void PaintHint(const Brush & brush, u32) {
    PaintHintBalloon(brush, {Hex(0x2A3340, 0.97), Hex(0x161C25, 0.97)}, GOLD_RIM, Fade(GOLD, 0.35));
}
static void PaintHintWarning(const Brush & brush, u32) {
    PaintHintBalloon(brush, {Hex(0x4A2416, 0.97), Hex(0x26120C, 0.97)}, {Hex(0xF2B066), Hex(0xA5562A)},
                     Fade(ORANGE, 0.4));
}
static void PaintHintQuiet(const Brush & brush, u32) {
    PaintHintBalloon(brush, {Hex(0x1F3138, 0.97), Hex(0x101B20, 0.97)}, {Hex(0x9CC7C9), Hex(0x456E74)},
                     Hex(0x6FB0B5, 0.35));
}

// --- panels inside windows

static void PaintSunkenPanel(const Brush & brush, u32) {
    // The rim is dark at the top and light at the bottom, and the highlight is negative: with
    // light from above, this reads as a hollow. The raised panel below has its rim the other way
    // round.
    brush.DrawPanel(brush.Bounds(), {.face = {Hex(0x0A0D11, 0.85), Hex(0x10141A, 0.85)},
                                     .rim = {Hex(0x2A2F37), Hex(0x4C4637)},
                                     .highlight = -0.5});
}
static void PaintRaisedPanel(const Brush & brush, u32) {
    brush.DrawPanel(
        brush.Bounds(),
        {.face = {Hex(0x323A46), Hex(0x262C36)}, .rim = {Hex(0x8A7C5A), Hex(0x4E4530)}, .highlight = 0.08});
}
static void PaintInputMethodPanel(const Brush & brush, u32) {
    brush.DrawPanel(brush.Bounds(), {.face = {Hex(0x1E242D, 0.97), Hex(0x161B22, 0.97)}, .highlight = 0.06});
}
static void PaintPlainPanel(const Brush & brush, u32) {
    brush.FillRect(brush.Bounds(), Gradient{Hex(0x0C0F14, 0.55)}, 3);
    brush.StrokeRect(brush.Bounds(), Fade(BRONZE, 0.35), 3);
}
static void PaintPanelBorder(const Brush & brush, u32) {
    // Four nested strokes, each one texel further in and with a radius smaller by one, so the
    // curves stay parallel. The middle is not filled, which lets the border go over other content.
    brush.StrokeRect(brush.Bounds(), OUTLINE, 3);
    brush.StrokeRect(brush.Bounds().Inset(1), BRONZE_RIM, 2);
    brush.StrokeRect(brush.Bounds().Inset(2), Fade(BLACK, 0.6), 1);
    brush.StrokeRect(brush.Bounds().Inset(3), Fade(BLACK, 0.25), 0);
}
static void PaintGlowingPanel(const Brush & brush, u32) {
    const Box inner = brush.Bounds().Inset(2);  // texts begin 4 units from the edge
    // Covers the whole picture first, so the glow and the faint gold fill are blended onto black
    // instead of staying translucent.
    brush.FillRect(brush.Bounds(), BLACK);
    brush.Glow(inner, Fade(GOLD, 0.55), 2, 3);
    brush.FillRect(inner, Fade(GOLD, 0.22), 3);
}

static void PaintFramedPanel(const Brush & brush, u32) {
    // One more row is left free at the bottom than on the other sides, which gives the shadow room
    // there.
    const Box panel = brush.Bounds().Inset(2, 2, 2, 3);
    brush.Shadow(panel, 3, 0.4, 4, 0);
    brush.DrawPanel(panel, {.face = {Hex(0x262D37), Hex(0x1F252E)}, .cornerRadius = 4, .highlight = 0.08});
    const Box inner = panel.Inset(5);
    brush.StrokeRect(inner, OUTLINE, 2);
    // As in PaintWindowBody, the fill has to replace the opaque face to keep its own opacity, and
    // OVER must be back before the strokes and corners.
    cairo_set_operator(brush.Cairo(), CAIRO_OPERATOR_SOURCE);
    brush.FillRect(inner.Inset(1), TRANSLUCENT_FILL, 1);
    cairo_set_operator(brush.Cairo(), CAIRO_OPERATOR_OVER);
    brush.StrokeRect(inner.Inset(1), Fade(BRONZE, 0.45), 1);
    // Visits the four corners and aims each plate inwards: a coordinate below 64 gets 1, otherwise
    // -1. The left edge, at x = 3, gets 1. This holds as long as 64 lies between the opposite
    // edges, so a sprite of another size may need a different limit.
    for (const f64 x : {panel.x + 1, panel.Right() - 1})
        for (const f64 y : {panel.y + 1, panel.Bottom() - 1})
            PaintCorner(brush, {x, y}, x < 64 ? 1 : -1, y < 64 ? 1 : -1);
}

// Sprites that share a shape, such as the bodies and the hints, have small painters of their own
// which call a common one with different colours or grips. A new variant needs such a painter and
// a line here.
void WriteWindowSprites() {
    SpriteWrite(SKIN_WINDOW_NO_TITLE, PaintWindowWithoutTitle);
    SpriteWrite(SKIN_WINDOW_TITLE, PaintWindowTitle);
    SpriteWrite(SKIN_PANEL_TITLE, PaintPanelTitle);
    SpriteWrite(SKIN_WINDOW_BODY, PaintPlainBody);
    SpriteWrite(SKIN_WINDOW_BODY_GRIP, PaintBodyGrip);
    SpriteWrite(SKIN_WINDOW_BODY_GRIP_WIDTH, PaintBodyGripWidth);
    SpriteWrite(SKIN_WINDOW_BODY_GRIP_HEIGHT, PaintBodyGripHeight);
    SpriteWrite(SKIN_WINDOW_BODY_TINTED, PaintBodyTinted);
    SpriteWrite(SKIN_BANNER, PaintBanner);
    SpriteWrite(SKIN_CLOSE, PaintCloseButton);
    SpriteWrite(SKIN_TIP, PaintTooltip);
    SpriteWrite(SKIN_TIP_TINTED, PaintTintedTooltip);
    SpriteWrite(SKIN_HINT, PaintHint);
    SpriteWrite(SKIN_HINT_WARNING, PaintHintWarning);
    SpriteWrite(SKIN_HINT_MINOR, PaintHintQuiet);
    SpriteWrite(SKIN_HINT_CLOSE, PaintHintCloseButton);
    SpriteWrite(SKIN_HINT_CLOSE_WARNING, PaintWarningCloseButton);
    SpriteWrite(SKIN_PANEL_SUNKEN, PaintSunkenPanel);
    SpriteWrite(SKIN_PANEL_RAISED, PaintRaisedPanel);
    SpriteWrite(SKIN_PANEL_INPUT_METHOD, PaintInputMethodPanel);
    SpriteWrite(SKIN_PANEL_PLAIN, PaintPlainPanel);
    SpriteWrite(SKIN_PANEL_RIM, PaintPanelBorder);
    SpriteWrite(SKIN_PANEL_GLOW, PaintGlowingPanel);
    SpriteWrite(SKIN_PANEL_FRAMED, PaintFramedPanel);
}
