// Contests: medals, icons next to scores, and the link between two opposing parties.
#include "qv/ui/game/autotourn/atnart.h"
#include "qv/ui/game/feat/featart.h"
#include "qv/ui/game/score/scoreart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

constexpr Gradient GOLDEN = {Hex(0xFFE9A8), Hex(0xB07A22)}, SILVER = {Hex(0xF4F6F8), Hex(0x8A939C)},
                   COPPER = {Hex(0xE8B084), Hex(0x8A4A24)}, IRON = {Hex(0xA8B0A4), Hex(0x4A5248)};
constexpr Gradient METALS[] = {GOLDEN, SILVER, COPPER, IRON};

// A laurel wreath, open at the top.
void PaintWreath(const Brush & brush, const Point & centre, f64 radius, const Gradient & gradient) {
    constexpr u32 LEAVES = 7;
    for (const f64 side : {-1.0, 1.0})
        for (u32 i = 0; i < LEAVES; ++i) {
            const f64 angle = 0.25 + 2.2 * i / (LEAVES - 1);  // from the bottom
            const Point foot = {centre.x + side * radius * std::sin(angle),
                                centre.y + radius * std::cos(angle)};
            const f64 leafAngle = angle + 0.9, size = radius * 0.42;
            const Point tip = {foot.x + side * size * std::sin(leafAngle),
                               foot.y + size * std::cos(leafAngle)};
            const f64 halfWidth = size * 0.28;
            const Point leafMiddle = {(foot.x + tip.x) / 2, (foot.y + tip.y) / 2};
            brush.FillPolygon({foot,
                               {leafMiddle.x + halfWidth * std::cos(leafAngle),
                                leafMiddle.y - side * halfWidth * std::sin(leafAngle)},
                               tip,
                               {leafMiddle.x - halfWidth * std::cos(leafAngle),
                                leafMiddle.y + side * halfWidth * std::sin(leafAngle)}},
                              gradient);
        }
}

void PaintStar(const Brush & brush, const Point & position, f64 radius, const Gradient & gradient) {
    const auto pointAt = [&](f64 step, f64 radius) {  // ten steps per turn
        return Point{position.x + radius * std::sin(step * 0.6283),
                     position.y - radius * std::cos(step * 0.6283)};
    };
    const f64 innerRadius = radius * 0.45;
    brush.FillPolygon({pointAt(0, radius), pointAt(1, innerRadius), pointAt(2, radius),
                       pointAt(3, innerRadius), pointAt(4, radius), pointAt(5, innerRadius),
                       pointAt(6, radius), pointAt(7, innerRadius), pointAt(8, radius),
                       pointAt(9, innerRadius)},
                      gradient);
}

void PaintMedal(const Brush & brush, u32 rank) {
    const Gradient & metal = METALS[rank];
    brush.FillPolygon({{16, 2}, {29, 2}, {39, 42}, {28, 46}}, Gradient{Hex(0x7C2A22), Hex(0x5A1A14)});
    brush.FillPolygon({{48, 2}, {35, 2}, {25, 42}, {36, 46}}, Gradient{Hex(0xA53C30), Hex(0x6E221A)});
    brush.Shadow({10, 40, 44, 44}, 4, 0.6, 22);
    brush.FillCircle({32, 62}, 23, metal);
    brush.StrokeCircle({32, 62}, 23, Gradient{metal.bottom}, 1.5);
    brush.StrokeCircle({32, 62}, 18.5, Gradient{metal.bottom}, 1.2);
    PaintWreath(brush, {32, 62}, 12, Gradient{metal.bottom});
    PaintStar(brush, {32, 61}, 7, Gradient{metal.bottom});
}

// --- icons next to scores. Red parts are replaced by the team's colour.

constexpr Gradient TEAM_FILL = {Hex(0xF05048), Hex(0x8C1410)};
constexpr Color TEAM_RIM = Hex(0x4A0806);

void PaintLantern(const Brush & brush) {
    brush.StrokeCircle({26, 11}, 5, Gradient{TEAM_RIM}, 2.4);
    brush.FillPolygon({{14, 20}, {26, 12}, {38, 20}}, TEAM_FILL);
    brush.FillRect({15, 20, 22, 22}, TEAM_FILL, 3);
    brush.FillRect({19, 23, 14, 16}, Hex(0xFFF0D0), 2);
    brush.FillCircle({26, 32}, 5, TEAM_FILL);
    brush.FillRect({12, 42, 28, 5}, TEAM_FILL, 2);
    brush.StrokeRect({15, 20, 22, 22}, TEAM_RIM, 3, 1.4);
}
void PaintFlag(const Brush & brush) {
    brush.StrokeLine({{14, 5}, {14, 47}}, TEAM_RIM, 3.4);
    brush.FillPolygon({{15, 7}, {43, 13}, {34, 20}, {43, 29}, {15, 29}}, TEAM_FILL);
    brush.StrokeLine({{15, 7}, {43, 13}, {34, 20}, {43, 29}, {15, 29}}, TEAM_RIM, 1.4, CLOSED_LINE);
}
void PaintShield(const Brush & brush) {
    brush.FillPolygon({{9, 9}, {43, 9}, {41, 31}, {26, 46}, {11, 31}}, TEAM_FILL);
    brush.StrokeLine({{9, 9}, {43, 9}, {41, 31}, {26, 46}, {11, 31}}, TEAM_RIM, 2, CLOSED_LINE);
}
void PaintBoat(const Brush & brush) {
    brush.FillPolygon({{7, 33}, {45, 33}, {38, 45}, {14, 45}}, TEAM_FILL);
    brush.StrokeLine({{26, 33}, {26, 5}}, TEAM_RIM, 2.6);
    brush.FillPolygon({{28, 7}, {43, 29}, {28, 29}}, TEAM_FILL);
    brush.FillPolygon({{23, 12}, {11, 29}, {23, 29}}, TEAM_FILL);
}
void PaintSwords(const Brush & brush) {
    for (const f64 side : {-1.0, 1.0}) {
        brush.StrokeLine({{26 - 17 * side, 8}, {26 + 13 * side, 41}}, TEAM_RIM, 6);
        brush.StrokeLine({{26 - 17 * side, 8}, {26 + 13 * side, 41}}, TEAM_FILL.top, 3.4);
        brush.StrokeLine({{26 + 3 * side, 40}, {26 + 15 * side, 30}}, TEAM_RIM, 4);
    }
}

void PaintScoreIcon(const Brush & brush, u32 icon) {
    constexpr u32 ICON_KINDS = 6;
    const Box ringBox = {4, 4, 44, 44};
    brush.Shadow({12, 12, 28, 28}, 8, 0.5, 14);
    switch (icon % ICON_KINDS) {
    case 0: PaintLantern(brush); break;
    case 1: PaintFlag(brush); break;
    case 2: PaintShield(brush); break;
    case 3: PaintBoat(brush); break;
    case 4: PaintSwords(brush); break;
    default:
        brush.FillCircle({26, 26}, 19, TEAM_FILL);
        brush.StrokeCircle({26, 26}, 19, Gradient{TEAM_RIM}, 2);
        PaintStar(brush, {26, 26}, 13, Gradient{Hex(0xFFE6DC)});
    }
    if (icon >= ICON_KINDS)
        brush.StrokeRect(ringBox, TEAM_FILL, 22, 2.4);  // the second set of icons has a ring
}

void PaintSortIcon(const Brush & brush, u32 cell) {
    const Gradient fill =
        cell % 2 ? Gradient{Hex(0xFFFFFF), Hex(0xD8C890)} : Gradient{Hex(0xFFF1CC), Hex(0xC9A55E)};
    if (cell < 2) {  // steps of decreasing height
        brush.FillRect({4, 4, 4, 16}, fill, 1);
        brush.FillRect({10, 9, 4, 11}, fill, 1);
        brush.FillRect({16, 14, 4, 6}, fill, 1);
        return;
    }
    // two players whose lines meet, as in a tournament
    brush.FillRect({4, 4, 9, 5}, fill, 1);
    brush.FillRect({4, 15, 9, 5}, fill, 1);
    brush.StrokeLine({{13, 6.5}, {19, 6.5}, {19, 17.5}, {13, 17.5}}, fill.top, 2);
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(SCORE_ART_ICONS, PaintScoreIcon);
    SpriteWrite(FEAT_ART_ICONS, [](const Brush & brush, u32 rank) {
        PaintWreath(brush, {16, 16}, 9.5, METALS[rank]);
        PaintStar(brush, {16, 15}, 7, METALS[rank]);
    });
    SpriteWrite(FEAT_ART_MEDALS, PaintMedal);
    SpriteWrite(ATN_ART_SORTS, PaintSortIcon);
    SpriteWrite(ATN_ART_PAIR, [](const Brush & brush, u32) {  // a bracket with crossed swords at its centre
        constexpr Color LINE = Hex(0xC9A55E);
        brush.StrokeLine({{16, 12}, {8, 12}, {8, 52}, {16, 52}}, LINE, 2);
        brush.FillCircle({8, 32}, 5, Gradient{Hex(0xFFE9A8), Hex(0x8A5A1C)});
        brush.StrokeLine({{5, 29}, {11, 35}}, Hex(0x3A2412), 1.6);
        brush.StrokeLine({{11, 29}, {5, 35}}, Hex(0x3A2412), 1.6);
    });
}
