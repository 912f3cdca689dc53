#include "sandbox/content/maps/ink.h"
#include "sandbox/builder/brush.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr Color SEPIA = Hex(0x3A2612), PAPER = Hex(0xDCCB9F);

struct Symbol {  // symbols are drawn from top to bottom, so that nearer ones cover those behind them
    f32 x;
    f32 y;
    f32 size;
    u32 seed;
    enum Kind : u8 {
        MOUNTAIN,
        HILL,
        TREE,
        FIR,
    } kind;
};

constexpr f32 BandWeight(f32 value, f32 low, f32 high) { return value > low && value < high ? 1 : 0; }

class InkPainter {
public:
    explicit InkPainter(const InkDrawing & drawing)
        : m_drawing(drawing),
          m_surface(cairo_image_surface_create_for_data(
              reinterpret_cast<u8 *>(drawing.paper->argb.data()), CAIRO_FORMAT_RGB24,
              static_cast<i32>(drawing.paper->width), static_cast<i32>(drawing.paper->height),
              static_cast<i32>(drawing.paper->width * sizeof(u32)))),
          m_cairo(cairo_create(m_surface)) {
        cairo_set_line_cap(m_cairo, CAIRO_LINE_CAP_ROUND);
        cairo_set_line_join(m_cairo, CAIRO_LINE_JOIN_ROUND);
    }
    ~InkPainter() {
        cairo_destroy(m_cairo);
        cairo_surface_destroy(m_surface);
    }
    InkPainter(const InkPainter &) = delete;
    InkPainter & operator=(const InkPainter &) = delete;

    void Draw() {
        DrawRivers();
        DrawLand();
        DrawSea();
        DrawBorder();
    }

private:
    using Line = std::vector<Coord2f>;

    f32 Height(f32 x, f32 y) const { return m_drawing.height(x, y); }
    f32 DistanceToLocation(f32 x, f32 y) const {  // includes space for the name below the location
        f32 nearest = 1e9f;
        for (const Coord2f & location : m_drawing.locations)
            nearest = std::min(nearest, std::hypot(0.62f * (location.x - x), location.y + 14 - y));
        return nearest;
    }
    f32 DistanceToRiver(f32 x, f32 y) const {
        f32 nearest = 1e9f;
        for (const Line & river : m_rivers)
            for (const Coord2f & position : river)
                nearest = std::min(nearest, std::hypot(position.x - x, position.y - y));
        return nearest;
    }
    void StrokePath(const Color & color, f64 width) {
        cairo_set_source_rgba(m_cairo, color.r, color.g, color.b, color.a);
        cairo_set_line_width(m_cairo, width);
        cairo_stroke(m_cairo);
    }
    enum PathUse {
        CLOSE_PATH,
        KEEP_PATH  // for a stroke after the fill
    };
    void FillPath(const Color & color, PathUse use = CLOSE_PATH) {
        cairo_set_source_rgba(m_cairo, color.r, color.g, color.b, color.a);
        if (use == KEEP_PATH)
            cairo_fill_preserve(m_cairo);
        else
            cairo_fill(m_cairo);
    }

    // Draws rivers from high land to the nearest sea.
    void DrawRivers() {
        constexpr u32 COLUMNS = 7;
        const f32 spacing = m_drawing.visibleSize.x / COLUMNS;
        for (u32 i = 0; i < COLUMNS * COLUMNS; ++i) {
            const f32 x = (static_cast<f32>(i % COLUMNS) + HashFraction(i, 1, 5)) * spacing,
                      y = (static_cast<f32>(i / COLUMNS) + HashFraction(i, 2, 5)) * spacing;
            if (Height(x, y) < 0.45f || DistanceToLocation(x, y) < 70 || DistanceToRiver(x, y) < 110)
                continue;
            Line river = {{x, y}};
            f32 angle = DownhillAngle(x, y);
            for (u32 step = 0; step < 400; ++step) {
                const Coord2f position = river.back();
                if (Height(position.x, position.y) < 0 ||
                    (step > 6 && DistanceToRiver(position.x, position.y) < 5))
                    break;
                const f32 targetAngle = DownhillAngle(position.x, position.y) +
                                        1.1f * std::sin(static_cast<f32>(step) * 0.33f + static_cast<f32>(i)),
                          turn = std::remainder(targetAngle - angle, 6.2831853f);
                angle += 0.35f * turn;
                river.push_back({position.x + 6 * std::cos(angle), position.y + 6 * std::sin(angle)});
            }
            if (river.size() > 14 && river.size() < 400) m_rivers.push_back(river);
        }
        for (const f32 inner : {0.0f, 1.0f})
            for (const Line & river : m_rivers)
                for (usize i = 1; i < river.size(); ++i) {
                    const f64 width = 1.2 + 4.2 * static_cast<f64>(i) / static_cast<f64>(river.size());
                    cairo_move_to(m_cairo, river[i - 1].x, river[i - 1].y);
                    cairo_line_to(m_cairo, river[i].x, river[i].y);
                    StrokePath(inner > 0 ? Hex(0x9DB0A4) : SEPIA,
                               inner > 0 ? std::max(0.6, width - 1.6) : width + 0.8);
                }
    }
    // Direction towards the lowest land in a wide circle.
    f32 DownhillAngle(f32 x, f32 y) const {
        Coord2f sum = {0, 0};
        for (const f32 distance : {60.0f, 150.0f, 300.0f})
            for (u32 i = 0; i < 16; ++i) {
                const f32 angle = static_cast<f32>(i) * 0.39269908f,
                          height = std::min(
                              Height(x + distance * std::cos(angle), y + distance * std::sin(angle)), 0.3f);
                sum.x -= height * std::cos(angle), sum.y -= height * std::sin(angle);
            }
        return std::atan2(sum.y, sum.x);
    }

    void DrawLand() {
        std::vector<Symbol> symbols;
        // sizeAt: relative size of a symbol at a position, 0: none
        const auto scatter = [&](f32 spacing, Symbol::Kind kind, f32 size, auto sizeAt) {
            for (u32 row = 0; static_cast<f32>(row) * spacing * 0.5f < m_drawing.visibleSize.y; ++row)
                for (u32 column = 0; static_cast<f32>(column) * spacing < m_drawing.visibleSize.x; ++column) {
                    const u32 seed = Hash(column, row, 30u + kind);
                    const f32 x = (static_cast<f32>(column) + 0.5f * static_cast<f32>(row % 2) +
                                   0.8f * HashFraction(seed, 1, 1)) *
                                  spacing,
                              y = (static_cast<f32>(row) + 1.2f * HashFraction(seed, 2, 1)) * spacing * 0.5f;
                    const f32 symbolSize = size * (0.8f + 0.4f * HashFraction(seed, 3, 1)) * sizeAt(x, y);
                    if (symbolSize <= 0 || Height(x, y) < 0.05f || Height(x - symbolSize, y) < 0.03f ||
                        Height(x + symbolSize, y) < 0.03f)
                        continue;
                    if (DistanceToLocation(x, y - symbolSize / 2) < 30 + symbolSize ||
                        DistanceToRiver(x, y - symbolSize / 3) < symbolSize * 0.7f + 3)
                        continue;
                    symbols.push_back({x, y, symbolSize, seed, kind});
                }
        };
        const auto layeredNoise = [](f32 x, f32 y, f32 size, u32 seed) {
            return 0.7f * Noise(x / size, y / size, 1024, seed) +
                   0.3f * Noise(x * 2.6f / size, y * 2.6f / size, 1024, seed + 1);
        };
        const auto mountainHeight = [&](f32 x, f32 y) {  // 1 along the crest of a mountain range
            return 1 - std::fabs(2 * layeredNoise(x, y, 290, 61) - 1) * 2.2f +
                   0.5f * (layeredNoise(x, y, 330, 71) - 0.6f);
        };
        const auto woodDensity = [&](f32 x, f32 y) { return layeredNoise(x, y, 140, 63); };
        scatter(44, Symbol::MOUNTAIN, 30, [&](f32 x, f32 y) {
            const f32 height = mountainHeight(x, y);
            return height > 0.70f ? 0.55f + 0.65f * SmoothStep(0.70f, 0.95f, height) : 0;
        });
        scatter(42, Symbol::HILL, 13,
                [&](f32 x, f32 y) { return BandWeight(mountainHeight(x, y), 0.50f, 0.66f); });
        scatter(15, Symbol::TREE, 7.5f, [&](f32 x, f32 y) {
            return mountainHeight(x, y) < 0.50f && woodDensity(x, y) > 0.55f ? 1.0f : 0.0f;
        });
        scatter(15, Symbol::FIR, 8.5f, [&](f32 x, f32 y) {
            return BandWeight(mountainHeight(x, y), 0.50f, 0.72f) * (woodDensity(x, y) > 0.50f ? 1.0f : 0.0f);
        });
        std::ranges::stable_sort(symbols, {}, &Symbol::y);
        for (const Symbol & symbol : symbols) {
            cairo_save(m_cairo);
            cairo_translate(m_cairo, symbol.x, symbol.y);
            cairo_scale(m_cairo, symbol.size, symbol.size);
            switch (symbol.kind) {
            case Symbol::MOUNTAIN: DrawMountain(symbol); break;
            case Symbol::HILL: DrawHill(symbol); break;
            case Symbol::TREE: DrawTree(symbol); break;
            case Symbol::FIR: DrawFir(symbol); break;
            }
            cairo_restore(m_cairo);
        }
    }
    void DrawMountain(const Symbol & symbol) {  // shaded on the right
        const auto randomOffset = [&](u32 i) { return (HashFraction(symbol.seed, i, 2) - 0.5) * 0.22; };
        const f64 peakY = -1.35 + randomOffset(1), peakX = randomOffset(2), ridgeX = 0.12 + randomOffset(3);
        const auto outline = [&] {
            cairo_move_to(m_cairo, -1, 0.02);
            cairo_curve_to(m_cairo, -0.75, -0.2, -0.62 + randomOffset(4), -0.62, -0.42,
                           -0.72 + randomOffset(5));
            cairo_curve_to(m_cairo, -0.3, -0.86, -0.2, -1.1, peakX, peakY);
            cairo_curve_to(m_cairo, 0.2, -1.0, 0.34 + randomOffset(6), -0.9, 0.46, -0.66);
            cairo_curve_to(m_cairo, 0.6, -0.5, 0.72, -0.16, 1, 0.02);
        };
        outline();
        cairo_close_path(m_cairo);
        FillPath(PAPER);
        cairo_move_to(m_cairo, peakX, peakY);
        cairo_curve_to(m_cairo, 0.2, -1.0, 0.34 + randomOffset(6), -0.9, 0.46, -0.66);
        cairo_curve_to(m_cairo, 0.6, -0.5, 0.72, -0.16, 1, 0.02);
        cairo_curve_to(m_cairo, 0.6, -0.05, 0.4, 0, ridgeX + 0.1, -0.05);
        cairo_curve_to(m_cairo, ridgeX - 0.25, -0.4, ridgeX + 0.16, -0.75, peakX, peakY);
        FillPath(Hex(0x8A6B42, 0.55f));
        for (u32 i = 0; i < 6; ++i) {  // hatching on its flank
            const f64 fraction = 0.16 + 0.14 * i, x = peakX + (0.92 - peakX) * fraction,
                      y = peakY * (1 - fraction) * 0.97;
            cairo_move_to(m_cairo, x, y);
            cairo_line_to(m_cairo, x - 0.13 - 0.05 * randomOffset(i), std::min(-0.04, y + 0.46));
        }
        StrokePath(Fade(SEPIA, 0.7f), 0.035);
        cairo_move_to(m_cairo, peakX, peakY);
        cairo_curve_to(m_cairo, ridgeX + 0.16, -0.75, ridgeX - 0.25, -0.5, ridgeX, -0.2);
        StrokePath(Fade(SEPIA, 0.8f), 0.045);
        outline();
        StrokePath(SEPIA, 0.07);
    }
    void DrawHill(const Symbol &) {
        cairo_move_to(m_cairo, -1, 0);
        cairo_curve_to(m_cairo, -0.6, -0.75, 0.3, -0.85, 1, 0);
        FillPath(PAPER, KEEP_PATH);
        StrokePath(SEPIA, 0.10);
        for (u32 i = 0; i < 4; ++i) {
            cairo_move_to(m_cairo, 0.25 + 0.16 * i, -0.48 + 0.10 * i);
            cairo_line_to(m_cairo, 0.14 + 0.16 * i, -0.14 + 0.02 * i);
        }
        StrokePath(Fade(SEPIA, 0.65f), 0.07);
    }
    void DrawTree(const Symbol & symbol) {
        cairo_move_to(m_cairo, 0, 0), cairo_line_to(m_cairo, 0, -0.5);
        StrokePath(SEPIA, 0.2);
        cairo_save(m_cairo);
        cairo_translate(m_cairo, 0, -1),
            cairo_scale(m_cairo, 0.68 + 0.14 * HashFraction(symbol.seed, 7, 2), 0.66);
        cairo_arc(m_cairo, 0, 0, 1, 0, 6.2832);
        cairo_restore(m_cairo);
        FillPath(Hex(0xA9A56A), KEEP_PATH);
        StrokePath(SEPIA, 0.15);
        cairo_arc(m_cairo, 0.05, -0.98, 0.42, -0.5, 1.5);
        StrokePath(Hex(0x5C5A2C, 0.75f), 0.24);
    }
    void DrawFir(const Symbol &) {
        cairo_move_to(m_cairo, 0, 0.1), cairo_line_to(m_cairo, 0, -0.3);
        StrokePath(SEPIA, 0.18);
        cairo_move_to(m_cairo, -0.56, -0.25), cairo_line_to(m_cairo, 0, -1.9),
            cairo_line_to(m_cairo, 0.56, -0.25);
        cairo_close_path(m_cairo);
        FillPath(Hex(0x8C9460), KEEP_PATH);
        StrokePath(SEPIA, 0.14);
        cairo_move_to(m_cairo, 0.08, -1.5), cairo_line_to(m_cairo, 0.36, -0.38),
            cairo_line_to(m_cairo, 0.08, -0.38);
        FillPath(Hex(0x4E5A30, 0.75f));
    }

    // --- sea

    bool IsOpenSea(f32 x, f32 y, f32 radius) const {
        for (u32 i = 0; i < 16; ++i) {
            const f32 angle = static_cast<f32>(i) * 0.39269908f;
            for (const f32 distance : {0.35f, 0.7f, 1.0f})
                if (Height(x + radius * distance * std::cos(angle), y + radius * distance * std::sin(angle)) >
                    -0.04f)
                    return false;
        }
        return DistanceToLocation(x, y) > radius && x > radius + 80 && y > radius + 80 &&
               x < m_drawing.visibleSize.x - radius - 80 && y < m_drawing.visibleSize.y - radius - 80;
    }
    void DrawSea() {
        constexpr f32 STEP = 24;
        for (f32 radius = 170; radius > 60; radius -= 10)  // in the largest free area
            for (f32 y = m_drawing.visibleSize.y; y > 0; y -= STEP)
                for (f32 x = STEP; x < m_drawing.visibleSize.x; x += STEP)
                    if (IsOpenSea(x, y, radius)) {
                        DrawCompassRose({x, y}, std::min(radius, 130.0f));
                        DrawShipsAndWaves({x, y});
                        return;
                    }
        DrawShipsAndWaves({0, 0});  // without a compass rose
    }
    void DrawCompassRose(const Coord2f & position, f32 size) {
        cairo_save(m_cairo);
        cairo_translate(m_cairo, position.x, position.y);
        cairo_scale(m_cairo, size, size);
        for (const f64 radius : {0.62, 0.58, 0.30})
            cairo_new_sub_path(m_cairo), cairo_arc(m_cairo, 0, 0, radius, 0, 6.2832);
        StrokePath(Fade(SEPIA, 0.8f), 0.012);
        for (const u32 pass : {1u, 0u})
            for (u32 i = 0; i < 8; ++i) {
                if (i % 2 != pass) continue;
                cairo_save(m_cairo);
                cairo_rotate(m_cairo, i * 0.78539816);
                const f64 length = i % 2 ? 0.58 : 0.92;
                for (const f64 side : {1.0, -1.0}) {
                    cairo_move_to(m_cairo, 0, 0), cairo_line_to(m_cairo, side * 0.11, -0.13),
                        cairo_line_to(m_cairo, 0, -length);
                    cairo_close_path(m_cairo);
                    FillPath(side > 0 ? (i % 2 ? Hex(0x7A4B2A) : Hex(0x8C2E20)) : PAPER, KEEP_PATH);
                    StrokePath(SEPIA, 0.014);
                }
                cairo_restore(m_cairo);
            }
        cairo_restore(m_cairo);
    }
    void DrawShipsAndWaves(const Coord2f & rose) {
        u32 shipCount = 0;
        for (u32 i = 0; i < 400 && shipCount < 5; ++i) {
            const f32 x = HashFraction(i, 1, 9) * m_drawing.visibleSize.x,
                      y = HashFraction(i, 2, 9) * m_drawing.visibleSize.y;
            if (!IsOpenSea(x, y, 52) || std::hypot(x - rose.x, y - rose.y) < 190) continue;
            DrawShip({x, y}, 30, i % 2 ? 1 : -1);
            ++shipCount;
        }
        for (u32 i = 0; i < 900; ++i) {  // waves
            const f32 x = HashFraction(i, 3, 9) * m_drawing.visibleSize.x,
                      y = HashFraction(i, 4, 9) * m_drawing.visibleSize.y;
            if (Height(x, y) > -0.24f) continue;
            cairo_move_to(m_cairo, x - 9, y);
            cairo_curve_to(m_cairo, x - 6, y - 4, x - 3, y - 4, x, y);
            cairo_curve_to(m_cairo, x + 3, y - 4, x + 6, y - 4, x + 9, y);
            StrokePath(Fade(SEPIA, 0.20f), 1.3);
        }
    }
    void DrawShip(const Coord2f & position, f64 size, f64 side) {
        cairo_save(m_cairo);
        cairo_translate(m_cairo, position.x, position.y);
        cairo_scale(m_cairo, size * side, size);
        cairo_move_to(m_cairo, -0.9, -0.36);
        cairo_curve_to(m_cairo, -0.8, 0.1, -0.5, 0.16, 0, 0.16);
        cairo_curve_to(m_cairo, 0.6, 0.16, 0.8, 0, 1, -0.34);
        cairo_line_to(m_cairo, 0.6, -0.2), cairo_line_to(m_cairo, -0.6, -0.2);
        cairo_close_path(m_cairo);
        FillPath(Hex(0x8A6138), KEEP_PATH);
        StrokePath(SEPIA, 0.055);
        for (const f64 mast : {-0.4, 0.12, 0.56}) {
            const f64 height = mast == 0.12 ? 1.35 : 1.05;
            cairo_move_to(m_cairo, mast, -0.2), cairo_line_to(m_cairo, mast, -height);
            StrokePath(SEPIA, 0.05);
            cairo_move_to(m_cairo, mast - 0.22, -height + 0.08);
            cairo_curve_to(m_cairo, mast + 0.2, -height + 0.3, mast + 0.2, -0.55, mast - 0.24, -0.36);
            cairo_line_to(m_cairo, mast + 0.22, -0.36);
            cairo_curve_to(m_cairo, mast + 0.5, -0.6, mast + 0.45, -height + 0.3, mast + 0.2, -height + 0.08);
            cairo_close_path(m_cairo);
            FillPath(Hex(0xEBDDB6), KEEP_PATH);
            StrokePath(SEPIA, 0.045);
        }
        cairo_move_to(m_cairo, -1.1, 0.2), cairo_curve_to(m_cairo, -0.6, 0.32, 0.5, 0.32, 1.2, 0.18);
        StrokePath(Fade(SEPIA, 0.5f), 0.05);
        cairo_restore(m_cairo);
    }

    void DrawBorder() {
        const f64 width = m_drawing.visibleSize.x, height = m_drawing.visibleSize.y;
        for (const f64 inset : {56.0, 70.0, 75.0}) {  // the client fades out the map's edge
            cairo_rectangle(m_cairo, inset, inset, width - 2 * inset, height - 2 * inset);
            StrokePath(Fade(SEPIA, 0.9f), inset == 56 ? 3 : 1.5);
        }
        const auto fillTicks = [&](f64 length, auto addTick) {
            constexpr f64 TICK_LENGTH = 64;
            const u32 count = static_cast<u32>(length / TICK_LENGTH);
            for (u32 i = 0; i < count; i += 2) addTick(length * i / count, length / count);
            FillPath(Fade(SEPIA, 0.8f));
        };
        fillTicks(width - 140, [&](f64 position, f64 tickLength) {
            cairo_rectangle(m_cairo, 70 + position, 59, tickLength, 8),
                cairo_rectangle(m_cairo, 70 + position, height - 67, tickLength, 8);
        });
        fillTicks(height - 140, [&](f64 position, f64 tickLength) {
            cairo_rectangle(m_cairo, 59, 70 + position, 8, tickLength),
                cairo_rectangle(m_cairo, width - 67, 70 + position, 8, tickLength);
        });
    }

    const InkDrawing & m_drawing;
    cairo_surface_t * m_surface;
    cairo_t * m_cairo;
    std::vector<Line> m_rivers;
};

}  // namespace

void InkDraw(const InkDrawing & drawing) { InkPainter(drawing).Draw(); }
