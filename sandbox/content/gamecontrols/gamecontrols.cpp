// Shared by the game's windows: key labels on buttons, highlights of icons, item slots, menu backgrounds.
#include "qv/ui/game/controls/gmart.h"
#include "sandbox/builder/brush.h"
#include <string>

static std::string KeyName(u32 cell) {  // 1 to 9, 0, F1 to F12
    constexpr u32 DIGITS = 10;
    return cell < DIGITS ? std::string(1, "1234567890"[cell]) : "F" + std::to_string(cell - DIGITS + 1);
}

// Paints the key in the lower right corner, so that the icon stays visible.
static void PaintKeyLabel(const Brush & brush, u32 cell, const Color & color) {
    const std::string key = KeyName(cell);
    cairo_t * cairo = brush.Cairo();
    cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
    cairo_set_font_size(cairo, key.size() < 3 ? 12 : 10);
    cairo_text_extents_t extents;
    cairo_text_extents(cairo, key.c_str(), &extents);
    const f64 width = extents.width + 6, x = 22 - width;
    brush.FillRect({x, 7, width, 15}, Hex(0x0C0F14, 0.75f), 3);
    brush.StrokeRect({x, 7, width, 15}, Fade(BRONZE_RIM, 0.8f), 3);
    cairo_move_to(cairo, x + 3 - extents.x_bearing, 19);
    cairo_set_source_rgba(cairo, color.r, color.g, color.b, color.a);
    cairo_show_text(cairo, key.c_str());
}

// Item slots: a dark background with a bronze border. The overlay is drawn on top of the item.
static void WriteItemSlots() {
    SpriteWrite(GM_ART_ITEM_BACKGROUND, [](const Brush & brush, u32 cell) {
        constexpr Gradient FACES[] = {{Hex(0x3A4049), Hex(0x23272E)},
                                      {Hex(0x3A4049), Hex(0x23272E)},
                                      {Hex(0x1A1D22), Hex(0x121418)},
                                      {Hex(0x2B2B2E), Hex(0x222225)}};
        brush.FillRect(brush.Bounds(), OUTLINE, 3);
        brush.FillRect(brush.Bounds().Inset(1), FACES[cell], 3);
        brush.InnerShadow(brush.Bounds().Inset(1), 6, 0.55, 3);
    });
    SpriteWrite(GM_ART_ITEM_OVERLAY, [](const Brush & brush, u32 cell) {
        constexpr Gradient RIMS[] = {BRONZE_RIM, GOLD_RIM, DISABLED_RIM, DISABLED_RIM};
        if (cell == GM_ITEM_OVERLAY_INACTIVE) brush.FillRect(brush.Bounds().Inset(1), Hex(0x101216, 0.6f), 3);
        if (cell == GM_ITEM_OVERLAY_HIGHLIGHT) brush.InnerGlow(brush.Bounds().Inset(2), GOLD, 9, 3);
        brush.StrokeRect(brush.Bounds().Inset(1), Fade(RIMS[cell], cell == GM_ITEM_OVERLAY ? 0.75f : 1.0f), 3,
                         cell == GM_ITEM_OVERLAY_HIGHLIGHT ? 2 : 1);
    });
    SpriteWrite(GM_ART_ITEM_DIGITS, [](const Brush & brush, u32 cell) {
        constexpr u32 BADGE = 11;
        if (cell == BADGE) {
            brush.FillCircle({10, 10}, 8, GOLD_RIM);
            brush.FillCircle({10, 10}, 5.5, {Hex(0x7A2A20), Hex(0x4A120C)});
        }
        if (cell > 9) return;
        cairo_t * cairo = brush.Cairo();
        const char digit[] = {static_cast<char>('0' + cell), 0};
        cairo_select_font_face(cairo, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
        cairo_set_font_size(cairo, 16);
        cairo_move_to(cairo, 3, 16);
        cairo_text_path(cairo, digit);
        cairo_set_source_rgba(cairo, 0, 0, 0, 0.9);
        cairo_set_line_width(cairo, 4);
        cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
        cairo_stroke_preserve(cairo);
        cairo_set_source_rgb(cairo, 1, 0.96, 0.85);
        cairo_fill(cairo);
    });
    SpriteWrite(GM_ART_ITEM_BADGE, [](const Brush & brush, u32) {
        brush.FillCircle({16, 16}, 13, GOLD_RIM);
        brush.FillCircle({16, 16}, 9.5, {Hex(0x2F5F9A), Hex(0x183356)});
    });
    SpriteWrite(GM_ART_ITEM_GENERIC, [](const Brush & brush, u32) {  // a bag
        brush.FillRect({8, 18, 36, 34}, {Hex(0x9A7242), Hex(0x5C3F20)}, 4);
        brush.StrokeLine({{8, 30}, {44, 30}}, OUTLINE, 2);
        brush.FillCircle({26, 30}, 4, GOLD_RIM);
    });
    SpriteWrite(GM_ART_ITEM_LOADING, [](const Brush & brush, u32) {  // an hourglass
        brush.FillRect({12, 6, 40, 4}, BRONZE_RIM, 1);
        brush.FillRect({12, 54, 40, 4}, BRONZE_RIM, 1);
        brush.FillPolygon({{17, 11}, {47, 11}, {34, 32}, {47, 53}, {17, 53}, {30, 32}},
                          Fade(Hex(0xCFE3EC), 0.5f));
        brush.FillPolygon({{23, 20}, {41, 20}, {32, 32}}, GOLD);
        brush.FillPolygon({{32, 42}, {44, 53}, {20, 53}}, GOLD);
    });
}

void ContentWriteAll() {
    WriteItemSlots();
    SpriteWrite(GM_ART_KEYS,
                [](const Brush & brush, u32 cell) { PaintKeyLabel(brush, cell, ICON_GOLD.top); });
    SpriteWrite(GM_ART_KEYS_SKILL, [](const Brush & brush, u32 cell) { PaintKeyLabel(brush, cell, WHITE); });
    SpriteWrite(GM_ART_ICON_HOVERED,
                [](const Brush & brush, u32) { brush.FillGlow({16, 16}, 16, Hex(0xFFE9B0, 0.55f)); });
    SpriteWrite(GM_ART_MENU_BACKGROUND, [](const Brush & brush, u32 cell) {
        constexpr Gradient FACES[] = {DISABLED_FACE, RAISED_FACE, PRESSED_FACE};
        brush.DrawPanel(brush.Bounds(),
                        {.face = FACES[cell], .rim = cell ? BRONZE_RIM : DISABLED_RIM, .cornerRadius = 4});
    });
}
