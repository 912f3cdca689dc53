// Buttons, check boxes and switches.
#include "sandbox/content/skin/skin.h"

// --- buttons. The sprites include a margin, since buttons are laid out without gaps.

struct ButtonStyle {
    Gradient face;
    Gradient rim;
    // Positive values belong to raised faces, negative ones to pressed faces. Disabled buttons
    // stay close to 0.
    f64 highlight;
    // Chooses a gold glow instead of the shadow. Initialisers that leave it out, as for light
    // buttons, make it false.
    bool isGlowing;
};

static void PaintButton(const Brush & brush, f64 margin, const ButtonStyle & style) {
    // The margin gives room to the glow or the shadow, which extend outside the box. Either goes
    // first, so the panel covers the part that falls inside.
    const Box box = brush.Bounds().Inset(margin, margin, margin, margin);
    if (style.isGlowing)
        brush.Glow(box, Fade(GOLD, 0.45), 3, 3);
    else
        brush.Shadow(box, 2, 0.35, 3, 1);
    brush.DrawPanel(box, {.face = style.face, .rim = style.rim, .highlight = style.highlight});
}

static constexpr f64 MARGIN = 4, LIGHT_MARGIN = 2;
// Positional: face, rim, highlight, isGlowing. A new member in the middle of ButtonStyle would
// shift these values.
static constexpr ButtonStyle NORMAL = {RAISED_FACE, BRONZE_RIM, 0.14, false},
                             PRESSED = {PRESSED_FACE, {Hex(0x7A6640), Hex(0x9A8250)}, -0.5, false},
                             DISABLED = {
                                 {Hex(0x2B2E33), Hex(0x232529)}, {Hex(0x50535A), Hex(0x36393E)}, 0.03, false};
static constexpr Gradient DEFAULT_FACE = {Hex(0x5A4A2B), Hex(0x2E2819)},
                          DEFAULT_FACE_PRESSED = {Hex(0x241D10), Hex(0x40351F)};

static void PaintButtonUp(const Brush & brush, u32) { PaintButton(brush, MARGIN, NORMAL); }
static void PaintButtonDown(const Brush & brush, u32) { PaintButton(brush, MARGIN, PRESSED); }
static void PaintButtonDisabled(const Brush & brush, u32) { PaintButton(brush, MARGIN, DISABLED); }
static void PaintDefaultButtonUp(const Brush & brush, u32) {
    PaintButton(brush, MARGIN, {.face = DEFAULT_FACE, .rim = GOLD_RIM, .highlight = 0.18, .isGlowing = true});
}
static void PaintDefaultButtonDown(const Brush & brush, u32) {
    // A default button keeps its gold rim and glow while pressed. Only the face and the highlight
    // change.
    PaintButton(brush, MARGIN,
                {.face = DEFAULT_FACE_PRESSED, .rim = GOLD_RIM, .highlight = -0.5, .isGlowing = true});
}

static constexpr Gradient THIN_RIM = {Hex(0x6F664F), Hex(0x443D2C)};
static void PaintLightButtonUp(const Brush & brush, u32) {
    PaintButton(brush, LIGHT_MARGIN,
                {.face = {Hex(0x2E3540), Hex(0x20262E)}, .rim = THIN_RIM, .highlight = 0.10});
}
static void PaintLightButtonDown(const Brush & brush, u32) {
    PaintButton(brush, LIGHT_MARGIN, {.face = PRESSED_FACE, .rim = BRONZE_RIM, .highlight = -0.45});
}
static void PaintLightButtonDisabled(const Brush & brush, u32) {
    PaintButton(
        brush, LIGHT_MARGIN,
        {.face = {Hex(0x24272B), Hex(0x1E2024)}, .rim = {Hex(0x404348), Hex(0x2E3034)}, .highlight = 0.02});
}

// Blended over a button: half grey leaves the edge unchanged, and the centre becomes brighter.
static void PaintHoverOverlay(const Brush & brush, u32) {
    constexpr Color UNCHANGED = Hex(0x808080), BRIGHTER = Hex(0xA0A0A0);
    brush.FillRect(brush.Bounds(), UNCHANGED);
    // Smaller and smaller rectangles cover one another and form steps of brightness. Their insets
    // run from 4 to 11, so the outer 4 units, as wide as MARGIN, keep the neutral grey. SmoothStep
    // gives 0.5 at ring 4, halfway between the greys, and 1 at ring 8.
    for (f32 ring = 1; ring <= 8; ++ring)
        brush.FillRect(brush.Bounds().Inset(3 + ring), Mix(UNCHANGED, BRIGHTER, SmoothStep(0, 8, ring)), 6);
}

// --- check boxes

static void PaintTick(const Brush & brush, const Point & centre, f64 size, const Color & color, f64 width) {
    // Coordinates are fractions of size, relative to the centre. At size 8 the tick spans x from
    // -3.68 to 4.
    const auto pointAt = [&](f64 x, f64 y) { return Point{centre.x + x * size, centre.y + y * size}; };
    brush.StrokeLine({pointAt(-0.46, 0.02), pointAt(-0.12, 0.38), pointAt(0.50, -0.40)}, color, width);
}

static void PaintCheckBox(const Brush & brush, u32 cell) {
    // Cells that match none of these conditions are off, enabled and not pressed.
    const bool isOn =
        cell == SKIN_CHECK_ON || cell == SKIN_CHECK_ON_PRESSED || cell == SKIN_CHECK_ON_DISABLED;
    const bool isPressed = cell == SKIN_CHECK_ON_PRESSED || cell == SKIN_CHECK_OFF_PRESSED;
    const bool isDisabled = cell == SKIN_CHECK_ON_DISABLED || cell == SKIN_CHECK_OFF_DISABLED;
    const Box box = {2, 2, 16, 16};
    brush.DrawPanel(box, {.face = isDisabled  ? DISABLED_FACE
                                  : isPressed ? Gradient{Hex(0x1C222B), Hex(0x2A323D)}
                                              : Gradient{Hex(0x0B0E12), Hex(0x161B22)},
                          .rim = isDisabled  ? DISABLED_RIM
                                 : isPressed ? GOLD_RIM
                                             : BRONZE_RIM,
                          .highlight = isDisabled ? 0.0 : -0.5});
    if (!isOn) return;
    // The shadow is one unit lower and 0.6 wider, and is painted first to stay below the tick.
    PaintTick(brush, {10, 11}, 8, Fade(BLACK, 0.7), 3);
    PaintTick(brush, {10, 10}, 8, isDisabled ? Hex(0x8D9095) : Hex(0xF2D78F), 2.4);
}

// Icons that windows lay over other controls: valid, invalid and so on.
static void PaintMark(const Brush & brush, u32 cell) {
    const Point centre = {15.5, 15.5};
    // Calls draw twice: first for a dark copy, one unit lower and 1.6 thicker, then for the mark
    // itself. The shapes below have to use the position, colour and extra width they are given, or
    // the shadow is lost.
    const auto drawWithShadow = [&](auto draw) {
        draw(Point{centre.x, centre.y + 1}, Fade(BLACK, 0.75), 1.6);
        draw(centre,
             cell == SKIN_MARK_TICK    ? Hex(0x7FD06A)
             : cell == SKIN_MARK_CROSS ? Hex(0xE05A4A)
                                       : GOLD,
             0.0);
    };
    if (cell == SKIN_MARK_TICK)
        drawWithShadow([&](const Point & position, const Color & color, f64 extraWidth) {
            PaintTick(brush, position, 19, color, 4.4 + extraWidth);
        });
    else if (cell == SKIN_MARK_CROSS)
        drawWithShadow([&](const Point & position, const Color & color, f64 extraWidth) {
            // Both strokes belong to one call, so the shadow of the second never darkens the
            // first.
            brush.StrokeLine({{position.x - 7, position.y - 7}, {position.x + 7, position.y + 7}}, color,
                             4.4 + extraWidth);
            brush.StrokeLine({{position.x + 7, position.y - 7}, {position.x - 7, position.y + 7}}, color,
                             4.4 + extraWidth);
        });
    else if (cell == SKIN_MARK_DASH)
        drawWithShadow([&](const Point & position, const Color & color, f64 extraWidth) {
            brush.StrokeLine({{position.x - 7, position.y}, {position.x + 7, position.y}}, color,
                             4.4 + extraWidth);
        });
    else
        drawWithShadow([&](const Point & position, const Color & color, f64 extraWidth) {
            // Any other cell ends up here. The extra width adds to the radius: 6.6 for the shadow,
            // 5 for the dot.
            brush.FillCircle(position, 5 + extraWidth, color);
        });
}

static void PaintExpandArrow(const Brush & brush, u32 cell) {
    const bool isOpen = cell == SKIN_EXPAND_OPEN || cell == SKIN_EXPAND_OPEN_HOVERED;
    const bool isHovered = cell == SKIN_EXPAND_CLOSED_HOVERED || cell == SKIN_EXPAND_OPEN_HOVERED;
    const Gradient gradient = isHovered ? Gradient{Hex(0xFFF3D0), Hex(0xE2C27A)} : Gradient{GOLD, BRONZE};
    // Painted before the arrow, which the glow would otherwise tint.
    if (isHovered) brush.FillGlow({7.5, 7.5}, 8, Fade(GOLD, 0.5));
    if (isOpen) {
        // The outline is a larger triangle below the coloured one: 12 units wide against 8.
        brush.FillPolygon({{1.5, 4.5}, {13.5, 4.5}, {7.5, 12}}, Gradient{OUTLINE});
        brush.FillPolygon({{3.5, 5.5}, {11.5, 5.5}, {7.5, 10.5}}, gradient);
    } else {
        brush.FillPolygon({{4.5, 1.5}, {12, 7.5}, {4.5, 13.5}}, Gradient{OUTLINE});
        brush.FillPolygon({{5.5, 3.5}, {10.5, 7.5}, {5.5, 11.5}}, gradient);
    }
}

static void PaintSwitch(const Brush & brush, u32 cell) {
    // The disabled state has a cell of its own and is thus drawn as off, with the knob on the
    // left.
    const bool isOn = cell == SKIN_SWITCH_ON, isDisabled = cell == SKIN_SWITCH_DISABLED;
    brush.DrawPanel({3, 2, 25, 11}, {.face = isOn ? Gradient{Hex(0x6A5427), Hex(0x9A7F42)}
                                                  : Gradient{Hex(0x0B0E12), Hex(0x161B22)},
                                     .rim = isDisabled ? DISABLED_RIM
                                            : isOn     ? GOLD_RIM
                                                       : BRONZE_RIM,
                                     .cornerRadius = 5.5,
                                     .highlight = -0.4});
    // The knob is centred in the panel's round ends: 3 + 5.5 = 8.5 on the left, 28 - 5.5 = 22.5 on
    // the right.
    const Point knob = {isOn ? 22.5 : 8.5, 7.5};
    brush.FillCircle(knob, 5, OUTLINE);
    brush.FillCircle(knob, 4,
                     isDisabled ? DISABLED_RIM
                     : isOn     ? GOLD_RIM
                                : Gradient{Hex(0xA7A9AC), Hex(0x5D636C)});
}

// Title bar buttons of the game's own window, on desktops without window decorations.
static void PaintCaptionButton(const Brush & brush, u32 cell) {
    // Cells come in pairs, one pair per icon: the even cell is up, the odd one pressed. cell / 2
    // identifies the icon.
    const bool isPressed = cell % 2 != 0;
    brush.DrawPanel({0, 0, 20, 20}, {.face = isPressed ? PRESSED_FACE : RAISED_FACE,
                                     .rim = isPressed ? GOLD_RIM : BRONZE_RIM,
                                     .highlight = isPressed ? -0.5 : 0.14});
    // Pressing moves the icon and its shadow down by one unit.
    const f64 offsetY = isPressed ? 1 : 0;
    const Color iconColor = isPressed ? GOLD : Hex(0xE6D8B4);
    // The shadow comes first in the list, so the icon is drawn over it.
    for (const auto & [shadowY, color] : {std::pair{1.0, Fade(BLACK, 0.7)}, std::pair{0.0, iconColor}}) {
        const f64 y = offsetY + shadowY;
        // Halving both sides matches the up and the pressed cell alike, whichever of them the
        // constant names.
        if (cell / 2 == SKIN_CAPTION_EXIT / 2) {
            brush.StrokeLine({{6.5, 6.5 + y}, {13.5, 13.5 + y}}, color, 1.8);
            brush.StrokeLine({{13.5, 6.5 + y}, {6.5, 13.5 + y}}, color, 1.8);
        } else if (cell / 2 == SKIN_CAPTION_RESTORE / 2) {
            brush.StrokeRect({6, 6 + y, 8, 8}, color);
            brush.FillRect({6, 6 + y, 8, 2}, color);
        } else {
            // The remaining cells get a low bar.
            brush.FillRect({6, 12 + y, 8, 2}, color);
        }
    }
}

void WriteButtonSprites() {
    // Plain buttons have one sprite per state, and their painters ignore the cell.
    SpriteWrite(SKIN_BTN_UP, PaintButtonUp);
    SpriteWrite(SKIN_BTN_DOWN, PaintButtonDown);
    SpriteWrite(SKIN_BTN_DISABLED, PaintButtonDisabled);
    SpriteWrite(SKIN_BTN_DEFAULT_UP, PaintDefaultButtonUp);
    SpriteWrite(SKIN_BTN_DEFAULT_DOWN, PaintDefaultButtonDown);
    SpriteWrite(SKIN_BTN_LIGHT_UP, PaintLightButtonUp);
    SpriteWrite(SKIN_BTN_LIGHT_DOWN, PaintLightButtonDown);
    SpriteWrite(SKIN_BTN_LIGHT_DISABLED, PaintLightButtonDisabled);
    SpriteWrite(SKIN_HOVER, PaintHoverOverlay);
    // From here on, one sprite holds several cells, and the painter chooses the state or icon by
    // the cell.
    SpriteWrite(SKIN_CHECK, PaintCheckBox);
    SpriteWrite(SKIN_MARK, PaintMark);
    SpriteWrite(SKIN_EXPAND, PaintExpandArrow);
    SpriteWrite(SKIN_SWITCH, PaintSwitch);
    SpriteWrite(SKIN_CAPTION, PaintCaptionButton);
}
