// Bars: actions, health and energy, missions.
//
// A fill stretches its first column to the left and its last one to the right. Only the columns between keep their
// size.
#include "sandbox/content/skin/skin.h"

// the filled part: a shiny tube
static void PaintFilledPart(const Brush & brush, f64 fromX, f64 toX, const Color & color) {
    const f64 width = toX - fromX, height = brush.Bounds().h;
    // Gradients run from top to bottom. The gloss and the reflection at the bottom are
    // translucent, so they must follow this base.
    brush.FillRect({fromX, 0, width, height}, {Mix(color, WHITE, 0.10), Mix(color, BLACK, 0.50)});
    brush.FillRect({fromX, 1, width, height * 0.36}, {Fade(WHITE, 0.26), Fade(WHITE, 0.04)});
    brush.FillRect({fromX, height - 3, width, 3}, {CLEAR, Fade(Mix(color, WHITE, 0.2), 0.30)});
}
static void PaintEmptyPart(const Brush & brush, f64 fromX, const Color & color) {
    const f64 width = brush.Bounds().w - fromX;
    // Nearly black, with a hint of the bar's colour: 6% at the top and 14% at the bottom.
    brush.FillRect({fromX, 0, width, brush.Bounds().h},
                   Gradient{Mix(Hex(0x07090C), color, 0.06), Mix(Hex(0x12161C), color, 0.14)});
    brush.FillRect({fromX, 0, width, 2}, Fade(BLACK, 0.4));
}

// --- actions

static void PaintActionFill(const Brush & brush, const Color & color) {
    // The filled part ends at 181 and overlaps the empty part by one column. It has to be painted
    // second, or column 180 would show the empty colour.
    PaintEmptyPart(brush, 180, color);
    PaintFilledPart(brush, 0, 181, color);
    for (f64 x = 120; x < 181; ++x) {  // the fill gets brighter towards its end
        // Runs from 0 at x = 120 to 1 at x = 180. Squaring it keeps most of the gain near the end:
        // at x = 150 the alpha is 0.45 * 0.25 = 0.11, at x = 180 it is 0.45.
        const f64 fraction = (x - 120) / 60;
        brush.FillRect({x, 0, 1, brush.Bounds().h}, Fade(Mix(color, WHITE, 0.5), 0.45 * fraction * fraction));
    }
    // A glow spills over the next 5 columns of the empty part and fades with distance: its alpha
    // is 0.91 at x = 181 and 0.18 at x = 185.
    for (f64 x = 181; x < 186; ++x)
        brush.FillRect({x, 0, 1, brush.Bounds().h}, Fade(Mix(color, WHITE, 0.75), 1 - (x - 180.5) / 5.5));
}
// The states of an action differ only in colour. The second argument is the cell, which these
// painters ignore.
static void PaintActionInterrupted(const Brush & brush, u32) { PaintActionFill(brush, RED); }
static void PaintActionLoading(const Brush & brush, u32) { PaintActionFill(brush, BLUE); }
static void PaintActionDone(const Brush & brush, u32) { PaintActionFill(brush, GREEN); }
static void PaintActionRunning(const Brush & brush, u32) { PaintActionFill(brush, ORANGE); }

// The border is asymmetric: it extends one unit further to the right.
static void PaintActionRim(const Brush & brush, u32) {
    const Box box = brush.Bounds();
    brush.StrokeRect(box, OUTLINE, 4);
    brush.StrokeRect(box.Inset(1), BRONZE_RIM, 3);
    brush.StrokeRect(box.Inset(2), OUTLINE, 2);
    // Adds the extra unit: one dark column beside the right border, 4 units shorter at the top and
    // bottom to stay clear of the corners.
    brush.FillRect({box.Right() - 4, 4, 1, box.h - 8}, OUTLINE);
}
static void PaintFlash(const Brush & brush, const Color & color) {
    // The inset leaves 2 units around the frame for the outer glow.
    const Box frame = brush.Bounds().Inset(2);
    // The layers above are translucent and blend with this base, so it goes first.
    brush.FillRect(brush.Bounds(), BLACK);
    brush.FillRect(frame.Inset(1), Fade(color, 0.30), 2);
    brush.InnerGlow(frame, Fade(color, 0.8), 6, 3);
    brush.StrokeRect(frame, Fade(Mix(color, WHITE, 0.35), 0.9), 3);
    brush.Glow(frame, Fade(color, 0.6), 2, 3);
}
static void PaintFlashInterrupted(const Brush & brush, u32) { PaintFlash(brush, RED); }
static void PaintFlashDone(const Brush & brush, u32) { PaintFlash(brush, GOLD); }

// --- health, energy and so on

static void PaintStatFill(const Brush & brush, const Color & color) {
    // Unlike in action bars, the two parts meet at x = 5 without an overlap, and the edge has no
    // glow.
    PaintEmptyPart(brush, 5, color);
    PaintFilledPart(brush, 0, 5, color);
}
static void PaintStatPoisoned(const Brush & brush, u32) { PaintStatFill(brush, Hex(0xC4587E)); }
static void PaintStatWithered(const Brush & brush, u32) { PaintStatFill(brush, Hex(0x7C4FA8)); }
static void PaintStatDisabled(const Brush & brush, u32) { PaintStatFill(brush, Hex(0x6A6E75)); }
static void PaintStatEnergy(const Brush & brush, u32) { PaintStatFill(brush, Hex(0x2F66C0)); }
static void PaintStatExperience(const Brush & brush, u32) { PaintStatFill(brush, Hex(0x3F9450)); }
static void PaintStatHealth(const Brush & brush, u32) { PaintStatFill(brush, Hex(0xB8281F)); }
static void PaintStatTitle(const Brush & brush, u32) { PaintStatFill(brush, Hex(0xBB923E)); }
static void PaintStatBleeding(const Brush & brush, u32) { PaintStatFill(brush, Hex(0x8A8A38)); }
static void PaintStatUnknown(const Brush & brush, u32) { PaintStatFill(brush, Hex(0x3C4046)); }
static void PaintStatTeam(const Brush & brush, u32) { PaintStatFill(brush, Hex(0xD01010)); }
static void PaintStatUnavailable(const Brush & brush, u32) {
    // Leaves the first 5 columns unpainted and covers only the empty part, in the untinted colours
    // of PaintEmptyPart.
    brush.FillRect({5, 0, 10, brush.Bounds().h}, Gradient{Hex(0x07090C, 0.86), Hex(0x12161C, 0.86)});
}

static void PaintStatRimWide(const Brush & brush, u32) {
    // The rim stops 5 units short of both ends. The clasps reach 7 units inwards, so they cover
    // its ends.
    const Box box = brush.Bounds().Inset(5, 0, 5, 0);
    brush.StrokeRect(box, OUTLINE);
    brush.StrokeRect(box.Inset(1), BRONZE_RIM);
    for (const f64 side : {-1.0, 1.0}) {  // clasps at both ends
        // middleX + offset is the outer end on this side: 0 on the left, the full width on the
        // right.
        const f64 middleX = brush.Bounds().w / 2, offset = side * middleX, height = brush.Bounds().h;
        const auto paintClasp = [&](f64 inset, const Gradient & gradient) {
            // Subtracting side * n moves n units towards the middle on either side. A larger inset
            // narrows the clasp from both directions: on the left, inset 0 spans x = 0 to 7, and
            // inset 1 spans 1.4 to 6.4.
            const f64 tip = middleX + offset - side * inset * 1.4,
                      root = middleX + offset - side * (7 - inset * 0.6);
            brush.FillPolygon({{root, inset},
                               {tip - side * 3, inset},
                               {tip, inset + 5},
                               {tip, height - inset - 5},
                               {tip - side * 3, height - inset},
                               {root, height - inset}},
                              gradient);
        };
        // From the largest to the smallest: each layer leaves a strip of the one below as a
        // border.
        paintClasp(0, OUTLINE);
        paintClasp(1, GOLD_RIM);
        paintClasp(2.2, {Hex(0xA08650), Hex(0x5E4C2C)});
    }
}
static void PaintStatRim(const Brush & brush, u32) {
    brush.StrokeRect(brush.Bounds(), OUTLINE, 2);
    brush.StrokeRect(brush.Bounds().Inset(1), BRONZE_RIM, 1);
}
static void PaintStatHovered(const Brush & brush, u32) {
    brush.StrokeRect(brush.Bounds(), Fade(WHITE, 0.55), 2, 2);
}
static void PaintStatSelected(const Brush & brush, u32) {
    brush.StrokeRect(brush.Bounds(), OUTLINE, 2);
    brush.StrokeRect(brush.Bounds().Inset(0.5), GOLD_RIM, 2, 1.5);
}
static void PaintStatHoveredSelected(const Brush & brush, u32) {
    // A pale line replaces the dark outline of PaintStatSelected and tells the two states apart.
    brush.StrokeRect(brush.Bounds(), Hex(0xFFF3D0), 2, 1);
    brush.StrokeRect(brush.Bounds().Inset(1), GOLD_RIM, 1, 1);
}

// --- missions: white, since they are tinted when drawn

static void PaintMissionBar(const Brush & brush, u32) {
    // Only greys are used, so the shading survives the tint. The full part ends at x = 6, where
    // the empty part begins.
    brush.FillRect({6, 0, 9, 15}, Gradient{Hex(0x303030), Hex(0x484848)});
    brush.FillRect({0, 0, 6, 15}, Gradient{WHITE, Hex(0xA8A8A8)});
    brush.FillRect({0, 0, 6, 6}, Fade(WHITE, 0.4));
}
static void PaintMissionMarker(const Brush & brush, u32) {
    // One unit wider than the white line on both sides, which sets the marker off from a bright
    // fill.
    brush.FillRect({4, 0, 4, 15}, Fade(BLACK, 0.35));
    brush.FillRect({5, 0, 2, 15}, WHITE);
}
static void PaintMissionRim(const Brush & brush, u32) {
    brush.StrokeRect(brush.Bounds(), Fade(OUTLINE, 0.9), 2);
    brush.StrokeRect(brush.Bounds().Inset(1), Gradient{WHITE, Hex(0xB0B0B0)}, 1);
    brush.StrokeRect(brush.Bounds().Inset(2), Fade(OUTLINE, 0.5), 0);
}

static void PaintRateArrow(const Brush & brush, u32 cell) {
    // Mirrors the arrow around x = 4.5. Any cell but SKIN_RATE_LEFT points to the right.
    const f64 side = cell == SKIN_RATE_LEFT ? -1 : 1, x = 4.5;
    const auto paintArrow = [&](f64 border, const Gradient & gradient) {
        // The half height grows by 1.6 per unit of border to keep the slant nearly the same: 5 / 6
        // without a border, 6.6 / 8 with a border of 1.
        brush.FillPolygon({{x - side * (3 + border), 7.5 - 5 - border * 1.6},
                           {x + side * (3 + border), 7.5},
                           {x - side * (3 + border), 12.5 + border * 1.6}},
                          gradient);
    };
    paintArrow(1, Fade(OUTLINE, 0.85));
    paintArrow(0, {WHITE, Hex(0xE8D8A8)});
}

void WriteProgressBarSprites() {
    // The position in SKIN_ACTION_BARS decides which state gets which colour, so this order has to
    // match the users of the array.
    SpriteWrite(SKIN_ACTION_BARS[0], PaintActionInterrupted);
    SpriteWrite(SKIN_ACTION_BARS[1], PaintActionLoading);
    SpriteWrite(SKIN_ACTION_BARS[2], PaintActionDone);
    SpriteWrite(SKIN_ACTION_BARS[3], PaintActionRunning);
    SpriteWrite(SKIN_ACTION_RIM, PaintActionRim);
    SpriteWrite(SKIN_ACTION_FLASH_INTERRUPTED, PaintFlashInterrupted);
    SpriteWrite(SKIN_ACTION_FLASH_DONE, PaintFlashDone);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_HEALTH_POISONED], PaintStatPoisoned);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_HEALTH_WITHERED], PaintStatWithered);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_DISABLED], PaintStatDisabled);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_ENERGY], PaintStatEnergy);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_EXPERIENCE], PaintStatExperience);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_HEALTH], PaintStatHealth);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_TITLE], PaintStatTitle);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_UNAVAILABLE], PaintStatUnavailable);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_HEALTH_BLEEDING], PaintStatBleeding);
    SpriteWrite(SKIN_STAT_BARS[SKIN_STAT_UNKNOWN], PaintStatUnknown);
    SpriteWrite(SKIN_STAT_TEAM, PaintStatTeam);
    SpriteWrite(SKIN_STAT_RIM_WIDE, PaintStatRimWide);
    SpriteWrite(SKIN_STAT_RIM, PaintStatRim);
    SpriteWrite(SKIN_STAT_HOVERED, PaintStatHovered);
    SpriteWrite(SKIN_STAT_SELECTED, PaintStatSelected);
    SpriteWrite(SKIN_STAT_HOVERED_SELECTED, PaintStatHoveredSelected);
    SpriteWrite(SKIN_MISSION_BAR, PaintMissionBar);
    SpriteWrite(SKIN_MISSION_MARKER, PaintMissionMarker);
    SpriteWrite(SKIN_MISSION_RIM, PaintMissionRim);
    // One sprite for both arrows: the painter picks the direction by the cell.
    SpriteWrite(SKIN_RATE_ARROWS, PaintRateArrow);
}
