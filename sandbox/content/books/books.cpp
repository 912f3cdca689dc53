// Books: their paper, what one presses and turns in them, and their pictures, drawn in brown ink.
#include "qv/composite/cps.h"
#include "qv/ui/game/book/bookart.h"
#include "sandbox/builder/brush.h"
#include "sandbox/content/books/files.h"
#include <cmath>

namespace {

constexpr Color SEPIA = Hex(0x4B3420), FAINT = Hex(0x8C7048);
constexpr Gradient HIDE = {Hex(0x6A4526), Hex(0x3A2412)}, HIDE_RIM = {Hex(0xC79A56), Hex(0x6E5024)};

// Old paper: spots, fibres, and darker towards its edges. spine: where it is bound, 0 left, 1 right, -1 nowhere.
void Paper(const Brush & b, const Box & box, i32 spine, u32 seed) {
    constexpr f64 STEP = 2;
    constexpr Color LIGHT = Hex(0xE9D9B2), DARK = Hex(0xC2A672), EDGE = Hex(0x8F6F40);
    for (f64 y = 0; y < box.h; y += STEP)
        for (f64 x = 0; x < box.w; x += STEP) {
            const f32 u = static_cast<f32>(x / 512), v = static_cast<f32>(y / 512);
            const f32 clouds = FractalNoise(u, v, 4, 4, seed);
            const f64 rim = std::min({x, y, box.w - x, box.h - y});
            f32 shade = SmoothStep(14, 0, static_cast<f32>(rim) + 6 * clouds);
            Color paint = Mix(Mix(LIGHT, DARK, SmoothStep(0.35f, 0.85f, clouds)), EDGE, 0.6f * shade);
            if (spine >= 0) {
                const f32 depth = static_cast<f32>(spine ? box.w - x : x);
                paint = paint * (0.55f + 0.45f * SmoothStep(0, 34, depth));
            }
            b.FillRect({box.x + x, box.y + y, STEP, STEP}, paint);
        }
}

void Page(const Brush & b, i32 spine, u32 seed) {
    Paper(b, {0, 0, BOOK_PAGE.x, BOOK_PAGE.y}, spine, seed);
    const f64 outer = spine ? 0 : BOOK_PAGE.x - 3.0;  // the pages below it
    for (f64 x = 0; x < 3; ++x) b.FillRect({outer + x, 3, 0.6, BOOK_PAGE.y - 6.0}, Fade(SEPIA, 0.5f));
}

// A tab of leather that sticks out of the book, with a sign on it.
void Tab(const Brush & b, u32 state, bool isRight,
         const std::function<void(const Point &, const Gradient &)> & sign) {
    const Box tab = {isRight ? 0.0 : 8.0, 3, 55, 29};
    const Gradient face = state == BOOK_BUTTON_PRESSED ? Gradient{Hex(0x3A2412), Hex(0x5A3A1F)} : HIDE;
    b.Shadow(tab, 3, 0.5, 6);
    b.FillRect(tab, face, 6);
    b.StrokeRect(tab, state == BOOK_BUTTON_HOVERED ? GOLD_RIM : HIDE_RIM, 6, 1.5);
    sign({isRight ? 34.0 : 30.0, 17.5}, state == BOOK_BUTTON_HOVERED ? Gradient{Hex(0xFFF1CC)} : Gradient{GOLD});
}

void Icon(const Brush & b, u32 cell) {
    const u32 icon = cell / BOOK_BUTTON_STATES, state = cell % BOOK_BUTTON_STATES;
    const Gradient ink = state == BOOK_BUTTON_HOVERED ? Gradient{Hex(0xC9852B), Hex(0x8A5412)} : Gradient{SEPIA};
    const f64 down = state == BOOK_BUTTON_PRESSED ? 1 : 0;
    switch (icon) {
    case BOOK_ICON_FOUND: b.StrokeLine({{9, 16}, {14, 22}, {23, 9}}, Hex(0x2F6B3A), 3); break;
    case BOOK_ICON_INSERT_SCROLL:
    case BOOK_ICON_INSERT:
        b.FillRect({8, 10 + down, 12, 15}, Hex(0xF3E6C4), 1);
        b.StrokeRect({8, 10 + down, 12, 15}, ink, 1, 1.2);
        b.StrokeLine({{23, 5 + down}, {23, 15 + down}}, ink.top, 2.4);
        b.FillPolygon({{18.5, 13 + down}, {27.5, 13 + down}, {23, 19 + down}}, ink);
        break;
    default: b.FillCircle({16, 16}, 3, ink);
    }
}

void Arrow(const Brush & b, u32 cell) {
    const bool isBack = cell == SKIN_ARROW_BACK || cell == SKIN_ARROW_BACK_PRESSED;
    const f64 down = cell >= SKIN_ARROW_BACK_PRESSED ? 1 : 0;
    const f64 tip = isBack ? 4 : 11, foot = isBack ? 10 : 5;
    b.FillPolygon({{3, foot + down}, {12, foot + down}, {7.5, tip + down}}, Gradient{down > 0 ? SEPIA : FAINT});
}

void Fold(const Brush & b, bool isLeft) {  // dark at one side
    for (f64 x = 0; x < 128; ++x) {
        const f32 far = static_cast<f32>(isLeft ? x : 127 - x) / 128;
        const f32 light = SmoothStep(0.02f, 0.10f, far) * SmoothStep(0.30f, 0.10f, far);
        b.FillRect({x, 0, 1, 512}, light > 0.05f && isLeft ? Fade(WHITE, 0.22f * light)
                                                       : Fade(BLACK, 0.5f * (1 - far) * (1 - far)));
    }
}

// --- pictures: a landscape in a frame

void Engrave(const Brush & b, const Box & box, const Color & ink, f64 angle) {
    for (f64 y = box.y; y < box.Bottom(); y += 4) b.StrokeLine({{box.x, y}, {box.Right(), y + angle}}, ink, 0.8);
}

void Tower(const Brush & b, f64 x, f64 foot, f64 height) {
    b.FillPolygon({{x - 16, foot}, {x - 10, foot - height}, {x + 10, foot - height}, {x + 16, foot}},
            Gradient{Hex(0xB89A68), Hex(0x8A6C40)});
    for (f64 y = foot - 8; y > foot - height; y -= 12)
        b.StrokeLine({{x - 14, y}, {x + 14, y}}, Fade(SEPIA, 0.5f), 1);
    b.FillRect({x - 12, foot - height - 18, 24, 18}, Hex(0xF6DFA0));
    b.StrokeRect({x - 12, foot - height - 18, 24, 18}, SEPIA, 0, 2);
    b.FillPolygon({{x - 16, foot - height - 18}, {x, foot - height - 36}, {x + 16, foot - height - 18}},
            Gradient{SEPIA});
    b.FillGlow({x, foot - height - 9}, 60, Hex(0xFFE9A8, 0.75f));
}

void Boat(const Brush & b, f64 x, f64 y) {
    b.FillPolygon({{x - 40, y}, {x + 44, y}, {x + 30, y + 18}, {x - 28, y + 18}},
            Gradient{Hex(0x7A5A34), Hex(0x4B3420)});
    b.StrokeLine({{x, y}, {x, y - 84}}, SEPIA, 3);
    b.FillPolygon({{x + 3, y - 80}, {x + 46, y - 12}, {x + 3, y - 10}}, Gradient{Hex(0xEBDDB8), Hex(0xC7AE7C)});
    b.StrokeLine({{x + 3, y - 80}, {x + 46, y - 12}, {x + 3, y - 10}}, SEPIA, 1.2, true);
}

void Reeds(const Brush & b, f64 from, f64 to, f64 foot, u32 seed) {
    for (u32 i = 0; from + 6.0 * i < to; ++i) {
        const f64 x = from + 6.0 * i, height = 24 + 34 * HashFraction(i, 1, seed),
                  lean = 10 * HashFraction(i, 2, seed) - 5;
        b.StrokeLine({{x, foot}, {x + lean, foot - height}}, SEPIA, 1.6);
        if (i % 3 == 0) b.FillCircle({x + lean, foot - height}, 2.6, Gradient{SEPIA});
    }
}

void Scene(const Brush & b, u32 picture) {
    constexpr Box VIEW = {14, 16, 212, 298};
    constexpr f64 SHORE = 214;
    Paper(b, {0, 0, 240, 330}, -1, picture);
    b.FillRect(VIEW, Gradient{Hex(0xEFE3C2), Hex(0xD9C08C)});
    Engrave(b, {VIEW.x, VIEW.y, VIEW.w, 90}, Fade(FAINT, 0.35f), 0);
    b.FillCircle({168, 66}, 17, Gradient{Hex(0xFBF3DC)});
    b.StrokeCircle({168, 66}, 17, Gradient{FAINT}, 1.2);
    b.FillPolygon({{14, SHORE}, {14, 168}, {70, 140}, {122, 176}, {170, 150}, {226, 178}, {226, SHORE}},
            Gradient{Hex(0xBFA372), Hex(0xA4864F)});
    b.FillRect({VIEW.x, SHORE, VIEW.w, VIEW.Bottom() - SHORE}, Gradient{Hex(0xC9B078), Hex(0x93764A)});
    const bool isSea = picture != BOOK_PICTURE_ROAD && picture != BOOK_PICTURE_MARSH;
    if (isSea) Engrave(b, {VIEW.x, SHORE + 6, VIEW.w, 90}, Fade(SEPIA, 0.45f), 1);
    switch (picture) {
    case BOOK_PICTURE_COVER:
        Tower(b, 64, SHORE + 4, 96);
        Boat(b, 158, SHORE + 26);
        break;
    case BOOK_PICTURE_LAMP_HOUSE: Tower(b, 118, SHORE + 30, 130); break;
    case BOOK_PICTURE_FERRY: Boat(b, 116, SHORE + 30); break;
    case BOOK_PICTURE_TIDE:
        for (const f64 y : {228.0, 252.0, 276.0, 300.0})
            for (f64 x = 20; x < 214; x += 32)
                b.StrokeLine({{x, y}, {x + 8, y - 9}, {x + 18, y - 7}, {x + 24, y}}, SEPIA, 2);
        break;
    case BOOK_PICTURE_MARSH:
        for (const Point & at : {Point{60, 236}, {104, 252}, {150, 232}, {186, 262}})
            b.FillGlow(at, 20, Hex(0xBFE3F2, 0.95f));
        Reeds(b, 18, 222, 306, picture);
        break;
    case BOOK_PICTURE_ROAD:
        b.FillPolygon({{84, 314}, {112, SHORE}, {128, SHORE}, {190, 314}}, Gradient{Hex(0xE6D4A6), Hex(0xD7BE86)});
        Reeds(b, 18, 84, 300, picture);
        b.StrokeLine({{196, 262}, {194, 190}, {176, 158}}, SEPIA, 7);
        b.StrokeLine({{194, 200}, {212, 160}}, SEPIA, 5);
        break;
    }
    b.StrokeRect(VIEW, Gradient{SEPIA}, 0, 2);
    b.StrokeRect(VIEW.Inset(-5), Gradient{FAINT}, 0, 1);
}

// --- small things

void Fern(const Brush & b) {
    b.StrokeLine({{32, 58}, {30, 34}, {36, 8}}, Hex(0x3E5A2E), 2.2);
    for (f64 y = 14; y < 54; y += 6) {
        const f64 reach = 5 + (y - 10) * 0.34, x = 32 + (30 - y) * 0.12;
        b.StrokeLine({{x, y + 3}, {x - reach, y - 3}}, Hex(0x5E8044), 3);
        b.StrokeLine({{x, y + 3}, {x + reach, y - 3}}, Hex(0x4F7038), 3);
    }
}

void Shell(const Brush & b) {
    for (f64 turn = 0; turn < 17; turn += 0.25) {
        const f64 radius = 3 + turn * 1.15;
        b.FillCircle({32 + radius * std::cos(turn), 33 + radius * std::sin(turn) * 0.9}, 2 + turn * 0.36,
               Gradient{Mix(Hex(0xF5E3C8), Hex(0xB4825A), static_cast<f32>(turn / 17))});
    }
    b.FillGlow({26, 26}, 14, Hex(0xFFFFFF, 0.5f));
}

void Feather(const Brush & b) {
    b.FillPolygon({{12, 50}, {20, 28}, {48, 8}, {50, 16}, {38, 36}, {18, 50}}, Gradient{Hex(0xF4F6F8), Hex(0x98A3AD)});
    b.StrokeLine({{8, 57}, {47, 11}}, Hex(0x5B646D), 1.6);
}

void Small(const Brush & b, u32 picture) {
    switch (picture) {
    case BOOK_PICTURE_VERSE:
        b.FillRect({12, 6, 40, 52}, Gradient{Hex(0xEBDDB8), Hex(0xCDB582)}, 2);
        for (f64 y = 16; y < 52; y += 7) b.StrokeLine({{18, y}, {y > 40 ? 34.0 : 46.0, y}}, SEPIA, 1.6);
        break;
    case BOOK_PICTURE_PEBBLE:
        b.FillCircle({32, 34}, 21, Gradient{Hex(0xB5B9BA), Hex(0x6C7375)});
        b.FillCircle({37, 30}, 6, Gradient{Hex(0x2A2D2E)});
        break;
    case BOOK_PICTURE_FERN: Fern(b); break;
    case BOOK_PICTURE_SHELL: Shell(b); break;
    case BOOK_PICTURE_FEATHER: Feather(b); break;
    case BOOK_PICTURE_GLASS:
        b.FillPolygon({{12, 40}, {24, 16}, {48, 20}, {54, 42}, {30, 52}}, Gradient{Hex(0x9FE0B4), Hex(0x2F7A55)});
        b.FillGlow({28, 28}, 12, Hex(0xFFFFFF, 0.6f));
        break;
    case BOOK_PICTURE_BUTTON:
        b.FillCircle({32, 32}, 19, GOLD_RIM);
        b.StrokeCircle({32, 32}, 14, Gradient{Hex(0x7A5A24)}, 2);
        b.StrokeLine({{32, 22}, {32, 42}}, Hex(0x7A5A24), 3);
        b.StrokeLine({{25, 28}, {39, 28}}, Hex(0x7A5A24), 3);
        break;
    case BOOK_PICTURE_TOOTH:
        b.FillPolygon({{22, 12}, {44, 14}, {40, 34}, {28, 58}, {24, 36}}, Gradient{Hex(0xF6EEDC), Hex(0xB7A27C)});
        break;
    }
}

void Thing(const Brush & b, u32 item) {  // 52 by 64 of it are seen
    switch (item) {
    case BOOK_ITEM_BOOK:
    case BOOK_ITEM_ALBUM:
        b.Shadow({8, 10, 38, 46}, 4, 0.4, 3);
        b.FillRect({12, 12, 34, 44}, Gradient{Hex(0xEBDDB8), Hex(0xCDB582)}, 2);
        b.FillRect({8, 10, 36, 44}, item == BOOK_ITEM_BOOK ? HIDE : Gradient{Hex(0x3E5A78), Hex(0x1D2E42)}, 3);
        b.StrokeRect({12, 15, 27, 34}, GOLD_RIM, 2, 1.2);
        b.FillCircle({25.5, 32}, 5, GOLD_RIM);
        break;
    case BOOK_ITEM_SCROLL:
        b.FillRect({14, 12, 24, 40}, Gradient{Hex(0xEBDDB8), Hex(0xCDB582)});
        for (const f64 y : {9.0, 49.0}) {
            b.FillRect({8, y, 36, 8}, Gradient{Hex(0xF3E6C4), Hex(0xB79B66)}, 4);
            b.FillCircle({8, y + 4}, 3.4, HIDE_RIM);
            b.FillCircle({44, y + 4}, 3.4, HIDE_RIM);
        }
        break;
    case BOOK_ITEM_LETTER:
        b.FillRect({6, 18, 40, 28}, Gradient{Hex(0xF3E6C4), Hex(0xCDB582)}, 2);
        b.StrokeLine({{6, 19}, {26, 34}, {46, 19}}, FAINT, 1.4);
        b.FillCircle({26, 34}, 5.5, Gradient{Hex(0xC4453A), Hex(0x7C1D16)});
        break;
    case BOOK_ITEM_LEAF:
        b.FillPolygon({{10, 10}, {40, 8}, {44, 54}, {14, 56}}, Gradient{Hex(0xEBDDB8), Hex(0xCDB582)});
        for (f64 y = 18; y < 50; y += 6) b.StrokeLine({{17, y}, {38, y - 1}}, SEPIA, 1.4);
        break;
    case BOOK_ITEM_FERN: Fern(b); break;
    case BOOK_ITEM_SHELL: Shell(b); break;
    case BOOK_ITEM_FEATHER: Feather(b); break;
    }
}

void WritePictures() {
    for (u32 picture = BOOK_PICTURE_COVER; picture <= BOOK_PICTURE_ROAD; ++picture)
        SpriteWrite(SkinCustom(picture, {256, 512}), [=](const Brush & b, u32) { Scene(b, picture); });
    for (u32 picture = BOOK_PICTURE_VERSE; picture < BOOK_PICTURE_TERM; ++picture)
        SpriteWrite(SkinWhole(picture, {64, 64}), [=](const Brush & b, u32) { Small(b, picture); });
    for (u32 item = BOOK_ITEM_BOOK; item < BOOK_ITEM_TERM; ++item) {
        Canvas canvas(128, 64);  // the right half is what could be dyed
        Thing(Brush(canvas, {0, 0, 64, 64}), item);
        const TArray<u8> file = ImageEncode(canvas, IMAGE_SINGLE_LEVEL);
        ContentWriteStream(item, CPS_ICON_STREAM, file.Data(), file.Count());
    }
}

void WritePapers() {
    SpriteWrite(BOOK_ART_LEFT, [](const Brush & b, u32) { Page(b, 1, 1); });
    SpriteWrite(BOOK_ART_LEFT_PICTURE, [](const Brush & b, u32) { Page(b, 1, 2); });
    SpriteWrite(BOOK_ART_RIGHT, [](const Brush & b, u32) { Page(b, 0, 3); });
    SpriteWrite(BOOK_ART_SCROLL, [](const Brush & b, u32) { Paper(b, {-20, 0, 276, 450}, -1, 4); });
    SpriteWrite(BOOK_ART_STRIP, [](const Brush & b, u32) { Paper(b, {0, 0, 160, 450}, 0, 5); });
    SpriteWrite(BOOK_ART_LETTER, [](const Brush & b, u32) {
        Paper(b, {0, 0, 400, 500}, -1, 6);
        b.StrokeLine({{0, 166}, {400, 168}}, Fade(FAINT, 0.5f), 1.5);  // where it was folded
        b.StrokeLine({{0, 334}, {400, 333}}, Fade(FAINT, 0.5f), 1.5);
        b.FillCircle({200, 462}, 16, Gradient{Hex(0xC4453A), Hex(0x7C1D16)});
        b.StrokeCircle({200, 462}, 10, Gradient{Hex(0x8C261E)}, 2);
    });
    SpriteWrite(BOOK_ART_CORNER, [](const Brush & b, u32) {
        b.FillPolygon({{64, 22}, {22, 64}, {30, 40}, {46, 30}}, Gradient{Hex(0xF7EBCB), Hex(0xB0925C)});
        b.StrokeLine({{64, 22}, {22, 64}}, Fade(SEPIA, 0.6f), 1.4);
        b.FillPolygon({{64, 22}, {64, 64}, {22, 64}}, Gradient{Fade(BLACK, 0.28f)});
    });
    SpriteWrite(BOOK_ART_FOLD, [](const Brush & b, u32) { Fold(b, true); });
    SpriteWrite(BOOK_ART_BENEATH, [](const Brush & b, u32) { Fold(b, false); });
    SpriteWrite(BOOK_ART_PORTRAIT, [](const Brush & b, u32) {
        b.FillRect({4, 4, 93, 95}, Fade(SEPIA, 0.12f), 4);
        b.StrokeRect({4, 4, 93, 95}, Gradient{FAINT}, 4, 2);
        b.StrokeRect({9, 9, 83, 85}, Gradient{Fade(FAINT, 0.6f)}, 2, 1);
        for (const Point & at : {Point{9, 9}, {92, 9}, {9, 94}, {92, 94}}) b.FillCircle(at, 4, Gradient{FAINT});
    });
}

void WriteParts() {
    SpriteWrite(BOOK_ART_CLOSE, [](const Brush & b, u32 state) {
        Tab(b, state, true, [&](const Point & at, const Gradient & ink) {
            b.StrokeLine({{at.x - 6, at.y - 6}, {at.x + 6, at.y + 6}}, ink.top, 2.6);
            b.StrokeLine({{at.x + 6, at.y - 6}, {at.x - 6, at.y + 6}}, ink.top, 2.6);
        });
    });
    SpriteWrite(BOOK_ART_CONTENTS, [](const Brush & b, u32 state) {
        Tab(b, state, false, [&](const Point & at, const Gradient & ink) {
            for (const f64 y : {-6.0, 0.0, 6.0}) b.FillRect({at.x - 9, at.y + y - 1, 18, 2.2}, ink, 1);
        });
    });
    SpriteWrite(BOOK_ART_ICONS, Icon);
    SpriteWrite(BOOK_ART_ARROWS, Arrow);
    SpriteWrite(BOOK_ART_THUMB, [](const Brush & b, u32) {
        b.FillRect({3, 1, 9, 13}, HIDE, 3);
        b.StrokeRect({3, 1, 9, 13}, HIDE_RIM, 3);
    });
    SpriteWrite(BOOK_ART_TRACK, [](const Brush & b, u32) { b.FillRect({5, 0, 6, 16}, Fade(SEPIA, 0.35f)); });
    SpriteWrite(BOOK_ART_SLOT, [](const Brush & b, u32) {
        b.FillRect({5, 1, 53, 61}, Fade(SEPIA, 0.15f), 3);
        b.StrokeRect({5, 1, 53, 61}, HIDE_RIM, 3, 2);
    });
    SpriteWrite(BOOK_ART_ALBUM, [](const Brush & b, u32) {
        b.FillRect({0, 0, 256, 256}, Gradient{Hex(0x2C3F55), Hex(0x182433)});
        b.InnerShadow({0, 0, 256, 256}, 12, 0.6);
        b.StrokeRect({8, 8, 240, 240}, HIDE_RIM, 4, 1.5);
    });
    SpriteWrite(BOOK_ART_TILE, [](const Brush & b, u32) {
        b.FillRect({2, 2, 59, 59}, Gradient{Hex(0xE9D9B2), Hex(0xCDB582)}, 2);
        b.StrokeRect({2, 2, 59, 59}, HIDE_RIM, 2, 2);
    });
}

}  // namespace

void ContentMake() {
    WritePapers();
    WriteParts();
    WritePictures();
}
