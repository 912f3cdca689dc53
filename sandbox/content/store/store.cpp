// The store's images: icons, panels, banners, and one for each product. Product images are downloaded when a player
// looks at them.
#include "qv/const/conststore.h"
#include "qv/ui/store/storeart.h"
#include "sandbox/builder/landscape.h"
#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <set>

namespace {

// Paints a symbol that is about `size` wide and high.
using ProductPainter = void (*)(const Brush & brush, const Point & position, f64 size, const Gradient & fill);

// --- products

// Scales the coordinates 0 to 100, which `paint` uses, to a square around a point.
void PaintScaled(const Brush & brush, const Point & position, f64 size, const std::function<void()> & paint) {
    // The save and restore pair confines the shift and scale to this call, so a second symbol can
    // follow on the same brush, as in PaintLanterns, and still be placed in the caller's
    // coordinates.
    cairo_save(brush.Cairo());
    // The shift has to come before the scale, because cairo applies later transforms to the inner
    // coordinates and would otherwise scale the shift too. At position 128 and size 158.72, the
    // origin moves to 48.64 and one unit becomes 1.5872 pixels, so the point 50 lands on 48.64 +
    // 79.36 = 128, the centre again.
    cairo_translate(brush.Cairo(), position.x - size / 2, position.y - size / 2);
    cairo_scale(brush.Cairo(), size / 100, size / 100);
    paint();
    cairo_restore(brush.Cairo());
}

void PaintLantern(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    // The glow is painted before PaintScaled, so it takes the caller's position and size and ends
    // up behind the lantern.
    brush.FillGlow(position, size * 0.9, Hex(0xFFC766, 0.55f));
    PaintScaled(brush, position, size, [&] {
        brush.StrokeLine({{35, 18}, {50, 4}, {65, 18}}, fill.bottom, 4);
        brush.FillPolygon({{28, 26}, {50, 12}, {72, 26}}, fill);
        brush.FillRect({30, 26, 40, 52}, Gradient{Hex(0xFFF2BF), Hex(0xE0892E)}, 4);
        brush.FillCircle({50, 54}, 10, Gradient{WHITE, Hex(0xFFE08A)});
        // Three bars, each 4 wide, go over the glass and the flame. The glass spans 30 to 70, so
        // the outer bars at 30 and 66 end flush with its edges, and the middle one covers 48 to
        // 52, around the centre.
        for (const f64 x : {30.0, 48.0, 66.0}) brush.FillRect({x, 26, 4, 52}, fill);
        brush.FillRect({24, 78, 52, 9}, fill, 3);
    });
}
void PaintLanterns(const Brush & brush, const Point & position, f64 size,
                   const Gradient & fill) {  // from two lands
    // The smaller lantern comes first so that the larger one overlaps it. Both offsets are
    // fractions of the size, which keeps the pair's arrangement the same at every scale.
    PaintLantern(brush, {position.x + size * 0.30, position.y - size * 0.10}, size * 0.7, fill);
    PaintLantern(brush, {position.x - size * 0.12, position.y + size * 0.04}, size, fill);
}
void PaintBook(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    PaintScaled(brush, position, size, [&] {
        brush.Shadow({16, 10, 68, 80}, 8, 0.6);
        brush.FillRect({16, 10, 68, 80}, fill, 5);
        // The pale strip of pages lies on the cover rather than below it: the cover ends at 90 and
        // the strip runs from 84 to 89, which leaves a thin edge of cover underneath.
        brush.FillRect({22, 84, 62, 5}, Hex(0xE8DDC2), 1);
        brush.StrokeRect({22, 16, 56, 64}, GOLD_RIM, 3, 2);
        brush.StrokeCircle({50, 48}, 18, GOLD_RIM, 3);
        // The two diamonds cross at the centre of the ring, and their tips reach 20 units out,
        // just past its radius of 18.
        brush.FillPolygon({{50, 28}, {57, 48}, {50, 68}, {43, 48}}, ICON_GOLD);
        brush.FillPolygon({{30, 48}, {50, 43}, {70, 48}, {50, 53}}, ICON_GOLD);
    });
}
void PaintCloak(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    PaintScaled(brush, position, size, [&] {
        brush.FillPolygon(
            {{40, 14}, {60, 14}, {76, 34}, {90, 92}, {70, 86}, {50, 94}, {30, 86}, {10, 92}, {24, 34}}, fill);
        // The dark opening ends in the same hem point, {50, 94}, as the cloak's outline. If the
        // outline's lower edge moves, this shape has to follow.
        brush.FillPolygon({{44, 20}, {56, 20}, {60, 90}, {50, 94}, {40, 90}}, Fade(BLACK, 0.35f));
        brush.StrokeLine({{30, 40}, {22, 88}}, Fade(WHITE, 0.2f), 2);
        brush.StrokeLine({{70, 40}, {78, 88}}, Fade(BLACK, 0.3f), 2);
        brush.FillCircle({50, 22}, 6, GOLD_RIM);
    });
}
void PaintMask(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    PaintScaled(brush, position, size, [&] {
        // The outline, the eyes and the feelers are each mirrored about x = 50, so a point at x
        // has a partner at 100 - x, such as 30 and 70. Move both together to keep the mask even.
        brush.FillPolygon({{8, 34},
                           {30, 26},
                           {50, 32},
                           {70, 26},
                           {92, 34},
                           {84, 60},
                           {64, 66},
                           {50, 54},
                           {36, 66},
                           {16, 60}},
                          fill);
        brush.FillPolygon({{22, 44}, {34, 38}, {42, 46}, {32, 52}}, OUTLINE);
        brush.FillPolygon({{78, 44}, {66, 38}, {58, 46}, {68, 52}}, OUTLINE);
        brush.StrokeLine({{14, 34}, {2, 8}}, GOLD, 3);
        brush.StrokeLine({{86, 34}, {98, 8}}, GOLD, 3);
        brush.FillCircle({50, 40}, 4, GOLD_RIM);
    });
}
void PaintChest(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    PaintScaled(brush, position, size, [&] {
        brush.Shadow({10, 24, 80, 62}, 8, 0.6);
        brush.FillRect({10, 24, 80, 30}, fill, 12);
        // The body starts at 46, although the lid reaches down to 54, so it hides the lid's lower
        // edge and must be painted after it. Its gradient begins with the colour in which the
        // lid's ends, then darkens.
        brush.FillRect({10, 46, 80, 40}, Gradient{fill.bottom, Mix(fill.bottom, BLACK, 0.5f)}, 3);
        // The bands run over lid and body alike, from 24 to 86, and both sit 8 units in from the
        // chest's sides at 10 and 90.
        for (const f64 x : {18.0, 74.0}) brush.FillRect({x, 24, 8, 62}, BRONZE_RIM, 1);
        brush.FillRect({10, 46, 80, 5}, BRONZE_RIM);
        brush.FillRect({42, 42, 16, 18}, GOLD_RIM, 3);
        brush.FillCircle({50, 50}, 3, OUTLINE);
    });
}
void PaintQuill(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    PaintScaled(brush, position, size, [&] {
        brush.FillRect({16, 52, 62, 36}, Gradient{Hex(0xEBDDB8), Hex(0xC2AB7A)}, 3);
        for (const f64 y : {62.0, 70.0, 78.0}) brush.FillRect({24, y, 40, 2}, Hex(0x6B5532));
        brush.FillPolygon({{90, 6}, {84, 34}, {58, 62}, {52, 66}, {58, 40}}, fill);
        // The shaft goes past the feather's end at {52, 66} down to {48, 72}, which lies on the
        // sheet, so that the quill appears to be writing.
        brush.StrokeLine({{88, 10}, {48, 72}}, GOLD, 2);
    });
}
void PaintMirror(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    PaintScaled(brush, position, size, [&] {
        // The handle begins at 66, while the mirror's rim reaches down to 40 + 34 = 74. It is
        // painted first so that the rim covers the joint.
        brush.FillRect({45, 66, 10, 30}, BRONZE_RIM, 4);
        brush.FillCircle({50, 40}, 34, GOLD_RIM);
        brush.FillCircle({50, 40}, 28, fill);
        brush.StrokeLine({{34, 48}, {56, 20}}, Fade(WHITE, 0.5f), 5);
        brush.StrokeLine({{46, 54}, {64, 32}}, Fade(WHITE, 0.35f), 3);
    });
}
void PaintFigure(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    PaintScaled(brush, position, size, [&] {
        brush.FillCircle({50, 22}, 12, Gradient{Hex(0xE7B98F), Hex(0x9B6A45)});
        // The body alone takes the product's gradient; head, spear and belt keep fixed colours.
        brush.FillPolygon({{38, 36}, {62, 36}, {74, 52}, {66, 92}, {34, 92}, {26, 52}}, fill);
        brush.StrokeLine({{80, 12}, {80, 92}}, BRONZE, 4);
        brush.FillPolygon({{80, 2}, {86, 16}, {74, 16}}, Gradient{Hex(0xD9E0E8), Hex(0x7C8793)});
        brush.FillRect({34, 62, 32, 5}, GOLD_RIM, 1);
    });
}
void PaintScroll(const Brush & brush, const Point & position, f64 size, const Gradient & fill) {
    PaintScaled(brush, position, size, [&] {
        brush.FillRect({22, 16, 56, 68}, Gradient{Hex(0xEBDDB8), Hex(0xC2AB7A)}, 2);
        // Each roll overlaps the sheet by 6 units: the sheet runs from 16 to 84, the rolls cover
        // 10 to 22 and 78 to 90. They are painted after the sheet to hide its ends.
        for (const f64 y : {10.0, 78.0}) brush.FillRect({14, y, 72, 12}, BRONZE_RIM, 6);
        for (const f64 y : {32.0, 40.0, 48.0}) brush.FillRect({32, y, 36, 2}, Hex(0x6B5532));
        // The seal is the one part in the product's colour, so scrolls of different products
        // differ mainly in this and in the landscape behind them.
        brush.FillCircle({50, 64}, 8, fill);
    });
}

// --- backgrounds: a landscape in the product's colour

struct Appearance {
    u32 color;
    // May be null, in which case the image shows its landscape without a symbol. Callers have to
    // check before they call it.
    ProductPainter paint;
};

// Paints one of five landscapes per colour.
void PaintLandscape(const Brush & brush, const Color & color, u32 seed) {
    constexpr u32 LANDSCAPE_COUNT = 5;
    // Landscapes are kept for the whole run and shared by products, banners and the promotion
    // page. The key holds the colour's channels and the reduced seed, and every other property of
    // a landscape follows from these two. A property that depends on anything else would have to
    // join the key.
    static std::map<std::pair<std::array<f32, 3>, u32>, LandscapePainter> s_landscapes;
    // Reduces the seed before it becomes part of the key, so that it can take just the values 40
    // to 44. Seed 38 gives 40 + 38 % 5 = 43, which is odd and therefore has a lake; 42 has none.
    seed = 40 + seed % LANDSCAPE_COUNT;
    // If the key is already there, try_emplace leaves the existing painter alone, and the
    // description passed here is dropped.
    const auto [landscape, isNew] = s_landscapes.try_emplace(
        {{color.r, color.g, color.b}, seed}, Landscape{.sky = Mix(color, Hex(0x0C1018), 0.72f),
                                                       .horizon = Mix(color, Hex(0xF0CE94), 0.55f),
                                                       .ground = Mix(color, Hex(0x14181C), 0.62f),
                                                       .steepness = 0.8f,
                                                       .lakeHeight = seed % 2 ? 0.18f : 0.0f,
                                                       .seed = seed});
    landscape->second.Fill(brush);
}

constexpr Gradient ProductGradient(u32 color) {
    // Lighter at the top and darker at the bottom, so a symbol stands out from a landscape that is
    // mixed from the same colour.
    return {Mix(Hex(color), WHITE, 0.35f), Mix(Hex(color), BLACK, 0.35f)};
}

void PaintFrame(const Brush & brush) {
    // The frame goes on last, over landscape and symbol. The bronze line is inset by 2 so that the
    // dark outline stays visible around it.
    brush.InnerShadow(brush.Bounds(), 16, 0.5, 2);
    brush.StrokeRect(brush.Bounds(), OUTLINE, 2, 2);
    brush.StrokeRect(brush.Bounds().Inset(2), BRONZE_RIM, 2, 2);
}

// Finds the last row whose first product is not above the given one. The rows therefore have to be
// in ascending order of product number, and a product without a row of its own takes the
// appearance of the nearest row before it. If neighbouring rows began at 10 and 14, products 10 to
// 13 would share the first of them.
Appearance GetAppearance(u32 product) {
    constexpr u32 VELMARK = 0xA6482A, TANN = 0x2A7F86, AMBER = 0xC98B2C, ICE = 0x5C86B8, FEAST = 0x8C4A86;
    constexpr u32 RED = 0xA63A3A, BLUE = 0x3A6EA6, GREEN = 0x4F8A45, OCHRE = 0xB8862E, VIOLET = 0x7A4A9A;
    static constexpr struct {
        StoreProduct first;  // applies to all products up to the next row's
        Appearance appearance;
    } APPEARANCES[] = {
        {PRODUCT_FIRST_CHAPTER, {VELMARK, PaintLantern}},
        {PRODUCT_SECOND_CHAPTER, {TANN, PaintLantern}},
        {PRODUCT_THIRD_CHAPTER, {AMBER, PaintLantern}},
        {PRODUCT_WORKSHOP, {VELMARK, PaintScroll}},
        {PRODUCT_EXPANSION, {ICE, PaintLantern}},
        {PRODUCT_FIRST_WITH_EXPANSION, {ICE, PaintLanterns}},
        {PRODUCT_CHARACTER_SLOT, {TANN, PaintFigure}},
        {PRODUCT_GIFTS, {FEAST, PaintChest}},
        {PRODUCT_FIRST_SKILLS_OLD, {VELMARK, PaintBook}},
        {PRODUCT_SECOND_SKILLS_OLD, {TANN, PaintBook}},
        {PRODUCT_THIRD_SKILLS_OLD, {AMBER, PaintBook}},
        {PRODUCT_INVITATION, {FEAST, PaintQuill}},
        {PRODUCT_TRAVELLER_EDITION, {VELMARK, PaintChest}},
        {PRODUCT_TRAVELLER_GOODS, {VELMARK, PaintChest}},
        {PRODUCT_JUBILEE_EDITION, {VELMARK, PaintScroll}},
        {PRODUCT_SHARED_SKILLS, {FEAST, PaintBook}},
        {PRODUCT_FIRST_SKILLS, {VELMARK, PaintBook}},
        {PRODUCT_SECOND_SKILLS, {TANN, PaintBook}},
        {PRODUCT_THIRD_SKILLS, {AMBER, PaintBook}},
        {PRODUCT_EXPANSION_SKILLS, {ICE, PaintBook}},
        {PRODUCT_ALL_SKILLS, {0x4F6A3A, PaintBook}},
        {PRODUCT_ALL_UPGRADES, {0x56606E, PaintChest}},
        {PRODUCT_TALES, {AMBER, PaintScroll}},
        {PRODUCT_STARTER, {0x4F6A3A, PaintChest}},
        {PRODUCT_NAME_CHANGE, {TANN, PaintQuill}},
        {PRODUCT_MAKEOVER, {FEAST, PaintMirror}},
        {PRODUCT_NAME_CHANGE_AND_MAKEOVER, {AMBER, PaintQuill}},
        {PRODUCT_MERCENARY, {VELMARK, PaintFigure}},
        {PRODUCT_FULL_MAKEOVER, {ICE, PaintMirror}},
        {PRODUCT_ALL_CHAPTERS, {AMBER, PaintLanterns}},
        {PRODUCT_FIRST_AND_EXPANSION, {VELMARK, PaintLanterns}},
        {PRODUCT_SECOND_AND_EXPANSION, {TANN, PaintLanterns}},
        {PRODUCT_THIRD_AND_EXPANSION, {AMBER, PaintLanterns}},
        {PRODUCT_ALL_AND_EXPANSION, {FEAST, PaintLanterns}},
        {PRODUCT_MILLER, {OCHRE, PaintCloak}},
        {PRODUCT_TOLLKEEPER, {VIOLET, PaintCloak}},
        {PRODUCT_DIVER, {BLUE, PaintCloak}},
        {PRODUCT_HARVEST, {GREEN, PaintCloak}},
        {PRODUCT_LANTERN_CLOAK, {AMBER, PaintCloak}},
        {PRODUCT_EMBER_CLOAK, {RED, PaintCloak}},
        {PRODUCT_FROST_CLOAK, {ICE, PaintCloak}},
        {PRODUCT_CROWN, {OCHRE, PaintMask}},
        {PRODUCT_STORAGE_PANE, {0x7A5A34, PaintChest}},
        {PRODUCT_THREE_STORAGE_PANES, {AMBER, PaintChest}},
        {PRODUCT_ALL_STORAGE_PANES, {ICE, PaintChest}},
        {PRODUCT_FALCONER, {GREEN, PaintCloak}},
        {PRODUCT_BELLFOUNDER, {RED, PaintCloak}},
        {PRODUCT_MOTH, {VIOLET, PaintCloak}},
    };
    // These products keep the colour of the row they fall under and change just the symbol, so a
    // mask needs an entry here but no row in the table.
    constexpr StoreProduct MASKS[] = {PRODUCT_MILLER_MASK,    PRODUCT_TOLLKEEPER_HAT, PRODUCT_DIVER_HELMET,
                                      PRODUCT_HARVEST_WREATH, PRODUCT_FALCONER_HOOD,  PRODUCT_BELLFOUNDER_CAP,
                                      PRODUCT_MOTH_MASK};  // and everything else that is worn on the head
    // Starts one past the last row, since the loop steps back before it compares. Nothing but a
    // matching row ends the loop, so the first row has to cover the lowest product, which is 0 in
    // WriteProducts.
    const auto * row = std::end(APPEARANCES);
    while ((--row)->first > product) {
    }
    return std::ranges::count(MASKS, product) ? Appearance{row->appearance.color, PaintMask}
                                              : row->appearance;
}

void WriteProducts() {
    constexpr u32 IMAGE_SIDE = 256, LANDSCAPE_INDEX = 1, BANNER_INDEX = 3, BANNER_SIDE = 128;
    // Holds the files painted so far. The first product that names a file decides its colour,
    // symbol and landscape; later ones leave it as it is.
    std::set<u32> paintedFiles;
    for (u32 product = 0; product < STORE_ENTRIES; ++product) {
        const Appearance appearance = GetAppearance(product);
        for (u32 i = 0; i < ArrayLength(ConstStoreGet(product).files); ++i) {
            const u32 fileId = ConstStoreGet(product).files[i];
            // A file number of 0 marks an unused slot. It is tested first, so it never enters the
            // set.
            if (!fileId || !paintedFiles.insert(fileId).second) continue;  // variants share their images
            const u32 side = i == BANNER_INDEX ? BANNER_SIDE : IMAGE_SIDE;
            // The first image may use just a part of its square, as given by StoreImageDims. The
            // others fill theirs.
            const Coord2u dims = i == 0 ? StoreImageDims(product) : Coord2u{side, side};
            // The painter captures the loop's variables by reference, so it has to run before this
            // iteration ends.
            SpriteWrite(SkinStretched(fileId, {side, side}), [&](const Brush & canvasBrush, u32) {
                // A second brush on the same cairo context, whose bounds are the used part of the
                // image. Landscape, symbol and frame all take their place from Bounds(), so they
                // fit that part and not the full square.
                const Brush brush(canvasBrush.Cairo(),
                                  {0, 0, static_cast<f64>(dims.x), static_cast<f64>(dims.y)});
                // Cuts off whatever reaches past the used part, such as the glow of a lantern. The
                // clip survives the symbol's painting because PaintScaled restores the state that
                // it saved.
                cairo_rectangle(brush.Cairo(), 0, 0, brush.Bounds().w, brush.Bounds().h);
                cairo_clip(brush.Cairo());
                // Since 31 % 5 is 1, each further image of a product moves on by one landscape.
                // Product 7 gets 40 + 7 % 5 = 42 for image 0 and 40 + 38 % 5 = 43 for image 1.
                PaintLandscape(brush, Hex(appearance.color), product + 31 * i);
                // The image at LANDSCAPE_INDEX stays without a symbol. Elsewhere the symbol takes
                // 62 percent of the width, which is 158.72 pixels of 256 or 79.36 of 128.
                if (appearance.paint && i != LANDSCAPE_INDEX)
                    appearance.paint(brush, brush.Bounds().Middle(), brush.Bounds().w * 0.62,
                                     ProductGradient(appearance.color));
                PaintFrame(brush);
            });
        }
    }
}

// --- banners

void WriteBanners() {
    // Indexed by banner number, so the order of the rows matters. Too many rows would not compile,
    // but too few would: the remaining banners would get colour 0 and no symbol.
    static constexpr Appearance APPEARANCES[STORE_BANNERS] = {
        {0xA6482A, PaintLantern}, {0xA6482A, PaintLantern},
        {0x5C86B8, nullptr},      {0, nullptr},
        {0xA6482A, PaintFigure},  {0x5C86B8, PaintLantern},
        {0xA6482A, PaintBook},    {0x3A6EA6, PaintCloak},
        {0x2A7F86, PaintMask},    {0xB8862E, PaintCloak},
        {0x5C86B8, PaintLantern}, {0x5C86B8, PaintCloak},
        {0x7A5A34, PaintChest},   {0xA6482A, PaintLantern},
        {0x8C4A86, PaintLantern}, {0xC98B2C, PaintLantern},
        {0x8C4A86, PaintMirror},  {0xC98B2C, PaintChest},
        {0x2A7F86, PaintFigure},  {0x4F8A45, PaintMask},
        {0xB8862E, PaintMask},    {0x7A4A9A, PaintCloak},
    };
    // Starting with 0 in the set makes banners without a file look like repeated ones, so a single
    // check below skips both.
    std::set<u32> painted = {0};
    for (u32 banner = 0; banner < STORE_BANNERS; ++banner) {
        if (!painted.insert(STORE_BANNER_FILES[banner]).second) continue;
        SpriteWrite(SkinStretched(STORE_BANNER_FILES[banner], STORE_BANNER_DIMS),
                    [&](const Brush & brush, u32) {
                        constexpr f64 RELATIVE_SIZE = 0.76;
                        // Banners 1 and 4 have their text on the left, so the symbol goes to x =
                        // 820 and the dark glow to 240. For the others the symbol is at 230 and
                        // the glow at 800. These are fixed pixels that have to suit
                        // STORE_BANNER_DIMS, while the symbol's size follows the height by itself.
                        const bool isTextLeft = banner == 1 || banner == 4;
                        const Point position = {isTextLeft ? 820.0 : 230.0, 128};
                        PaintLandscape(brush, Hex(APPEARANCES[banner].color), banner);
                        // Dims the entire landscape a little before the stronger glow darkens the
                        // side with the text.
                        brush.FillRect(brush.Bounds(), Fade(BLACK, 0.12f));
                        // a dark background for the text
                        brush.FillGlow({isTextLeft ? 240.0 : 800.0, 128}, 330, Fade(BLACK, 0.55f));
                        if (APPEARANCES[banner].paint) {
                            // A warm light between the darkened landscape and the symbol; painted
                            // any later, it would wash out the symbol.
                            brush.FillGlow(position, 190, Hex(0xFFE6B0, 0.4f));
                            APPEARANCES[banner].paint(brush, position, brush.Bounds().h * RELATIVE_SIZE,
                                                      ProductGradient(APPEARANCES[banner].color));
                        }
                        brush.FillRect({0, 0, brush.Bounds().w, 3}, BRONZE_RIM);
                        brush.FillRect({0, brush.Bounds().h - 3, brush.Bounds().w, 3}, BRONZE_RIM);
                    });
    }
    SpriteWrite(STORE_ART_BANNER_SIDE, [](const Brush & brush, u32) {
        brush.FillRect(brush.Bounds(), Gradient{Hex(0x141A22), Hex(0x0A0D12)});
    });
    for (const SkinArt & art : {STORE_ART_BANNER_BTN, STORE_ART_BANNER_BTN_HOVERED})
        SpriteWrite(art, [&](const Brush & brush, u32) {
            // One painter serves both states and tells them apart by file. The plate's geometry is
            // the same for both, so the button does not shift when the rim turns from bronze to
            // gold.
            const bool isHovered = art.file == STORE_ART_BANNER_BTN_HOVERED.file;
            // The margins are uneven, 9 left and 12 above against 25 right and 22 below, so the
            // plate sits off the centre of its image.
            const Box plate = brush.Bounds().Inset(9, 12, 25, 22);
            brush.Shadow(plate, 7, 0.6);
            brush.DrawPanel(plate, {.face = RAISED_FACE, .rim = isHovered ? GOLD_RIM : BRONZE_RIM});
        });
}

// --- icons of the tabs

void PaintTabIcon(const Brush & brush, u32 icon, const Gradient & fill) {
    // The values are positions in STORE_ART_ICONS, because WriteTabIcons passes its loop index.
    // The order here has to match that array.
    enum TabIcon : u32 {
        CATEGORY_BOOK,
        CLOSE,
        CART,
        CHECK_OUT,
        CATEGORY_MASK
    };
    // Coordinates are pixels of the cell, with the middle at {32, 32}. An icon without a case gets
    // no symbol, and its hovered and selected cells show just their glow.
    switch (icon) {
    case CATEGORY_BOOK: return PaintBook(brush, {32, 32}, 46, fill);
    case CATEGORY_MASK: return PaintMask(brush, {32, 32}, 50, fill);
    case CLOSE:
        brush.StrokeLine({{18, 18}, {46, 46}}, fill.bottom, 8);
        brush.StrokeLine({{46, 18}, {18, 46}}, fill.top, 8);
        return;
    case CART:
        brush.FillPolygon({{12, 22}, {52, 22}, {46, 44}, {18, 44}}, fill);
        brush.StrokeLine({{4, 14}, {12, 14}, {18, 40}}, fill.top, 4);
        for (const f64 x : {22.0, 42.0}) brush.FillCircle({x, 52}, 5, fill);
        return;
    case CHECK_OUT:
        brush.FillPolygon({{12, 24}, {34, 24}, {34, 12}, {56, 32}, {34, 52}, {34, 40}, {12, 40}}, fill);
        return;
    }
}

void WriteTabIcons() {
    for (u32 icon = 0; icon < STORE_ICONS; ++icon)
        SpriteWrite(STORE_ART_ICONS[icon], [=](const Brush & brush, u32 cell) {
            constexpr Gradient HOVERED = {Hex(0xFFF6DC), Hex(0xE3BC66)},
                               SELECTED = {Hex(0xFFE3A0), Hex(0xD08A2E)};
            // This cell holds the glow alone, stronger than the one behind a symbol, and returns
            // before any symbol is painted.
            if (cell == STORE_ICON_GLOW) return brush.FillGlow({32, 32}, 30, Hex(0xFFD27A, 0.75f));
            // The normal cell has no glow. The hovered one gets 0.35 and the rest 0.22, painted
            // first so that the symbol lies on top.
            if (cell != STORE_ICON_NORMAL)
                brush.FillGlow({32, 32}, 30, Hex(0xFFD27A, cell == STORE_ICON_HOVERED ? 0.35f : 0.22f));
            PaintTabIcon(brush, icon,
                         cell == STORE_ICON_HOVERED    ? HOVERED
                         : cell == STORE_ICON_SELECTED ? SELECTED
                                                       : ICON_GOLD);
        });
}

// --- panels, lines and the promotion page

void WritePanels() {
    for (const SkinArt & art : {STORE_ART_PANEL, STORE_ART_PANEL_RAISED})
        SpriteWrite(art, [&](const Brush & brush, u32) {
            constexpr SkinOverhang OVERHANG = STORE_PANEL_OVERHANG;
            const bool isRaised = art.file == STORE_ART_PANEL_RAISED.file;
            // The panel is smaller than its image by the overhang on each side, which leaves room
            // for the shadow painted next. A larger shadow may need a larger overhang.
            const Box panel =
                brush.Bounds().Inset(static_cast<f64>(OVERHANG.left), static_cast<f64>(OVERHANG.top),
                                     static_cast<f64>(OVERHANG.right), static_cast<f64>(OVERHANG.bottom));
            brush.Shadow(panel, 10, 0.6, 5, 2);
            // The plain panel lets 8 percent of what is behind it show through, while the raised
            // one is opaque.
            brush.DrawPanel(panel, {.face = Fade(isRaised ? Gradient{Hex(0x2A313B), Hex(0x1B2028)}
                                                          : Gradient{Hex(0x1B2129), WINDOW_FILL},
                                                 isRaised ? 1.0f : 0.92f),
                                    .rim = isRaised ? GOLD_RIM : BRONZE_RIM,
                                    .cornerRadius = 5});
        });
    SpriteWrite(STORE_ART_HOVER, [](const Brush & brush, u32) {
        brush.Glow(brush.Bounds().Inset(5), Hex(0xFFD27A, 0.6f), 4, 3);
        brush.StrokeRect(brush.Bounds().Inset(3), GOLD_RIM, 3, 2);
    });
    SpriteWrite(STORE_ART_BADGE, [](const Brush & brush, u32) {
        brush.FillCircle({64, 64}, 62, Gradient{Hex(0xD9603A), Hex(0x7A2418)});
        // The ring's radius of 58 is less than the disc's 62, so a narrow red edge remains outside
        // it.
        brush.StrokeCircle({64, 64}, 58, GOLD_RIM, 3);
    });
    SpriteWrite(STORE_ART_DIVIDER, [](const Brush & brush, u32) {
        brush.FillRect({0, 5, 16, 4}, Fade(BRONZE, 0.8f));
        // The shadow begins at 9, exactly where the bronze line from 5 to 9 ends, so the two
        // neither overlap nor leave a gap.
        brush.FillRect({0, 9, 16, 3}, Fade(BLACK, 0.6f));
    });
    SpriteWrite(STORE_ART_BAND, [](const Brush & brush, u32) {
        brush.FillRect({0, 0, 32, 24}, Fade(Gradient{Hex(0x2C3440), Hex(0x171C23)}, 0.92f));
        brush.FillRect({0, 0, 32, 2}, BRONZE_RIM);
        brush.FillRect({0, 22, 32, 2}, BRONZE_RIM);
    });
    SpriteWrite(STORE_ART_HIGHLIGHT, [](const Brush & brush, u32) {
        // Builds a fade from left to right out of columns one pixel wide, as the two-colour
        // gradients here run from top to bottom. Opacity rises from 0 at x = 0 through about 0.43
        // at 128 to 0.85 at 255; dividing by 255 and not 256 lets the last column reach the full
        // value.
        for (u32 x = 0; x < 256; ++x)
            brush.FillRect({static_cast<f64>(x), 3, 1, 58}, Hex(0x0C0F14, 0.85f * static_cast<f32>(x) / 255));
    });
}

void WritePromotion() {
    SpriteWrite(STORE_ART_PROMO_IMAGE, [](const Brush & brush, u32) {
        // Seed 3 becomes 43, a landscape with a lake. Any later image with this colour and a seed
        // that reduces to 43 reuses the same painter.
        PaintLandscape(brush, Hex(0xA6482A), 3);
        PaintLantern(brush, brush.Bounds().Middle(), 150, ProductGradient(0x8A7346));
        PaintFrame(brush);
    });
    // A lantern of size 26 around 16 covers 3 to 29, and its glow has the remaining margin to fade
    // in.
    SpriteWrite(STORE_ART_PROMO_BULLET,
                [](const Brush & brush, u32) { PaintLantern(brush, {16, 16}, 26, BRONZE_RIM); });
    SpriteWrite(STORE_ART_PROMO_BACKGROUND, [](const Brush & brush, u32) {
        brush.FillRect(brush.Bounds(), Gradient{Hex(0x1D2430), Hex(0x2B2230)});
        brush.FillGlow({70, 128}, 160, Hex(0xA6482A, 0.3f));
    });
}

}  // namespace

void ContentWriteAll() {
    WriteTabIcons();
    WritePanels();
    WritePromotion();
    WriteBanners();
    // This setting applies to what is written after it, so the products have to come last.
    // Interface images belong above this line, or they too would be downloaded on demand.
    ContentSetDownloadTime(DOWNLOAD_ON_DEMAND);
    WriteProducts();
}
