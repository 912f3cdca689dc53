// What the parties' windows are painted with: small buttons, the mark of whoever is to be attacked, frames of teams.
#include "qv/ui/game/party/ptart.h"
#include "sandbox/builder/brush.h"

namespace {

constexpr Ramp FACE = {Hex(0x3B444F), Hex(0x222830)}, FACE_LIT = {Hex(0x6A5730), Hex(0x3A2E17)},
               FACE_OFF = {Hex(0x2A2D31), Hex(0x1B1D20)};

void Square(const Brush & b, const Ramp & face, const Ramp & rim) {
    b.Fill(b.All(), OUTLINE, 4);
    b.Fill(b.All().Inset(1), face, 3);
    b.Rim(b.All().Inset(1), rim, 3);
}

void Person(const Brush & b, const Paint & ink) {
    b.Disc({8.5, 8}, 3, ink);
    b.Shape({{3.5, 17}, {5, 12.5}, {12, 12.5}, {13.5, 17}}, ink);
}

// Free, chosen, fixed; plain first, then a skull's frown.
void Mode(const Brush & b, u32 cell) {
    const u32 state = cell % 3;
    const Paint ink = state == 2 ? Hex(0x7A7F86) : state == 1 ? GOLD : Hex(0xD8CFB8);
    Square(b, state == 1 ? FACE_LIT : state == 2 ? FACE_OFF : FACE, state == 1 ? GOLD_RIM : BRONZE_RIM);
    if (cell < 3) {
        b.Stroke({{6, 15}, {15, 6}}, ink, 2.4);
        b.Stroke({{5, 11}, {10, 16}}, ink, 2);
        return;
    }
    b.Disc({10.5, 9.5}, 5.5, ink);
    b.Fill({7.5, 13, 6, 4}, ink, 1);
    for (const f64 x : {8.3, 12.7}) b.Disc({x, 9.5}, 1.6, OUTLINE);
}

void Invite(const Brush & b, u32 cell) {
    const Paint ink = cell == 2 ? Hex(0x7A7F86) : cell == 1 ? GOLD : Hex(0xE9DCC0);
    Square(b, cell == 1 ? FACE_LIT : cell == 2 ? FACE_OFF : FACE, cell == 2 ? DULL_RIM : BRONZE_RIM);
    Person(b, ink);
    b.Stroke({{16, 5}, {16, 11}}, ink, 2);
    b.Stroke({{13, 8}, {19, 8}}, ink, 2);
}

void Ready(const Brush & b, u32 isReady) {
    b.Disc({10.5, 10.5}, 8.5, OUTLINE);
    b.Disc({10.5, 10.5}, 7.5,
           isReady ? Ramp{Hex(0x6FBF58), Hex(0x2C6A25)} : Ramp{Hex(0x5A626C), Hex(0x33393F)});
    if (isReady)
        b.Stroke({{6.5, 10.5}, {9.5, 14}, {15, 7}}, Hex(0xFFFFFF), 2.2);
    else
        b.Stroke({{10.5, 6}, {10.5, 10.8}, {14, 12.5}}, Hex(0xD5D9DE), 1.8);
}

void Commander(const Brush & b, u32 isOpen) {
    Square(b, isOpen ? FACE_LIT : FACE, isOpen ? GOLD_RIM : DULL_RIM);
}

// An arrow at the party's window, and a blade where the last call came from.
void Called(const Brush & b, u32 cell) {
    const bool isRight = cell % 2, isLast = cell / 2;
    const Ramp red = isLast ? Ramp{Hex(0xF05A48), Hex(0x9A1E14)} : Ramp{Hex(0x9A6A62), Hex(0x5A3530)};
    const auto X = [=](f64 x) { return isRight ? x : 31 - x; };
    b.Shape({{X(0), 7.5}, {X(9), 0}, {X(9), 4}, {X(30), 4}, {X(30), 11}, {X(9), 11}, {X(9), 15}},
            {OUTLINE, OUTLINE});
    b.Shape({{X(2), 7.5}, {X(8), 2.5}, {X(8), 5}, {X(29), 5}, {X(29), 10}, {X(8), 10}, {X(8), 12.5}}, red);
}

// A team's emblem shows within.
void Team(const Brush & b, u32 cell) {
    if (cell == PT_TEAM_MORE || cell == PT_TEAM_MORE_PRESSED) {
        Square(b, cell == PT_TEAM_MORE ? FACE : FACE_LIT, BRONZE_RIM);
        b.Stroke({{15.5, 8}, {15.5, 23}}, Hex(0xE9DCC0), 3);
        b.Stroke({{8, 15.5}, {23, 15.5}}, Hex(0xE9DCC0), 3);
        return;
    }
    const Ramp & rim = cell == PT_TEAM_SELECTED ? GOLD_RIM : cell == PT_TEAM_HOVERED ? BRONZE_RIM : DULL_RIM;
    b.Rim(b.All(), {OUTLINE, OUTLINE}, 4, 1);
    b.Rim(b.All().Inset(1), rim, 4, cell == PT_TEAM_SELECTED ? 3 : 2);
}

}  // namespace

void ContentMake() {
    ArtWrite(PT_ART_MODE, Mode);
    ArtWrite(PT_ART_INVITE, Invite);
    ArtWrite(PT_ART_READY, Ready);
    ArtWrite(PT_ART_COMMANDER, Commander);
    ArtWrite(PT_ART_CALLED_TARGET, Called);
    ArtWrite(PT_ART_TEAMS, Team);
}
