// The icons of skills: a symbol in relief on a coloured background. Symbols show the action, colours its kind: steel,
// light, fire, ice. The skills that a profession begins with (GameMakeStartingSkillBar) have different symbols.
#include "qv/const/constskill.h"
#include "qv/ui/game/skill/skillart.h"
#include "sandbox/content/skills/relief.h"
#include "sandbox/content/skills/skills.h"
#include <array>
#include <cmath>
#include <vector>

namespace {

using SymbolPainter = void (*)(const Brush & brush, const Gradient & fill);

constexpr f64 PI = 3.14159265;
constexpr Gradient METAL = {Hex(0xF4F8FF), Hex(0x8795A8)}, WOOD = {Hex(0xC09A62), Hex(0x6B4527)},
                   GLASS = {Hex(0xD8E8E8), Hex(0x88A0A4)};

// Fills a smooth closed curve (a Catmull-Rom spline) through these points.
void FillCurve(const Brush & brush, const std::vector<Point> & points, const Gradient & gradient) {
    const auto point = [&](usize i) { return points[i % points.size()]; };  // a repeated point is a corner
    cairo_t * const cairo = brush.Cairo();
    cairo_new_path(cairo);
    cairo_move_to(cairo, points[0].x, points[0].y);
    for (usize i = 0; i < points.size(); ++i) {
        const Point previous = point(i + points.size() - 1), from = point(i), end = point(i + 1),
                    next = point(i + 2);
        cairo_curve_to(cairo, from.x + (end.x - previous.x) / 6, from.y + (end.y - previous.y) / 6,
                       end.x - (next.x - from.x) / 6, end.y - (next.y - from.y) / 6, end.x, end.y);
    }
    f64 left, top, right, bottom;
    cairo_path_extents(cairo, &left, &top, &right, &bottom);
    cairo_pattern_t * const gradientPattern = cairo_pattern_create_linear(0, top, 0, bottom);
    cairo_pattern_add_color_stop_rgba(gradientPattern, 0, gradient.top.r, gradient.top.g, gradient.top.b,
                                      gradient.top.a);
    cairo_pattern_add_color_stop_rgba(gradientPattern, 1, gradient.bottom.r, gradient.bottom.g,
                                      gradient.bottom.b, gradient.bottom.a);
    cairo_set_source(cairo, gradientPattern);
    cairo_pattern_destroy(gradientPattern);
    cairo_fill(cairo);
}

void StrokeArc(const Brush & brush, const Point & centre, f64 radius, f64 fromAngle, f64 toAngle,
               const Color & color, f64 width) {
    cairo_t * const cairo = brush.Cairo();
    cairo_new_path(cairo);
    cairo_arc(cairo, centre.x, centre.y, radius, fromAngle, toAngle);
    cairo_set_source_rgba(cairo, color.r, color.g, color.b, color.a);
    cairo_set_line_width(cairo, width);
    cairo_stroke(cairo);
}

// --- symbols, in 64 x 64 texels

void PaintBlade(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{47, 9}, {52, 14}, {27, 43}, {21, 37}}, fill);
    brush.StrokeLine({{48, 13}, {25, 39}}, Fade(BLACK, 0.4f), 1.4);
    brush.StrokeLine({{15, 34}, {30, 49}}, BRONZE, 5);
    brush.StrokeLine({{21, 43}, {13, 51}}, Hex(0x5A3A22), 5);
    brush.FillCircle({12, 52}, 3.4, GOLD_RIM);
}
void PaintAxe(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{16, 53}, {43, 14}}, Hex(0x6B4527), 5);
    brush.FillPolygon({{33, 12}, {47, 8}, {56, 20}, {54, 33}, {43, 26}, {36, 25}}, fill);
    brush.StrokeLine({{48, 9}, {55, 20}, {54, 32}}, WHITE, 1.6);
}
void PaintHammer(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{17, 54}, {38, 24}}, Hex(0x6B4527), 5.5);
    brush.FillPolygon({{24, 15}, {34, 7}, {55, 24}, {47, 34}}, fill);
    brush.StrokeLine({{26, 16}, {47, 33}}, Fade(BLACK, 0.45f), 2);
}
void PaintShield(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{32, 8}, {52, 15}, {49, 38}, {32, 56}, {15, 38}, {12, 15}}, BRONZE_RIM);
    brush.FillPolygon({{32, 13}, {47, 18}, {45, 36}, {32, 50}, {19, 36}, {17, 18}}, fill);
    brush.FillCircle({32, 29}, 6, GOLD_RIM);
}
void PaintFeet(const Brush & brush, const Gradient & fill) {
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
    brush.StrokeLine({{8, 17}, {15, 12}}, GOLD, 4.5);
    brush.StrokeLine({{22, 45}, {29, 33}}, GOLD, 3.4);
    brush.StrokeLine({{55, 24}, {58, 47}}, GOLD, 4.5);
}
void PaintFlag(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{17, 8}, {17, 57}}, Hex(0x6B4527), 4);
    brush.FillPolygon({{19, 11}, {52, 14}, {43, 24}, {52, 36}, {19, 38}}, fill);
    brush.FillCircle({17, 8}, 3.5, GOLD_RIM);
}
void PaintFlame(const Brush & brush, const Gradient & fill) {
    FillCurve(brush,
              {{34, 5},
               {34, 5},
               {36, 17},
               {45, 27},
               {49, 19},
               {49, 19},
               {52, 38},
               {44, 54},
               {32, 58},
               {20, 54},
               {12, 41},
               {17, 24},
               {17, 24},
               {22, 31},
               {27, 18}},
              fill);
    brush.FillGlow({32, 46}, 17, Hex(0xFFF7C0));
}
void PaintDrop(const Brush & brush, const Gradient & fill) {
    FillCurve(brush, {{32, 6}, {32, 6}, {43, 26}, {48, 40}, {43, 52}, {32, 56}, {21, 52}, {16, 40}, {21, 26}},
              fill);
}
void PaintLamp(const Brush & brush, const Gradient & fill) {
    brush.FillGlow({32, 34}, 26, Fade(fill.top, 0.8f));
    brush.StrokeCircle({32, 13}, 6, BRONZE_RIM, 3);
    brush.FillPolygon({{22, 19}, {42, 19}, {46, 49}, {18, 49}}, Gradient{Hex(0x4A3A20), Hex(0x2A2010)});
    brush.FillPolygon({{25, 23}, {39, 23}, {41, 45}, {23, 45}}, fill);
    brush.FillRect({16, 49, 32, 5}, BRONZE_RIM, 2);
}
void PaintSun(const Brush & brush, const Gradient & fill) {
    for (u32 i = 0; i < 12; ++i) {
        const f64 angle = PI / 6 * i, radius = i % 2 ? 24 : 28;
        brush.StrokeLine({{32 + 15 * std::cos(angle), 32 + 15 * std::sin(angle)},
                          {32 + radius * std::cos(angle), 32 + radius * std::sin(angle)}},
                         fill.top, 3.4);
    }
    brush.FillCircle({32, 32}, 13, fill);
}
void PaintHand(const Brush & brush, const Gradient & fill) {
    for (u32 i = 0; i < 4; ++i) {
        const f64 x = 19 + 7.5 * i, top = i == 0 || i == 3 ? 17 : 11;
        brush.FillRect({x - 3, top, 6, 26}, fill, 3);
    }
    brush.FillRect({16, 31, 29, 22}, fill, 8);
    brush.StrokeLine({{45, 43}, {53, 30}}, fill.bottom, 6.5);
}
void PaintHeart(const Brush & brush, const Gradient & fill) {
    FillCurve(brush,
              {{32, 19},
               {32, 19},
               {40, 11},
               {51, 14},
               {54, 26},
               {46, 41},
               {32, 55},
               {32, 55},
               {18, 41},
               {10, 26},
               {13, 14},
               {24, 11}},
              fill);
}
void PaintMoth(const Brush & brush, const Gradient & fill) {
    for (const f64 side : {-1.0, 1.0}) {
        FillCurve(brush,
                  {{32, 27},
                   {32, 27},
                   {32 + side * 11, 14},
                   {32 + side * 22, 11},
                   {32 + side * 24, 21},
                   {32 + side * 17, 33},
                   {32 + side * 5, 36}},
                  fill);
        FillCurve(brush,
                  {{32, 35},
                   {32, 35},
                   {32 + side * 12, 35},
                   {32 + side * 17, 42},
                   {32 + side * 12, 52},
                   {32 + side * 4, 46}},
                  Gradient{fill.bottom, fill.top});
        brush.FillCircle({32 + side * 16, 22}, 3, Fade(BLACK, 0.5f));
        brush.StrokeLine({{32, 20}, {32 + side * 7, 9}}, Hex(0x4A3A28), 1.6);
    }
    brush.FillRect({29, 19, 6, 31}, Hex(0x4A3A28), 3);
}
void PaintBeam(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{8, 14}, {14, 8}, {57, 42}, {42, 57}},
                      Gradient{Fade(fill.top, 1), Fade(fill.bottom, 0.35f)});
    brush.StrokeLine({{12, 12}, {49, 49}}, WHITE, 3);
    brush.FillCircle({12, 12}, 6, fill);
}
void PaintEye(const Brush & brush, const Gradient & fill) {
    FillCurve(
        brush,
        {{7, 33}, {7, 33}, {18, 20}, {32, 16}, {46, 20}, {57, 33}, {57, 33}, {46, 44}, {32, 48}, {18, 44}},
        Gradient{Hex(0xF4F0E4), Hex(0xB8B0A0)});
    brush.FillCircle({32, 32}, 12, fill);
    brush.FillCircle({32, 32}, 5.5, BLACK);
}
void PaintBolt(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{36, 6}, {17, 34}, {29, 34}, {22, 58}, {47, 26}, {34, 26}, {44, 6}}, fill);
}
void PaintCrystal(const Brush & brush, const Gradient & fill) {
    for (u32 i = 0; i < 6; ++i) {
        const f64 angle = PI / 3 * i, cosine = std::cos(angle), sine = std::sin(angle);
        brush.StrokeLine({{32, 32}, {32 + 24 * cosine, 32 + 24 * sine}}, fill.top, 3.4);
        for (const f64 side : {-0.5, 0.5})
            brush.StrokeLine({{32 + 14 * cosine, 32 + 14 * sine},
                              {32 + 14 * cosine + 8 * std::cos(angle + side),
                               32 + 14 * sine + 8 * std::sin(angle + side)}},
                             fill.top, 2.6);
    }
    brush.FillCircle({32, 32}, 5, fill);
}
void PaintStones(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{9, 50}, {14, 32}, {27, 28}, {36, 40}, {34, 53}, {13, 54}}, fill);
    brush.FillPolygon({{31, 53}, {34, 35}, {47, 30}, {56, 42}, {53, 54}},
                      Gradient{fill.top * 0.85f, fill.bottom});
    brush.FillPolygon({{21, 29}, {27, 12}, {42, 11}, {46, 27}, {36, 36}}, fill);
}
void PaintCloud(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({18, 33}, 10, fill);
    brush.FillCircle({30, 24}, 13, fill);
    brush.FillCircle({44, 31}, 11, fill);
    brush.FillRect({12, 31, 42, 12}, fill, 6);
    for (u32 i = 0; i < 4; ++i) brush.StrokeLine({{18 + 9.0 * i, 47}, {14 + 9.0 * i, 56}}, fill.top, 2.6);
}
void PaintCup(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{17, 12}, {47, 12}, {42, 33}, {35, 39}, {29, 39}, {22, 33}}, GOLD_RIM);
    brush.FillRect({20, 14, 24, 6}, fill, 3);
    brush.FillRect({30, 38, 4, 11}, GOLD_RIM);
    brush.FillRect({21, 49, 22, 5}, GOLD_RIM, 2);
}
void PaintSeal(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({32, 32}, 24, BRONZE_RIM);
    brush.FillCircle({32, 32}, 19, fill);
    brush.StrokeCircle({32, 32}, 14, Fade(BLACK, 0.45f), 2);
    brush.FillPolygon({{32, 20}, {41, 32}, {32, 44}, {23, 32}}, Fade(WHITE, 0.7f));
}
void PaintNotes(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({19, 47}, 7, fill);
    brush.FillCircle({43, 42}, 7, fill);
    brush.StrokeLine({{25, 46}, {25, 16}, {49, 11}, {49, 41}}, fill.top, 4);
}
void PaintArrow(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{12, 52}, {45, 19}}, Hex(0x8A6238), 4);
    brush.FillPolygon({{56, 8}, {50, 27}, {37, 14}}, fill);
    for (const f64 offset : {0.0, 7.0}) {
        brush.StrokeLine({{14 + offset, 50 - offset}, {8 + offset, 43 - offset}}, WHITE, 3);
        brush.StrokeLine({{14 + offset, 50 - offset}, {21 + offset, 56 - offset}}, WHITE, 3);
    }
}
void PaintBeast(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon(
        {{13, 9}, {25, 20}, {39, 20}, {51, 9}, {52, 33}, {40, 48}, {32, 55}, {24, 48}, {12, 33}}, fill);
    for (const f64 x : {23.0, 41.0}) brush.FillCircle({x, 30}, 3.2, Gradient{Hex(0xFFF08A), Hex(0xE09A30)});
    brush.FillCircle({32, 45}, 4, BLACK);
}
void PaintLog(const Brush & brush, const Gradient & fill) {  // split by a hit
    for (const f64 side : {-1.0, 1.0})
        brush.FillPolygon({{32 + side * 3, 30}, {32 + side * 22, 22}, {32 + side * 25, 50}, {32 + side, 55}},
                          WOOD);
    brush.FillPolygon({{28, 7}, {36, 7}, {37, 32}, {32, 48}, {27, 32}}, fill);
}
void PaintLeaf(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{52, 10},
                       {50, 22},
                       {53, 30},
                       {43, 36},
                       {41, 45},
                       {30, 43},
                       {20, 45},
                       {20, 34},
                       {18, 24},
                       {28, 22},
                       {34, 12},
                       {42, 14}},
                      fill);
    brush.StrokeLine({{10, 55}, {47, 16}}, Hex(0x35581E), 2.6);
    for (const f64 offset : {0.0, 8.0, 16.0}) {
        brush.StrokeLine({{24 + offset, 40 - offset}, {24 + offset, 31 - offset}}, Hex(0x35581E), 1.8);
        brush.StrokeLine({{24 + offset, 40 - offset}, {33 + offset, 40 - offset}}, Hex(0x35581E), 1.8);
    }
}
void PaintBurs(const Brush & brush, const Gradient & fill) {
    constexpr f64 CENTRES[][3] = {{22, 23, 9}, {43, 30, 7}, {26, 46, 7}};
    for (const auto & [x, y, radius] : CENTRES) {
        for (u32 i = 0; i < 10; ++i) {
            const f64 angle = PI / 5 * i;
            brush.StrokeLine(
                {{x, y}, {x + 1.7 * radius * std::cos(angle), y + 1.7 * radius * std::sin(angle)}},
                fill.bottom, 2);
        }
        brush.FillCircle({x, y}, radius, fill);
    }
}
void PaintIvy(const Brush & brush, const Gradient & fill) {  // around an arrow
    brush.StrokeLine({{8, 56}, {45, 19}}, fill.bottom, 4.5);
    brush.FillPolygon({{58, 6}, {52, 27}, {37, 12}}, METAL);
    constexpr Gradient LEAF = {Hex(0xC8F07A), Hex(0x4E8A2C)};
    for (const auto & [x, y, side] : {std::array{22.0, 26.0, -1.0}, {42.0, 36.0, 1.0}, {24.0, 51.0, 1.0}})
        FillCurve(brush,
                  {{x - side * 12, y - side * 3},
                   {x - side * 12, y - side * 3},
                   {x - side * 4, y - 9},
                   {x + side * 8, y - 7},
                   {x + side * 13, y + side * 3},
                   {x + side * 13, y + side * 3},
                   {x + side * 3, y + 8},
                   {x - side * 7, y + 6}},
                  LEAF);
}
void PaintStarlings(const Brush & brush, const Gradient & fill) {
    constexpr Point BIRDS[] = {{14, 16}, {31, 12}, {48, 19}, {22, 30},
                               {41, 34}, {13, 45}, {30, 49}, {50, 50}};
    for (const auto & [x, y] : BIRDS)
        brush.FillPolygon(
            {{x - 8, y - 5}, {x, y - 1}, {x + 8, y - 5}, {x + 2, y + 3}, {x, y + 7}, {x - 2, y + 3}}, fill);
}
void PaintBrambles(const Brush & brush, const Gradient & fill) {
    for (const f64 x : {19.0, 45.0}) {
        for (const f64 angle : {1.08 * PI, 1.36 * PI, 1.64 * PI, 1.92 * PI}) {
            const f64 cosine = std::cos(angle), sine = std::sin(angle), thornX = x + 16 * cosine,
                      thornY = 42 + 16 * sine;
            brush.FillPolygon({{thornX - 4 * sine, thornY + 4 * cosine},
                               {thornX + 13 * cosine, thornY + 13 * sine},
                               {thornX + 4 * sine, thornY - 4 * cosine}},
                              fill.top);
        }
        StrokeArc(brush, {x, 42}, 15, 0.9 * PI, 2.1 * PI, fill.bottom, 5);
    }
    brush.FillRect({3, 44, 58, 11}, WOOD, 4);
}
void PaintSpruce(const Brush & brush, const Gradient & fill) {
    brush.FillRect({28, 46, 8, 12}, Hex(0x6B4527));
    for (const f64 y : {34.0, 20.0, 6.0}) {
        const f64 halfWidth = 12 + y / 3;
        brush.FillPolygon({{32, y}, {32 + halfWidth, y + 17}, {32 - halfWidth, y + 17}}, fill);
    }
}
void PaintHoofprints(const Brush & brush, const Gradient & fill) {
    for (const auto & [x, y] : {Point{20, 45}, {44, 33}, {21, 19}})
        for (const f64 side : {-1.0, 1.0})
            FillCurve(brush,
                      {{x + side * 1.5, y - 12},
                       {x + side * 1.5, y - 12},
                       {x + side * 9, y},
                       {x + side * 7, y + 9},
                       {x + side * 1.5, y + 8}},
                      fill);
}
void PaintMast(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{32, 5}, {32, 54}}, Hex(0x8A6238), 5);
    brush.StrokeLine({{10, 14}, {54, 14}}, Hex(0x8A6238), 4);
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
    brush.FillPolygon({{14, 52}, {50, 52}, {44, 60}, {20, 60}}, Hex(0x6B4527));
}
void PaintPennon(const Brush & brush, const Gradient & fill) {  // on a spear that sticks in the ground
    brush.StrokeLine({{44, 8}, {21, 52}}, Hex(0x8A6238), 4);
    brush.FillPolygon({{43, 13}, {8, 7}, {19, 18}, {4, 25}, {35, 28}}, fill);
    brush.FillPolygon({{7, 52}, {57, 52}, {50, 59}, {14, 59}}, Gradient{Hex(0xE0C493), Hex(0x86663C)});
}
void PaintSpears(const Brush & brush, const Gradient & fill) {
    for (const f64 lean : {-17.0, 17.0, 0.0}) {
        brush.StrokeLine({{32 - lean * 0.7, 58}, {32 + lean * 0.8, 18}}, Hex(0x8A6238), 3.6);
        const f64 x = 32 + lean, top = lean != 0 ? 8 : 4;
        brush.FillPolygon({{x, top},
                           {x + 5 - lean / 10, top + 13},
                           {x - lean / 5, top + 18},
                           {x - 5 - lean / 10, top + 13}},
                          fill);
    }
    brush.StrokeLine({{23, 42}, {41, 42}}, GOLD, 6);
}
void PaintPeg(const Brush & brush, const Gradient & fill) {  // of a tent
    brush.StrokeLine({{60, 6}, {27, 25}}, Hex(0xE8D2A0), 3.4);
    brush.FillPolygon({{16, 10}, {28, 7}, {43, 47}, {42, 58}, {33, 51}}, fill);
    brush.StrokeLine({{17, 27}, {32, 22}}, Hex(0xE8D2A0), 4);
    brush.FillPolygon({{4, 47}, {60, 47}, {52, 60}, {12, 60}}, Gradient{Hex(0x86663C), Hex(0x3A2414)});
}
void PaintRoad(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({45, 17}, 8, GOLD_RIM);
    brush.FillPolygon({{4, 27}, {20, 17}, {34, 26}, {60, 23}, {60, 58}, {4, 58}},
                      Gradient{Hex(0x86B048), Hex(0x35581E)});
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
    StrokeArc(brush, {32, 26}, 17, PI, 2 * PI, Hex(0x5A4E48), 3.4);
    FillCurve(brush, {{13, 26}, {13, 26}, {51, 26}, {51, 26}, {55, 39}, {46, 52}, {18, 52}, {9, 39}},
              Gradient{Hex(0x7A7470), Hex(0x2E2A2A)});
    brush.FillRect({10, 22, 44, 7}, fill, 3);
    for (const f64 x : {20.0, 44.0}) brush.StrokeLine({{x, 52}, {x, 59}}, Hex(0x4A4444), 4);
}
void PaintStandard(const Brush & brush, const Gradient & fill) {  // hangs from a crossbar
    brush.StrokeLine({{32, 6}, {32, 58}}, Hex(0x8A6238), 4);
    brush.StrokeLine({{14, 13}, {50, 13}}, BRONZE, 4);
    brush.FillPolygon({{17, 15}, {47, 15}, {47, 46}, {39, 40}, {32, 48}, {25, 40}, {17, 46}}, fill);
    brush.FillPolygon({{32, 21}, {39, 29}, {32, 37}, {25, 29}}, GOLD_RIM);
    brush.FillCircle({32, 6}, 3.6, GOLD_RIM);
}
void PaintWheel(const Brush & brush, const Gradient & fill) {  // of a wagon
    for (u32 i = 0; i < 8; ++i) {
        const f64 angle = PI / 4 * i + 0.2;
        brush.StrokeLine({{32, 32}, {32 + 22 * std::cos(angle), 32 + 22 * std::sin(angle)}}, fill.bottom, 4);
    }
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
    for (const auto & [x, y] : {Point{41, 28}, {52, 26}, {30, 34}}) brush.FillGlow({x, y}, 6, Hex(0xFFF08A));
}
void PaintReeds(const Brush & brush, const Gradient & fill) {  // bent by the wind
    cairo_t * const cairo = brush.Cairo();
    for (const f64 x : {9.0, 21.0, 33.0, 45.0}) {
        const f64 topX = x + 12, topY = 14 + x / 3;
        cairo_new_path(cairo);
        cairo_move_to(cairo, x, 59);
        cairo_curve_to(cairo, x, 38, x + 4, topY + 6, topX, topY);
        cairo_set_source_rgba(cairo, fill.bottom.r, fill.bottom.g, fill.bottom.b, 1);
        cairo_set_line_width(cairo, 3.6);
        cairo_stroke(cairo);
        brush.StrokeLine({{topX - 4, topY + 3}, {topX + 9, topY - 3}}, Hex(0x8A5A30), 7);
    }
}
void PaintPool(const Brush & brush, const Gradient & fill) {
    cairo_save(brush.Cairo());
    cairo_scale(brush.Cairo(), 1, 0.55);
    for (const f64 radius : {27.0, 18.0, 9.0}) StrokeArc(brush, {32, 69}, radius, 0, 2 * PI, fill.top, 4.5);
    cairo_restore(brush.Cairo());
    FillCurve(brush, {{32, 4}, {32, 4}, {37, 13}, {37, 19}, {32, 23}, {27, 19}, {27, 13}}, fill);
}
void PaintSheaf(const Brush & brush, const Gradient & fill) {
    for (const f64 lean : {-20.0, 20.0, -10.0, 10.0, 0.0}) {
        brush.StrokeLine({{32 - lean * 0.6, 59}, {32, 40}, {32 + lean * 0.8, 22}}, fill.bottom, 4);
        for (const f64 y : {21.0, 14.0, 7.0})
            brush.FillCircle({32 + lean * (1.25 - y / 50), y + std::fabs(lean) / 4}, 4.2, fill);
    }
    brush.StrokeLine({{24, 41}, {40, 41}}, Hex(0x9A3A28), 6);
}
void PaintGeese(const Brush & brush, const Gradient & fill) {  // in flight
    for (const auto & [x, y] : {Point{24, 22}, {34, 48}}) {
        brush.FillPolygon({{x - 1, y}, {x - 14, y - 17}, {x - 2, y - 13}, {x + 9, y - 1}},
                          Gradient{fill.bottom, fill.bottom * 0.7f});
        FillCurve(brush,
                  {{x - 20, y + 1},
                   {x - 20, y + 1},
                   {x - 2, y - 5},
                   {x + 12, y - 3},
                   {x + 8, y + 4},
                   {x - 5, y + 6}},
                  fill);
        brush.StrokeLine({{x + 9, y - 1}, {x + 19, y - 5}}, fill.top, 4);
        brush.FillPolygon({{x + 20, y - 8}, {x + 27, y - 5}, {x + 20, y - 2}}, Hex(0xE0701A));
    }
}
void PaintDaggers(const Brush & brush, const Gradient & fill) {
    for (const f64 side : {-1.0, 1.0}) {
        brush.FillPolygon(
            {{32 + side * 21, 9}, {32 + side * 22, 17}, {32 - side * 5, 41}, {32 - side * 10, 36}}, fill);
        brush.StrokeLine({{32 - side * 2, 46}, {32 - side * 14, 33}}, BRONZE, 4);
        brush.StrokeLine({{32 - side * 9, 41}, {32 - side * 17, 50}}, Hex(0x5A3A22), 4.5);
    }
}
void PaintMask(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{12, 13}, {52, 13}, {50, 36}, {32, 56}, {14, 36}}, fill);
    brush.FillPolygon({{18, 25}, {28, 28}, {26, 33}, {19, 32}}, BLACK);
    brush.FillPolygon({{46, 25}, {36, 28}, {38, 33}, {45, 32}}, BLACK);
    brush.StrokeLine({{26, 44}, {32, 41}, {38, 44}}, BLACK, 2.6);
}
void PaintSpiral(const Brush & brush, const Gradient & fill) {
    cairo_t * cairo = brush.Cairo();
    cairo_new_path(cairo);
    for (u32 i = 0; i < 90; ++i) {
        const f64 angle = 0.16 * i, radius = 2 + 0.27 * i;
        cairo_line_to(cairo, 32 + radius * std::cos(angle), 32 + radius * std::sin(angle));
    }
    cairo_set_source_rgba(cairo, fill.top.r, fill.top.g, fill.top.b, 1);
    cairo_set_line_width(cairo, 4.4);
    cairo_stroke(cairo);
}
void PaintLoaf(const Brush & brush, const Gradient & fill) {
    brush.FillRect({10, 22, 44, 28}, fill, 13);
    for (const f64 x : {22.0, 32.0, 42.0}) brush.StrokeLine({{x + 2, 26}, {x - 4, 38}}, Hex(0xF6DFAE), 3.4);
}
void PaintPitfall(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{6, 36}, {32, 26}, {58, 36}, {32, 48}}, Gradient{BLACK, Hex(0x10141C)});
    for (const f64 x : {19.0, 28.0, 37.0, 46.0}) brush.FillPolygon({{x - 4, 42}, {x, 12}, {x + 4, 42}}, fill);
}
void PaintBook(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{9, 15}, {31, 19}, {31, 52}, {9, 47}}, fill);
    brush.FillPolygon({{55, 15}, {33, 19}, {33, 52}, {55, 47}}, fill);
    for (u32 i = 0; i < 4; ++i) {
        brush.StrokeLine({{14, 23 + 6.0 * i}, {27, 25.5 + 6.0 * i}}, Fade(BLACK, 0.5f), 1.6);
        brush.StrokeLine({{50, 23 + 6.0 * i}, {37, 25.5 + 6.0 * i}}, Fade(BLACK, 0.5f), 1.6);
    }
}
void PaintSweep(const Brush & brush, const Gradient & fill) {  // a sword that sweeps along the ground
    for (const f32 radius : {24.0f, 31.0f, 38.0f})
        StrokeArc(brush, {40, 11}, radius, 0.22 * PI, 0.62 * PI, Fade(WHITE, 0.35f + radius / 100),
                  radius / 11);
    brush.FillPolygon({{34, 22}, {27, 17}, {8, 43}, {7, 53}, {15, 48}}, fill);
    brush.StrokeLine({{31, 20}, {11, 48}}, Fade(BLACK, 0.4f), 1.4);
    brush.StrokeLine({{23, 13}, {39, 25}}, BRONZE, 5);
    brush.StrokeLine({{32, 18}, {39, 9}}, Hex(0x5A3A22), 5.5);
    brush.FillCircle({40, 8}, 3.6, GOLD_RIM);
}
void PaintFist(const Brush & brush, const Gradient & fill) {  // in a gauntlet
    brush.FillRect({16, 44, 32, 14}, BRONZE_RIM, 3);
    brush.FillRect({10, 24, 44, 23}, fill, 8);
    for (const f64 x : {10.0, 21.0, 32.0, 43.0}) brush.FillRect({x, 9, 11, 23}, fill, 5);
    for (const f64 x : {21.0, 32.0, 43.0}) brush.StrokeLine({{x, 14}, {x, 31}}, Fade(BLACK, 0.5f), 1.2);
    brush.FillRect({10, 32, 25, 12}, Gradient{WHITE, Mix(fill.top, fill.bottom, 0.6f)}, 6);
}
void PaintBow(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{27, 5}, {12, 32}, {27, 59}}, WHITE, 1.5);
    brush.StrokeLine({{27, 5}, {37, 12}, {44, 23}, {46, 32}, {44, 41}, {37, 52}, {27, 59}}, Hex(0xA8733C),
                     5.5);
    brush.StrokeLine({{12, 32}, {50, 32}}, Hex(0xE8D2A0), 3);
    brush.FillPolygon({{61, 32}, {48, 25}, {48, 39}}, fill);
}
void PaintFlask(const Brush & brush, const Gradient & fill) {
    brush.FillRect({26, 12, 12, 18}, GLASS, 2);
    brush.FillCircle({32, 40}, 18, GLASS);
    brush.FillCircle({32, 41}, 14, Gradient{Mix(fill.top, fill.bottom, 0.6f), fill.bottom * 0.7f});
    brush.FillRect({25, 6, 14, 8}, Hex(0x8A6238), 2);
}
void PaintGust(const Brush & brush, const Gradient & fill) {
    cairo_t * const cairo = brush.Cairo();
    cairo_new_path(cairo);
    cairo_move_to(cairo, 8, 27), cairo_arc_negative(cairo, 36, 18, 9, PI / 2, -PI);
    cairo_move_to(cairo, 14, 36), cairo_arc_negative(cairo, 49, 29, 7, PI / 2, -PI);
    cairo_move_to(cairo, 8, 45), cairo_arc(cairo, 33, 51, 6, -PI / 2, PI);
    cairo_set_source_rgba(cairo, fill.top.r, fill.top.g, fill.top.b, 1);
    cairo_set_line_width(cairo, 4.6);
    cairo_stroke(cairo);
}
void PaintCandle(const Brush & brush, const Gradient & fill) {
    brush.FillGlow({32, 19}, 26, Fade(fill.top, 0.8f));
    brush.FillRect({14, 50, 36, 8}, BRONZE_RIM, 3);
    brush.FillRect({24, 34, 16, 18}, Gradient{Hex(0xFFF4DC), Hex(0xB89C78)}, 2);
    brush.StrokeLine({{32, 35}, {32, 28}}, BLACK, 2);
    FillCurve(brush, {{33, 4}, {33, 4}, {39, 17}, {39, 26}, {32, 31}, {25, 26}, {26, 16}}, fill);
    brush.FillGlow({32, 25}, 9, Hex(0xFFF7C0));
}
void PaintFireball(const Brush & brush, const Gradient & fill) {
    FillCurve(brush,
              {{59, 6},
               {59, 6},
               {49, 20},
               {57, 25},
               {57, 25},
               {46, 33},
               {44, 45},
               {34, 56},
               {18, 57},
               {7, 46},
               {8, 30},
               {18, 21},
               {30, 18},
               {38, 6},
               {38, 6},
               {42, 15}},
              Gradient{fill.bottom, fill.top});
    brush.FillGlow({25, 40}, 20, Hex(0xFFF7C0));
}

void PaintSpear(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{8, 57}, {38, 26}}, Hex(0x8A6238), 4.5);
    brush.FillPolygon({{60, 3}, {57, 24}, {41, 34}, {30, 23}, {40, 7}}, fill);
    brush.StrokeLine({{57, 6}, {36, 28}}, Fade(BLACK, 0.5f), 1.6);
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
    brush.FillPolygon({{47, 24}, {58, 38}, {43, 59}, {37, 42}}, Gradient{fill.top * 0.9f, fill.bottom});
    brush.FillPolygon({{9, 33}, {22, 43}, {32, 57}, {14, 54}}, Gradient{fill.bottom, fill.top});
    brush.StrokeLine({{33, 8}, {28, 37}}, Fade(WHITE, 0.8f), 1.4);
    brush.StrokeLine({{48, 29}, {43, 54}}, Fade(WHITE, 0.8f), 1.4);
}
void PaintNeedle(const Brush & brush, const Gradient & fill) {
    brush.StrokeLine({{48, 17}, {57, 26}, {54, 38}, {43, 38}, {37, 44}, {41, 54}, {57, 56}}, fill.bottom,
                     3.4);
    brush.FillPolygon({{52, 8}, {56, 12}, {9, 57}}, METAL);
    brush.FillCircle({49, 15}, 4.4, METAL);
    brush.FillCircle({49, 15}, 1.6, BLACK);
}
void PaintMoons(const Brush & brush, const Gradient & fill) {
    constexpr u32 STEPS = 8;
    constexpr f64 TIP_ANGLE = 0.39 * PI;
    for (const auto & [x, y, radius] : {std::array{22.0, 39.0, 17.0}, {46.0, 19.0, 12.0}}) {
        std::vector<Point> outline;  // the outer edge, then back along the inner edge
        for (u32 i = 0; i <= 2 * STEPS; ++i) {
            const bool isOuter = i <= STEPS;
            const f64 angle = TIP_ANGLE + 2 * (PI - TIP_ANGLE) / STEPS * (isOuter ? i : 2 * STEPS - i),
                      right = isOuter ? std::cos(angle) : 0.35 * std::cos(angle) + 0.65 * std::cos(TIP_ANGLE);
            outline.push_back({x + radius * right, y + radius * std::sin(angle)});
        }
        FillCurve(brush, outline, fill);
    }
}
void PaintMirror(const Brush & brush, const Gradient & fill) {  // has a crack
    brush.FillPolygon({{27, 40}, {37, 40}, {35, 53}, {38, 61}, {26, 61}, {29, 53}}, BRONZE_RIM);
    FillCurve(brush, {{32, 2}, {49, 11}, {50, 28}, {32, 45}, {14, 28}, {15, 11}}, GOLD_RIM);
    FillCurve(brush, {{32, 7}, {44, 14}, {45, 27}, {32, 40}, {19, 27}, {20, 14}}, fill);
    brush.StrokeLine({{38, 9}, {31, 18}, {36, 25}, {28, 36}}, BLACK, 2);
    brush.StrokeLine({{36, 25}, {45, 28}}, BLACK, 1.6);
    brush.StrokeLine({{31, 18}, {20, 17}}, BLACK, 1.6);
}
void PaintHourglass(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{17, 12}, {47, 12}, {34, 32}, {47, 52}, {17, 52}, {30, 32}}, GLASS);
    brush.FillPolygon({{23, 20}, {41, 20}, {32, 33}}, fill);
    brush.FillPolygon({{32, 38}, {43, 52}, {21, 52}}, fill);
    brush.FillRect({12, 6, 40, 7}, BRONZE_RIM, 2);
    brush.FillRect({12, 51, 40, 7}, BRONZE_RIM, 2);
}
void PaintClock(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({32, 32}, 26, BRONZE_RIM);
    brush.FillCircle({32, 32}, 21, fill);
    for (u32 i = 0; i < 12; ++i) {
        const f64 angle = PI / 6 * i, cosine = std::cos(angle), sine = std::sin(angle);
        brush.StrokeLine({{32 + 16 * cosine, 32 + 16 * sine}, {32 + 19 * cosine, 32 + 19 * sine}}, BLACK, 2);
    }
    brush.StrokeLine({{32, 18}, {32, 32}, {22, 26}}, BLACK, 3.4);
}
void PaintRibbon(const Brush & brush, const Gradient & fill) {  // tied in a bow
    for (const f64 side : {-1.0, 1.0}) {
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
    brush.StrokeLine({{40, 42}, {54, 44}, {57, 52}, {47, 58}}, fill.top, 3);
    brush.FillRect({17, 15, 26, 34}, fill, 4);
    for (const f64 y : {21.0, 27.0, 33.0, 39.0})
        brush.StrokeLine({{17, y + 2}, {43, y}}, Fade(BLACK, 0.5f), 1.6);
    for (const f64 y : {7.0, 46.0}) brush.FillRect({11, y, 38, 9}, WOOD, 3);
}
void PaintHat(const Brush & brush, const Gradient & fill) {
    FillCurve(brush,
              {{15, 44}, {15, 44}, {18, 18}, {27, 13}, {34, 17}, {44, 13}, {48, 22}, {49, 44}, {49, 44}},
              fill);
    FillCurve(brush, {{3, 40}, {3, 40}, {17, 43}, {47, 43}, {61, 40}, {61, 40}, {50, 52}, {32, 54}, {14, 52}},
              fill);
    brush.FillPolygon({{15, 35}, {49, 35}, {49, 42}, {15, 42}}, Hex(0x7A1F1C));
    FillCurve(brush, {{44, 38}, {44, 38}, {47, 20}, {60, 6}, {60, 6}, {59, 24}}, WHITE);  // a feather
}
void PaintCrackedGlass(const Brush & brush, const Gradient & fill) {
    brush.FillRect({8, 8, 48, 48}, GOLD_RIM, 3);
    brush.FillRect({12, 12, 40, 40}, fill);
    for (u32 i = 0; i < 8; ++i) {
        const f64 angle = PI / 4 * i + 0.3, next = angle + PI / 4, bend = i % 2 ? 0.25 : -0.25;
        const auto point = [](f64 direction, f64 radius) {
            return Point{30 + radius * std::cos(direction), 30 + radius * std::sin(direction)};
        };
        brush.StrokeLine({{30, 30}, point(angle + bend, 9), point(angle, 19)}, BLACK, 1.8);
        brush.StrokeLine({point(angle + bend, 9), point(next - bend, 9)}, BLACK, 1.4);
    }
}
void PaintBones(const Brush & brush, const Gradient & fill) {  // crossed
    for (const f64 side : {-1.0, 1.0}) {
        for (const f64 end : {-1.0, 1.0})
            for (const f64 offset : {-3.5, 3.5})
                brush.FillCircle({32 + side * end * 18 + side * offset, 32 + end * 18 - offset}, 5.5, fill);
        brush.StrokeLine({{32 - side * 18, 14}, {32 + side * 18, 50}}, Mix(fill.top, fill.bottom, 0.4f), 6.5);
    }
}
void PaintCollar(const Brush & brush, const Gradient & fill) {  // a string of teeth
    StrokeArc(brush, {32, 12}, 27, 0, PI, Hex(0x8A6238), 3);
    for (u32 i = 0; i < 7; ++i) {
        const f64 angle = PI / 8 * (i + 1), cosine = std::cos(angle), sine = std::sin(angle),
                  length = i % 2 ? 13 : 17;
        const Point root = {32 + 26 * cosine, 12 + 26 * sine};
        brush.FillPolygon({{root.x - 4.4 * sine, root.y + 4.4 * cosine},
                           {root.x + 4.4 * sine, root.y - 4.4 * cosine},
                           {root.x + length * cosine, root.y + length * sine}},
                          fill);
    }
}
void PaintCoins(const Brush & brush, const Gradient & fill) {
    for (const Point & centre : {Point{41, 21}, {21, 29}, {38, 44}}) {
        brush.FillCircle(centre, 14, GOLD_RIM);
        brush.FillCircle(centre, 10, fill);
        brush.StrokeLine({{centre.x, centre.y - 5}, {centre.x, centre.y + 5}}, Fade(BLACK, 0.6f), 2.4);
    }
}
void PaintSkull(const Brush & brush, const Gradient & fill) {
    brush.FillRect({21, 38, 22, 18}, fill, 4);
    brush.FillCircle({32, 27}, 20, fill);
    for (const f64 x : {24.0, 40.0}) brush.FillCircle({x, 30}, 5.4, BLACK);
    brush.FillPolygon({{32, 35}, {35, 41}, {29, 41}}, BLACK);
    for (const f64 x : {27.0, 32.0, 37.0}) brush.StrokeLine({{x, 46}, {x, 56}}, BLACK, 1.6);
}
void PaintEcho(const Brush & brush, const Gradient & fill) {  // two voices
    for (const auto & [x, y, radius] : {std::array{14.0, 21.0, 8.0}, {14.0, 46.0, 6.0}}) {
        brush.FillCircle({x, y}, radius, radius > 7 ? fill : GOLD_RIM);
        for (u32 i = 1; i <= 3; ++i)
            StrokeArc(brush, {x, y}, radius + 9.5 * i, -0.16 * PI, 0.16 * PI, radius > 7 ? fill.top : GOLD,
                      4.4);
    }
}
void PaintHeron(const Brush & brush, const Gradient & fill) {
    for (const f64 x : {32.0, 38.0}) brush.StrokeLine({{x, 40}, {x - 2, 59}}, Hex(0xC09A62), 2.4);
    brush.StrokeLine({{28, 31}, {21, 24}, {25, 17}, {22, 11}}, fill.top, 5);
    brush.FillPolygon({{24, 8}, {22, 14}, {5, 14}}, Hex(0xF0B23C));
    FillCurve(brush, {{24, 29}, {34, 23}, {47, 29}, {59, 43}, {59, 43}, {44, 44}, {31, 42}}, fill);
    brush.StrokeLine({{34, 32}, {50, 40}}, Fade(BLACK, 0.5f), 1.8);
}
void PaintFish(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{46, 32}, {60, 19}, {56, 32}, {60, 46}}, Gradient{fill.bottom, fill.bottom * 0.7f});
    brush.FillPolygon({{33, 25}, {45, 14}, {45, 29}}, Gradient{fill.bottom, fill.bottom * 0.7f});
    FillCurve(brush, {{3, 35}, {3, 35}, {17, 24}, {34, 22}, {52, 31}, {34, 42}, {17, 42}}, fill);
    brush.StrokeLine({{4, 36}, {16, 37}}, BLACK, 1.8);
    brush.FillCircle({17, 30}, 2.6, BLACK);
    for (const f64 x : {26.0, 33.0, 40.0}) brush.StrokeLine({{x, 27}, {x + 2, 36}}, Fade(BLACK, 0.4f), 1.8);
}
void PaintCradle(const Brush & brush, const Gradient & fill) {
    StrokeArc(brush, {32, 16}, 40, 0.24 * PI, 0.76 * PI, Hex(0x8A6238), 5);
    brush.FillCircle({40, 27}, 7.5, Gradient{Hex(0xFFE2C4), Hex(0xD8A27C)});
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
    brush.FillRect({22, 45, 20, 12}, fill, 4);
}
void PaintBell(const Brush & brush, const Gradient & fill) {
    brush.StrokeCircle({32, 10}, 5, BRONZE_RIM, 3);
    brush.FillCircle({32, 52}, 6, BRONZE_RIM);
    FillCurve(brush, {{32, 13}, {42, 18}, {46, 34}, {55, 48}, {55, 48}, {9, 48}, {9, 48}, {18, 34}, {22, 18}},
              fill);
    brush.StrokeLine({{16, 42}, {48, 42}}, Fade(BLACK, 0.45f), 2);
}
void PaintGhosts(const Brush & brush, const Gradient & fill) {
    for (const auto & [x, y, size] : {std::array{15.0, 26.0, 0.7}, {49.0, 24.0, 0.7}, {32.0, 33.0, 1.0}}) {
        const auto point = [&](f64 right, f64 down) { return Point{x + size * right, y + size * down}; };
        FillCurve(brush,
                  {point(0, -24), point(13, -13), point(14, 22), point(14, 22), point(7, 16), point(0, 23),
                   point(-7, 16), point(-14, 22), point(-14, 22), point(-13, -13)},
                  fill);
        for (const f64 side : {-5.0, 5.0}) brush.FillCircle(point(side, -9), 2.8 * size, BLACK);
        brush.FillCircle(point(0, 1), 3.6 * size, BLACK);
    }
}
void PaintWetKnife(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{43, 16}, {50, 23}, {26, 44}, {15, 50}, {22, 38}}, METAL);
    brush.StrokeLine({{38, 13}, {53, 28}}, BRONZE, 5);
    brush.StrokeLine({{48, 18}, {57, 9}}, Hex(0x5A3A22), 6);
    FillCurve(brush, {{27, 31}, {27, 31}, {36, 36}, {24, 46}, {15, 50}, {15, 50}, {20, 40}}, fill);
    FillCurve(brush, {{14, 50}, {14, 50}, {18, 57}, {14, 61}, {10, 57}}, fill);
}
void PaintFootprints(const Brush & brush, const Gradient & fill) {
    for (const auto & [x, y] : {Point{45, 30}, {19, 22}}) {
        const Gradient sole = x < 32 ? fill : Gradient{fill.bottom, fill.bottom * 0.6f};
        FillCurve(brush, {{x, y - 17}, {x + 9, y - 9}, {x + 6, y + 9}, {x - 5, y + 9}, {x - 9, y - 9}}, sole);
        brush.FillRect({x - 6, y + 13, 12, 11}, sole, 5);
    }
}
void PaintRug(const Brush & brush, const Gradient & fill) {  // with a fold, as if pulled away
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
    brush.FillPolygon({{10, 8}, {25, 4}, {37, 23}, {44, 31}, {37, 38}, {29, 32}, {8, 25}}, GLASS);
    brush.FillPolygon({{14, 15}, {30, 19}, {39, 30}, {35, 34}, {28, 28}, {13, 22}}, fill);
}
void PaintCuts(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{6, 10}, {37, 27}, {58, 55}, {28, 37}}, fill);
    brush.FillPolygon({{58, 9}, {38, 38}, {7, 56}, {26, 27}}, Gradient{fill.bottom, fill.top});
}
void PaintHoneycomb(const Brush & brush, const Gradient & fill) {
    for (const auto & [x, y] : {Point{32, 12}, {17, 21}, {47, 21}, {32, 30}, {17, 39}, {47, 39}})
        brush.FillPolygon(
            {{x - 4.5, y - 8}, {x + 4.5, y - 8}, {x + 9, y}, {x + 4.5, y + 8}, {x - 4.5, y + 8}, {x - 9, y}},
            fill);
    FillCurve(brush, {{32, 37}, {32, 37}, {38, 52}, {32, 60}, {26, 52}}, Hex(0x8A4A10));
}

// --- colours of background and symbol

struct IconColors {
    Color background;
    Gradient fill;
};
constexpr IconColors STEEL = {Hex(0x45556B), METAL};
constexpr IconColors BLOOD = {Hex(0x7A1F1C), {Hex(0xFFC9B0), Hex(0xC04A3A)}};
constexpr IconColors SUNNY = {Hex(0x9A6A14), {Hex(0xFFF4B8), Hex(0xF0B23C)}};
constexpr IconColors LIGHT = {Hex(0x3F6C8E), {Hex(0xFFFBE0), Hex(0xF4D078)}};
constexpr IconColors FIRE = {Hex(0x8E2F0C), {Hex(0xFFC050), Hex(0xE0481A)}};
constexpr IconColors ICE = {Hex(0x1E5C86), {Hex(0xF2FCFF), Hex(0x7CC4E8)}};
constexpr IconColors SPARK = {Hex(0x43308A), {Hex(0xFFFFFF), Hex(0xB8A4FF)}};
constexpr IconColors EARTH = {Hex(0x5C4424), {Hex(0xE0C493), Hex(0x86663C)}};
constexpr IconColors WATER = {Hex(0x14695F), {Hex(0xD4FFF2), Hex(0x4CB8A2)}};
constexpr IconColors VIOLET = {Hex(0x5E1F5C), {Hex(0xFFD2F6), Hex(0xC85AB4)}};
constexpr IconColors MOSS = {Hex(0x35581E), {Hex(0xE8F8B8), Hex(0x86B048)}};
constexpr IconColors NIGHT = {Hex(0x23283A), {Hex(0xC8D0E4), Hex(0x6A7490)}};

constexpr struct {
    u32 skill;
    SymbolPainter paintSymbol;
    const IconColors & colors;
} ICONS[] = {
    {1, PaintBlade, STEEL},         {2, PaintHammer, STEEL},       {3, PaintFlask, WATER},
    {4, PaintLamp, LIGHT},          {5, PaintShield, LIGHT},       {6, PaintFlame, SUNNY},
    {7, PaintFireball, FIRE},       {8, PaintSpiral, VIOLET},      {9, PaintBeast, WATER},
    {10, PaintCloud, MOSS},         {11, PaintBow, MOSS},          {12, PaintGust, WATER},
    {13, PaintLog, BLOOD},          {14, PaintSweep, BLOOD},       {15, PaintHammer, SUNNY},
    {16, PaintFist, SUNNY},         {17, PaintFeet, EARTH},        {18, PaintShield, MOSS},
    {19, PaintHorn, STEEL},         {20, PaintEye, BLOOD},         {21, PaintHeart, BLOOD},
    {22, PaintSeal, MOSS},          {23, PaintBlade, SPARK},       {24, PaintShield, VIOLET},
    {25, PaintFlag, BLOOD},         {26, PaintDrop, BLOOD},        {27, PaintHand, LIGHT},
    {28, PaintSun, SUNNY},          {29, PaintCandle, FIRE},       {30, PaintMoth, LIGHT},
    {31, PaintFlame, LIGHT},        {32, PaintLamp, WATER},        {33, PaintBook, FIRE},
    {34, PaintBeam, SUNNY},         {35, PaintEye, SUNNY},         {36, PaintSeal, SUNNY},
    {37, PaintNotes, LIGHT},        {38, PaintMask, LIGHT},        {39, PaintLamp, VIOLET},
    {40, PaintCradle, VIOLET},      {41, PaintShards, NIGHT},      {42, PaintCloud, FIRE},
    {43, PaintSun, FIRE},           {44, PaintBolt, SPARK},        {45, PaintHand, SPARK},
    {46, PaintCrystal, ICE},        {47, PaintPitfall, ICE},       {48, PaintStones, EARTH},
    {49, PaintFish, ICE},           {50, PaintStones, FIRE},       {51, PaintDrop, ICE},
    {52, PaintArrow, SPARK},        {53, PaintCloud, SPARK},       {54, PaintSpiral, ICE},
    {55, PaintDaggers, STEEL},      {56, PaintSpiral, BLOOD},      {57, PaintMask, BLOOD},
    {58, PaintStones, NIGHT},       {59, PaintHeart, SUNNY},       {60, PaintBeam, LIGHT},
    {61, PaintCup, BLOOD},          {62, PaintLoaf, EARTH},        {63, PaintHorn, MOSS},
    {64, PaintHand, FIRE},          {65, PaintBlade, WATER},       {66, PaintFeet, NIGHT},
    {67, PaintNotes, WATER},        {68, PaintDrop, VIOLET},       {69, PaintFlag, STEEL},
    {70, PaintSpear, EARTH},        {71, PaintScythe, MOSS},       {72, PaintDrop, SUNNY},
    {73, PaintArrow, ICE},          {74, PaintLamp, ICE},          {75, PaintEye, NIGHT},
    {76, PaintLeaf, MOSS},          {77, PaintBurs, EARTH},        {78, PaintPitfall, MOSS},
    {79, PaintGeese, SUNNY},        {80, PaintShards, ICE},        {81, PaintHand, VIOLET},
    {82, PaintNeedle, VIOLET},      {83, PaintMoons, NIGHT},       {84, PaintMirror, SPARK},
    {85, PaintMask, VIOLET},        {86, PaintHourglass, SUNNY},   {87, PaintClock, LIGHT},
    {88, PaintRibbon, WATER},       {89, PaintSpool, BLOOD},       {90, PaintHat, EARTH},
    {91, PaintCrackedGlass, SPARK}, {92, PaintDrop, FIRE},         {93, PaintCloud, NIGHT},
    {94, PaintBones, EARTH},        {95, PaintFlame, SUNNY},       {96, PaintCollar, NIGHT},
    {97, PaintCoins, BLOOD},        {98, PaintCandle, LIGHT},      {99, PaintBook, NIGHT},
    {100, PaintFireball, BLOOD},    {101, PaintSkull, BLOOD},      {102, PaintEcho, WATER},
    {103, PaintHand, ICE},          {104, PaintHeron, ICE},        {105, PaintFish, WATER},
    {106, PaintCradle, LIGHT},      {107, PaintSeal, WATER},       {108, PaintLyre, SUNNY},
    {109, PaintBell, NIGHT},        {110, PaintGhosts, NIGHT},     {111, PaintHeart, LIGHT},
    {112, PaintWetKnife, MOSS},     {113, PaintHand, EARTH},       {114, PaintFootprints, EARTH},
    {115, PaintHeart, NIGHT},       {116, PaintRug, BLOOD},        {117, PaintSpilledVial, MOSS},
    {118, PaintCuts, BLOOD},        {119, PaintHoneycomb, SUNNY},  {120, PaintMast, STEEL},
    {121, PaintPennon, BLOOD},      {122, PaintSpears, STEEL},     {123, PaintPeg, SUNNY},
    {124, PaintRoad, SUNNY},        {125, PaintKettle, FIRE},      {126, PaintHorn, BLOOD},
    {127, PaintSun, LIGHT},         {128, PaintStandard, WATER},   {129, PaintWheel, SUNNY},
    {130, PaintSwathe, STEEL},      {131, PaintBlades, WATER},     {132, PaintWhetstone, STEEL},
    {133, PaintGust, EARTH},        {134, PaintReeds, MOSS},       {135, PaintPool, WATER},
    {136, PaintSeal, ICE},          {137, PaintSheaf, SUNNY},      {138, PaintCup, ICE},
    {140, PaintIvy, EARTH},         {141, PaintStarlings, NIGHT},  {142, PaintBrambles, MOSS},
    {143, PaintSpruce, WATER},      {144, PaintHoofprints, SUNNY}, {145, PaintBeast, EARTH},
    {411, PaintBook, STEEL},        {1912, PaintFlag, SUNNY},      {2854, PaintMask, NIGHT},
    {3068, PaintBook, SUNNY},
};

void PaintBackground(const Brush & brush, const IconColors & colors, u32 seed) {
    brush.FillRect(brush.Bounds(), Gradient{colors.background, colors.background * 0.35f});
    for (u32 i = 0; i < 18; ++i)  // patches, different on each icon
        brush.FillGlow({HashFraction(i, 1, seed) * 64.0, HashFraction(i, 2, seed) * 64.0},
                       8 + 14 * HashFraction(i, 3, seed), Fade(i % 2 ? BLACK : colors.fill.bottom, 0.22f));
    brush.FillGlow({28, 26}, 36, Fade(colors.fill.bottom, 0.5f));
    brush.InnerShadow(brush.Bounds(), 12, 0.5);
}

}  // namespace

void WriteSkillIcons() {
    constexpr u32 ON_DEMAND_SKILL = 62;  // downloaded on request, to test how an icon loads
    for (const auto & icon : ICONS) {
        ContentSetDownloadTime(icon.skill == ON_DEMAND_SKILL ? DOWNLOAD_ON_DEMAND : DOWNLOAD_IN_BACKGROUND);
        SpriteWrite(SkinStretched(ConstSkillGet(icon.skill).iconFile, {SKILL_ICON_SIDE, SKILL_ICON_SIDE}),
                    [&](const Brush & brush, u32) {
                        PaintBackground(brush, icon.colors, icon.skill);
                        SkillsPaintRelief(
                            brush, [&](const Brush & relief) { icon.paintSymbol(relief, icon.colors.fill); });
                    });
    }
    ContentSetDownloadTime(DOWNLOAD_AT_START);  // needed from the start: without them icons would be black
    SpriteWrite(SKILL_ART_EMPTY, [](const Brush & brush, u32) {
        brush.FillRect(brush.Bounds(), Gradient{Hex(0x0A0D11), Hex(0x1A2029)});
        brush.StrokeCircle({32, 32}, 13, Fade(BRONZE, 0.35f), 2);
        brush.FillPolygon({{32, 24}, {40, 32}, {32, 40}, {24, 32}}, Fade(BRONZE, 0.25f));
    });
}
