// Edit boxes, drop lists, list rows, sliders, scroll bars and tabs.
#include "sandbox/content/skin/skin.h"

// The size is half the length of the base. The tip lies 0.62 sizes from the centre and the base
// 0.55 sizes, so size 4.5 gives a triangle 9 wide and about 5.3 high.
static void PaintTriangle(const Brush & brush, const Point & centre, f64 size, u32 quarterTurns,
                          const Gradient & gradient) {
    // quarterTurns: 0 points up, 1 right, 2 down, 3 left
    const auto pointAt = [&](f64 x, f64 y) {
        // Each pass maps (x, y) to (-y, x), a clockwise quarter turn because y grows downwards.
        // The tip (0, -s) moves to (s, 0), then (0, s), then (-s, 0).
        for (u32 i = 0; i < quarterTurns; ++i) {
            // Kept in a variable because the next line overwrites y while x is still needed.
            const f64 rotatedX = -y;
            y = x;
            x = rotatedX;
        }
        return Point{centre.x + x, centre.y + y};
    };
    brush.FillPolygon({pointAt(0, -size * 0.62), pointAt(size, size * 0.55), pointAt(-size, size * 0.55)},
                      gradient);
}

// --- drop lists

struct DropListStyle {
    Gradient face;
    Gradient rim;
    Gradient arrow;
    // Moves the arrow down, in texels. A value other than zero also selects the pressed face of
    // the button; styles that leave it out get zero.
    f64 arrowOffset;
};

// Paints the states of the closed and opened list from one layout: shadow, field, then the button
// with its arrow at the right end. The order matters, since the button covers part of the field.
static void PaintDropField(const Brush & brush, const DropListStyle & style) {
    const Box box = brush.Bounds().Inset(4, 4, 4, 4);
    brush.Shadow(box, 2, 0.3, 3, 1);
    brush.DrawPanel(box, {.face = style.face, .rim = style.rim, .highlight = -0.45});
    // The middle rows are stretched with the list, so the button behind the arrow has the full height.
    // Disabled lists have a dark arrow.
    constexpr u32 POINTING_DOWN = 2;
    // The separator takes one texel and the button the next 19, so the button ends at Right() - 2,
    // just inside the field's right edge.
    const f64 left = box.Right() - 22;
    brush.FillRect({left, box.y + 2, 1, box.h - 4}, Fade(OUTLINE, 0.8));
    // The state is derived from the style instead of being passed in. An offset means pressed;
    // otherwise a top arrow colour with red below 0.6 means disabled. The disabled arrow's 0x6F is
    // about 0.44 and the normal arrow's 0xF0 about 0.94, so recolouring an arrow across 0.6 also
    // changes its button.
    brush.FillRect({left + 1, box.y + 2, 19, box.h - 4}, style.arrowOffset         ? PRESSED_FACE
                                                         : style.arrow.top.r < 0.6 ? Gradient{Hex(0x26292D)}
                                                                                   : RAISED_FACE);
    // The button spans Right() - 21 to Right() - 2, which puts its middle at Right() - 11.5.
    const Point centre = {box.Right() - 11.5, brush.Bounds().h / 2 + style.arrowOffset};
    // A slightly larger dark triangle one texel lower serves as the arrow's shadow, so it has to
    // be painted first.
    PaintTriangle(brush, {centre.x, centre.y + 1}, 5, POINTING_DOWN, Fade(BLACK, 0.7));
    PaintTriangle(brush, centre, 4.5, POINTING_DOWN, style.arrow);
}
static void PaintDropList(const Brush & brush, u32) {
    PaintDropField(
        brush, {.face = {Hex(0x0B0E12), Hex(0x151A21)}, .rim = BRONZE_RIM, .arrow = {Hex(0xF0DDA8), GOLD}});
}
// The offset of 1 does two things in PaintDropField: it lowers the arrow by a texel and gives the
// button its pressed face.
static void PaintDropListOpen(const Brush & brush, u32) {
    PaintDropField(brush, {.face = {Hex(0x11151B), Hex(0x1B212A)},
                           .rim = GOLD_RIM,
                           .arrow = {Hex(0xFFF3D0), GOLD},
                           .arrowOffset = 1});
}
static void PaintDropListDisabled(const Brush & brush, u32) {
    PaintDropField(brush, {.face = {Hex(0x1E2023), Hex(0x232529)},
                           .rim = DISABLED_RIM,
                           .arrow = {Hex(0x6F7277), Hex(0x5A5D62)}});
}

// Shared by both popups, so that they keep the same slightly translucent fill.
static constexpr Gradient POPUP = {Hex(0x10141A, 0.97), Hex(0x151A21, 0.97)};
static void PaintDropListPopup(const Brush & brush, u32) {
    brush.DrawPanel(brush.Bounds(), {.face = POPUP, .cornerRadius = 2, .highlight = 0.04});
}
static void PaintCompletionPopup(const Brush & brush, u32) {
    brush.DrawPanel(brush.Bounds(), {.face = POPUP, .cornerRadius = 3, .highlight = 0, .isOpenTop = true});
}

// --- edit boxes, with a border of three texels

static void PaintEditBox(const Brush & brush, const Gradient & face, const Gradient & rim) {
    brush.DrawPanel(brush.Bounds(), {.face = face, .rim = rim, .cornerRadius = 2, .highlight = 0});
    // A dark row just below the top edge makes the box look sunken. It starts two texels in and is
    // four narrower than the box, which keeps it off the outer texels of the side borders.
    brush.FillRect({2, 2, brush.Bounds().w - 4, 1}, Fade(BLACK, 0.45));
}
static void PaintEdit(const Brush & brush, u32) {
    PaintEditBox(brush, {Hex(0x0A0D11), Hex(0x12161C)}, {Hex(0x4F4836), Hex(0x7A6A47)});
}
static void PaintEditFocus(const Brush & brush, u32) {
    PaintEditBox(brush, {Hex(0x0E1218), Hex(0x191F28)}, {GOLD, Hex(0xF0D998)});
}

// The icon of the current input method: a letter of its script.
static void PaintInputMethod(const Brush & brush, u32 cell) {
    // These tests rely on the numeric order of the cells. Cells above SKIN_INPUT_TRADITIONAL_MODE
    // count as traditional up to and including SKIN_INPUT_SIMPLIFIED_MODE, and everything beyond
    // that counts as simplified. A cell added at the end would thus be painted as simplified
    // Chinese unless these conditions change too.
    const bool isTraditional = cell == SKIN_INPUT_CHINESE_TRADITIONAL ||
                               (cell > SKIN_INPUT_TRADITIONAL_MODE && cell <= SKIN_INPUT_SIMPLIFIED_MODE);
    const bool isSimplified = cell == SKIN_INPUT_CHINESE_SIMPLIFIED || cell > SKIN_INPUT_SIMPLIFIED_MODE;
    // Both Chinese scripts get the same character below, so the face colour is what tells them
    // apart: blue for traditional, red for simplified.
    const Gradient face = isTraditional  ? Gradient{Hex(0x35547E), Hex(0x1F334F)}
                          : isSimplified ? Gradient{Hex(0x7E3530), Hex(0x4D1E1B)}
                                         : RAISED_FACE;
    brush.DrawPanel(brush.Bounds(), {.face = face, .cornerRadius = 2, .highlight = 0.1});
    const auto strokeLine = [&](std::initializer_list<Point> points) {  // of the language's character
        brush.StrokeLine(points, Hex(0xF6E9C8), 1.3);
    };
    if (isTraditional || isSimplified) {
        // A box crossed by a vertical stroke, the Chinese character for "middle". The first point
        // is repeated at the end to close the box.
        strokeLine({{4, 5.5}, {12, 5.5}, {12, 9.5}, {4, 9.5}, {4, 5.5}});
        strokeLine({{8, 3.5}, {8, 12.5}});
    } else if (cell == SKIN_INPUT_KOREAN) {
        // The three strokes form the Korean syllable "ga": the angled consonant on the left, then
        // the vowel's upright and its short tick.
        strokeLine({{3.8, 4.5}, {7.8, 4.5}, {7.2, 8.5}, {4, 11.5}});
        strokeLine({{10.8, 3.5}, {10.8, 12.5}});
        strokeLine({{10.8, 7.5}, {12.8, 7.5}});
    } else if (cell == SKIN_INPUT_JAPANESE) {
        // The katakana letter "a", in two strokes.
        strokeLine({{3.8, 4.5}, {12.2, 4.5}, {9.2, 7.6}});
        strokeLine({{8, 6.6}, {7.4, 10}, {5, 12.5}});
    } else {
        // A Latin capital A, for every cell not matched above.
        strokeLine({{4.4, 12}, {8, 3.8}, {11.6, 12}});
        strokeLine({{5.7, 9.2}, {10.3, 9.2}});
    }
}

// --- backgrounds of list rows

static void PaintRow(const Brush & brush, const Gradient & face, const Gradient & rim) {
    // The face lies one texel inside the rim and has a radius smaller by one, so both curves run
    // parallel at the corners. The callers pass translucent colours, so what lies behind the row
    // stays visible.
    brush.FillRect(brush.Bounds().Inset(1), face, 2);
    brush.StrokeRect(brush.Bounds(), rim, 3);
}
static void PaintRowHovered(const Brush & brush, u32) {
    PaintRow(brush, Fade(WHITE, 0.09), Fade(WHITE, 0.16));
}
static void PaintRowSelected(const Brush & brush, u32) {
    PaintRow(brush, {Hex(0x9C8147, 0.42), Hex(0x6E5A30, 0.42)}, Fade(GOLD, 0.75));
}
static void PaintRowHoveredSelected(const Brush & brush, u32) {
    PaintRow(brush, {Hex(0xC2A25B, 0.50), Hex(0x8A7040, 0.50)}, Hex(0xF6E3AE, 0.95));
}

// --- sliders

static void PaintGroove(const Brush & brush, const Gradient & rim) {
    // Rows 5 to 9 have their middle at 7.5. The corner radius of 2.5 is half the height, which
    // rounds the ends completely.
    const Box groove = {2, 5, brush.Bounds().w - 4, 5};
    brush.DrawPanel(
        groove, {.face = {Hex(0x07090C), Hex(0x141920)}, .rim = rim, .cornerRadius = 2.5, .highlight = 0});
}
static void PaintSlider(const Brush & brush, u32) { PaintGroove(brush, {Hex(0x5A4D30), Hex(0x8A7346)}); }
static void PaintSliderDisabled(const Brush & brush, u32) {
    PaintGroove(brush, {Hex(0x36393E), Hex(0x4A4D52)});
}

// Builds the knob from the shadow up: three nested octagons, then a diamond-shaped gem in a dark
// setting. Later shapes cover earlier ones, so their order cannot be changed.
static void PaintKnob(const Brush & brush, const Gradient & rim, const Gradient & face,
                      const Gradient & gem) {
    const f64 x = 15.5;
    brush.Shadow({x - 5, 7, 10, 17}, 3, 0.35, 5, 1);
    // Paints an octagon around (15.5, 15.5), grown by the border on every side. With a border of
    // 1.5 the half sizes are 8.5 and 11.5, so it spans 7 to 24 across and 4 to 27 down. A negative
    // border shrinks it.
    const auto paintLayer = [&](f64 border, const Gradient & gradient) {
        const f64 halfWidth = 7 + border, halfHeight = 10 + border, bevel = 3;
        brush.FillPolygon({{x - bevel, 15.5 - halfHeight},
                           {x + bevel, 15.5 - halfHeight},
                           {x + halfWidth, 15.5 - halfHeight + 5},
                           {x + halfWidth, 15.5 + halfHeight - 5},
                           {x + bevel, 15.5 + halfHeight},
                           {x - bevel, 15.5 + halfHeight},
                           {x - halfWidth, 15.5 + halfHeight - 5},
                           {x - halfWidth, 15.5 - halfHeight + 5}},
                          gradient);
    };
    // From the largest to the smallest layer: what stays visible is one texel of outline (1.5 to
    // 0.5) and one and a half of rim (0.5 to -1) around the face.
    paintLayer(1.5, OUTLINE);
    paintLayer(0.5, rim);
    paintLayer(-1, face);
    brush.FillPolygon({{x, 10.5}, {x + 3, 15.5}, {x, 20.5}, {x - 3, 15.5}}, Fade(OUTLINE, 0.8));
    brush.FillPolygon({{x, 12}, {x + 2, 15.5}, {x, 19}, {x - 2, 15.5}}, gem);
}
static void PaintSliderThumb(const Brush & brush, u32) {
    PaintKnob(brush, GOLD_RIM, {Hex(0x4C5767), Hex(0x2A313B)}, GOLD_RIM);
}
static void PaintSliderThumbDisabled(const Brush & brush, u32) {
    PaintKnob(brush, DISABLED_RIM, {Hex(0x36393E), Hex(0x2A2C30)}, {Hex(0x6B6E73), Hex(0x55585D)});
}

// --- scroll bars

static void PaintScrollArrow(const Brush & brush, u32 cell, u32 backQuarterTurns) {
    const bool isPressed = cell == SKIN_ARROW_BACK_PRESSED || cell == SKIN_ARROW_FORWARD_PRESSED;
    const bool isForward = cell == SKIN_ARROW_FORWARD || cell == SKIN_ARROW_FORWARD_PRESSED;
    brush.DrawPanel({0, 0, 15, 15}, {.face = isPressed ? PRESSED_FACE : RAISED_FACE,
                                     .rim = isPressed ? GOLD_RIM : BRONZE_RIM,
                                     .cornerRadius = 2,
                                     .highlight = isPressed ? -0.5 : 0.14});
    // The forward arrow is half a turn from the back arrow. Horizontally the back arrow has 3
    // turns and points left; forward gives (3 + 2) % 4 = 1, which points right. Vertically 0
    // becomes 2, from up to down.
    const u32 quarterTurns = (backQuarterTurns + (isForward ? 2 : 0)) % 4;
    const f64 arrowOffset = isPressed ? 1 : 0;
    // The shadow gets the same offset as the arrow, so the two move down together when the button
    // is pressed.
    PaintTriangle(brush, {7.5, 8.5 + arrowOffset}, 4, quarterTurns, Fade(BLACK, 0.6));
    PaintTriangle(brush, {7.5, 7.5 + arrowOffset}, 4, quarterTurns,
                  isPressed ? Gradient{Hex(0xFFF3D0), GOLD} : Gradient{Hex(0xF0DDA8), GOLD});
}
static void PaintScrollArrowsVertical(const Brush & brush, u32 cell) { PaintScrollArrow(brush, cell, 0); }
static void PaintScrollArrowsHorizontal(const Brush & brush, u32 cell) { PaintScrollArrow(brush, cell, 3); }

// Nothing varies along y, so copies of the tile join without a seam. Across it, columns 2 and 12
// are the edge lines, 3 to 11 the trough, and the outer two columns on both sides stay unpainted.
static void PaintScrollTrackVertical(const Brush & brush, u32) {
    brush.FillRect({3, 0, 9, 15}, Hex(0x0A0D11, 0.85));
    for (const f64 x : {2.0, 12.0}) brush.FillRect({x, 0, 1, 15}, Hex(0x4A4331, 0.9));
    // Darkens the first two columns of the trough, as if its left edge cast a shadow into it.
    brush.FillRect({3, 0, 2, 15}, Fade(BLACK, 0.35));
}
// The vertical track with x and y exchanged: the shadow falls from the upper edge, and nothing
// varies along x.
static void PaintScrollTrackHorizontal(const Brush & brush, u32) {
    brush.FillRect({0, 3, 15, 9}, Hex(0x0A0D11, 0.85));
    for (const f64 y : {2.0, 12.0}) brush.FillRect({0, y, 15, 1}, Hex(0x4A4331, 0.9));
    brush.FillRect({0, 3, 15, 2}, Fade(BLACK, 0.35));
}
static void PaintScrollThumbVertical(const Brush & brush, u32) {
    // One texel is left free at both sides, so the thumb is 13 texels wide and covers the track's
    // edge lines at 2 and 12.
    brush.DrawPanel({1, 0, 13, 15},
                    {.face = {Hex(0x3C4552), Hex(0x2E3641)}, .cornerRadius = 2, .highlight = 0.12});
    brush.FillRect({4, 2, 1, 11}, Fade(WHITE, 0.08));
}
static void PaintScrollThumbHorizontal(const Brush & brush, u32) {
    brush.DrawPanel({0, 1, 15, 13},
                    {.face = {Hex(0x3F4856), Hex(0x262D36)}, .cornerRadius = 2, .highlight = 0.14});
}

// --- tabs, open at the bottom towards their page

static void PaintTabShape(const Brush & brush, f64 margin, const Gradient & face, const Gradient & rim,
                          f64 highlight) {
    // The margin is left free above the tab, and the height shrinks by the same amount, so the tab
    // reaches the bottom of the picture whatever the margin is.
    const Box tab = {1, margin, brush.Bounds().w - 2, brush.Bounds().h - margin};
    brush.DrawPanel(
        tab, {.face = face, .rim = rim, .cornerRadius = 4, .highlight = highlight, .isOpenBottom = true});
}
// With a margin of 2 against 5 for the other tabs, the selected one stands three texels taller.
static void PaintTabSelected(const Brush & brush, u32) {
    PaintTabShape(brush, 2, {Hex(0x4A4330), Hex(0x1D222A)}, GOLD_RIM, 0.16);
}
static void PaintTab(const Brush & brush, u32) {
    PaintTabShape(brush, 5, {Hex(0x252B34), Hex(0x161A20)}, BRONZE_RIM, 0.06);
}
static void PaintPage(const Brush & brush, u32) {
    brush.DrawPanel(brush.Bounds(),
                    {.face = {Hex(0x1D222A, 0.9), Hex(0x181D24, 0.9)}, .cornerRadius = 3, .highlight = 0.05});
}

// Connects the sprites to their painters. The painters are static, so one that is not listed here
// is not used for a sprite. Those with an unnamed second parameter paint the same picture for
// whatever cell they are given.
void WriteInputControlSprites() {
    SpriteWrite(SKIN_DROP_LIST, PaintDropList);
    SpriteWrite(SKIN_DROP_LIST_OPEN, PaintDropListOpen);
    SpriteWrite(SKIN_DROP_LIST_DISABLED, PaintDropListDisabled);
    SpriteWrite(SKIN_DROP_LIST_POPUP, PaintDropListPopup);
    SpriteWrite(SKIN_COMPLETION_POPUP, PaintCompletionPopup);
    SpriteWrite(SKIN_EDIT, PaintEdit);
    SpriteWrite(SKIN_EDIT_FOCUS, PaintEditFocus);
    SpriteWrite(SKIN_INPUT_METHOD, PaintInputMethod);
    SpriteWrite(SKIN_ROW_HOVERED, PaintRowHovered);
    SpriteWrite(SKIN_ROW_SELECTED, PaintRowSelected);
    SpriteWrite(SKIN_ROW_HOVERED_SELECTED, PaintRowHoveredSelected);
    SpriteWrite(SKIN_SLIDER, PaintSlider);
    SpriteWrite(SKIN_SLIDER_DISABLED, PaintSliderDisabled);
    SpriteWrite(SKIN_SLIDER_THUMB, PaintSliderThumb);
    SpriteWrite(SKIN_SLIDER_THUMB_DISABLED, PaintSliderThumbDisabled);
    SpriteWrite(SKIN_SCROLL_ARROWS_VERTICAL, PaintScrollArrowsVertical);
    SpriteWrite(SKIN_SCROLL_ARROWS_HORIZONTAL, PaintScrollArrowsHorizontal);
    SpriteWrite(SKIN_SCROLL_TRACK_VERTICAL, PaintScrollTrackVertical);
    SpriteWrite(SKIN_SCROLL_TRACK_HORIZONTAL, PaintScrollTrackHorizontal);
    SpriteWrite(SKIN_SCROLL_THUMB_VERTICAL, PaintScrollThumbVertical);
    SpriteWrite(SKIN_SCROLL_THUMB_HORIZONTAL, PaintScrollThumbHorizontal);
    SpriteWrite(SKIN_TAB_SELECTED, PaintTabSelected);
    SpriteWrite(SKIN_TAB, PaintTab);
    SpriteWrite(SKIN_PAGE, PaintPage);
}
