// The windows of heroes: buttons for combat modes and targets, and frames around figures.
#include "qv/ui/game/hero/heroart.h"
#include "sandbox/builder/brush.h"

namespace {

constexpr Gradient FACE = {Hex(0x3B444F), Hex(0x222830)}, FACE_SELECTED = {Hex(0x7A6232), Hex(0x44351A)},
                   FACE_DISABLED = {Hex(0x2A2D31), Hex(0x1B1D20)};
constexpr Color PALE = Hex(0xD8CFB8), RED = Hex(0xF07A62), BLUE = Hex(0x8FC3E6), GREY = Hex(0x72777E);

void PaintButtonBackground(const Brush & brush, bool isSelected, bool isDisabled = false) {
    brush.FillRect(brush.Bounds(), OUTLINE, 5);
    brush.FillRect(brush.Bounds().Inset(1),
                   isDisabled   ? FACE_DISABLED
                   : isSelected ? FACE_SELECTED
                                : FACE,
                   4);
    brush.StrokeRect(brush.Bounds().Inset(1), isSelected ? GOLD_RIM : BRONZE_RIM, 4);
}

void PaintBlade(const Brush & brush, const Color & color) {
    brush.StrokeLine({{8, 23}, {23, 8}}, color, 3);
    brush.StrokeLine({{8, 17}, {14, 23}}, color, 2.5);
}
void PaintShield(const Brush & brush, const Color & color) {
    brush.FillPolygon({{8, 8}, {23, 8}, {23, 16}, {15.5, 25}, {8, 16}}, {color, color});
}
void PaintArrow(const Brush & brush, const Color & color) {  // points away from the fight
    brush.StrokeLine({{23, 10}, {9, 10}, {9, 21}, {20, 21}}, color, 3);
    brush.FillPolygon({{18, 15}, {25, 21}, {18, 27}}, {color, color});
}

void PaintCombatMode(const Brush & brush, u32 cell) {
    enum CombatMode : u32 {
        FIGHT,
        GUARD,
        AVOID
    };
    const bool isSelected = cell % 2;
    PaintButtonBackground(brush, isSelected);
    switch (cell / 2) {
    case FIGHT: return PaintBlade(brush, isSelected ? RED : PALE);
    case GUARD: return PaintShield(brush, isSelected ? GOLD : PALE);
    default: return PaintArrow(brush, isSelected ? BLUE : PALE);
    }
}

void PaintPaw(const Brush & brush, const Color & color) {
    for (const f64 x : {9.0, 13.5, 18.0, 22.5})
        brush.FillCircle({x, x == 9.0 || x == 22.5 ? 13.0 : 9.5}, 2.2, {color, color});
    brush.FillCircle({15.8, 19}, 5, {color, color});
}
void PaintPetCombatMode(const Brush & brush, u32 cell) {  // the hero's icon with a paw in its corner
    PaintCombatMode(brush, cell);
    cairo_save(brush.Cairo());
    cairo_translate(brush.Cairo(), 16, 1);
    cairo_scale(brush.Cairo(), 0.45, 0.45);
    PaintPaw(brush, PALE);
    cairo_restore(brush.Cairo());
}

void PaintFlagButton(const Brush & brush, u32 cell) {
    PaintButtonBackground(brush, cell == HERO_FLAG_LOCKED, cell == HERO_FLAG_DISABLED);
    const Color color = cell == HERO_FLAG_DISABLED ? GREY : cell == HERO_FLAG_LOCKED ? RED : PALE;
    if (cell == HERO_FLAG_BUNDLE) {  // a bundle that is dropped
        brush.FillRect({9, 8, 13, 9}, PALE, 2);
        brush.StrokeLine({{15.5, 18}, {15.5, 24}}, PALE, 3);
        brush.FillPolygon({{10, 21}, {21, 21}, {15.5, 27}}, {PALE, PALE});
        return;
    }
    brush.StrokeCircle({15.5, 15.5}, 8, {color, color}, 2);
    brush.StrokeLine({{15.5, 4}, {15.5, 12}}, color, 2);
    brush.StrokeLine({{15.5, 19}, {15.5, 27}}, color, 2);
    brush.StrokeLine({{4, 15.5}, {12, 15.5}}, color, 2);
    brush.StrokeLine({{19, 15.5}, {27, 15.5}}, color, 2);
}

void PaintSelection(const Brush & brush, u32) {
    brush.StrokeRect(brush.Bounds(), {OUTLINE, OUTLINE}, 3, 1);
    brush.StrokeRect(brush.Bounds().Inset(1), GOLD_RIM, 3, 2);
}
void PaintHoverFrame(const Brush & brush, u32) {
    brush.StrokeRect(brush.Bounds().Inset(1), {Hex(0xF4EBD0, 0.7f), Hex(0xF4EBD0, 0.4f)}, 3, 2);
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(HERO_ART_MODES, PaintCombatMode);
    SpriteWrite(HERO_ART_PET_MODES, PaintPetCombatMode);
    SpriteWrite(HERO_ART_FLAG, PaintFlagButton);
    SpriteWrite(HERO_ART_SELECTED, PaintSelection);
    SpriteWrite(HERO_ART_HIGHLIGHT, PaintHoverFrame);
}
