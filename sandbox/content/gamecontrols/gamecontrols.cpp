// What the windows over the world share: the keys that are written on squares, the light over icons, the ground of menus.
#include "qv/ui/game/controls/gmart.h"
#include "sandbox/builder/brush.h"
#include <string>

static std::string KeyOf(u32 cell) {  // 1 to 9, 0, F1 to F12
    constexpr u32 DIGITS = 10;
    return cell < DIGITS ? std::string(1, "1234567890"[cell]) : "F" + std::to_string(cell - DIGITS + 1);
}

// In the lower right corner, so that the picture below stays seen.
static void Key(const Brush & b, u32 cell, const Paint & ink) {
    const std::string key = KeyOf(cell);
    cairo_t *         to = b.Cairo();
    cairo_select_font_face(to, "DejaVu Sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
    cairo_set_font_size(to, key.size() < 3 ? 12 : 10);
    cairo_text_extents_t extents;
    cairo_text_extents(to, key.c_str(), &extents);
    const f64 width = extents.width + 6, x = 22 - width;
    b.Fill({x, 7, width, 15}, Hex(0x0C0F14, 0.75f), 3);
    b.Rim({x, 7, width, 15}, Fade(BRONZE_RIM, 0.8f), 3);
    cairo_move_to(to, x + 3 - extents.x_bearing, 19);
    cairo_set_source_rgba(to, ink.r, ink.g, ink.b, ink.a);
    cairo_show_text(to, key.c_str());
}

void ContentMake() {
    ArtWrite(GM_ART_KEYS, [](const Brush & b, u32 cell) { Key(b, cell, INK.top); });
    ArtWrite(GM_ART_KEYS_SKILL, [](const Brush & b, u32 cell) { Key(b, cell, WHITE); });
    ArtWrite(GM_ART_ICON_HOT, [](const Brush & b, u32) { b.Light({16, 16}, 16, Hex(0xFFE9B0, 0.55f)); });
    ArtWrite(GM_ART_MENU_GROUND, [](const Brush & b, u32 cell) {
        constexpr Ramp FACES[] = {GREY, RAISED, PRESSED};
        b.Slab(b.All(), {.face = FACES[cell], .rim = cell ? BRONZE_RIM : DULL_RIM, .corner = 4});
    });
}
