// Symbols of skill icons: elements, weather, plants, animals and people.
#include "sandbox/content/skills/symbols.h"
#include <array>
#include <cmath>
#include <utility>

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
void PaintCoals(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{4, 57}, {13, 38}, {24, 22}, {33, 13}, {43, 24}, {52, 39}, {60, 57}}, fill);
    for (const auto & [x, y] : {Point{13, 50}, {32, 51}, {51, 50}, {23, 36}, {42, 37}, {33, 23}})
        brush.FillPolygon(
            {{x - 8, y + 3}, {x - 5, y - 6}, {x + 3, y - 7}, {x + 8, y}, {x + 5, y + 6}, {x - 4, y + 7}},
            Gradient{Hex(0x6A5C58), Hex(0x241C1C)});
}
void PaintDrop(const Brush & brush, const Gradient & fill) {
    FillCurve(brush, {{32, 6}, {32, 6}, {43, 26}, {48, 40}, {43, 52}, {32, 56}, {21, 52}, {16, 40}, {21, 26}},
              fill);
}
void PaintWave(const Brush & brush, const Gradient & fill) {
    FillCurve(brush,
              {{3, 57},
               {3, 57},
               {10, 42},
               {18, 22},
               {34, 9},
               {51, 12},
               {60, 27},
               {60, 27},
               {50, 22},
               {40, 25},
               {36, 34},
               {42, 43},
               {61, 47},
               {61, 47},
               {61, 57},
               {61, 57}},
              fill);
    StrokeArc(brush, {40, 36}, 18, 0.75 * PI, 1.45 * PI, Fade(WHITE, 0.8f), 2.4);
}
void PaintDelta(const Brush & brush, const Gradient & fill) {  // of a river
    brush.FillRect({4, 4, 56, 40}, Gradient{Hex(0x9AB860), Hex(0x4E7A30)}, 5);
    brush.FillRect({4, 44, 56, 16}, fill, 3);
    for (const f64 mouth : {13.0, 32.0, 51.0})
        brush.StrokeLine({{32, 3}, {30, 14}, {32, 22}, {mouth, 36}, {mouth, 48}}, fill.top, 6);
}
void PaintPool(const Brush & brush, const Gradient & fill) {
    cairo_save(brush.Cairo());
    cairo_scale(brush.Cairo(), 1, 0.55);
    for (const f64 radius : {27.0, 18.0, 9.0}) StrokeArc(brush, {32, 69}, radius, 0, 2 * PI, fill.top, 4.5);
    cairo_restore(brush.Cairo());
    FillCurve(brush, {{32, 4}, {32, 4}, {37, 13}, {37, 19}, {32, 23}, {27, 19}, {27, 13}}, fill);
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
void PaintBeam(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{8, 14}, {14, 8}, {57, 42}, {42, 57}},
                      Gradient{Fade(fill.top, 1), Fade(fill.bottom, 0.35f)});
    brush.StrokeLine({{12, 12}, {49, 49}}, WHITE, 3);
    brush.FillCircle({12, 12}, 6, fill);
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
static void FillCloud(const Brush & brush, const Gradient & fill) {
    brush.FillCircle({18, 33}, 10, fill);
    brush.FillCircle({30, 24}, 13, fill);
    brush.FillCircle({44, 31}, 11, fill);
    brush.FillRect({12, 31, 42, 12}, fill, 6);
}
void PaintCloud(const Brush & brush, const Gradient & fill) {
    FillCloud(brush, fill);
    for (u32 i = 0; i < 4; ++i) brush.StrokeLine({{18 + 9.0 * i, 47}, {14 + 9.0 * i, 56}}, fill.top, 2.6);
}
void PaintHail(const Brush & brush, const Gradient & fill) {
    FillCloud(brush, fill);
    for (const Point & stone : {Point{15, 49}, {27, 57}, {37, 48}, {50, 55}})
        brush.FillCircle(stone, 4.6, Gradient{WHITE, Hex(0x9CC8E0)});
}
void PaintFog(const Brush & brush, const Gradient & fill) {
    for (const auto & [left, right, y] :
         {std::array{18.0, 54.0, 12.0}, {6.0, 50.0, 25.0}, {13.0, 58.0, 38.0}, {7.0, 41.0, 51.0}})
        for (f64 x = left; x <= right; ++x) brush.FillCircle({x, y + 3 * std::sin(x / 5)}, 3.6, fill);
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
void PaintWhirlwind(const Brush & brush, const Gradient & fill) {
    constexpr f64 FLATNESS = 0.3;
    cairo_save(brush.Cairo());
    cairo_scale(brush.Cairo(), 1, FLATNESS);
    for (const auto & [x, y, radius] : {std::array{32.0, 12.0, 25.0},
                                        {35.0, 25.0, 19.0},
                                        {31.0, 37.0, 13.0},
                                        {34.0, 47.0, 8.0},
                                        {32.0, 56.0, 4.0}})
        StrokeArc(brush, {x, y / FLATNESS}, radius, 0, 2 * PI, fill.top, 6);
    cairo_restore(brush.Cairo());
    for (const Point & grain : {Point{7, 28}, {57, 35}, {12, 45}, {49, 52}, {59, 22}, {18, 57}})
        brush.FillCircle(grain, 3.4, GOLD);
}
void PaintStones(const Brush & brush, const Gradient & fill) {
    brush.FillPolygon({{9, 50}, {14, 32}, {27, 28}, {36, 40}, {34, 53}, {13, 54}}, fill);
    brush.FillPolygon({{31, 53}, {34, 35}, {47, 30}, {56, 42}, {53, 54}},
                      Gradient{fill.top * 0.85f, fill.bottom});
    brush.FillPolygon({{21, 29}, {27, 12}, {42, 11}, {46, 27}, {36, 36}}, fill);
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
void PaintSheaf(const Brush & brush, const Gradient & fill) {
    for (const f64 lean : {-20.0, 20.0, -10.0, 10.0, 0.0}) {
        brush.StrokeLine({{32 - lean * 0.6, 59}, {32, 40}, {32 + lean * 0.8, 22}}, fill.bottom, 4);
        for (const f64 y : {21.0, 14.0, 7.0})
            brush.FillCircle({32 + lean * (1.25 - y / 50), y + std::fabs(lean) / 4}, 4.2, fill);
    }
    brush.StrokeLine({{24, 41}, {40, 41}}, Hex(0x9A3A28), 6);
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
void PaintStarlings(const Brush & brush, const Gradient & fill) {
    constexpr Point BIRDS[] = {{14, 16}, {31, 12}, {48, 19}, {22, 30},
                               {41, 34}, {13, 45}, {30, 49}, {50, 50}};
    for (const auto & [x, y] : BIRDS)
        brush.FillPolygon(
            {{x - 8, y - 5}, {x, y - 1}, {x + 8, y - 5}, {x + 2, y + 3}, {x, y + 7}, {x - 2, y + 3}}, fill);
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
void PaintOtter(const Brush & brush, const Gradient &) {
    constexpr Gradient FUR = {Hex(0xC89864), Hex(0x744A28)}, MUZZLE = {Hex(0xFFF4E0), Hex(0xD8BC98)};
    for (const f64 side : {-1.0, 1.0}) brush.FillCircle({32 + side * 20, 18}, 5.5, FUR);
    FillCurve(
        brush,
        {{32, 9}, {48, 14}, {56, 30}, {53, 45}, {42, 54}, {32, 56}, {22, 54}, {11, 45}, {8, 30}, {16, 14}},
        FUR);
    for (const f64 side : {-1.0, 1.0}) {
        brush.FillCircle({32 + side * 13, 27}, 3.6, BLACK);
        brush.FillCircle({32 + side * 7.5, 43}, 9.5, MUZZLE);
        for (const f64 y : {38.0, 45.0})
            brush.StrokeLine({{32 + side * 15, 42}, {32 + side * 30, y}}, WHITE, 1.6);
    }
    brush.FillRect({25, 31, 14, 8}, BLACK, 4);
}
void PaintTurtle(const Brush & brush, const Gradient & fill) {  // from above
    constexpr Gradient SKIN = {Hex(0xC8C078), Hex(0x7A7438)};
    brush.FillCircle({32, 9}, 7, SKIN);
    for (const f64 side : {-1.0, 1.0}) {
        brush.FillCircle({32 + side * 20, 20}, 6.5, SKIN);
        brush.FillCircle({32 + side * 18, 52}, 6, SKIN);
    }
    FillCurve(brush, {{32, 13}, {49, 22}, {52, 39}, {43, 55}, {32, 59}, {21, 55}, {12, 39}, {15, 22}}, fill);
    brush.StrokeLine({{32, 25}, {41, 31}, {41, 42}, {32, 48}, {23, 42}, {23, 31}}, BLACK, 2, CLOSED_LINE);
    for (const auto & [from, to] : {std::pair<Point, Point>{{32, 25}, {32, 14}},
                                    {{41, 31}, {49, 26}},
                                    {{41, 42}, {48, 48}},
                                    {{32, 48}, {32, 58}},
                                    {{23, 42}, {16, 48}},
                                    {{23, 31}, {15, 26}}})
        brush.StrokeLine({from, to}, BLACK, 2);
}
void PaintHoneycomb(const Brush & brush, const Gradient & fill) {
    for (const auto & [x, y] : {Point{32, 12}, {17, 21}, {47, 21}, {32, 30}, {17, 39}, {47, 39}})
        brush.FillPolygon(
            {{x - 4.5, y - 8}, {x + 4.5, y - 8}, {x + 9, y}, {x + 4.5, y + 8}, {x - 4.5, y + 8}, {x - 9, y}},
            fill);
    FillCurve(brush, {{32, 37}, {32, 37}, {38, 52}, {32, 60}, {26, 52}}, Hex(0x8A4A10));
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
void PaintFootprints(const Brush & brush, const Gradient & fill) {
    for (const auto & [x, y] : {Point{45, 30}, {19, 22}}) {
        const Gradient sole = x < 32 ? fill : Gradient{fill.bottom, fill.bottom * 0.6f};
        FillCurve(brush, {{x, y - 17}, {x + 9, y - 9}, {x + 6, y + 9}, {x - 5, y + 9}, {x - 9, y - 9}}, sole);
        brush.FillRect({x - 6, y + 13, 12, 11}, sole, 5);
    }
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
void PaintEye(const Brush & brush, const Gradient & fill) {
    FillCurve(
        brush,
        {{7, 33}, {7, 33}, {18, 20}, {32, 16}, {46, 20}, {57, 33}, {57, 33}, {46, 44}, {32, 48}, {18, 44}},
        Gradient{Hex(0xF4F0E4), Hex(0xB8B0A0)});
    brush.FillCircle({32, 32}, 12, fill);
    brush.FillCircle({32, 32}, 5.5, BLACK);
}
void PaintBones(const Brush & brush, const Gradient & fill) {  // crossed
    for (const f64 side : {-1.0, 1.0}) {
        for (const f64 end : {-1.0, 1.0})
            for (const f64 offset : {-3.5, 3.5})
                brush.FillCircle({32 + side * end * 18 + side * offset, 32 + end * 18 - offset}, 5.5, fill);
        brush.StrokeLine({{32 - side * 18, 14}, {32 + side * 18, 50}}, Mix(fill.top, fill.bottom, 0.4f), 6.5);
    }
}
void PaintSkull(const Brush & brush, const Gradient & fill) {
    brush.FillRect({21, 38, 22, 18}, fill, 4);
    brush.FillCircle({32, 27}, 20, fill);
    for (const f64 x : {24.0, 40.0}) brush.FillCircle({x, 30}, 5.4, BLACK);
    brush.FillPolygon({{32, 35}, {35, 41}, {29, 41}}, BLACK);
    for (const f64 x : {27.0, 32.0, 37.0}) brush.StrokeLine({{x, 46}, {x, 56}}, BLACK, 1.6);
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
