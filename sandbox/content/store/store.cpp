// The shop's pictures: signs and panels, banners, and what stands for each product. The latter lie on the file servers
// until a player looks at them.
#include "qv/const/conststore.h"
#include "qv/ui/store/storeart.h"
#include "sandbox/builder/landscape.h"
#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <set>

namespace {

using Shape = void (*)(const Brush & b, const Point & at, f64 size,
                       const Gradient & ink);  // about `size` wide and high

// --- what products look like ------------------------------------------------------------------------------------

void Place(const Brush & b, const Point & at, f64 size,
           const std::function<void()> & paint) {  // paints 0 to 100
    cairo_save(b.Cairo());
    cairo_translate(b.Cairo(), at.x - size / 2, at.y - size / 2);
    cairo_scale(b.Cairo(), size / 100, size / 100);
    paint();
    cairo_restore(b.Cairo());
}

void Lantern(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    b.FillGlow(at, size * 0.9, Hex(0xFFC766, 0.55f));
    Place(b, at, size, [&] {
        b.StrokeLine({{35, 18}, {50, 4}, {65, 18}}, ink.bottom, 4);
        b.FillPolygon({{28, 26}, {50, 12}, {72, 26}}, ink);
        b.FillRect({30, 26, 40, 52}, Gradient{Hex(0xFFF2BF), Hex(0xE0892E)}, 4);
        b.FillCircle({50, 54}, 10, Gradient{WHITE, Hex(0xFFE08A)});
        for (const f64 x : {30.0, 48.0, 66.0}) b.FillRect({x, 26, 4, 52}, ink);
        b.FillRect({24, 78, 52, 9}, ink, 3);
    });
}
void Lanterns(const Brush & b, const Point & at, f64 size, const Gradient & ink) {  // of two lands
    Lantern(b, {at.x + size * 0.30, at.y - size * 0.10}, size * 0.7, ink);
    Lantern(b, {at.x - size * 0.12, at.y + size * 0.04}, size, ink);
}
void Book(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    Place(b, at, size, [&] {
        b.Shadow({16, 10, 68, 80}, 8, 0.6);
        b.FillRect({16, 10, 68, 80}, ink, 5);
        b.FillRect({22, 84, 62, 5}, Hex(0xE8DDC2), 1);
        b.StrokeRect({22, 16, 56, 64}, GOLD_RIM, 3, 2);
        b.StrokeCircle({50, 48}, 18, GOLD_RIM, 3);
        b.FillPolygon({{50, 28}, {57, 48}, {50, 68}, {43, 48}}, ICON_GOLD);
        b.FillPolygon({{30, 48}, {50, 43}, {70, 48}, {50, 53}}, ICON_GOLD);
    });
}
void Cloak(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    Place(b, at, size, [&] {
        b.FillPolygon({{40, 14}, {60, 14}, {76, 34}, {90, 92}, {70, 86}, {50, 94}, {30, 86}, {10, 92}, {24, 34}},
                ink);
        b.FillPolygon({{44, 20}, {56, 20}, {60, 90}, {50, 94}, {40, 90}}, Fade(BLACK, 0.35f));
        b.StrokeLine({{30, 40}, {22, 88}}, Fade(WHITE, 0.2f), 2);
        b.StrokeLine({{70, 40}, {78, 88}}, Fade(BLACK, 0.3f), 2);
        b.FillCircle({50, 22}, 6, GOLD_RIM);
    });
}
void Mask(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    Place(b, at, size, [&] {
        b.FillPolygon({{8, 34},
                 {30, 26},
                 {50, 32},
                 {70, 26},
                 {92, 34},
                 {84, 60},
                 {64, 66},
                 {50, 54},
                 {36, 66},
                 {16, 60}},
                ink);
        b.FillPolygon({{22, 44}, {34, 38}, {42, 46}, {32, 52}}, OUTLINE);
        b.FillPolygon({{78, 44}, {66, 38}, {58, 46}, {68, 52}}, OUTLINE);
        b.StrokeLine({{14, 34}, {2, 8}}, GOLD, 3);
        b.StrokeLine({{86, 34}, {98, 8}}, GOLD, 3);
        b.FillCircle({50, 40}, 4, GOLD_RIM);
    });
}
void Chest(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    Place(b, at, size, [&] {
        b.Shadow({10, 24, 80, 62}, 8, 0.6);
        b.FillRect({10, 24, 80, 30}, ink, 12);
        b.FillRect({10, 46, 80, 40}, Gradient{ink.bottom, Mix(ink.bottom, BLACK, 0.5f)}, 3);
        for (const f64 x : {18.0, 74.0}) b.FillRect({x, 24, 8, 62}, BRONZE_RIM, 1);
        b.FillRect({10, 46, 80, 5}, BRONZE_RIM);
        b.FillRect({42, 42, 16, 18}, GOLD_RIM, 3);
        b.FillCircle({50, 50}, 3, OUTLINE);
    });
}
void Quill(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    Place(b, at, size, [&] {
        b.FillRect({16, 52, 62, 36}, Gradient{Hex(0xEBDDB8), Hex(0xC2AB7A)}, 3);
        for (const f64 y : {62.0, 70.0, 78.0}) b.FillRect({24, y, 40, 2}, Hex(0x6B5532));
        b.FillPolygon({{90, 6}, {84, 34}, {58, 62}, {52, 66}, {58, 40}}, ink);
        b.StrokeLine({{88, 10}, {48, 72}}, GOLD, 2);
    });
}
void Mirror(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    Place(b, at, size, [&] {
        b.FillRect({45, 66, 10, 30}, BRONZE_RIM, 4);
        b.FillCircle({50, 40}, 34, GOLD_RIM);
        b.FillCircle({50, 40}, 28, ink);
        b.StrokeLine({{34, 48}, {56, 20}}, Fade(WHITE, 0.5f), 5);
        b.StrokeLine({{46, 54}, {64, 32}}, Fade(WHITE, 0.35f), 3);
    });
}
void Figure(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    Place(b, at, size, [&] {
        b.FillCircle({50, 22}, 12, Gradient{Hex(0xE7B98F), Hex(0x9B6A45)});
        b.FillPolygon({{38, 36}, {62, 36}, {74, 52}, {66, 92}, {34, 92}, {26, 52}}, ink);
        b.StrokeLine({{80, 12}, {80, 92}}, BRONZE, 4);
        b.FillPolygon({{80, 2}, {86, 16}, {74, 16}}, Gradient{Hex(0xD9E0E8), Hex(0x7C8793)});
        b.FillRect({34, 62, 32, 5}, GOLD_RIM, 1);
    });
}
void Scroll(const Brush & b, const Point & at, f64 size, const Gradient & ink) {
    Place(b, at, size, [&] {
        b.FillRect({22, 16, 56, 68}, Gradient{Hex(0xEBDDB8), Hex(0xC2AB7A)}, 2);
        for (const f64 y : {10.0, 78.0}) b.FillRect({14, y, 72, 12}, BRONZE_RIM, 6);
        for (const f64 y : {32.0, 40.0, 48.0}) b.FillRect({32, y, 36, 2}, Hex(0x6B5532));
        b.FillCircle({50, 64}, 8, ink);
    });
}

// --- where they stand: before a country that the colour belongs to ------------------------------------------------------

struct Look {
    u32 colour;
    Shape shape;
};

// One land for each colour, and some hills more.
void Country(const Brush & b, const Color & colour, u32 seed) {
    constexpr u32 LANDS = 5;
    static std::map<std::pair<std::array<f32, 3>, u32>, LandscapePainter> s_lands;
    seed = 40 + seed % LANDS;
    const auto [land, isNew] = s_lands.try_emplace(
        {{colour.r, colour.g, colour.b}, seed},
        Landscape{Mix(colour, Hex(0x0C1018), 0.72f), Mix(colour, Hex(0xF0CE94), 0.55f),
                  Mix(colour, Hex(0x14181C), 0.62f), 0.8f, seed % 2 ? 0.18f : 0.0f, seed});
    land->second.Fill(b);
}

constexpr Gradient Inked(u32 colour) { return {Mix(Hex(colour), WHITE, 0.35f), Mix(Hex(colour), BLACK, 0.35f)}; }

void Frame(const Brush & b) {
    b.InnerShadow(b.Bounds(), 16, 0.5, 2);
    b.StrokeRect(b.Bounds(), OUTLINE, 2, 2);
    b.StrokeRect(b.Bounds().Inset(2), BRONZE_RIM, 2, 2);
}

Look GetAppearance(u32 product) {
    constexpr u32 VELMARK = 0xA6482A, TANN = 0x2A7F86, AMBER = 0xC98B2C, ICE = 0x5C86B8, FEAST = 0x8C4A86;
    constexpr u32 RED = 0xA63A3A, BLUE = 0x3A6EA6, GREEN = 0x4F8A45, OCHRE = 0xB8862E, VIOLET = 0x7A4A9A;
    static constexpr struct {
        StoreProduct first;  // up to that of the next row
        Look look;
    } LOOKS[] = {
        {PRODUCT_FIRST_CHAPTER, {VELMARK, Lantern}},
        {PRODUCT_SECOND_CHAPTER, {TANN, Lantern}},
        {PRODUCT_THIRD_CHAPTER, {AMBER, Lantern}},
        {PRODUCT_WORKSHOP, {VELMARK, Scroll}},
        {PRODUCT_EXPANSION, {ICE, Lantern}},
        {PRODUCT_FIRST_WITH_EXPANSION, {ICE, Lanterns}},
        {PRODUCT_CHARACTER_SLOT, {TANN, Figure}},
        {PRODUCT_GIFTS, {FEAST, Chest}},
        {PRODUCT_FIRST_SKILLS_OLD, {VELMARK, Book}},
        {PRODUCT_SECOND_SKILLS_OLD, {TANN, Book}},
        {PRODUCT_THIRD_SKILLS_OLD, {AMBER, Book}},
        {PRODUCT_INVITATION, {FEAST, Quill}},
        {PRODUCT_TRAVELLER_EDITION, {VELMARK, Chest}},
        {PRODUCT_TRAVELLER_GOODS, {VELMARK, Chest}},
        {PRODUCT_JUBILEE_EDITION, {VELMARK, Scroll}},
        {PRODUCT_SHARED_SKILLS, {FEAST, Book}},
        {PRODUCT_FIRST_SKILLS, {VELMARK, Book}},
        {PRODUCT_SECOND_SKILLS, {TANN, Book}},
        {PRODUCT_THIRD_SKILLS, {AMBER, Book}},
        {PRODUCT_EXPANSION_SKILLS, {ICE, Book}},
        {PRODUCT_ALL_SKILLS, {0x4F6A3A, Book}},
        {PRODUCT_ALL_UPGRADES, {0x56606E, Chest}},
        {PRODUCT_TALES, {AMBER, Scroll}},
        {PRODUCT_STARTER, {0x4F6A3A, Chest}},
        {PRODUCT_NAME_CHANGE, {TANN, Quill}},
        {PRODUCT_MAKEOVER, {FEAST, Mirror}},
        {PRODUCT_NAME_CHANGE_AND_MAKEOVER, {AMBER, Quill}},
        {PRODUCT_MERCENARY, {VELMARK, Figure}},
        {PRODUCT_FULL_MAKEOVER, {ICE, Mirror}},
        {PRODUCT_ALL_CHAPTERS, {AMBER, Lanterns}},
        {PRODUCT_FIRST_AND_EXPANSION, {VELMARK, Lanterns}},
        {PRODUCT_SECOND_AND_EXPANSION, {TANN, Lanterns}},
        {PRODUCT_THIRD_AND_EXPANSION, {AMBER, Lanterns}},
        {PRODUCT_ALL_AND_EXPANSION, {FEAST, Lanterns}},
        {PRODUCT_MILLER, {OCHRE, Cloak}},
        {PRODUCT_TOLLKEEPER, {VIOLET, Cloak}},
        {PRODUCT_DIVER, {BLUE, Cloak}},
        {PRODUCT_HARVEST, {GREEN, Cloak}},
        {PRODUCT_LANTERN_CLOAK, {AMBER, Cloak}},
        {PRODUCT_EMBER_CLOAK, {RED, Cloak}},
        {PRODUCT_FROST_CLOAK, {ICE, Cloak}},
        {PRODUCT_CROWN, {OCHRE, Mask}},
        {PRODUCT_STORAGE_PANE, {0x7A5A34, Chest}},
        {PRODUCT_THREE_STORAGE_PANES, {AMBER, Chest}},
        {PRODUCT_ALL_STORAGE_PANES, {ICE, Chest}},
        {PRODUCT_FALCONER, {GREEN, Cloak}},
        {PRODUCT_BELLFOUNDER, {RED, Cloak}},
        {PRODUCT_MOTH, {VIOLET, Cloak}},
    };
    constexpr StoreProduct MASKS[] = {PRODUCT_MILLER_MASK,    PRODUCT_TOLLKEEPER_HAT, PRODUCT_DIVER_HELMET,
                                      PRODUCT_HARVEST_WREATH, PRODUCT_FALCONER_HOOD,  PRODUCT_BELLFOUNDER_CAP,
                                      PRODUCT_MOTH_MASK};  // and whatever else is worn on the head
    const auto * row = std::end(LOOKS);
    while ((--row)->first > product) {
    }
    return std::ranges::count(MASKS, product) ? Look{row->look.colour, Mask} : row->look;
}

void Products() {
    constexpr u32 SIDE = 256, BANNER = 3, BANNER_SIDE = 128;
    std::set<u32> painted;
    for (u32 product = 0; product < STORE_ENTRIES; ++product) {
        const Look look = GetAppearance(product);
        for (u32 i = 0; i < ArrayLength(ConstStoreGet(product).files); ++i) {
            const u32 file = ConstStoreGet(product).files[i];
            if (!file || !painted.insert(file).second) continue;  // variants share them
            const u32 side = i == BANNER ? BANNER_SIDE : SIDE;
            const Coord2u dims = i == 0 ? StoreImageDims(product) : Coord2u{side, side};
            SpriteWrite(SkinWhole(file, {side, side}), [&](const Brush & whole, u32) {
                const Brush b(whole.Cairo(), {0, 0, static_cast<f64>(dims.x), static_cast<f64>(dims.y)});
                cairo_rectangle(b.Cairo(), 0, 0, b.Bounds().w, b.Bounds().h);
                cairo_clip(b.Cairo());
                Country(b, Hex(look.colour), product + 31 * i);
                if (look.shape && i != 1)
                    look.shape(b, b.Bounds().Middle(), b.Bounds().w * 0.62, Inked(look.colour));
                Frame(b);
            });
        }
    }
}

// --- banners ----------------------------------------------------------------------------------------------------------------

void Banners() {
    static constexpr Look LOOKS[STORE_BANNERS] = {
        {0xA6482A, Lantern}, {0xA6482A, Lantern}, {0x5C86B8, nullptr}, {0, nullptr},
        {0xA6482A, Figure},  {0x5C86B8, Lantern}, {0xA6482A, Book},    {0x3A6EA6, Cloak},
        {0x2A7F86, Mask},    {0xB8862E, Cloak},   {0x5C86B8, Lantern}, {0x5C86B8, Cloak},
        {0x7A5A34, Chest},   {0xA6482A, Lantern}, {0x8C4A86, Lantern}, {0xC98B2C, Lantern},
        {0x8C4A86, Mirror},  {0xC98B2C, Chest},   {0x2A7F86, Figure},  {0x4F8A45, Mask},
        {0xB8862E, Mask},    {0x7A4A9A, Cloak},
    };
    std::set<u32> painted = {0};
    for (u32 kind = 0; kind < STORE_BANNERS; ++kind) {
        if (!painted.insert(STORE_BANNER_FILES[kind]).second) continue;
        SpriteWrite(SkinWhole(STORE_BANNER_FILES[kind], STORE_BANNER_DIMS), [&](const Brush & b, u32) {
            constexpr f64 SHARE = 0.76;
            const bool isTextLeft = kind == 1 || kind == 4;
            const Point at = {isTextLeft ? 820.0 : 230.0, 128};
            Country(b, Hex(LOOKS[kind].colour), kind);
            b.FillRect(b.Bounds(), Fade(BLACK, 0.12f));
            b.FillGlow({isTextLeft ? 240.0 : 800.0, 128}, 330, Fade(BLACK, 0.55f));  // letters stand out there
            if (LOOKS[kind].shape) {
                b.FillGlow(at, 190, Hex(0xFFE6B0, 0.4f));
                LOOKS[kind].shape(b, at, b.Bounds().h * SHARE, Inked(LOOKS[kind].colour));
            }
            b.FillRect({0, 0, b.Bounds().w, 3}, BRONZE_RIM);
            b.FillRect({0, b.Bounds().h - 3, b.Bounds().w, 3}, BRONZE_RIM);
        });
    }
    SpriteWrite(STORE_ART_BANNER_SIDE,
             [](const Brush & b, u32) { b.FillRect(b.Bounds(), Gradient{Hex(0x141A22), Hex(0x0A0D12)}); });
    for (const SkinArt & art : {STORE_ART_BANNER_BTN, STORE_ART_BANNER_BTN_HOVERED})
        SpriteWrite(art, [&](const Brush & b, u32) {
            const bool isHovered = art.file == STORE_ART_BANNER_BTN_HOVERED.file;
            const Box plate = b.Bounds().Inset(9, 12, 25, 22);
            b.Shadow(plate, 7, 0.6);
            b.Slab(plate, {.face = RAISED_FACE, .rim = isHovered ? GOLD_RIM : BRONZE_RIM});
        });
}

// --- signs of the tabs ----------------------------------------------------------------------------------------------------------

void Sign(const Brush & b, u32 sign, const Gradient & ink) {
    switch (sign) {
    case 0: return Book(b, {32, 32}, 46, ink);
    case 4: return Mask(b, {32, 32}, 50, ink);
    case 1:
        b.StrokeLine({{18, 18}, {46, 46}}, ink.bottom, 8);
        b.StrokeLine({{46, 18}, {18, 46}}, ink.top, 8);
        return;
    case 2:
        b.FillPolygon({{12, 22}, {52, 22}, {46, 44}, {18, 44}}, ink);
        b.StrokeLine({{4, 14}, {12, 14}, {18, 40}}, ink.top, 4);
        for (const f64 x : {22.0, 42.0}) b.FillCircle({x, 52}, 5, ink);
        return;
    case 3: b.FillPolygon({{12, 24}, {34, 24}, {34, 12}, {56, 32}, {34, 52}, {34, 40}, {12, 40}}, ink); return;
    }
}

void Signs() {
    for (u32 sign = 0; sign < STORE_ICONS; ++sign)
        SpriteWrite(STORE_ART_ICONS[sign], [=](const Brush & b, u32 cell) {
            constexpr Gradient BRIGHT = {Hex(0xFFF6DC), Hex(0xE3BC66)}, CHOSEN = {Hex(0xFFE3A0), Hex(0xD08A2E)};
            if (cell == STORE_ICON_GLOW) return b.FillGlow({32, 32}, 30, Hex(0xFFD27A, 0.75f));
            if (cell != STORE_ICON_NORMAL)
                b.FillGlow({32, 32}, 30, Hex(0xFFD27A, cell == STORE_ICON_HOVERED ? 0.35f : 0.22f));
            Sign(b, sign, cell == STORE_ICON_HOVERED ? BRIGHT : cell == STORE_ICON_CHOSEN ? CHOSEN : ICON_GOLD);
        });
}

// --- panels, lines and the page that advertises ---------------------------------------------------------------------------------

void Panels() {
    for (const SkinArt & art : {STORE_ART_PANEL, STORE_ART_PANEL_RAISED})
        SpriteWrite(art, [&](const Brush & b, u32) {
            constexpr SkinOverhang OVER = STORE_PANEL_OVERHANG;
            const bool isRaised = art.file == STORE_ART_PANEL_RAISED.file;
            const Box sheet = b.Bounds().Inset(static_cast<f64>(OVER.left), static_cast<f64>(OVER.top),
                                            static_cast<f64>(OVER.right), static_cast<f64>(OVER.bottom));
            b.Shadow(sheet, 10, 0.6, 5, 2);
            b.Slab(sheet,
                   {.face = Fade(isRaised ? Gradient{Hex(0x2A313B), Hex(0x1B2028)} : Gradient{Hex(0x1B2129), WINDOW_FILL},
                                 isRaised ? 1.0f : 0.92f),
                    .rim = isRaised ? GOLD_RIM : BRONZE_RIM,
                    .cornerRadius = 5});
        });
    SpriteWrite(STORE_ART_HOVER, [](const Brush & b, u32) {
        b.Glow(b.Bounds().Inset(5), Hex(0xFFD27A, 0.6f), 4, 3);
        b.StrokeRect(b.Bounds().Inset(3), GOLD_RIM, 3, 2);
    });
    SpriteWrite(STORE_ART_BADGE, [](const Brush & b, u32) {
        b.FillCircle({64, 64}, 62, Gradient{Hex(0xD9603A), Hex(0x7A2418)});
        b.StrokeCircle({64, 64}, 58, GOLD_RIM, 3);
    });
    SpriteWrite(STORE_ART_DIVIDER, [](const Brush & b, u32) {
        b.FillRect({0, 5, 16, 4}, Fade(BRONZE, 0.8f));
        b.FillRect({0, 9, 16, 3}, Fade(BLACK, 0.6f));
    });
    SpriteWrite(STORE_ART_BAND, [](const Brush & b, u32) {
        b.FillRect({0, 0, 32, 24}, Fade(Gradient{Hex(0x2C3440), Hex(0x171C23)}, 0.92f));
        b.FillRect({0, 0, 32, 2}, BRONZE_RIM);
        b.FillRect({0, 22, 32, 2}, BRONZE_RIM);
    });
    SpriteWrite(STORE_ART_HIGHLIGHT, [](const Brush & b, u32) {
        for (u32 x = 0; x < 256; ++x)
            b.FillRect({static_cast<f64>(x), 3, 1, 58}, Hex(0x0C0F14, 0.85f * static_cast<f32>(x) / 255));
    });
}

void Promo() {
    SpriteWrite(STORE_ART_PROMO_IMAGE, [](const Brush & b, u32) {
        Country(b, Hex(0xA6482A), 3);
        Lantern(b, b.Bounds().Middle(), 150, Inked(0x8A7346));
        Frame(b);
    });
    SpriteWrite(STORE_ART_PROMO_BULLET, [](const Brush & b, u32) { Lantern(b, {16, 16}, 26, BRONZE_RIM); });
    SpriteWrite(STORE_ART_PROMO_BACKGROUND, [](const Brush & b, u32) {
        b.FillRect(b.Bounds(), Gradient{Hex(0x1D2430), Hex(0x2B2230)});
        b.FillGlow({70, 128}, 160, Hex(0xA6482A, 0.3f));
    });
}

}  // namespace

void ContentMake() {
    Signs();
    Panels();
    Promo();
    Banners();
    ContentUseSet(CONTENT_DEMAND);
    Products();
}
