// Symbols of skill icons: weapons, tools, clothes, roads, signs.
#include "sandbox/content/skills/symbols.h"
#include <array>
#include <cmath>

// Each function paints one symbol on a square of about 64 by 64 units, with x growing to the
// right, y growing downwards and the middle at (32, 32). The caller's gradient goes to the part
// that gives the symbol its colour, while handles, rims and shadows mostly have fixed colours.
// Later brush calls cover earlier ones, so the order of the calls is the order of depth, from back
// to front, and many joints rely on being covered. The functions keep no state and do not call one
// another; curved outlines and arcs go through the shared helpers FillCurve and StrokeArc.
void PaintBlade(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{47, 9}, {52, 14}, {27, 43}, {21, 37}}, fill);
    brush.StrokeLine({{48, 13}, {25, 39}}, Fade(BLACK, 0.4f), 1.4);
    brush.StrokeLine({{15, 34}, {30, 49}}, BRONZE, 5);
    brush.StrokeLine({{21, 43}, {13, 51}}, Hex(0x5A3A22), 5);
    brush.FillCircle({12, 52}, 3.4, GOLD_RIM);
}
void PaintHammer(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{17, 54}, {38, 24}}, Hex(0x6B4527), 5.5);
    // The head comes after the handle because the handle ends at (38, 24), inside the head's
    // outline, and that end has to be hidden.
    brush.FillPolygon({{24, 15}, {34, 7}, {55, 24}, {47, 34}}, fill);
    brush.StrokeLine({{26, 16}, {47, 33}}, Fade(BLACK, 0.45f), 2);
}
void PaintShield(const Brush & brush, const Gradient & fill) {
    // The rim is a larger polygon below the coloured one. It shows as a border 5 units high at the
    // top (8 to 13) and 6 at the bottom (50 to 56), so a change to one outline needs the same
    // change in the other.
    brush.FillPolygon({{32, 8}, {52, 15}, {49, 38}, {32, 56}, {15, 38}, {12, 15}}, BRONZE_RIM);
    brush.FillPolygon({{32, 13}, {47, 18}, {45, 36}, {32, 50}, {19, 36}, {17, 18}}, fill);
    brush.FillCircle({32, 29}, 6, GOLD_RIM);
}
void PaintFeet(const Brush & brush, const Gradient & fill) {
    // The same boot is drawn twice, 22 units apart. A boot is 20 wide, from 11 to 31, so the
    // second starts at 33 and leaves a gap of 2, while the soles run from 10 to 32 and from 32 to
    // 54 and meet.
    for (const f64 x : {0.0, 22.0}) {
        brush.FillPolygon(
            {{11 + x, 12}, {22 + x, 12}, {22 + x, 36}, {31 + x, 43}, {31 + x, 50}, {11 + x, 50}}, fill);
        brush.StrokeLine({{10 + x, 50}, {32 + x, 50}}, Hex(0x3A2414), 3);
        brush.StrokeLine({{11 + x, 20}, {22 + x, 20}}, Fade(BLACK, 0.4f), 2);
    }
}
void PaintHorn(const Brush & brush, const Gradient & fill) {
    FillCurve(brush,
              {{8, 15},
               {8, 15},
               {14, 11},
               {14, 11},
               {19, 25},
               {30, 33},
               {45, 32},
               {56, 23},
               {56, 23},
               {59, 48},
               {59, 48},
               {41, 52},
               {24, 47},
               {13, 33}},
              fill);
    // The three gold bands lie across the finished horn, at its two ends and around its middle, so
    // they have to follow the curve.
    brush.StrokeLine({{8, 17}, {15, 12}}, GOLD, 4.5);
    brush.StrokeLine({{22, 45}, {29, 33}}, GOLD, 3.4);
    brush.StrokeLine({{55, 24}, {58, 47}}, GOLD, 4.5);
}
void PaintFlag(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{17, 8}, {17, 57}}, Hex(0x6B4527), 4);
    // The point (43, 24) lies further left than its neighbours at x = 52 and cuts the notch into
    // the free edge. The cloth starts at x = 19, where the pole of width 4 around x = 17 ends.
    brush.FillPolygon({{19, 11}, {52, 14}, {43, 24}, {52, 36}, {19, 38}}, fill);
    brush.FillCircle({17, 8}, 3.5, GOLD_RIM);
}
void PaintLamp(const Brush & brush, const Gradient & fill) {
    // The glow comes first so that the housing covers its middle and light is left only around the
    // lamp. It takes its colour from the top of the gradient and so matches the pane.
    brush.FillGlow({32, 34}, 26, Fade(fill.top, 0.8f));
    brush.StrokeCircle({32, 13}, 6, BRONZE_RIM, 3);
    brush.FillPolygon({{22, 19}, {42, 19}, {46, 49}, {18, 49}}, Gradient{Hex(0x4A3A20), Hex(0x2A2010)});
    brush.FillPolygon({{25, 23}, {39, 23}, {41, 45}, {23, 45}}, fill);
    brush.FillRect({16, 49, 32, 5}, BRONZE_RIM, 2);
}
void PaintCup(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{17, 12}, {47, 12}, {42, 33}, {35, 39}, {29, 39}, {22, 33}}, GOLD_RIM);
    brush.FillRect({20, 14, 24, 6}, fill, 3);
    brush.FillRect({30, 38, 4, 11}, GOLD_RIM);
    brush.FillRect({21, 49, 22, 5}, GOLD_RIM, 2);
}
void PaintSeal(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({32, 32}, 24, BRONZE_RIM);
    // Radius 19 on top of radius 24 leaves a bronze ring 5 units wide.
    brush.FillCircle({32, 32}, 19, fill);
    brush.StrokeCircle({32, 32}, 14, Fade(BLACK, 0.45f), 2);
    brush.FillPolygon({{32, 20}, {41, 32}, {32, 44}, {23, 32}}, Fade(WHITE, 0.7f));
}
void PaintNotes(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({19, 47}, 7, fill);
    brush.FillCircle({43, 42}, 7, fill);
    // One line makes both stems and the beam. The stems stand at x = 25 and x = 49, one unit
    // inside the right edges of the heads (19 + 7 and 43 + 7), so they stay attached.
    brush.StrokeLine({{25, 46}, {25, 16}, {49, 11}, {49, 41}}, fill.top, 4);
}
void PaintArrow(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{12, 52}, {45, 19}}, Hex(0x8A6238), 4);
    brush.FillPolygon({{56, 8}, {50, 27}, {37, 14}}, fill);
    // The offset is added to x and taken from y, which moves the feathers along the diagonal
    // shaft. Points on the shaft have x + y = 64, and so have the roots of the feathers: (14, 50)
    // and then (21, 43).
    for (const f64 offset : {0.0, 7.0}) {
        brush.StrokeLine({{14 + offset, 50 - offset}, {8 + offset, 43 - offset}}, WHITE, 3);
        brush.StrokeLine({{14 + offset, 50 - offset}, {21 + offset, 56 - offset}}, WHITE, 3);
    }
}
void PaintLog(const Brush & brush, const Gradient & fill) {  // split by a hit
    // Side mirrors one half of the log around x = 32. The gap between the halves narrows from 6
    // units at y = 30 (29 to 35) to 2 at y = 55 (31 to 33), and the blade painted afterwards sits
    // in it.
    for (const f64 side : {-1.0, 1.0})
        brush.FillPolygon({{32 + side * 3, 30}, {32 + side * 22, 22}, {32 + side * 25, 50}, {32 + side, 55}},
                          WOOD);
    brush.FillPolygon({{28, 7}, {36, 7}, {37, 32}, {32, 48}, {27, 32}}, fill);
}
void PaintMast(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{32, 5}, {32, 54}}, Hex(0x8A6238), 5);
    brush.StrokeLine({{10, 14}, {54, 14}}, Hex(0x8A6238), 4);
    // The four corners of the sail are listed twice and the points between them once, so moving a
    // corner means changing both entries.
    FillCurve(brush,
              {{13, 16},
               {13, 16},
               {51, 16},
               {51, 16},
               {56, 30},
               {51, 43},
               {51, 43},
               {32, 47},
               {13, 43},
               {13, 43},
               {18, 30}},
              fill);
    // The hull starts at y = 52 and is painted last, which hides the foot of the mast at y = 54.
    brush.FillPolygon({{14, 52}, {50, 52}, {44, 60}, {20, 60}}, Hex(0x6B4527));
}
void PaintPennon(const Brush & brush, const Gradient & fill) {  // on a spear that sticks in the ground
    brush.StrokeLine({{44, 8}, {21, 52}}, Hex(0x8A6238), 4);
    brush.FillPolygon({{43, 13}, {8, 7}, {19, 18}, {4, 25}, {35, 28}}, fill);
    // The mound is painted last so that the lower end of the shaft at (21, 52) disappears into it.
    brush.FillPolygon({{7, 52}, {57, 52}, {50, 59}, {14, 59}}, Gradient{Hex(0xE0C493), Hex(0x86663C)});
}
void PaintSpears(const Brush & brush, const Gradient & fill) {
    // The upright spear is last in the list so that it stands in front of the two that lean.
    for (const f64 lean : {-17.0, 17.0, 0.0}) {
        // The shaft ends at x = 32 + 0.8 * lean, the same x as the base of the head, which is 32 +
        // lean - lean / 5. For a lean of 17 both are 45.6, while the tip is at 49. Changing one of
        // these factors alone would pull the head off its shaft.
        brush.StrokeLine({{32 - lean * 0.7, 58}, {32 + lean * 0.8, 18}}, Hex(0x8A6238), 3.6);
        const f64 x = 32 + lean, top = lean != 0 ? 8 : 4;
        brush.FillPolygon({{x, top},
                           {x + 5 - lean / 10, top + 13},
                           {x - lean / 5, top + 18},
                           {x - 5 - lean / 10, top + 13}},
                          fill);
    }
    // The leaning shafts cross near y = 39, and the band goes over all three there to tie them
    // together.
    brush.StrokeLine({{23, 42}, {41, 42}}, GOLD, 6);
}
void PaintPeg(const Brush & brush, const Gradient & fill) {  // of a tent
    brush.StrokeLine({{60, 6}, {27, 25}}, Hex(0xE8D2A0), 3.4);
    // The peg covers the end of the taut rope, and the loop of rope painted next goes over the
    // peg, so the rope seems to be wound around it. The ground comes last and buries the tip,
    // which reaches down to y = 58.
    brush.FillPolygon({{16, 10}, {28, 7}, {43, 47}, {42, 58}, {33, 51}}, fill);
    brush.StrokeLine({{17, 27}, {32, 22}}, Hex(0xE8D2A0), 4);
    brush.FillPolygon({{4, 47}, {60, 47}, {52, 60}, {12, 60}}, Gradient{Hex(0x86663C), Hex(0x3A2414)});
}
void PaintRoad(const Brush & brush, const Gradient & fill) {
    // The sun is painted before the hills so that their ridge can cut off its lower edge.
    brush.FillCircle({45, 17}, 8, GOLD_RIM);
    brush.FillPolygon({{4, 27}, {20, 17}, {34, 26}, {60, 23}, {60, 58}, {4, 58}},
                      Gradient{Hex(0x86B048), Hex(0x35581E)});
    // The road narrows from 34 units at the lower edge (16 to 50) to 4 at the ridge (31 to 35),
    // which gives the impression of distance. Here the gradient colours the road and not the land.
    FillCurve(brush,
              {{31, 26},
               {31, 26},
               {35, 26},
               {35, 26},
               {30, 33},
               {45, 42},
               {50, 58},
               {50, 58},
               {16, 58},
               {16, 58},
               {28, 43},
               {24, 34}},
              fill);
}
void PaintKettle(const Brush & brush, const Gradient & fill) {
    // With y growing downwards, the angles from PI to 2 * PI are the upper half of the circle,
    // which makes the handle. Its ends at y = 26 vanish under the strip at the brim, which covers
    // y from 22 to 29.
    StrokeArc(brush, {32, 26}, 17, PI, 2 * PI, Hex(0x5A4E48), 3.4);
    FillCurve(brush, {{13, 26}, {13, 26}, {51, 26}, {51, 26}, {55, 39}, {46, 52}, {18, 52}, {9, 39}},
              Gradient{Hex(0x7A7470), Hex(0x2E2A2A)});
    brush.FillRect({10, 22, 44, 7}, fill, 3);
    for (const f64 x : {20.0, 44.0}) brush.StrokeLine({{x, 52}, {x, 59}}, Hex(0x4A4444), 4);
}
void PaintStandard(const Brush & brush, const Gradient & fill) {  // hangs from a crossbar
    brush.StrokeLine({{32, 6}, {32, 58}}, Hex(0x8A6238), 4);
    brush.StrokeLine({{14, 13}, {50, 13}}, BRONZE, 4);
    // The lower edge goes up to y = 40 at x = 25 and x = 39, which leaves three tails. The cloth
    // covers the pole behind it.
    brush.FillPolygon({{17, 15}, {47, 15}, {47, 46}, {39, 40}, {32, 48}, {25, 40}, {17, 46}}, fill);
    brush.FillPolygon({{32, 21}, {39, 29}, {32, 37}, {25, 29}}, GOLD_RIM);
    brush.FillCircle({32, 6}, 3.6, GOLD_RIM);
}
void PaintWheel(const Brush & brush, const Gradient & fill) {  // of a wagon
    for (u32 i = 0; i < 8; ++i) {
        // The spokes are 45 degrees apart, and the extra 0.2 turns them all a little so that none
        // is exactly level or upright.
        const f64 angle = PI / 4 * i + 0.2;
        brush.StrokeLine({{32, 32}, {32 + 22 * std::cos(angle), 32 + 22 * std::sin(angle)}}, fill.bottom, 4);
    }
    // The spokes end at radius 22, below a rim that covers about 20 to 26, and the hub hides the
    // place where they meet. Both must therefore come after the loop.
    brush.StrokeCircle({32, 32}, 23, fill, 6);
    brush.FillCircle({32, 32}, 7, BRONZE_RIM);
}
void PaintSwathe(const Brush & brush, const Gradient & fill) {  // a scythe's blade that cuts stalks
    for (const f64 x : {8.0, 17.0, 26.0, 35.0, 44.0})
        brush.StrokeLine({{x, 58}, {x, 40 - x / 8}}, Hex(0xC8B060), 3.4);
    FillCurve(
        brush,
        {{4, 44}, {4, 44}, {18, 24}, {40, 15}, {59, 20}, {59, 20}, {60, 28}, {60, 28}, {42, 26}, {22, 33}},
        fill);
    brush.StrokeLine({{58, 12}, {51, 60}}, Hex(0x6B4527), 5);
}
void PaintBlades(const Brush & brush, const Gradient & fill) {  // a blade in each direction
    for (const f64 side : {-1.0, 1.0}) {
        // Side changes the sign of both x and y, so the second blade is the first one after half a
        // turn, not a mirror image. For example, at(-27, 2) gives (5, 34) and then (59, 30).
        const auto at = [=](f64 x, f64 y) { return Point{32 + side * x, 32 + side * y}; };
        FillCurve(brush,
                  {at(-27, 2), at(-27, 2), at(-20, -15), at(-4, -25), at(14, -25), at(26, -15), at(26, -15),
                   at(12, -15), at(-2, -13), at(-14, -7)},
                  fill);
        brush.StrokeLine({at(24, -17), at(18, 1)}, BRONZE, 4.5);
    }
}
void PaintWhetstone(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{6, 41}, {46, 33}, {59, 42}, {59, 52}, {19, 60}, {6, 51}},
                      Gradient{Hex(0xA8A498), Hex(0x5A564E)});
    brush.StrokeLine({{7, 42}, {19, 50}, {58, 42}}, Fade(BLACK, 0.4f), 1.4);
    FillCurve(brush, {{5, 34}, {5, 34}, {24, 14}, {58, 7}, {58, 7}, {55, 16}, {55, 16}, {30, 25}}, fill);
    // The first element names its type because the bare braces after it give the compiler nothing
    // from which to deduce the type of the list.
    for (const auto & [x, y] : {Point{41, 28}, {52, 26}, {30, 34}}) brush.FillGlow({x, y}, 6, Hex(0xFFF08A));
}
void PaintDaggers(const Brush & brush, const Gradient & fill) {
    // The tip and the grip lie on opposite sides of x = 32, so the mirrored daggers cross. For
    // side 1 the tip is near x = 53 and the grip ends at 15; for side -1 they are near 11 and at
    // 49.
    for (const f64 side : {-1.0, 1.0}) {
        brush.FillPolygon(
            {{32 + side * 21, 9}, {32 + side * 22, 17}, {32 - side * 5, 41}, {32 - side * 10, 36}}, fill);
        brush.StrokeLine({{32 - side * 2, 46}, {32 - side * 14, 33}}, BRONZE, 4);
        brush.StrokeLine({{32 - side * 9, 41}, {32 - side * 17, 50}}, Hex(0x5A3A22), 4.5);
    }
}
void PaintMask(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{12, 13}, {52, 13}, {50, 36}, {32, 56}, {14, 36}}, fill);
    // The eyes mirror each other: the x values of matching corners add up to 64, such as 18 and
    // 46. The middle of the mouth is higher than its ends, which turns the corners down.
    brush.FillPolygon({{18, 25}, {28, 28}, {26, 33}, {19, 32}}, BLACK);
    brush.FillPolygon({{46, 25}, {36, 28}, {38, 33}, {45, 32}}, BLACK);
    brush.StrokeLine({{26, 44}, {32, 41}, {38, 44}}, BLACK, 2.6);
}
void PaintLoaf(const Brush & brush, const Gradient & fill) {
    // The corner radius of 13 is nearly half of the height of 28, so the ends of the loaf are
    // almost round.
    brush.FillRect({10, 22, 44, 28}, fill, 13);
    for (const f64 x : {22.0, 32.0, 42.0}) brush.StrokeLine({{x + 2, 26}, {x - 4, 38}}, Hex(0xF6DFAE), 3.4);
}
void PaintPitfall(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{6, 36}, {32, 26}, {58, 36}, {32, 48}}, Gradient{BLACK, Hex(0x10141C)});
    // The stakes are 8 units wide at the base and 9 apart, which leaves a gap of 1 between them.
    // They come after the pit so that they rise out of it.
    for (const f64 x : {19.0, 28.0, 37.0, 46.0}) brush.FillPolygon({{x - 4, 42}, {x, 12}, {x + 4, 42}}, fill);
}
void PaintBook(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{9, 15}, {31, 19}, {31, 52}, {9, 47}}, fill);
    brush.FillPolygon({{55, 15}, {33, 19}, {33, 52}, {55, 47}}, fill);
    for (u32 i = 0; i < 4; ++i) {
        // The lines of text fall by 2.5 over 13 units, about the slope of the upper edge of the
        // page. The factor is 6.0 because a sum of integers that depends on i would be a narrowing
        // conversion to f64 inside the braces.
        brush.StrokeLine({{14, 23 + 6.0 * i}, {27, 25.5 + 6.0 * i}}, Fade(BLACK, 0.5f), 1.6);
        brush.StrokeLine({{50, 23 + 6.0 * i}, {37, 25.5 + 6.0 * i}}, Fade(BLACK, 0.5f), 1.6);
    }
}
void PaintSweep(const Brush & brush, const Gradient & fill) {  // a sword that sweeps along the ground
    // The arcs share a centre near the hilt and get stronger outwards: from radius 24 to 38 the
    // factor for Fade rises from 0.59 to 0.73 and the width from about 2.2 to 3.5.
    for (const f32 radius : {24.0f, 31.0f, 38.0f})
        StrokeArc(brush, {40, 11}, radius, 0.22 * PI, 0.62 * PI, Fade(WHITE, 0.35f + radius / 100),
                  radius / 11);
    // The sword follows the arcs so that it lies over its own trail.
    brush.FillPolygon({{34, 22}, {27, 17}, {8, 43}, {7, 53}, {15, 48}}, fill);
    brush.StrokeLine({{31, 20}, {11, 48}}, Fade(BLACK, 0.4f), 1.4);
    brush.StrokeLine({{23, 13}, {39, 25}}, BRONZE, 5);
    brush.StrokeLine({{32, 18}, {39, 9}}, Hex(0x5A3A22), 5.5);
    brush.FillCircle({40, 8}, 3.6, GOLD_RIM);
}
void PaintFist(const Brush & brush, const Gradient & fill) {  // in a gauntlet
    brush.FillRect({16, 44, 32, 14}, BRONZE_RIM, 3);
    brush.FillRect({10, 24, 44, 23}, fill, 8);
    // Four fingers of 11 units fill the width of the hand exactly, from 10 to 54. They reach down
    // to y = 32, over the hand that starts at 24, so no gap opens between them. The dark lines in
    // the next loop mark the borders at 21, 32 and 43.
    for (const f64 x : {10.0, 21.0, 32.0, 43.0}) brush.FillRect({x, 9, 11, 23}, fill, 5);
    for (const f64 x : {21.0, 32.0, 43.0}) brush.StrokeLine({{x, 14}, {x, 31}}, Fade(BLACK, 0.5f), 1.2);
    brush.FillRect({10, 32, 25, 12}, Gradient{WHITE, Mix(fill.top, fill.bottom, 0.6f)}, 6);
}
void PaintBow(const Brush & brush, const Gradient & fill) {
    // The string is drawn back to (12, 32), where the arrow starts. Its ends are the tips of the
    // bow, and the bow is painted over them.
    brush.StrokeLine({{27, 5}, {12, 32}, {27, 59}}, WHITE, 1.5);
    brush.StrokeLine({{27, 5}, {37, 12}, {44, 23}, {46, 32}, {44, 41}, {37, 52}, {27, 59}}, Hex(0xA8733C),
                     5.5);
    brush.StrokeLine({{12, 32}, {50, 32}}, Hex(0xE8D2A0), 3);
    brush.FillPolygon({{61, 32}, {48, 25}, {48, 39}}, fill);
}
void PaintFlask(const Brush & brush, const Gradient & fill) {
    brush.FillRect({26, 12, 12, 18}, GLASS, 2);
    brush.FillCircle({32, 40}, 18, GLASS);
    // The liquid is a smaller circle set one unit lower than the body, so the glass is 5 units
    // thick above it and 3 below. Its colours are darker than the gradient's own top and bottom.
    brush.FillCircle({32, 41}, 14, Gradient{Mix(fill.top, fill.bottom, 0.6f), fill.bottom * 0.7f});
    brush.FillRect({25, 6, 14, 8}, Hex(0x8A6238), 2);
}
void PaintCandle(const Brush & brush, const Gradient & fill) {
    // There are two glows: a wide one behind everything, in the colour of the flame, and a small
    // pale one on top at the end, as the hot core.
    brush.FillGlow({32, 19}, 26, Fade(fill.top, 0.8f));
    brush.FillRect({14, 50, 36, 8}, BRONZE_RIM, 3);
    brush.FillRect({24, 34, 16, 18}, Gradient{Hex(0xFFF4DC), Hex(0xB89C78)}, 2);
    brush.StrokeLine({{32, 35}, {32, 28}}, BLACK, 2);
    // The flame reaches down to about y = 31 and so covers the upper part of the wick, which ends
    // at 28.
    FillCurve(brush, {{33, 4}, {33, 4}, {39, 17}, {39, 26}, {32, 31}, {25, 26}, {26, 16}}, fill);
    brush.FillGlow({32, 25}, 9, Hex(0xFFF7C0));
}
void PaintSpear(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{8, 57}, {38, 26}}, Hex(0x8A6238), 4.5);
    brush.FillPolygon({{60, 3}, {57, 24}, {41, 34}, {30, 23}, {40, 7}}, fill);
    brush.StrokeLine({{57, 6}, {36, 28}}, Fade(BLACK, 0.5f), 1.6);
    // The red binding is painted last, across the place where the shaft enters the head.
    brush.StrokeLine({{28, 27}, {37, 36}}, Hex(0xB23A2A), 5);
}
void PaintScythe(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{13, 57}, {45, 12}}, Hex(0x6B4527), 4.5);
    brush.StrokeLine({{24, 41}, {33, 46}}, Hex(0x6B4527), 4);
    FillCurve(brush,
              {{49, 8}, {49, 8}, {30, 8}, {13, 16}, {5, 33}, {5, 33}, {18, 23}, {32, 19}, {44, 19}, {44, 19}},
              fill);
}
void PaintShards(const Brush & brush, const Gradient & fill) {  // of glass
    brush.FillPolygon({{33, 4}, {42, 25}, {28, 41}, {21, 24}}, fill);
    // Each shard takes the gradient differently: as it is, with a darker top, and upside down. The
    // pieces therefore seem to catch the light at different angles.
    brush.FillPolygon({{47, 24}, {58, 38}, {43, 59}, {37, 42}}, Gradient{fill.top * 0.9f, fill.bottom});
    brush.FillPolygon({{9, 33}, {22, 43}, {32, 57}, {14, 54}}, Gradient{fill.bottom, fill.top});
    brush.StrokeLine({{33, 8}, {28, 37}}, Fade(WHITE, 0.8f), 1.4);
    brush.StrokeLine({{48, 29}, {43, 54}}, Fade(WHITE, 0.8f), 1.4);
}
void PaintNeedle(const Brush & brush, const Gradient & fill) {
    // The thread is painted before the needle, so the needle passes in front of it. It starts next
    // to the eye at (49, 15), and it alone takes a colour from the gradient.
    brush.StrokeLine({{48, 17}, {57, 26}, {54, 38}, {43, 38}, {37, 44}, {41, 54}, {57, 56}}, fill.bottom,
                     3.4);
    brush.FillPolygon({{52, 8}, {56, 12}, {9, 57}}, METAL);
    brush.FillCircle({49, 15}, 4.4, METAL);
    brush.FillCircle({49, 15}, 1.6, BLACK);
}
void PaintMirror(const Brush & brush, const Gradient & fill) {  // has a crack
    brush.FillPolygon({{27, 40}, {37, 40}, {35, 53}, {38, 61}, {26, 61}, {29, 53}}, BRONZE_RIM);
    FillCurve(brush, {{32, 2}, {49, 11}, {50, 28}, {32, 45}, {14, 28}, {15, 11}}, GOLD_RIM);
    FillCurve(brush, {{32, 7}, {44, 14}, {45, 27}, {32, 40}, {19, 27}, {20, 14}}, fill);
    brush.StrokeLine({{38, 9}, {31, 18}, {36, 25}, {28, 36}}, BLACK, 2);
    // The two side cracks start at bends of the main crack, (36, 25) and (31, 18), and have to
    // move with them.
    brush.StrokeLine({{36, 25}, {45, 28}}, BLACK, 1.6);
    brush.StrokeLine({{31, 18}, {20, 17}}, BLACK, 1.6);
}
void PaintHourglass(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{17, 12}, {47, 12}, {34, 32}, {47, 52}, {17, 52}, {30, 32}}, GLASS);
    // The sand above ends at y = 33 and the heap below starts at 38. The two bars come last and
    // cover the ends of the glass at y = 12 and y = 52.
    brush.FillPolygon({{23, 20}, {41, 20}, {32, 33}}, fill);
    brush.FillPolygon({{32, 38}, {43, 52}, {21, 52}}, fill);
    brush.FillRect({12, 6, 40, 7}, BRONZE_RIM, 2);
    brush.FillRect({12, 51, 40, 7}, BRONZE_RIM, 2);
}
void PaintClock(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({32, 32}, 26, BRONZE_RIM);
    brush.FillCircle({32, 32}, 21, fill);
    for (u32 i = 0; i < 12; ++i) {
        // The marks are 30 degrees apart, starting at the right, where the three would be. They
        // run from radius 16 to 19 and so stay inside the dial of radius 21.
        const f64 angle = PI / 6 * i, cosine = std::cos(angle), sine = std::sin(angle);
        brush.StrokeLine({{32 + 16 * cosine, 32 + 16 * sine}, {32 + 19 * cosine, 32 + 19 * sine}}, BLACK, 2);
    }
    // Both hands are one line that bends at the centre of the dial.
    brush.StrokeLine({{32, 18}, {32, 32}, {22, 26}}, BLACK, 3.4);
}
void PaintRibbon(const Brush & brush, const Gradient & fill) {  // tied in a bow
    for (const f64 side : {-1.0, 1.0}) {
        // For each side the tail comes before the loop so that the loop lies over it. The knot
        // after the loop of sides hides x = 32, where all four pieces meet.
        brush.FillPolygon({{32, 30}, {32 + side * 20, 51}, {32 + side * 12, 51}, {32 + side * 8, 58}},
                          Gradient{fill.bottom, fill.bottom * 0.7f});
        FillCurve(brush,
                  {{32, 29},
                   {32, 29},
                   {32 + side * 14, 13},
                   {32 + side * 26, 13},
                   {32 + side * 26, 35},
                   {32 + side * 14, 37}},
                  fill);
        brush.FillCircle({32 + side * 18, 25}, 4.5, Fade(BLACK, 0.6f));
    }
    brush.FillRect({26, 22, 12, 14}, fill, 4);
}
void PaintSpool(const Brush & brush, const Gradient & fill) {
    // The loose thread starts at (40, 42), inside the wound body, which is painted next and hides
    // that end.
    brush.StrokeLine({{40, 42}, {54, 44}, {57, 52}, {47, 58}}, fill.top, 3);
    brush.FillRect({17, 15, 26, 34}, fill, 4);
    for (const f64 y : {21.0, 27.0, 33.0, 39.0})
        brush.StrokeLine({{17, y + 2}, {43, y}}, Fade(BLACK, 0.5f), 1.6);
    // The wooden discs come last because they overlap the body by one unit at the top and three at
    // the bottom.
    for (const f64 y : {7.0, 46.0}) brush.FillRect({11, y, 38, 9}, WOOD, 3);
}
void PaintHat(const Brush & brush, const Gradient & fill) {
    FillCurve(brush,
              {{15, 44}, {15, 44}, {18, 18}, {27, 13}, {34, 17}, {44, 13}, {48, 22}, {49, 44}, {49, 44}},
              fill);
    FillCurve(brush, {{3, 40}, {3, 40}, {17, 43}, {47, 43}, {61, 40}, {61, 40}, {50, 52}, {32, 54}, {14, 52}},
              fill);
    // The band has to follow the brim, which would otherwise cover its lower edge.
    brush.FillPolygon({{15, 35}, {49, 35}, {49, 42}, {15, 42}}, Hex(0x7A1F1C));
    FillCurve(brush, {{44, 38}, {44, 38}, {47, 20}, {60, 6}, {60, 6}, {59, 24}}, WHITE);  // a feather
}
void PaintCrackedGlass(const Brush & brush, const Gradient & fill) {
    brush.FillRect({8, 8, 48, 48}, GOLD_RIM, 3);
    brush.FillRect({12, 12, 40, 40}, fill);
    for (u32 i = 0; i < 8; ++i) {
        // Each crack has a kink at radius 9, turned by 0.25 to alternating sides.
        const f64 angle = PI / 4 * i + 0.3, next = angle + PI / 4, bend = i % 2 ? 0.25 : -0.25;
        const auto point = [](f64 direction, f64 radius) {
            return Point{30 + radius * std::cos(direction), 30 + radius * std::sin(direction)};
        };
        brush.StrokeLine({{30, 30}, point(angle + bend, 9), point(angle, 19)}, BLACK, 1.8);
        // The next crack bends the other way, so next - bend is exactly where its kink lies. For i
        // = 0 the piece runs from 0.05 to about 1.34, and crack 1 has its kink at 1.085 + 0.25.
        // The ring closes after the last crack only because the number of cracks is even.
        brush.StrokeLine({point(angle + bend, 9), point(next - bend, 9)}, BLACK, 1.4);
    }
}
void PaintCollar(const Brush & brush, const Gradient & fill) {  // a string of teeth
    StrokeArc(brush, {32, 12}, 27, 0, PI, Hex(0x8A6238), 3);
    for (u32 i = 0; i < 7; ++i) {
        // Using i + 1 of eight steps keeps the teeth away from both ends of the string. Long and
        // short teeth alternate, starting and ending with a long one.
        const f64 angle = PI / 8 * (i + 1), cosine = std::cos(angle), sine = std::sin(angle),
                  length = i % 2 ? 13 : 17;
        const Point root = {32 + 26 * cosine, 12 + 26 * sine};
        // The base of a tooth lies along the string and its tip points away from the centre. For i
        // = 3 the angle is PI / 2, so the root is (32, 38), the base runs from x = 27.6 to 36.4
        // and the tip is at (32, 51).
        brush.FillPolygon({{root.x - 4.4 * sine, root.y + 4.4 * cosine},
                           {root.x + 4.4 * sine, root.y - 4.4 * cosine},
                           {root.x + length * cosine, root.y + length * sine}},
                          fill);
    }
}
void PaintCoins(const Brush & brush, const Gradient & fill) {
    for (const Point & centre : {Point{41, 21}, {21, 29}, {38, 44}}) {
        // Each coin is finished before the next one starts, so a later coin covers the earlier
        // ones as a whole.
        brush.FillCircle(centre, 14, GOLD_RIM);
        brush.FillCircle(centre, 10, fill);
        brush.StrokeLine({{centre.x, centre.y - 5}, {centre.x, centre.y + 5}}, Fade(BLACK, 0.6f), 2.4);
    }
}
void PaintEcho(const Brush & brush, const Gradient & fill) {  // two voices
    for (const auto & [x, y, radius] : {std::array{14.0, 21.0, 8.0}, {14.0, 46.0, 6.0}}) {
        // The radius also tells the voices apart: the one of 8 takes the gradient, the one of 6 is
        // gold. Their waves lie 9.5 apart, at 17.5, 27 and 36.5 for the first voice.
        brush.FillCircle({x, y}, radius, radius > 7 ? fill : GOLD_RIM);
        for (u32 i = 1; i <= 3; ++i)
            StrokeArc(brush, {x, y}, radius + 9.5 * i, -0.16 * PI, 0.16 * PI, radius > 7 ? fill.top : GOLD,
                      4.4);
    }
}
void PaintCradle(const Brush & brush, const Gradient & fill) {
    StrokeArc(brush, {32, 16}, 40, 0.24 * PI, 0.76 * PI, Hex(0x8A6238), 5);
    brush.FillCircle({40, 27}, 7.5, Gradient{Hex(0xFFE2C4), Hex(0xD8A27C)});
    // The wood covers the lower part of the head, and the blanket goes over both, so the child
    // seems to lie inside.
    brush.FillPolygon({{7, 24}, {14, 29}, {50, 29}, {57, 24}, {50, 50}, {14, 50}}, WOOD);
    FillCurve(brush, {{10, 28}, {20, 21}, {33, 27}, {34, 38}, {22, 42}, {12, 38}}, fill);
}
void PaintLyre(const Brush & brush, const Gradient & fill) {
    for (const f64 x : {25.0, 32.0, 39.0}) brush.StrokeLine({{x, 15}, {x, 47}}, WHITE, 1.6);
    for (const f64 side : {-1.0, 1.0})
        brush.StrokeLine({{32 + side * 21, 8},
                          {32 + side * 15, 15},
                          {32 + side * 16, 26},
                          {32 + side * 20, 37},
                          {32 + side * 15, 47},
                          {32, 52}},
                         Mix(fill.top, fill.bottom, 0.5f), 6);
    brush.StrokeLine({{14, 15}, {50, 15}}, GOLD, 4);
    // Both arms end at (32, 52) and the strings at y = 47. The body of the lyre is painted last to
    // hide these ends, as the crossbar hides the upper ends of the strings.
    brush.FillRect({22, 45, 20, 12}, fill, 4);
}
void PaintBell(const Brush & brush, const Gradient & fill) {
    brush.StrokeCircle({32, 10}, 5, BRONZE_RIM, 3);
    // The clapper comes before the bell, whose edge at y = 48 then leaves only the lower part
    // visible.
    brush.FillCircle({32, 52}, 6, BRONZE_RIM);
    FillCurve(brush, {{32, 13}, {42, 18}, {46, 34}, {55, 48}, {55, 48}, {9, 48}, {9, 48}, {18, 34}, {22, 18}},
              fill);
    brush.StrokeLine({{16, 42}, {48, 42}}, Fade(BLACK, 0.45f), 2);
}
void PaintWetKnife(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{43, 16}, {50, 23}, {26, 44}, {15, 50}, {22, 38}}, METAL);
    brush.StrokeLine({{38, 13}, {53, 28}}, BRONZE, 5);
    brush.StrokeLine({{48, 18}, {57, 9}}, Hex(0x5A3A22), 6);
    FillCurve(brush, {{27, 31}, {27, 31}, {36, 36}, {24, 46}, {15, 50}, {15, 50}, {20, 40}}, fill);
    // The drop starts at (14, 50), one unit beside the tip of the blade, so it seems to fall from
    // it.
    FillCurve(brush, {{14, 50}, {14, 50}, {18, 57}, {14, 61}, {10, 57}}, fill);
}
void PaintRug(const Brush & brush, const Gradient & fill) {  // with a fold, as if pulled away
    // The fringe is painted first so that the edge of the rug at y = 51 covers the upper ends of
    // the threads.
    for (u32 i = 0; i < 6; ++i) brush.StrokeLine({{11 + 5.0 * i, 51}, {9 + 5.0 * i, 58}}, Hex(0xF6DFAE), 2);
    FillCurve(brush,
              {{22, 12},
               {22, 12},
               {55, 12},
               {55, 12},
               {50, 22},
               {55, 30},
               {47, 38},
               {38, 51},
               {38, 51},
               {8, 51},
               {8, 51},
               {17, 37},
               {25, 30},
               {19, 21}},
              fill);
    brush.StrokeLine({{25, 17}, {49, 17}}, Hex(0xF6DFAE), 2.4);
    brush.StrokeLine({{24, 30}, {52, 30}}, Fade(BLACK, 0.5f), 3);
    brush.StrokeLine({{16, 44}, {40, 44}}, Hex(0xF6DFAE), 2.4);
}
void PaintSpilledVial(const Brush & brush, const Gradient & fill) {
    FillCurve(brush,
              {{38, 33}, {46, 38}, {49, 50}, {60, 55}, {44, 61}, {24, 59}, {22, 53}, {39, 50}, {38, 42}},
              fill);
    // The glass lies over the puddle, and the rest of the liquid is painted on top of the glass in
    // the same gradient.
    brush.FillPolygon({{10, 8}, {25, 4}, {37, 23}, {44, 31}, {37, 38}, {29, 32}, {8, 25}}, GLASS);
    brush.FillPolygon({{14, 15}, {30, 19}, {39, 30}, {35, 34}, {28, 28}, {13, 22}}, fill);
}
void PaintCuts(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{6, 10}, {37, 27}, {58, 55}, {28, 37}}, fill);
    // The second cut has the gradient upside down, which keeps the two apart where they cross.
    brush.FillPolygon({{58, 9}, {38, 38}, {7, 56}, {26, 27}}, Gradient{fill.bottom, fill.top});
}
void PaintAnvil(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{3, 20},
                       {20, 15},
                       {60, 15},
                       {60, 26},
                       {45, 29},
                       {40, 38},
                       {45, 46},
                       {54, 49},
                       {54, 57},
                       {12, 57},
                       {12, 49},
                       {21, 46},
                       {26, 38},
                       {22, 30},
                       {11, 27}},
                      fill);
    brush.StrokeLine({{22, 20}, {57, 20}}, Fade(WHITE, 0.7f), 2);
}
void PaintFurnace(const Brush & brush, const Gradient & fill) {
    brush.FillRect({18, 4, 12, 14}, Gradient{Hex(0xB89C88), Hex(0x6A5448)});
    brush.FillRect({6, 13, 52, 46}, Gradient{Hex(0xB89C88), Hex(0x5A463C)}, 5);
    brush.FillCircle({32, 37}, 16, BLACK);
    // The opening is a circle for the arch and a rectangle for the part below. The rectangle is as
    // wide as the circle, 32 units, and starts at its centre, so the two have to change together.
    brush.FillRect({16, 37, 32, 18}, BLACK);
    FillCurve(
        brush,
        {{33, 22}, {33, 22}, {39, 35}, {44, 32}, {45, 45}, {42, 54}, {22, 54}, {19, 44}, {22, 34}, {28, 38}},
        fill);
    brush.FillGlow({32, 49}, 10, Hex(0xFFF7C0));
}
void PaintLighthouse(const Brush & brush, const Gradient & fill) {
    for (const f64 side : {-1.0, 1.0})
        brush.FillPolygon(
            {{32 + side * 6, 14}, {32 + side * 29, 5}, {32 + side * 29, 27}, {32 + side * 6, 19}},
            Gradient{GOLD});
    brush.FillPolygon({{25, 23}, {39, 23}, {44, 59}, {20, 59}}, fill);
    // The corners of the stripe follow the sides of the tower, which widens from 14 units at y =
    // 23 to 24 at y = 59.
    brush.FillPolygon({{23.5, 33}, {40.5, 33}, {42, 43}, {22, 43}}, Gradient{Hex(0xC04A3A), Hex(0x7A1F1C)});
    brush.FillRect({26, 11, 12, 11}, Hex(0xFFF7C0));
    brush.FillRect({21, 21, 22, 4}, BRONZE_RIM);
    brush.FillPolygon({{22, 12}, {32, 2}, {42, 12}}, Gradient{Hex(0xC04A3A), Hex(0x7A1F1C)});
}
void PaintOilLamp(const Brush & brush, const Gradient & fill) {
    brush.StrokeCircle({51, 38}, 8, GOLD_RIM, 4);
    // The body covers the left part of the ring, which leaves a handle. The gradient is used for
    // the flame alone.
    FillCurve(brush, {{4, 29}, {4, 29}, {16, 33}, {27, 28}, {42, 29}, {50, 38}, {43, 49}, {28, 51}, {15, 44}},
              GOLD_RIM);
    brush.FillRect({21, 50, 23, 7}, GOLD_RIM, 2);
    brush.FillCircle({34, 26}, 5, GOLD_RIM);
    FillCurve(brush, {{9, 4}, {9, 4}, {15, 16}, {13, 25}, {6, 26}, {2, 18}}, fill);
}
void PaintWhistle(const Brush & brush, const Gradient & fill) {
    brush.StrokeCircle({10, 20}, 6, BRONZE_RIM, 3);
    brush.FillPolygon({{17, 21}, {60, 14}, {61, 27}, {36, 33}}, fill);
    brush.FillCircle({25, 37}, 18, fill);
    // The slot and the hole go over the mouthpiece and the round chamber once both are painted.
    brush.FillPolygon({{34, 17}, {43, 15}, {39, 27}}, BLACK);
    brush.FillCircle({25, 38}, 7, Fade(BLACK, 0.55f));
}
