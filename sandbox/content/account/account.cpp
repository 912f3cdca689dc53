// The login screen: the game's logo, the frame of an access code's cell, and the licence agreements.
#include "sandbox/builder/brush.h"
#include <cmath>

// Golden letters with a soft shadow, above a thin line.
static void PaintLogo(const Brush & brush, const char * name, f64 baseline) {
    constexpr f64 SIZE = 66;
    cairo_t * cairo = brush.Cairo();
    cairo_select_font_face(cairo, "DejaVu Serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
    cairo_set_font_size(cairo, SIZE);
    cairo_text_extents_t extents;
    cairo_text_extents(cairo, name, &extents);
    const f64 x = (brush.Bounds().w - extents.width) / 2 - extents.x_bearing;
    const auto addTextPath = [&](f64 dx, f64 dy) {
        cairo_move_to(cairo, x + dx, baseline + dy);
        cairo_text_path(cairo, name);
    };
    for (f64 shadowRadius = 7; shadowRadius >= 1; shadowRadius -= 2) {
        addTextPath(0, 2);
        cairo_set_source_rgba(cairo, 0, 0, 0, 0.22);
        cairo_set_line_width(cairo, shadowRadius * 2);
        cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
        cairo_stroke(cairo);
    }
    cairo_pattern_t * gold = cairo_pattern_create_linear(0, baseline - SIZE * 0.75, 0, baseline);
    cairo_pattern_add_color_stop_rgb(gold, 0, 1.00, 0.95, 0.78);
    cairo_pattern_add_color_stop_rgb(gold, 0.55, 0.85, 0.70, 0.40);
    cairo_pattern_add_color_stop_rgb(gold, 0.60, 0.62, 0.46, 0.22);
    cairo_pattern_add_color_stop_rgb(gold, 1, 0.93, 0.80, 0.52);
    addTextPath(0, 0);
    cairo_set_source(cairo, gold);
    cairo_fill_preserve(cairo);
    cairo_set_source_rgba(cairo, 0.20, 0.13, 0.05, 0.9);
    cairo_set_line_width(cairo, 1.2);
    cairo_stroke(cairo);
    cairo_pattern_destroy(gold);
    const f64 y = baseline + 14, centre = brush.Bounds().w / 2;
    brush.FillPolygon({{centre - 190, y}, {centre, y - 1.2}, {centre + 190, y}, {centre, y + 1.2}}, GOLD);
    brush.FillPolygon({{centre - 5, y}, {centre, y - 5}, {centre + 5, y}, {centre, y + 5}}, ICON_GOLD);
}

// The same agreement for all territories and languages.
static void WriteLicences() {
    constexpr u32 LICENCE_FILE = 144741;
    constexpr u32 LINKED_FILES[] = {144742, 144743, 144744, 144745, 144746, 151419,
                                    156332, 156337, 276452, 331960, 350944};
    ContentWrite(LICENCE_FILE, ContentReadSource("licence.txt"));
    for (const u32 fileId : LINKED_FILES) ContentLink(fileId, LICENCE_FILE);
}

// A round shield in the campaign's colour, with an emblem.
static void PaintCampaignEmblem(const Brush & brush, const Color & color, u32 emblem) {
    constexpr Point MIDDLE = {32, 32};
    brush.FillCircle(MIDDLE, 29, BRONZE_RIM);
    brush.FillCircle(MIDDLE, 25, {color, Hex(0x14181E)});
    brush.StrokeCircle(MIDDLE, 25, OUTLINE, 1.5);
    switch (emblem) {
    case 0:  // a flame
        brush.FillPolygon({{32, 12}, {40, 28}, {38, 44}, {32, 50}, {26, 44}, {23, 32}, {29, 34}}, ICON_GOLD);
        break;
    case 1:  // three waves
        for (const f64 y : {24.0, 33.0, 42.0})
            brush.StrokeLine({{14, y}, {20, y - 4}, {26, y}, {32, y - 4}, {38, y}, {44, y - 4}, {50, y}},
                             GOLD, 3);
        break;
    case 2:  // a road towards the sun
        brush.FillCircle({32, 22}, 7, ICON_GOLD);
        brush.FillPolygon({{30, 30}, {34, 30}, {46, 50}, {18, 50}}, ICON_GOLD);
        break;
    case 3:  // a gate
        brush.FillPolygon({{18, 50},
                           {18, 24},
                           {24, 16},
                           {40, 16},
                           {46, 24},
                           {46, 50},
                           {39, 50},
                           {39, 27},
                           {25, 27},
                           {25, 50}},
                          ICON_GOLD);
        break;
    }
}

// White line art, which the pages tint: a compass rose and a wreath.
static void WriteOrnaments() {
    constexpr u32 COMPASS_ROSE_FILE = 2212000, WREATH_FILE = 2212001;
    SpriteWrite(SkinStretched(COMPASS_ROSE_FILE, {256, 256}), [](const Brush & brush, u32) {
        const Point centre = {128, 128};
        brush.StrokeCircle(centre, 112, WHITE, 2);
        brush.StrokeCircle(centre, 104, WHITE, 1);
        for (u32 i = 0; i < 16; ++i) {
            const f64 angle = i * 0.392699,
                      length = i % 4 == 0   ? 98
                               : i % 2 == 0 ? 74
                                            : 50,
                      innerAngle = angle + 0.2;
            const f64 x = std::cos(angle), y = std::sin(angle), innerRadius = 22;
            brush.FillPolygon(
                {{128 + length * x, 128 + length * y},
                 {128 + innerRadius * std::cos(innerAngle), 128 + innerRadius * std::sin(innerAngle)},
                 {128, 128}},
                WHITE);
        }
    });
    SpriteWrite(SkinStretched(WREATH_FILE, {256, 256}), [](const Brush & brush, u32) {
        for (u32 i = 0; i < 26; ++i) {
            const f64 angle = -1.2 + i * 0.215, x = std::cos(angle), y = std::sin(angle);
            for (const f64 leafAngle : {0.45, -0.45}) {
                const f64 dx = std::cos(angle + 1.5708 + leafAngle),  // direction of the leaf
                    dy = std::sin(angle + 1.5708 + leafAngle);
                const f64 leafX = 128 + 92 * x, leafY = 128 + 92 * y;  // where it grows from the ring
                brush.FillPolygon({{leafX, leafY},
                                   {leafX + 14 * dx - 4 * dy, leafY + 14 * dy + 4 * dx},
                                   {leafX + 28 * dx, leafY + 28 * dy},
                                   {leafX + 14 * dx + 4 * dy, leafY + 14 * dy - 4 * dx}},
                                  WHITE);
            }
        }
    });
}

// The login form shows this address until the client has saved another one.
static void WriteDefaultPreferences() {
    constexpr u32 FILE_PREFERENCES = 3;
    ContentSetDownloadTime(DOWNLOAD_NEVER);
    ContentWrite(FILE_PREFERENCES,
                 std::u16string_view(u"\uFEFF[Prefs]\r\nEmail = player@sandbox.invalid\r\n"));
}

void ContentWriteAll() {
    constexpr const char * NAME = "THALVENAR";
    constexpr u32 LOGO_FILE = 134737, LARGE_LOGO_FILES[] = {164309, 199311}, CODE_CELL_FILE = 282827;
    SpriteWrite(SkinStretched(LOGO_FILE, {512, 128}),
                [&](const Brush & brush, u32) { PaintLogo(brush, NAME, 84); });
    for (const u32 fileId : LARGE_LOGO_FILES)
        SpriteWrite(SkinStretched(fileId, {512, 256}),
                    [&](const Brush & brush, u32) { PaintLogo(brush, NAME, 150); });
    SpriteWrite(SkinStretched(CODE_CELL_FILE, {32, 32}),
                [](const Brush & brush, u32) { brush.StrokeRect(brush.Bounds(), Fade(BRONZE_RIM, 0.7f)); });
    constexpr struct {
        u32 file;
        Color color;
    } CAMPAIGNS[] = {{164429, RED}, {164431, BLUE}, {205456, ORANGE}, {326477, GREEN}};
    for (u32 i = 0; i < 4; ++i)
        SpriteWrite(SkinStretched(CAMPAIGNS[i].file, {64, 64}),
                    [&](const Brush & brush, u32) { PaintCampaignEmblem(brush, CAMPAIGNS[i].color, i); });
    WriteOrnaments();
    WriteLicences();
    WriteDefaultPreferences();
}
