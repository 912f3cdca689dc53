// What heroes' windows are painted with: how somebody fights, whom he has in mind, and the frame around a figure.
#include "qv/ui/game/hero/heroart.h"
#include "sandbox/builder/brush.h"

namespace {

constexpr Gradient FACE = {Hex(0x3B444F), Hex(0x222830)}, FACE_LIT = {Hex(0x7A6232), Hex(0x44351A)},
               FACE_OFF = {Hex(0x2A2D31), Hex(0x1B1D20)};
constexpr Color PALE = Hex(0xD8CFB8), RED = Hex(0xF07A62), BLUE = Hex(0x8FC3E6), GREY = Hex(0x72777E);

void Square(const Brush & b, bool isLit, bool isOff = false) {
    b.FillRect(b.Bounds(), OUTLINE, 5);
    b.FillRect(b.Bounds().Inset(1), isOff ? FACE_OFF : isLit ? FACE_LIT : FACE, 4);
    b.StrokeRect(b.Bounds().Inset(1), isLit ? GOLD_RIM : BRONZE_RIM, 4);
}

void Blade(const Brush & b, const Color & ink) {
    b.StrokeLine({{8, 23}, {23, 8}}, ink, 3);
    b.StrokeLine({{8, 17}, {14, 23}}, ink, 2.5);
}
void Shield(const Brush & b, const Color & ink) {
    b.FillPolygon({{8, 8}, {23, 8}, {23, 16}, {15.5, 25}, {8, 16}}, {ink, ink});
}
void Arrow(const Brush & b, const Color & ink) {  // away
    b.StrokeLine({{23, 10}, {9, 10}, {9, 21}, {20, 21}}, ink, 3);
    b.FillPolygon({{18, 15}, {25, 21}, {18, 27}}, {ink, ink});
}

void Mode(const Brush & b, u32 cell) {
    const bool isLit = cell % 2;
    Square(b, isLit);
    switch (cell / 2) {
    case 0: return Blade(b, isLit ? RED : PALE);
    case 1: return Shield(b, isLit ? GOLD : PALE);
    default: return Arrow(b, isLit ? BLUE : PALE);
    }
}

void Paw(const Brush & b, const Color & ink) {
    for (const f64 x : {9.0, 13.5, 18.0, 22.5})
        b.FillCircle({x, x == 9.0 || x == 22.5 ? 13.0 : 9.5}, 2.2, {ink, ink});
    b.FillCircle({15.8, 19}, 5, {ink, ink});
}
void PetMode(const Brush & b, u32 cell) {  // a hero's, with a paw in its corner
    Mode(b, cell);
    cairo_save(b.Cairo());
    cairo_translate(b.Cairo(), 16, 1);
    cairo_scale(b.Cairo(), 0.45, 0.45);
    Paw(b, PALE);
    cairo_restore(b.Cairo());
}

void Flag(const Brush & b, u32 cell) {
    Square(b, cell == HERO_FLAG_LOCKED, cell == HERO_FLAG_DISABLED);
    const Color ink = cell == HERO_FLAG_DISABLED ? GREY : cell == HERO_FLAG_LOCKED ? RED : PALE;
    if (cell == HERO_FLAG_BUNDLE) {
        b.FillRect({9, 8, 13, 9}, PALE, 2);
        b.StrokeLine({{15.5, 18}, {15.5, 24}}, PALE, 3);
        b.FillPolygon({{10, 21}, {21, 21}, {15.5, 27}}, {PALE, PALE});
        return;
    }
    b.StrokeCircle({15.5, 15.5}, 8, {ink, ink}, 2);
    b.StrokeLine({{15.5, 4}, {15.5, 12}}, ink, 2);
    b.StrokeLine({{15.5, 19}, {15.5, 27}}, ink, 2);
    b.StrokeLine({{4, 15.5}, {12, 15.5}}, ink, 2);
    b.StrokeLine({{19, 15.5}, {27, 15.5}}, ink, 2);
}

void Chosen(const Brush & b, u32) {
    b.StrokeRect(b.Bounds(), {OUTLINE, OUTLINE}, 3, 1);
    b.StrokeRect(b.Bounds().Inset(1), GOLD_RIM, 3, 2);
}
void Hot(const Brush & b, u32) { b.StrokeRect(b.Bounds().Inset(1), {Hex(0xF4EBD0, 0.7f), Hex(0xF4EBD0, 0.4f)}, 3, 2); }

}  // namespace

void ContentMake() {
    SpriteWrite(HERO_ART_MODES, Mode);
    SpriteWrite(HERO_ART_PET_MODES, PetMode);
    SpriteWrite(HERO_ART_FLAG, Flag);
    SpriteWrite(HERO_ART_CHOSEN, Chosen);
    SpriteWrite(HERO_ART_HOVERED, Hot);
}
