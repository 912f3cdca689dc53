// Contests: the marks of who was best, the signs beside scores, and what joins two parties that fight each other.
#include "qv/ui/game/autotourn/atnart.h"
#include "qv/ui/game/feat/featart.h"
#include "qv/ui/game/score/scoreart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

constexpr Gradient GOLDEN = {Hex(0xFFE9A8), Hex(0xB07A22)}, SILVER = {Hex(0xF4F6F8), Hex(0x8A939C)},
               COPPER = {Hex(0xE8B084), Hex(0x8A4A24)}, IRON = {Hex(0xA8B0A4), Hex(0x4A5248)};
constexpr Gradient METALS[] = {GOLDEN, SILVER, COPPER, IRON};

// A wreath of leaves, open above.
void Wreath(const Brush & b, const Point & middle, f64 radius, const Gradient & ramp) {
    constexpr u32 LEAVES = 7;
    for (const f64 side : {-1.0, 1.0})
        for (u32 i = 0; i < LEAVES; ++i) {
            const f64 angle = 0.25 + 2.2 * i / (LEAVES - 1);  // from below
            const Point foot = {middle.x + side * radius * std::sin(angle),
                               middle.y + radius * std::cos(angle)};
            const f64 way = angle + 0.9, size = radius * 0.42;
            const Point tip = {foot.x + side * size * std::sin(way), foot.y + size * std::cos(way)};
            const f64 across = size * 0.28;
            const Point belly = {(foot.x + tip.x) / 2, (foot.y + tip.y) / 2};
            b.FillPolygon({foot,
                     {belly.x + across * std::cos(way), belly.y - side * across * std::sin(way)},
                     tip,
                     {belly.x - across * std::cos(way), belly.y + side * across * std::sin(way)}},
                    ramp);
        }
}

void Star(const Brush & b, const Point & at, f64 radius, const Gradient & ramp) {
    const auto point = [&](f64 turn, f64 reach) {
        return Point{at.x + reach * std::sin(turn * 0.6283), at.y - reach * std::cos(turn * 0.6283)};
    };
    const f64 in = radius * 0.45;
    b.FillPolygon({point(0, radius), point(1, in), point(2, radius), point(3, in), point(4, radius), point(5, in),
             point(6, radius), point(7, in), point(8, radius), point(9, in)},
            ramp);
}

void Medal(const Brush & b, u32 place) {
    const Gradient & metal = METALS[place];
    b.FillPolygon({{16, 2}, {29, 2}, {39, 42}, {28, 46}}, Gradient{Hex(0x7C2A22), Hex(0x5A1A14)});
    b.FillPolygon({{48, 2}, {35, 2}, {25, 42}, {36, 46}}, Gradient{Hex(0xA53C30), Hex(0x6E221A)});
    b.Shadow({10, 40, 44, 44}, 4, 0.6, 22);
    b.FillCircle({32, 62}, 23, metal);
    b.StrokeCircle({32, 62}, 23, Gradient{metal.bottom}, 1.5);
    b.StrokeCircle({32, 62}, 18.5, Gradient{metal.bottom}, 1.2);
    Wreath(b, {32, 62}, 12, Gradient{metal.bottom});
    Star(b, {32, 61}, 7, Gradient{metal.bottom});
}

// --- signs beside scores. Red: the colour of a team takes its place

constexpr Gradient TEAM = {Hex(0xF05048), Hex(0x8C1410)};
constexpr Color TEAM_RIM = Hex(0x4A0806);

void Lantern(const Brush & b) {
    b.StrokeCircle({26, 11}, 5, Gradient{TEAM_RIM}, 2.4);
    b.FillPolygon({{14, 20}, {26, 12}, {38, 20}}, TEAM);
    b.FillRect({15, 20, 22, 22}, TEAM, 3);
    b.FillRect({19, 23, 14, 16}, Hex(0xFFF0D0), 2);
    b.FillCircle({26, 32}, 5, TEAM);
    b.FillRect({12, 42, 28, 5}, TEAM, 2);
    b.StrokeRect({15, 20, 22, 22}, TEAM_RIM, 3, 1.4);
}
void Flag(const Brush & b) {
    b.StrokeLine({{14, 5}, {14, 47}}, TEAM_RIM, 3.4);
    b.FillPolygon({{15, 7}, {43, 13}, {34, 20}, {43, 29}, {15, 29}}, TEAM);
    b.StrokeLine({{15, 7}, {43, 13}, {34, 20}, {43, 29}, {15, 29}}, TEAM_RIM, 1.4, true);
}
void Shield(const Brush & b) {
    b.FillPolygon({{9, 9}, {43, 9}, {41, 31}, {26, 46}, {11, 31}}, TEAM);
    b.StrokeLine({{9, 9}, {43, 9}, {41, 31}, {26, 46}, {11, 31}}, TEAM_RIM, 2, true);
}
void Boat(const Brush & b) {
    b.FillPolygon({{7, 33}, {45, 33}, {38, 45}, {14, 45}}, TEAM);
    b.StrokeLine({{26, 33}, {26, 5}}, TEAM_RIM, 2.6);
    b.FillPolygon({{28, 7}, {43, 29}, {28, 29}}, TEAM);
    b.FillPolygon({{23, 12}, {11, 29}, {23, 29}}, TEAM);
}
void Swords(const Brush & b) {
    for (const f64 side : {-1.0, 1.0}) {
        b.StrokeLine({{26 - 17 * side, 8}, {26 + 13 * side, 41}}, TEAM_RIM, 6);
        b.StrokeLine({{26 - 17 * side, 8}, {26 + 13 * side, 41}}, TEAM.top, 3.4);
        b.StrokeLine({{26 + 3 * side, 40}, {26 + 15 * side, 30}}, TEAM_RIM, 4);
    }
}

void ScoreIcon(const Brush & b, u32 icon) {
    constexpr u32 KINDS = 6;
    const Box all = {4, 4, 44, 44};
    b.Shadow({12, 12, 28, 28}, 8, 0.5, 14);
    switch (icon % KINDS) {
    case 0: Lantern(b); break;
    case 1: Flag(b); break;
    case 2: Shield(b); break;
    case 3: Boat(b); break;
    case 4: Swords(b); break;
    default:
        b.FillCircle({26, 26}, 19, TEAM);
        b.StrokeCircle({26, 26}, 19, Gradient{TEAM_RIM}, 2);
        Star(b, {26, 26}, 13, Gradient{Hex(0xFFE6DC)});
    }
    if (icon >= KINDS) b.StrokeRect(all, TEAM, 22, 2.4);  // the same once more, in a ring
}

void Sort(const Brush & b, u32 cell) {
    const Gradient ink = cell % 2 ? Gradient{Hex(0xFFFFFF), Hex(0xD8C890)} : Gradient{Hex(0xFFF1CC), Hex(0xC9A55E)};
    if (cell < 2) {  // steps, the first the highest
        b.FillRect({4, 4, 4, 16}, ink, 1);
        b.FillRect({10, 9, 4, 11}, ink, 1);
        b.FillRect({16, 14, 4, 6}, ink, 1);
        return;
    }
    b.FillRect({4, 4, 9, 5}, ink, 1);
    b.FillRect({4, 15, 9, 5}, ink, 1);
    b.StrokeLine({{13, 6.5}, {19, 6.5}, {19, 17.5}, {13, 17.5}}, ink.top, 2);
}

}  // namespace

void ContentMake() {
    SpriteWrite(SCORE_ART_ICONS, ScoreIcon);
    SpriteWrite(FEAT_ART_ICONS, [](const Brush & b, u32 place) {
        Wreath(b, {16, 16}, 9.5, METALS[place]);
        Star(b, {16, 15}, 7, METALS[place]);
    });
    SpriteWrite(FEAT_ART_MEDALS, Medal);
    SpriteWrite(ATN_ART_SORTS, Sort);
    SpriteWrite(ATN_ART_PAIR, [](const Brush & b, u32) {  // a bracket at the left, and swords where it joins
        constexpr Color LINE = Hex(0xC9A55E);
        b.StrokeLine({{16, 12}, {8, 12}, {8, 52}, {16, 52}}, LINE, 2);
        b.FillCircle({8, 32}, 5, Gradient{Hex(0xFFE9A8), Hex(0x8A5A1C)});
        b.StrokeLine({{5, 29}, {11, 35}}, Hex(0x3A2412), 1.6);
        b.StrokeLine({{11, 29}, {5, 35}}, Hex(0x3A2412), 1.6);
    });
}
