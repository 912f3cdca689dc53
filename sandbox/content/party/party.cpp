// What the parties' windows are painted with: small buttons, the mark of whoever is to be attacked, frames of teams.
#include "qv/ui/game/party/ptart.h"
#include "sandbox/builder/brush.h"

namespace {

constexpr Gradient FACE = {Hex(0x3B444F), Hex(0x222830)}, FACE_LIT = {Hex(0x6A5730), Hex(0x3A2E17)},
               FACE_OFF = {Hex(0x2A2D31), Hex(0x1B1D20)};

void Square(const Brush & b, const Gradient & face, const Gradient & rim) {
    b.FillRect(b.Bounds(), OUTLINE, 4);
    b.FillRect(b.Bounds().Inset(1), face, 3);
    b.StrokeRect(b.Bounds().Inset(1), rim, 3);
}

void Person(const Brush & b, const Color & ink) {
    b.FillCircle({8.5, 8}, 3, ink);
    b.FillPolygon({{3.5, 17}, {5, 12.5}, {12, 12.5}, {13.5, 17}}, ink);
}

// Free, chosen, fixed; plain first, then a skull's frown.
void Mode(const Brush & b, u32 cell) {
    const u32 state = cell % 3;
    const Color ink = state == 2 ? Hex(0x7A7F86) : state == 1 ? GOLD : Hex(0xD8CFB8);
    Square(b, state == 1 ? FACE_LIT : state == 2 ? FACE_OFF : FACE, state == 1 ? GOLD_RIM : BRONZE_RIM);
    if (cell < 3) {
        b.StrokeLine({{6, 15}, {15, 6}}, ink, 2.4);
        b.StrokeLine({{5, 11}, {10, 16}}, ink, 2);
        return;
    }
    b.FillCircle({10.5, 9.5}, 5.5, ink);
    b.FillRect({7.5, 13, 6, 4}, ink, 1);
    for (const f64 x : {8.3, 12.7}) b.FillCircle({x, 9.5}, 1.6, OUTLINE);
}

void Invite(const Brush & b, u32 cell) {
    const Color ink = cell == 2 ? Hex(0x7A7F86) : cell == 1 ? GOLD : Hex(0xE9DCC0);
    Square(b, cell == 1 ? FACE_LIT : cell == 2 ? FACE_OFF : FACE, cell == 2 ? DISABLED_RIM : BRONZE_RIM);
    Person(b, ink);
    b.StrokeLine({{16, 5}, {16, 11}}, ink, 2);
    b.StrokeLine({{13, 8}, {19, 8}}, ink, 2);
}

void Ready(const Brush & b, u32 isReady) {
    b.FillCircle({10.5, 10.5}, 8.5, OUTLINE);
    b.FillCircle({10.5, 10.5}, 7.5,
           isReady ? Gradient{Hex(0x6FBF58), Hex(0x2C6A25)} : Gradient{Hex(0x5A626C), Hex(0x33393F)});
    if (isReady)
        b.StrokeLine({{6.5, 10.5}, {9.5, 14}, {15, 7}}, Hex(0xFFFFFF), 2.2);
    else
        b.StrokeLine({{10.5, 6}, {10.5, 10.8}, {14, 12.5}}, Hex(0xD5D9DE), 1.8);
}

void Commander(const Brush & b, u32 isOpen) {
    Square(b, isOpen ? FACE_LIT : FACE, isOpen ? GOLD_RIM : DISABLED_RIM);
}

// An arrow at the party's window, and a blade where the last call came from.
void Called(const Brush & b, u32 cell) {
    const bool isRight = cell % 2, isLast = cell / 2;
    const Gradient red = isLast ? Gradient{Hex(0xF05A48), Hex(0x9A1E14)} : Gradient{Hex(0x9A6A62), Hex(0x5A3530)};
    const auto X = [=](f64 x) { return isRight ? x : 31 - x; };
    b.FillPolygon({{X(0), 7.5}, {X(9), 0}, {X(9), 4}, {X(30), 4}, {X(30), 11}, {X(9), 11}, {X(9), 15}},
            {OUTLINE, OUTLINE});
    b.FillPolygon({{X(2), 7.5}, {X(8), 2.5}, {X(8), 5}, {X(29), 5}, {X(29), 10}, {X(8), 10}, {X(8), 12.5}}, red);
}

// A team's emblem shows within.
void Team(const Brush & b, u32 cell) {
    if (cell == PT_TEAM_MORE || cell == PT_TEAM_MORE_PRESSED) {
        Square(b, cell == PT_TEAM_MORE ? FACE : FACE_LIT, BRONZE_RIM);
        b.StrokeLine({{15.5, 8}, {15.5, 23}}, Hex(0xE9DCC0), 3);
        b.StrokeLine({{8, 15.5}, {23, 15.5}}, Hex(0xE9DCC0), 3);
        return;
    }
    const Gradient & rim = cell == PT_TEAM_CHOSEN ? GOLD_RIM : cell == PT_TEAM_HOVERED ? BRONZE_RIM : DISABLED_RIM;
    b.StrokeRect(b.Bounds(), {OUTLINE, OUTLINE}, 4, 1);
    b.StrokeRect(b.Bounds().Inset(1), rim, 4, cell == PT_TEAM_CHOSEN ? 3 : 2);
}

}  // namespace

void ContentMake() {
    SpriteWrite(PT_ART_MODE, Mode);
    SpriteWrite(PT_ART_INVITE, Invite);
    SpriteWrite(PT_ART_READY, Ready);
    SpriteWrite(PT_ART_COMMANDER, Commander);
    SpriteWrite(PT_ART_CALLED_TARGET, Called);
    SpriteWrite(PT_ART_TEAMS, Team);
}
