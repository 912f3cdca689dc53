// What is pressed: buttons, boxes to tick, small switches.
#include "sandbox/content/skin/skin.h"

// --- faces. Buttons are placed without gaps: the room around them is in the picture.

struct Face {
    Ramp face;
    Ramp rim;
    f64 shine;
    bool isGlowing;
};

static void PaintButton(const Brush & b, f64 room, const Face & face) {
    const Box box = b.All().Inset(room, room, room, room);
    if (face.isGlowing)
        b.Glow(box, Fade(GOLD, 0.45), 3, 3);
    else
        b.Shadow(box, 2, 0.35, 3, 1);
    b.Slab(box, {.face = face.face, .rim = face.rim, .shine = face.shine});
}

static constexpr f64 ROOM = 4, LIGHT_ROOM = 2;
static constexpr Face UP = {RAISED, BRONZE_RIM, 0.14, false},
                      DOWN = {PRESSED, {Hex(0x7A6640), Hex(0x9A8250)}, -0.5, false},
                      OFF = {{Hex(0x2B2E33), Hex(0x232529)}, {Hex(0x50535A), Hex(0x36393E)}, 0.03, false};
static constexpr Ramp WARM = {Hex(0x5A4A2B), Hex(0x2E2819)}, WARM_PRESSED = {Hex(0x241D10), Hex(0x40351F)};

static void PaintUp(const Brush & b, u32) { PaintButton(b, ROOM, UP); }
static void PaintDown(const Brush & b, u32) { PaintButton(b, ROOM, DOWN); }
static void PaintDisabled(const Brush & b, u32) { PaintButton(b, ROOM, OFF); }
static void PaintDefaultUp(const Brush & b, u32) { PaintButton(b, ROOM, {WARM, GOLD_RIM, 0.18, true}); }
static void PaintDefaultDown(const Brush & b, u32) {
    PaintButton(b, ROOM, {WARM_PRESSED, GOLD_RIM, -0.5, true});
}

static constexpr Ramp THIN_RIM = {Hex(0x6F664F), Hex(0x443D2C)};
static void PaintLightUp(const Brush & b, u32) {
    PaintButton(b, LIGHT_ROOM, {{Hex(0x2E3540), Hex(0x20262E)}, THIN_RIM, 0.10, false});
}
static void PaintLightDown(const Brush & b, u32) {
    PaintButton(b, LIGHT_ROOM, {PRESSED, BRONZE_RIM, -0.45, false});
}
static void PaintLightDisabled(const Brush & b, u32) {
    PaintButton(b, LIGHT_ROOM, {{Hex(0x24272B), Hex(0x1E2024)}, {Hex(0x404348), Hex(0x2E3034)}, 0.02, false});
}

// Grey that changes nothing at its edge, and makes the middle a quarter brighter.
static void PaintHover(const Brush & b, u32) {
    constexpr Paint SAME = Hex(0x808080), BRIGHTER = Hex(0xA0A0A0);
    b.Fill(b.All(), SAME);
    for (f32 ring = 1; ring <= 8; ++ring)
        b.Fill(b.All().Inset(3 + ring), Mix(SAME, BRIGHTER, Smooth(0, 8, ring)), 6);
}

// --- boxes to tick

static void PaintTick(const Brush & b, const Spot & middle, f64 size, const Paint & colour, f64 width) {
    const auto at = [&](f64 x, f64 y) { return Spot{middle.x + x * size, middle.y + y * size}; };
    b.Stroke({at(-0.46, 0.02), at(-0.12, 0.38), at(0.50, -0.40)}, colour, width);
}

static void PaintCheck(const Brush & b, u32 cell) {
    const bool isOn =
        cell == SKIN_CHECK_ON || cell == SKIN_CHECK_ON_PRESSED || cell == SKIN_CHECK_ON_DISABLED;
    const bool isPressed = cell == SKIN_CHECK_ON_PRESSED || cell == SKIN_CHECK_OFF_PRESSED;
    const bool isDisabled = cell == SKIN_CHECK_ON_DISABLED || cell == SKIN_CHECK_OFF_DISABLED;
    const Box box = {2, 2, 16, 16};
    b.Slab(box, {.face = isDisabled  ? GREY
                         : isPressed ? Ramp{Hex(0x1C222B), Hex(0x2A323D)}
                                     : Ramp{Hex(0x0B0E12), Hex(0x161B22)},
                 .rim = isDisabled  ? DULL_RIM
                        : isPressed ? GOLD_RIM
                                    : BRONZE_RIM,
                 .shine = isDisabled ? 0.0 : -0.5});
    if (!isOn) return;
    PaintTick(b, {10, 11}, 8, Fade(BLACK, 0.7), 3);
    PaintTick(b, {10, 10}, 8, isDisabled ? Hex(0x8D9095) : Hex(0xF2D78F), 2.4);
}

// Signs that windows lay over what they judge.
static void PaintMark(const Brush & b, u32 cell) {
    const Spot middle = {15.5, 15.5};
    const auto twice = [&](auto draw) {
        draw(Spot{middle.x, middle.y + 1}, Fade(BLACK, 0.75), 1.6);
        draw(middle,
             cell == SKIN_MARK_TICK    ? Hex(0x7FD06A)
             : cell == SKIN_MARK_CROSS ? Hex(0xE05A4A)
                                       : GOLD,
             0.0);
    };
    if (cell == SKIN_MARK_TICK)
        twice([&](const Spot & at, const Paint & c, f64 more) { PaintTick(b, at, 19, c, 4.4 + more); });
    else if (cell == SKIN_MARK_CROSS)
        twice([&](const Spot & at, const Paint & c, f64 more) {
            b.Stroke({{at.x - 7, at.y - 7}, {at.x + 7, at.y + 7}}, c, 4.4 + more);
            b.Stroke({{at.x + 7, at.y - 7}, {at.x - 7, at.y + 7}}, c, 4.4 + more);
        });
    else if (cell == SKIN_MARK_DASH)
        twice([&](const Spot & at, const Paint & c, f64 more) {
            b.Stroke({{at.x - 7, at.y}, {at.x + 7, at.y}}, c, 4.4 + more);
        });
    else
        twice([&](const Spot & at, const Paint & c, f64 more) { b.Disc(at, 5 + more, c); });
}

static void PaintExpand(const Brush & b, u32 cell) {
    const bool isOpen = cell == SKIN_EXPAND_OPEN || cell == SKIN_EXPAND_OPEN_HOVERED;
    const bool isHovered = cell == SKIN_EXPAND_CLOSED_HOVERED || cell == SKIN_EXPAND_OPEN_HOVERED;
    const Ramp ramp = isHovered ? Ramp{Hex(0xFFF3D0), Hex(0xE2C27A)} : Ramp{GOLD, BRONZE};
    if (isHovered) b.Light({7.5, 7.5}, 8, Fade(GOLD, 0.5));
    if (isOpen) {
        b.Shape({{1.5, 4.5}, {13.5, 4.5}, {7.5, 12}}, Ramp{OUTLINE});
        b.Shape({{3.5, 5.5}, {11.5, 5.5}, {7.5, 10.5}}, ramp);
    } else {
        b.Shape({{4.5, 1.5}, {12, 7.5}, {4.5, 13.5}}, Ramp{OUTLINE});
        b.Shape({{5.5, 3.5}, {10.5, 7.5}, {5.5, 11.5}}, ramp);
    }
}

static void PaintSwitch(const Brush & b, u32 cell) {
    const bool isOn = cell == SKIN_SWITCH_ON, isDisabled = cell == SKIN_SWITCH_DISABLED;
    b.Slab({3, 2, 25, 11},
           {.face = isOn ? Ramp{Hex(0x6A5427), Hex(0x9A7F42)} : Ramp{Hex(0x0B0E12), Hex(0x161B22)},
            .rim = isDisabled ? DULL_RIM
                   : isOn     ? GOLD_RIM
                              : BRONZE_RIM,
            .corner = 5.5,
            .shine = -0.4});
    const Spot knob = {isOn ? 22.5 : 8.5, 7.5};
    b.Disc(knob, 5, OUTLINE);
    b.Disc(knob, 4, isDisabled ? DULL_RIM : isOn ? GOLD_RIM : Ramp{Hex(0xA7A9AC), Hex(0x5D636C)});
}

// The window's own buttons, where the desktop gives it none.
static void PaintCaption(const Brush & b, u32 cell) {
    const bool isPressed = cell % 2 != 0;
    b.Slab({0, 0, 20, 20}, {.face = isPressed ? PRESSED : RAISED,
                            .rim = isPressed ? GOLD_RIM : BRONZE_RIM,
                            .shine = isPressed ? -0.5 : 0.14});
    const f64 down = isPressed ? 1 : 0;
    const Paint ink = isPressed ? GOLD : Hex(0xE6D8B4);
    for (const auto & [drop, colour] : {std::pair{1.0, Fade(BLACK, 0.7)}, std::pair{0.0, ink}}) {
        const f64 y = down + drop;
        if (cell / 2 == 0) {
            b.Stroke({{6.5, 6.5 + y}, {13.5, 13.5 + y}}, colour, 1.8);
            b.Stroke({{13.5, 6.5 + y}, {6.5, 13.5 + y}}, colour, 1.8);
        } else if (cell / 2 == 1) {
            b.Rim({6, 6 + y, 8, 8}, colour);
            b.Fill({6, 6 + y, 8, 2}, colour);
        } else {
            b.Fill({6, 12 + y, 8, 2}, colour);
        }
    }
}

void SkinWriteButtons() {
    ArtWrite(SKIN_BTN_UP, PaintUp);
    ArtWrite(SKIN_BTN_DOWN, PaintDown);
    ArtWrite(SKIN_BTN_DISABLED, PaintDisabled);
    ArtWrite(SKIN_BTN_DEFAULT_UP, PaintDefaultUp);
    ArtWrite(SKIN_BTN_DEFAULT_DOWN, PaintDefaultDown);
    ArtWrite(SKIN_BTN_LIGHT_UP, PaintLightUp);
    ArtWrite(SKIN_BTN_LIGHT_DOWN, PaintLightDown);
    ArtWrite(SKIN_BTN_LIGHT_DISABLED, PaintLightDisabled);
    ArtWrite(SKIN_HOVER, PaintHover);
    ArtWrite(SKIN_CHECK, PaintCheck);
    ArtWrite(SKIN_MARK, PaintMark);
    ArtWrite(SKIN_EXPAND, PaintExpand);
    ArtWrite(SKIN_SWITCH, PaintSwitch);
    ArtWrite(SKIN_CAPTION, PaintCaption);
}
