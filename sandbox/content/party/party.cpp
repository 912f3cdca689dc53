// The party windows: small buttons, the icon of the called target, and team frames.
#include "qv/ui/game/party/ptart.h"
#include "sandbox/builder/brush.h"

namespace {

constexpr Gradient FACE = {Hex(0x3B444F), Hex(0x222830)}, FACE_SELECTED = {Hex(0x6A5730), Hex(0x3A2E17)},
                   FACE_DISABLED = {Hex(0x2A2D31), Hex(0x1B1D20)};

void PaintButtonBackground(const Brush & brush, const Gradient & face, const Gradient & rim) {
    brush.FillRect(brush.Bounds(), OUTLINE, 4);
    brush.FillRect(brush.Bounds().Inset(1), face, 3);
    brush.StrokeRect(brush.Bounds().Inset(1), rim, 3);
}

void PaintPerson(const Brush & brush, const Color & color) {
    brush.FillCircle({8.5, 8}, 3, color);
    brush.FillPolygon({{3.5, 17}, {5, 12.5}, {12, 12.5}, {13.5, 17}}, color);
}

enum ButtonState : u32 {
    STATE_AVAILABLE,
    STATE_SELECTED,
    STATE_DISABLED,
    STATE_COUNT
};

// Columns: the button's states. Rows: normal mode, hard mode with a skull.
void PaintDifficulty(const Brush & brush, u32 cell) {
    const u32 state = cell % STATE_COUNT;
    const Color color = state == STATE_DISABLED   ? Hex(0x7A7F86)
                        : state == STATE_SELECTED ? GOLD
                                                  : Hex(0xD8CFB8);
    PaintButtonBackground(brush,
                          state == STATE_SELECTED   ? FACE_SELECTED
                          : state == STATE_DISABLED ? FACE_DISABLED
                                                    : FACE,
                          state == STATE_SELECTED ? GOLD_RIM : BRONZE_RIM);
    if (cell < STATE_COUNT) {  // normal mode: a sword; hard mode: a skull
        brush.StrokeLine({{6, 15}, {15, 6}}, color, 2.4);
        brush.StrokeLine({{5, 11}, {10, 16}}, color, 2);
        return;
    }
    brush.FillCircle({10.5, 9.5}, 5.5, color);
    brush.FillRect({7.5, 13, 6, 4}, color, 1);
    for (const f64 x : {8.3, 12.7}) brush.FillCircle({x, 9.5}, 1.6, OUTLINE);
}

void PaintInvite(const Brush & brush, u32 state) {
    const Color color = state == STATE_DISABLED   ? Hex(0x7A7F86)
                        : state == STATE_SELECTED ? GOLD
                                                  : Hex(0xE9DCC0);
    PaintButtonBackground(brush,
                          state == STATE_SELECTED   ? FACE_SELECTED
                          : state == STATE_DISABLED ? FACE_DISABLED
                                                    : FACE,
                          state == STATE_DISABLED ? DISABLED_RIM : BRONZE_RIM);
    PaintPerson(brush, color);
    brush.StrokeLine({{16, 5}, {16, 11}}, color, 2);
    brush.StrokeLine({{13, 8}, {19, 8}}, color, 2);
}

void PaintReady(const Brush & brush, u32 isReady) {
    brush.FillCircle({10.5, 10.5}, 8.5, OUTLINE);
    brush.FillCircle({10.5, 10.5}, 7.5,
                     isReady ? Gradient{Hex(0x6FBF58), Hex(0x2C6A25)}
                             : Gradient{Hex(0x5A626C), Hex(0x33393F)});
    if (isReady)  // a tick, otherwise a clock's hands
        brush.StrokeLine({{6.5, 10.5}, {9.5, 14}, {15, 7}}, Hex(0xFFFFFF), 2.2);
    else
        brush.StrokeLine({{10.5, 6}, {10.5, 10.8}, {14, 12.5}}, Hex(0xD5D9DE), 1.8);
}

void PaintCommander(const Brush & brush, u32 isOpen) {
    PaintButtonBackground(brush, isOpen ? FACE_SELECTED : FACE, isOpen ? GOLD_RIM : DISABLED_RIM);
}

// An arrow that points to the called target. The most recent one is brighter.
void PaintCalledTarget(const Brush & brush, u32 cell) {
    const bool isRight = cell % 2, isLast = cell / 2;
    const Gradient red =
        isLast ? Gradient{Hex(0xF05A48), Hex(0x9A1E14)} : Gradient{Hex(0x9A6A62), Hex(0x5A3530)};
    const auto mirrorX = [=](f64 x) { return isRight ? x : 31 - x; };
    brush.FillPolygon({{mirrorX(0), 7.5},
                       {mirrorX(9), 0},
                       {mirrorX(9), 4},
                       {mirrorX(30), 4},
                       {mirrorX(30), 11},
                       {mirrorX(9), 11},
                       {mirrorX(9), 15}},
                      {OUTLINE, OUTLINE});
    brush.FillPolygon({{mirrorX(2), 7.5},
                       {mirrorX(8), 2.5},
                       {mirrorX(8), 5},
                       {mirrorX(29), 5},
                       {mirrorX(29), 10},
                       {mirrorX(8), 10},
                       {mirrorX(8), 12.5}},
                      red);
}

// A frame around the team's emblem.
void PaintTeamFrame(const Brush & brush, u32 cell) {
    if (cell == PT_TEAM_MORE || cell == PT_TEAM_MORE_PRESSED) {
        PaintButtonBackground(brush, cell == PT_TEAM_MORE ? FACE : FACE_SELECTED, BRONZE_RIM);
        brush.StrokeLine({{15.5, 8}, {15.5, 23}}, Hex(0xE9DCC0), 3);
        brush.StrokeLine({{8, 15.5}, {23, 15.5}}, Hex(0xE9DCC0), 3);
        return;
    }
    const Gradient & rim = cell == PT_TEAM_SELECTED  ? GOLD_RIM
                           : cell == PT_TEAM_HOVERED ? BRONZE_RIM
                                                     : DISABLED_RIM;
    brush.StrokeRect(brush.Bounds(), {OUTLINE, OUTLINE}, 4, 1);
    brush.StrokeRect(brush.Bounds().Inset(1), rim, 4, cell == PT_TEAM_SELECTED ? 3 : 2);
}

}  // namespace

void ContentWriteAll() {
    SpriteWrite(PT_ART_MODE, PaintDifficulty);
    SpriteWrite(PT_ART_INVITE, PaintInvite);
    SpriteWrite(PT_ART_READY, PaintReady);
    SpriteWrite(PT_ART_COMMANDER, PaintCommander);
    SpriteWrite(PT_ART_CALLED_TARGET, PaintCalledTarget);
    SpriteWrite(PT_ART_TEAMS, PaintTeamFrame);
}
