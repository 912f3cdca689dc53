// Icons of the party search and the battle guide.
#include "qv/ui/game/partysearch/psart.h"
#include "sandbox/builder/brush.h"

namespace {

void PaintArrow(const Brush & brush, f64 fromX, f64 toX, const Color & color) {
    const f64 headOffset = toX > fromX ? -6 : 6;
    brush.StrokeLine({{fromX, 7.5}, {toX + headOffset, 7.5}}, OUTLINE, 4.5);
    brush.FillPolygon({{toX + 1.5 * headOffset, 1}, {toX, 7.5}, {toX + 1.5 * headOffset, 14}},
                      {OUTLINE, OUTLINE});
    brush.StrokeLine({{fromX, 7.5}, {toX + headOffset, 7.5}}, color, 2.5);
    brush.FillPolygon(
        {{toX + 1.2 * headOffset, 3}, {toX - 0.3 * headOffset, 7.5}, {toX + 1.2 * headOffset, 12}},
        {color, color});
}
void PaintRequest(const Brush & brush, u32 cell) {
    // a request from another party, from this one, or from both
    constexpr Color INCOMING_COLOR = Hex(0x8FD07A), OUTGOING_COLOR = Hex(0x8FC3E6),
                    MUTUAL_COLOR = Hex(0xF0D080);
    constexpr u32 INCOMING_CELL = 0, OUTGOING_CELL = 1;
    if (cell == INCOMING_CELL) return PaintArrow(brush, 30, 4, INCOMING_COLOR);
    if (cell == OUTGOING_CELL) return PaintArrow(brush, 2, 27, OUTGOING_COLOR);
    PaintArrow(brush, 16, 1, MUTUAL_COLOR);
    PaintArrow(brush, 15, 30, MUTUAL_COLOR);
}

void PaintSword(const Brush & brush, Point tip, Point hilt) {
    const f64 unitX = (hilt.x - tip.x) / 8, unitY = (hilt.y - tip.y) / 8;
    brush.StrokeLine({tip, hilt}, OUTLINE, 8);
    brush.StrokeLine({tip, hilt}, Hex(0xCBD3DC), 5);
    brush.StrokeLine(
        {{hilt.x - unitY - unitX, hilt.y + unitX - unitY}, {hilt.x + unitY - unitX, hilt.y - unitX - unitY}},
        GOLD, 5);
}
void PaintBattle(const Brush & brush, u32 cell) {
    constexpr Gradient BACKGROUNDS[] = {{Hex(0x6B3A33), Hex(0x2E1714)},
                                        {Hex(0x3D5266), Hex(0x18222C)},
                                        {Hex(0x6D5A2C), Hex(0x2E2511)},
                                        {Hex(0x3F5B3A), Hex(0x192618)}};
    brush.FillRect(brush.Bounds(), OUTLINE, 7);
    brush.FillRect(brush.Bounds().Inset(1), BACKGROUNDS[cell], 6);
    brush.StrokeRect(brush.Bounds().Inset(1), BRONZE_RIM, 6, 2);
    if (cell == PS_BATTLE || cell == PS_BATTLE_RANDOM) {
        PaintSword(brush, {12, 12}, {46, 50});
        PaintSword(brush, {51, 12}, {17, 50});
        if (cell == PS_BATTLE_RANDOM) brush.FillCircle({31.5, 29}, 8, {Hex(0xF0D890), Hex(0xA07A30)});
        return;
    }
    // a trophy with two handles
    brush.FillPolygon({{18, 12}, {45, 12}, {42, 32}, {34, 38}, {29, 38}, {21, 32}},
                      {Hex(0xF0D890), Hex(0xA07A30)});
    brush.StrokeCircle({17, 21}, 6, GOLD_RIM, 3);
    brush.StrokeCircle({46, 21}, 6, GOLD_RIM, 3);
    brush.FillRect({29, 38, 5, 8}, Hex(0xB98E3C));
    brush.FillRect({20, 46, 23, 6}, Hex(0xD8B45C), 2);
    if (cell == PS_BATTLE_JOIN) brush.StrokeLine({{26, 24}, {30, 30}, {38, 18}}, OUTLINE, 4);
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(PS_ART_REQUESTS, PaintRequest);
    SpriteWrite(PS_ART_BATTLES, PaintBattle);
}
