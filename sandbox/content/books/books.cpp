// Books: paper, controls, and illustrations in brown ink.
#include "qv/composite/cps.h"
#include "qv/ui/game/book/bookart.h"
#include "sandbox/builder/brush.h"
#include "sandbox/content/books/files.h"
#include <cmath>

namespace {

constexpr Color SEPIA = Hex(0x4B3420), FAINT_INK = Hex(0x8C7048);
constexpr Gradient LEATHER = {Hex(0x6A4526), Hex(0x3A2412)}, LEATHER_RIM = {Hex(0xC79A56), Hex(0x6E5024)};

// the side on which a page is bound
constexpr i32 NO_SPINE = -1, SPINE_LEFT = 0, SPINE_RIGHT = 1;

// Paints old paper with stains, which gets darker towards the edges.
void PaintPaper(const Brush & brush, const Box & box, i32 spineSide, u32 seed) {
    constexpr f64 STEP = 2;
    constexpr Color PAPER_COLOR = Hex(0xE9D9B2), STAIN_COLOR = Hex(0xC2A672), EDGE_COLOR = Hex(0x8F6F40);
    for (f64 y = 0; y < box.h; y += STEP)
        for (f64 x = 0; x < box.w; x += STEP) {
            const f32 u = static_cast<f32>(x / 512), v = static_cast<f32>(y / 512);
            const f32 stains = FractalNoise(u, v, 4, 4, seed);
            const f64 edgeDistance = std::min({x, y, box.w - x, box.h - y});
            f32 shade = SmoothStep(14, 0, static_cast<f32>(edgeDistance) + 6 * stains);
            Color color = Mix(Mix(PAPER_COLOR, STAIN_COLOR, SmoothStep(0.35f, 0.85f, stains)), EDGE_COLOR,
                              0.6f * shade);
            if (spineSide >= SPINE_LEFT) {  // darker towards the spine
                const f32 depth = static_cast<f32>(spineSide != SPINE_LEFT ? box.w - x : x);
                color = color * (0.55f + 0.45f * SmoothStep(0, 34, depth));
            }
            brush.FillRect({box.x + x, box.y + y, STEP, STEP}, color);
        }
}

void PaintPage(const Brush & brush, i32 spineSide, u32 seed) {
    PaintPaper(brush, {0, 0, BOOK_PAGE_DIMS.x, BOOK_PAGE_DIMS.y}, spineSide, seed);
    const f64 outerX = spineSide != SPINE_LEFT ? 0 : BOOK_PAGE_DIMS.x - 3.0;  // edges of the pages below
    for (f64 x = 0; x < 3; ++x)
        brush.FillRect({outerX + x, 3, 0.6, BOOK_PAGE_DIMS.y - 6.0}, Fade(SEPIA, 0.5f));
}

enum TabSide {
    LEFT_TAB,
    RIGHT_TAB
};

// A leather tab with an icon, which sticks out of the book.
void PaintTab(const Brush & brush, u32 state, TabSide side,
              const std::function<void(const Point &, const Gradient &)> & paintIcon) {
    const Box tab = {side == RIGHT_TAB ? 0.0 : 8.0, 3, 55, 29};
    const Gradient face = state == BOOK_BUTTON_PRESSED ? Gradient{Hex(0x3A2412), Hex(0x5A3A1F)} : LEATHER;
    brush.Shadow(tab, 3, 0.5, 6);
    brush.FillRect(tab, face, 6);
    brush.StrokeRect(tab, state == BOOK_BUTTON_HOVERED ? GOLD_RIM : LEATHER_RIM, 6, 1.5);
    paintIcon({side == RIGHT_TAB ? 34.0 : 30.0, 17.5},
              state == BOOK_BUTTON_HOVERED ? Gradient{Hex(0xFFF1CC)} : Gradient{GOLD});
}

void PaintButtonIcon(const Brush & brush, u32 cell) {
    const u32 icon = cell / BOOK_BUTTON_STATES, state = cell % BOOK_BUTTON_STATES;
    const Gradient fill =
        state == BOOK_BUTTON_HOVERED ? Gradient{Hex(0xC9852B), Hex(0x8A5412)} : Gradient{SEPIA};
    const f64 offsetY = state == BOOK_BUTTON_PRESSED ? 1 : 0;
    switch (icon) {
    case BOOK_ICON_FOUND: brush.StrokeLine({{9, 16}, {14, 22}, {23, 9}}, Hex(0x2F6B3A), 3); break;
    case BOOK_ICON_INSERT_SCROLL:
    case BOOK_ICON_INSERT:
        brush.FillRect({8, 10 + offsetY, 12, 15}, Hex(0xF3E6C4), 1);
        brush.StrokeRect({8, 10 + offsetY, 12, 15}, fill, 1, 1.2);
        brush.StrokeLine({{23, 5 + offsetY}, {23, 15 + offsetY}}, fill.top, 2.4);
        brush.FillPolygon({{18.5, 13 + offsetY}, {27.5, 13 + offsetY}, {23, 19 + offsetY}}, fill);
        break;
    default: brush.FillCircle({16, 16}, 3, fill);
    }
}

void PaintScrollArrow(const Brush & brush, u32 cell) {
    const bool isBack = cell == SKIN_ARROW_BACK || cell == SKIN_ARROW_BACK_PRESSED;
    const f64 offsetY = cell >= SKIN_ARROW_BACK_PRESSED ? 1 : 0;
    const f64 tip = isBack ? 4 : 11, foot = isBack ? 10 : 5;
    brush.FillPolygon({{3, foot + offsetY}, {12, foot + offsetY}, {7.5, tip + offsetY}},
                      Gradient{offsetY > 0 ? SEPIA : FAINT_INK});
}

enum PageSide {
    LEFT_PAGE,
    RIGHT_PAGE
};

void PaintFold(const Brush & brush, PageSide side) {  // shaded towards one side
    for (f64 x = 0; x < 128; ++x) {
        const f32 distance = static_cast<f32>(side == LEFT_PAGE ? x : 127 - x) / 128;
        const f32 brightness = SmoothStep(0.02f, 0.10f, distance) * SmoothStep(0.30f, 0.10f, distance);
        brush.FillRect({x, 0, 1, 512}, brightness > 0.05f && side == LEFT_PAGE
                                           ? Fade(WHITE, 0.22f * brightness)
                                           : Fade(BLACK, 0.5f * (1 - distance) * (1 - distance)));
    }
}

// --- illustrations: framed landscapes

void PaintHatching(const Brush & brush, const Box & box, const Color & color, f64 slope) {
    for (f64 y = box.y; y < box.Bottom(); y += 4)
        brush.StrokeLine({{box.x, y}, {box.Right(), y + slope}}, color, 0.8);
}

void PaintTower(const Brush & brush, f64 x, f64 foot, f64 height) {
    brush.FillPolygon({{x - 16, foot}, {x - 10, foot - height}, {x + 10, foot - height}, {x + 16, foot}},
                      Gradient{Hex(0xB89A68), Hex(0x8A6C40)});
    for (f64 y = foot - 8; y > foot - height; y -= 12)
        brush.StrokeLine({{x - 14, y}, {x + 14, y}}, Fade(SEPIA, 0.5f), 1);
    brush.FillRect({x - 12, foot - height - 18, 24, 18}, Hex(0xF6DFA0));
    brush.StrokeRect({x - 12, foot - height - 18, 24, 18}, SEPIA, 0, 2);
    brush.FillPolygon({{x - 16, foot - height - 18}, {x, foot - height - 36}, {x + 16, foot - height - 18}},
                      Gradient{SEPIA});
    brush.FillGlow({x, foot - height - 9}, 60, Hex(0xFFE9A8, 0.75f));
}

void PaintBoat(const Brush & brush, f64 x, f64 y) {
    brush.FillPolygon({{x - 40, y}, {x + 44, y}, {x + 30, y + 18}, {x - 28, y + 18}},
                      Gradient{Hex(0x7A5A34), Hex(0x4B3420)});
    brush.StrokeLine({{x, y}, {x, y - 84}}, SEPIA, 3);
    brush.FillPolygon({{x + 3, y - 80}, {x + 46, y - 12}, {x + 3, y - 10}},
                      Gradient{Hex(0xEBDDB8), Hex(0xC7AE7C)});
    brush.StrokeLine({{x + 3, y - 80}, {x + 46, y - 12}, {x + 3, y - 10}}, SEPIA, 1.2, CLOSED_LINE);
}

void PaintReeds(const Brush & brush, f64 from, f64 to, f64 foot, u32 seed) {
    for (u32 i = 0; from + 6.0 * i < to; ++i) {
        const f64 x = from + 6.0 * i, height = 24 + 34 * HashFraction(i, 1, seed),
                  lean = 10 * HashFraction(i, 2, seed) - 5;
        brush.StrokeLine({{x, foot}, {x + lean, foot - height}}, SEPIA, 1.6);
        if (i % 3 == 0) brush.FillCircle({x + lean, foot - height}, 2.6, Gradient{SEPIA});
    }
}

void PaintIllustration(const Brush & brush, u32 imageId) {
    constexpr Box VIEW = {14, 16, 212, 298};
    constexpr f64 SHORE = 214;
    PaintPaper(brush, {0, 0, 240, 330}, NO_SPINE, imageId);
    brush.FillRect(VIEW, Gradient{Hex(0xEFE3C2), Hex(0xD9C08C)});
    PaintHatching(brush, {VIEW.x, VIEW.y, VIEW.w, 90}, Fade(FAINT_INK, 0.35f), 0);
    brush.FillCircle({168, 66}, 17, Gradient{Hex(0xFBF3DC)});
    brush.StrokeCircle({168, 66}, 17, Gradient{FAINT_INK}, 1.2);
    brush.FillPolygon({{14, SHORE}, {14, 168}, {70, 140}, {122, 176}, {170, 150}, {226, 178}, {226, SHORE}},
                      Gradient{Hex(0xBFA372), Hex(0xA4864F)});
    brush.FillRect({VIEW.x, SHORE, VIEW.w, VIEW.Bottom() - SHORE}, Gradient{Hex(0xC9B078), Hex(0x93764A)});
    const bool isSea = imageId != BOOK_IMAGE_ROAD && imageId != BOOK_IMAGE_MARSH;
    if (isSea) PaintHatching(brush, {VIEW.x, SHORE + 6, VIEW.w, 90}, Fade(SEPIA, 0.45f), 1);
    switch (imageId) {
    case BOOK_IMAGE_COVER:
        PaintTower(brush, 64, SHORE + 4, 96);
        PaintBoat(brush, 158, SHORE + 26);
        break;
    case BOOK_IMAGE_LAMP_HOUSE: PaintTower(brush, 118, SHORE + 30, 130); break;
    case BOOK_IMAGE_FERRY: PaintBoat(brush, 116, SHORE + 30); break;
    case BOOK_IMAGE_TIDE:
        for (const f64 y : {228.0, 252.0, 276.0, 300.0})
            for (f64 x = 20; x < 214; x += 32)
                brush.StrokeLine({{x, y}, {x + 8, y - 9}, {x + 18, y - 7}, {x + 24, y}}, SEPIA, 2);
        break;
    case BOOK_IMAGE_MARSH:
        for (const Point & position : {Point{60, 236}, {104, 252}, {150, 232}, {186, 262}})
            brush.FillGlow(position, 20, Hex(0xBFE3F2, 0.95f));
        PaintReeds(brush, 18, 222, 306, imageId);
        break;
    case BOOK_IMAGE_ROAD:
        brush.FillPolygon({{84, 314}, {112, SHORE}, {128, SHORE}, {190, 314}},
                          Gradient{Hex(0xE6D4A6), Hex(0xD7BE86)});
        PaintReeds(brush, 18, 84, 300, imageId);
        brush.StrokeLine({{196, 262}, {194, 190}, {176, 158}}, SEPIA, 7);
        brush.StrokeLine({{194, 200}, {212, 160}}, SEPIA, 5);
        break;
    }
    brush.StrokeRect(VIEW, Gradient{SEPIA}, 0, 2);
    brush.StrokeRect(VIEW.Inset(-5), Gradient{FAINT_INK}, 0, 1);
}

// --- collectibles

void PaintFern(const Brush & brush) {
    brush.StrokeLine({{32, 58}, {30, 34}, {36, 8}}, Hex(0x3E5A2E), 2.2);
    for (f64 y = 14; y < 54; y += 6) {
        const f64 leafLength = 5 + (y - 10) * 0.34, x = 32 + (30 - y) * 0.12;
        brush.StrokeLine({{x, y + 3}, {x - leafLength, y - 3}}, Hex(0x5E8044), 3);
        brush.StrokeLine({{x, y + 3}, {x + leafLength, y - 3}}, Hex(0x4F7038), 3);
    }
}

void PaintShell(const Brush & brush) {
    for (f64 angle = 0; angle < 17; angle += 0.25) {
        const f64 radius = 3 + angle * 1.15;
        brush.FillCircle({32 + radius * std::cos(angle), 33 + radius * std::sin(angle) * 0.9},
                         2 + angle * 0.36,
                         Gradient{Mix(Hex(0xF5E3C8), Hex(0xB4825A), static_cast<f32>(angle / 17))});
    }
    brush.FillGlow({26, 26}, 14, Hex(0xFFFFFF, 0.5f));
}

void PaintFeather(const Brush & brush) {
    brush.FillPolygon({{12, 50}, {20, 28}, {48, 8}, {50, 16}, {38, 36}, {18, 50}},
                      Gradient{Hex(0xF4F6F8), Hex(0x98A3AD)});
    brush.StrokeLine({{8, 57}, {47, 11}}, Hex(0x5B646D), 1.6);
}

void PaintCollectible(const Brush & brush, u32 imageId) {
    switch (imageId) {
    case BOOK_IMAGE_VERSE:
        brush.FillRect({12, 6, 40, 52}, Gradient{Hex(0xEBDDB8), Hex(0xCDB582)}, 2);
        for (f64 y = 16; y < 52; y += 7) brush.StrokeLine({{18, y}, {y > 40 ? 34.0 : 46.0, y}}, SEPIA, 1.6);
        break;
    case BOOK_IMAGE_PEBBLE:
        brush.FillCircle({32, 34}, 21, Gradient{Hex(0xB5B9BA), Hex(0x6C7375)});
        brush.FillCircle({37, 30}, 6, Gradient{Hex(0x2A2D2E)});
        break;
    case BOOK_IMAGE_FERN: PaintFern(brush); break;
    case BOOK_IMAGE_SHELL: PaintShell(brush); break;
    case BOOK_IMAGE_FEATHER: PaintFeather(brush); break;
    case BOOK_IMAGE_GLASS:
        brush.FillPolygon({{12, 40}, {24, 16}, {48, 20}, {54, 42}, {30, 52}},
                          Gradient{Hex(0x9FE0B4), Hex(0x2F7A55)});
        brush.FillGlow({28, 28}, 12, Hex(0xFFFFFF, 0.6f));
        break;
    case BOOK_IMAGE_BUTTON:
        brush.FillCircle({32, 32}, 19, GOLD_RIM);
        brush.StrokeCircle({32, 32}, 14, Gradient{Hex(0x7A5A24)}, 2);
        brush.StrokeLine({{32, 22}, {32, 42}}, Hex(0x7A5A24), 3);
        brush.StrokeLine({{25, 28}, {39, 28}}, Hex(0x7A5A24), 3);
        break;
    case BOOK_IMAGE_TOOTH:
        brush.FillPolygon({{22, 12}, {44, 14}, {40, 34}, {28, 58}, {24, 36}},
                          Gradient{Hex(0xF6EEDC), Hex(0xB7A27C)});
        break;
    }
}

void PaintItemIcon(const Brush & brush, u32 item) {  // the visible area is 52 x 64
    switch (item) {
    case BOOK_ITEM_BOOK:
    case BOOK_ITEM_ALBUM:
        brush.Shadow({8, 10, 38, 46}, 4, 0.4, 3);
        brush.FillRect({12, 12, 34, 44}, Gradient{Hex(0xEBDDB8), Hex(0xCDB582)}, 2);
        brush.FillRect({8, 10, 36, 44},
                       item == BOOK_ITEM_BOOK ? LEATHER : Gradient{Hex(0x3E5A78), Hex(0x1D2E42)}, 3);
        brush.StrokeRect({12, 15, 27, 34}, GOLD_RIM, 2, 1.2);
        brush.FillCircle({25.5, 32}, 5, GOLD_RIM);
        break;
    case BOOK_ITEM_SCROLL:
        brush.FillRect({14, 12, 24, 40}, Gradient{Hex(0xEBDDB8), Hex(0xCDB582)});
        for (const f64 y : {9.0, 49.0}) {
            brush.FillRect({8, y, 36, 8}, Gradient{Hex(0xF3E6C4), Hex(0xB79B66)}, 4);
            brush.FillCircle({8, y + 4}, 3.4, LEATHER_RIM);
            brush.FillCircle({44, y + 4}, 3.4, LEATHER_RIM);
        }
        break;
    case BOOK_ITEM_LETTER:
        brush.FillRect({6, 18, 40, 28}, Gradient{Hex(0xF3E6C4), Hex(0xCDB582)}, 2);
        brush.StrokeLine({{6, 19}, {26, 34}, {46, 19}}, FAINT_INK, 1.4);
        brush.FillCircle({26, 34}, 5.5, Gradient{Hex(0xC4453A), Hex(0x7C1D16)});
        break;
    case BOOK_ITEM_LEAF:
        brush.FillPolygon({{10, 10}, {40, 8}, {44, 54}, {14, 56}}, Gradient{Hex(0xEBDDB8), Hex(0xCDB582)});
        for (f64 y = 18; y < 50; y += 6) brush.StrokeLine({{17, y}, {38, y - 1}}, SEPIA, 1.4);
        break;
    case BOOK_ITEM_FERN: PaintFern(brush); break;
    case BOOK_ITEM_SHELL: PaintShell(brush); break;
    case BOOK_ITEM_FEATHER: PaintFeather(brush); break;
    }
}

void WriteIllustrations() {
    for (u32 imageId = BOOK_IMAGE_COVER; imageId <= BOOK_IMAGE_ROAD; ++imageId)
        SpriteWrite(SkinCustom(imageId, {256, 512}),
                    [=](const Brush & brush, u32) { PaintIllustration(brush, imageId); });
    for (u32 imageId = BOOK_IMAGE_VERSE; imageId < BOOK_IMAGE_TERM; ++imageId)
        SpriteWrite(SkinStretched(imageId, {64, 64}),
                    [=](const Brush & brush, u32) { PaintCollectible(brush, imageId); });
    for (u32 item = BOOK_ITEM_BOOK; item < BOOK_ITEM_TERM; ++item) {
        Canvas canvas(128, 64);  // the right half is for dyeable parts, and stays empty
        PaintItemIcon(Brush(canvas, {0, 0, 64, 64}), item);
        const TArray<u8> file = ImageEncode(canvas, IMAGE_SINGLE_LEVEL);
        ContentWriteStream(item, CPS_ICON_STREAM, file.Data(), file.Count());
    }
}

void WritePages() {
    SpriteWrite(BOOK_ART_LEFT, [](const Brush & brush, u32) { PaintPage(brush, SPINE_RIGHT, 1); });
    SpriteWrite(BOOK_ART_LEFT_PICTURE, [](const Brush & brush, u32) { PaintPage(brush, SPINE_RIGHT, 2); });
    SpriteWrite(BOOK_ART_RIGHT, [](const Brush & brush, u32) { PaintPage(brush, SPINE_LEFT, 3); });
    SpriteWrite(BOOK_ART_SCROLL,
                [](const Brush & brush, u32) { PaintPaper(brush, {-20, 0, 276, 450}, NO_SPINE, 4); });
    SpriteWrite(BOOK_ART_STRIP,
                [](const Brush & brush, u32) { PaintPaper(brush, {0, 0, 160, 450}, SPINE_LEFT, 5); });
    SpriteWrite(BOOK_ART_LETTER, [](const Brush & brush, u32) {
        PaintPaper(brush, {0, 0, 400, 500}, NO_SPINE, 6);
        brush.StrokeLine({{0, 166}, {400, 168}}, Fade(FAINT_INK, 0.5f), 1.5);  // creases from folding
        brush.StrokeLine({{0, 334}, {400, 333}}, Fade(FAINT_INK, 0.5f), 1.5);
        brush.FillCircle({200, 462}, 16, Gradient{Hex(0xC4453A), Hex(0x7C1D16)});  // a wax seal
        brush.StrokeCircle({200, 462}, 10, Gradient{Hex(0x8C261E)}, 2);
    });
    SpriteWrite(BOOK_ART_CORNER, [](const Brush & brush, u32) {  // turned up
        brush.FillPolygon({{64, 22}, {22, 64}, {30, 40}, {46, 30}}, Gradient{Hex(0xF7EBCB), Hex(0xB0925C)});
        brush.StrokeLine({{64, 22}, {22, 64}}, Fade(SEPIA, 0.6f), 1.4);
        brush.FillPolygon({{64, 22}, {64, 64}, {22, 64}}, Gradient{Fade(BLACK, 0.28f)});
    });
    SpriteWrite(BOOK_ART_FOLD, [](const Brush & brush, u32) { PaintFold(brush, LEFT_PAGE); });
    SpriteWrite(BOOK_ART_BENEATH, [](const Brush & brush, u32) { PaintFold(brush, RIGHT_PAGE); });
    SpriteWrite(BOOK_ART_PORTRAIT, [](const Brush & brush, u32) {  // a frame
        brush.FillRect({4, 4, 93, 95}, Fade(SEPIA, 0.12f), 4);
        brush.StrokeRect({4, 4, 93, 95}, Gradient{FAINT_INK}, 4, 2);
        brush.StrokeRect({9, 9, 83, 85}, Gradient{Fade(FAINT_INK, 0.6f)}, 2, 1);
        for (const Point & position : {Point{9, 9}, {92, 9}, {9, 94}, {92, 94}})
            brush.FillCircle(position, 4, Gradient{FAINT_INK});
    });
}

void WriteControls() {
    SpriteWrite(BOOK_ART_CLOSE, [](const Brush & brush, u32 state) {
        PaintTab(brush, state, RIGHT_TAB, [&](const Point & position, const Gradient & color) {
            brush.StrokeLine({{position.x - 6, position.y - 6}, {position.x + 6, position.y + 6}}, color.top,
                             2.6);
            brush.StrokeLine({{position.x + 6, position.y - 6}, {position.x - 6, position.y + 6}}, color.top,
                             2.6);
        });
    });
    SpriteWrite(BOOK_ART_CONTENTS, [](const Brush & brush, u32 state) {
        PaintTab(brush, state, LEFT_TAB, [&](const Point & position, const Gradient & color) {
            for (const f64 y : {-6.0, 0.0, 6.0})
                brush.FillRect({position.x - 9, position.y + y - 1, 18, 2.2}, color, 1);
        });
    });
    SpriteWrite(BOOK_ART_ICONS, PaintButtonIcon);
    SpriteWrite(BOOK_ART_ARROWS, PaintScrollArrow);
    SpriteWrite(BOOK_ART_THUMB, [](const Brush & brush, u32) {
        brush.FillRect({3, 1, 9, 13}, LEATHER, 3);
        brush.StrokeRect({3, 1, 9, 13}, LEATHER_RIM, 3);
    });
    SpriteWrite(BOOK_ART_TRACK,
                [](const Brush & brush, u32) { brush.FillRect({5, 0, 6, 16}, Fade(SEPIA, 0.35f)); });
    SpriteWrite(BOOK_ART_SLOT, [](const Brush & brush, u32) {
        brush.FillRect({5, 1, 53, 61}, Fade(SEPIA, 0.15f), 3);
        brush.StrokeRect({5, 1, 53, 61}, LEATHER_RIM, 3, 2);
    });
    SpriteWrite(BOOK_ART_ALBUM, [](const Brush & brush, u32) {
        brush.FillRect({0, 0, 256, 256}, Gradient{Hex(0x2C3F55), Hex(0x182433)});
        brush.InnerShadow({0, 0, 256, 256}, 12, 0.6);
        brush.StrokeRect({8, 8, 240, 240}, LEATHER_RIM, 4, 1.5);
    });
    SpriteWrite(BOOK_ART_TILE, [](const Brush & brush, u32) {
        brush.FillRect({2, 2, 59, 59}, Gradient{Hex(0xE9D9B2), Hex(0xCDB582)}, 2);
        brush.StrokeRect({2, 2, 59, 59}, LEATHER_RIM, 2, 2);
    });
}

}  // namespace

void ContentWriteAll() {
    WritePages();
    WriteControls();
    WriteIllustrations();
}
