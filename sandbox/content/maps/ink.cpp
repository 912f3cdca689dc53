#include "sandbox/content/maps/ink.h"
#include "sandbox/builder/brush.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr Color SEPIA = Hex(0x3A2612), PAPER = Hex(0xDCCB9F);

struct Sign {  // drawn from the top down: what is nearer covers what is behind it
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

constexpr f32 Band(f32 value, f32 low, f32 high) { return value > low && value < high ? 1 : 0; }

class Hand {
public:
    explicit Hand(const InkSheet & sheet)
        : m_sheet(sheet), m_surface(cairo_image_surface_create_for_data(
                              reinterpret_cast<u8 *>(sheet.paper->argb.data()), CAIRO_FORMAT_RGB24,
                              static_cast<i32>(sheet.paper->width), static_cast<i32>(sheet.paper->height),
                              static_cast<i32>(sheet.paper->width * sizeof(u32)))),
          m_to(cairo_create(m_surface)) {
        cairo_set_line_cap(m_to, CAIRO_LINE_CAP_ROUND);
        cairo_set_line_join(m_to, CAIRO_LINE_JOIN_ROUND);
    }
    ~Hand() {
        cairo_destroy(m_to);
        cairo_surface_destroy(m_surface);
    }
    Hand(const Hand &) = delete;
    Hand & operator=(const Hand &) = delete;

    void Draw() {
        Rivers();
        Land();
        Sea();
        Border();
    }

private:
    using Line = std::vector<Coord2f>;

    f32 Height(f32 x, f32 y) const { return m_sheet.height(x, y); }
    f32 ToPlace(f32 x, f32 y) const {  // their names stand below them
        f32 nearest = 1e9f;
        for (const Coord2f & place : m_sheet.places)
            nearest = std::min(nearest, std::hypot(0.62f * (place.x - x), place.y + 14 - y));
        return nearest;
    }
    f32 ToRiver(f32 x, f32 y) const {
        f32 nearest = 1e9f;
        for (const Line & river : m_rivers)
            for (const Coord2f & at : river) nearest = std::min(nearest, std::hypot(at.x - x, at.y - y));
        return nearest;
    }
    void Ink(const Color & color, f64 width) {
        cairo_set_source_rgba(m_to, color.r, color.g, color.b, color.a);
        cairo_set_line_width(m_to, width);
        cairo_stroke(m_to);
    }
    void Wash(const Color & color, bool isKept = false) {
        cairo_set_source_rgba(m_to, color.r, color.g, color.b, color.a);
        if (isKept)
            cairo_fill_preserve(m_to);
        else
            cairo_fill(m_to);
    }

    // From high land to the nearest sea, in bends.
    void Rivers() {
        constexpr u32 COLUMNS = 7;
        const f32 apart = m_sheet.shown.x / COLUMNS;
        for (u32 i = 0; i < COLUMNS * COLUMNS; ++i) {
            const f32 x = (static_cast<f32>(i % COLUMNS) + HashFraction(i, 1, 5)) * apart,
                      y = (static_cast<f32>(i / COLUMNS) + HashFraction(i, 2, 5)) * apart;
            if (Height(x, y) < 0.45f || ToPlace(x, y) < 70 || ToRiver(x, y) < 110) continue;
            Line river = {{x, y}};
            f32 way = Downhill(x, y);
            for (u32 step = 0; step < 400; ++step) {
                const Coord2f at = river.back();
                if (Height(at.x, at.y) < 0 || (step > 6 && ToRiver(at.x, at.y) < 5)) break;
                const f32 wish = Downhill(at.x, at.y) +
                                 1.1f * std::sin(static_cast<f32>(step) * 0.33f + static_cast<f32>(i)),
                          turn = std::remainder(wish - way, 6.2831853f);
                way += 0.35f * turn;
                river.push_back({at.x + 6 * std::cos(way), at.y + 6 * std::sin(way)});
            }
            if (river.size() > 14 && river.size() < 400) m_rivers.push_back(river);
        }
        for (const f32 inner : {0.0f, 1.0f})
            for (const Line & river : m_rivers)
                for (usize i = 1; i < river.size(); ++i) {
                    const f64 wide = 1.2 + 4.2 * static_cast<f64>(i) / static_cast<f64>(river.size());
                    cairo_move_to(m_to, river[i - 1].x, river[i - 1].y);
                    cairo_line_to(m_to, river[i].x, river[i].y);
                    Ink(inner > 0 ? Hex(0x9DB0A4) : SEPIA,
                        inner > 0 ? std::max(0.6, wide - 1.6) : wide + 0.8);
                }
    }
    // The coast lies where most of a wide circle is low.
    f32 Downhill(f32 x, f32 y) const {
        Coord2f sum = {0, 0};
        for (const f32 far : {60.0f, 150.0f, 300.0f})
            for (u32 i = 0; i < 16; ++i) {
                const f32 a = static_cast<f32>(i) * 0.39269908f,
                          h = std::min(Height(x + far * std::cos(a), y + far * std::sin(a)), 0.3f);
                sum.x -= h * std::cos(a), sum.y -= h * std::sin(a);
            }
        return std::atan2(sum.y, sum.x);
    }

    void Land() {
        std::vector<Sign> signs;
        // wants: how large one is there, 0: none
        const auto scatter = [&](f32 apart, Sign::Kind kind, f32 size, auto wants) {
            for (u32 row = 0; static_cast<f32>(row) * apart * 0.5f < m_sheet.shown.y; ++row)
                for (u32 column = 0; static_cast<f32>(column) * apart < m_sheet.shown.x; ++column) {
                    const u32 seed = Hash(column, row, 30u + kind);
                    const f32 x = (static_cast<f32>(column) + 0.5f * static_cast<f32>(row % 2) +
                                   0.8f * HashFraction(seed, 1, 1)) *
                                  apart,
                              y = (static_cast<f32>(row) + 1.2f * HashFraction(seed, 2, 1)) * apart * 0.5f;
                    const f32 own = size * (0.8f + 0.4f * HashFraction(seed, 3, 1)) * wants(x, y);
                    if (own <= 0 || Height(x, y) < 0.05f || Height(x - own, y) < 0.03f ||
                        Height(x + own, y) < 0.03f)
                        continue;
                    if (ToPlace(x, y - own / 2) < 30 + own || ToRiver(x, y - own / 3) < own * 0.7f + 3)
                        continue;
                    signs.push_back({x, y, own, seed, kind});
                }
        };
        const auto two = [](f32 x, f32 y, f32 size, u32 seed) {
            return 0.7f * Noise(x / size, y / size, 1024, seed) +
                   0.3f * Noise(x * 2.6f / size, y * 2.6f / size, 1024, seed + 1);
        };
        const auto rise = [&](f32 x, f32 y) {  // 1 in the middle of a chain of mountains
            return 1 - std::fabs(2 * two(x, y, 290, 61) - 1) * 2.2f + 0.5f * (two(x, y, 330, 71) - 0.6f);
        };
        const auto wood = [&](f32 x, f32 y) { return two(x, y, 140, 63); };
        scatter(44, Sign::MOUNTAIN, 30, [&](f32 x, f32 y) {
            const f32 r = rise(x, y);
            return r > 0.70f ? 0.55f + 0.65f * SmoothStep(0.70f, 0.95f, r) : 0;
        });
        scatter(42, Sign::HILL, 13, [&](f32 x, f32 y) { return Band(rise(x, y), 0.50f, 0.66f); });
        scatter(15, Sign::TREE, 7.5f,
                [&](f32 x, f32 y) { return rise(x, y) < 0.50f && wood(x, y) > 0.55f ? 1.0f : 0.0f; });
        scatter(15, Sign::FIR, 8.5f, [&](f32 x, f32 y) {
            return Band(rise(x, y), 0.50f, 0.72f) * (wood(x, y) > 0.50f ? 1.0f : 0.0f);
        });
        std::ranges::stable_sort(signs, {}, &Sign::y);
        for (const Sign & sign : signs) {
            cairo_save(m_to);
            cairo_translate(m_to, sign.x, sign.y);
            cairo_scale(m_to, sign.size, sign.size);
            switch (sign.kind) {
            case Sign::MOUNTAIN: Mountain(sign); break;
            case Sign::HILL: Hill(sign); break;
            case Sign::TREE: Tree(sign); break;
            case Sign::FIR: Fir(sign); break;
            }
            cairo_restore(m_to);
        }
    }
    void Mountain(const Sign & sign) {  // its right side lies in shadow
        const auto off = [&](u32 i) { return (HashFraction(sign.seed, i, 2) - 0.5) * 0.22; };
        const f64 top = -1.35 + off(1), peak = off(2), ridge = 0.12 + off(3);
        const auto outline = [&] {
            cairo_move_to(m_to, -1, 0.02);
            cairo_curve_to(m_to, -0.75, -0.2, -0.62 + off(4), -0.62, -0.42, -0.72 + off(5));
            cairo_curve_to(m_to, -0.3, -0.86, -0.2, -1.1, peak, top);
            cairo_curve_to(m_to, 0.2, -1.0, 0.34 + off(6), -0.9, 0.46, -0.66);
            cairo_curve_to(m_to, 0.6, -0.5, 0.72, -0.16, 1, 0.02);
        };
        outline();
        cairo_close_path(m_to);
        Wash(PAPER);
        cairo_move_to(m_to, peak, top);
        cairo_curve_to(m_to, 0.2, -1.0, 0.34 + off(6), -0.9, 0.46, -0.66);
        cairo_curve_to(m_to, 0.6, -0.5, 0.72, -0.16, 1, 0.02);
        cairo_curve_to(m_to, 0.6, -0.05, 0.4, 0, ridge + 0.1, -0.05);
        cairo_curve_to(m_to, ridge - 0.25, -0.4, ridge + 0.16, -0.75, peak, top);
        Wash(Hex(0x8A6B42, 0.55f));
        for (u32 i = 0; i < 6; ++i) {  // strokes down its flank
            const f64 share = 0.16 + 0.14 * i, x = peak + (0.92 - peak) * share, y = top * (1 - share) * 0.97;
            cairo_move_to(m_to, x, y);
            cairo_line_to(m_to, x - 0.13 - 0.05 * off(i), std::min(-0.04, y + 0.46));
        }
        Ink(Fade(SEPIA, 0.7f), 0.035);
        cairo_move_to(m_to, peak, top);
        cairo_curve_to(m_to, ridge + 0.16, -0.75, ridge - 0.25, -0.5, ridge, -0.2);
        Ink(Fade(SEPIA, 0.8f), 0.045);
        outline();
        Ink(SEPIA, 0.07);
    }
    void Hill(const Sign &) {
        cairo_move_to(m_to, -1, 0);
        cairo_curve_to(m_to, -0.6, -0.75, 0.3, -0.85, 1, 0);
        Wash(PAPER, true);
        Ink(SEPIA, 0.10);
        for (u32 i = 0; i < 4; ++i) {
            cairo_move_to(m_to, 0.25 + 0.16 * i, -0.48 + 0.10 * i);
            cairo_line_to(m_to, 0.14 + 0.16 * i, -0.14 + 0.02 * i);
        }
        Ink(Fade(SEPIA, 0.65f), 0.07);
    }
    void Tree(const Sign & sign) {
        cairo_move_to(m_to, 0, 0), cairo_line_to(m_to, 0, -0.5);
        Ink(SEPIA, 0.2);
        cairo_save(m_to);
        cairo_translate(m_to, 0, -1), cairo_scale(m_to, 0.68 + 0.14 * HashFraction(sign.seed, 7, 2), 0.66);
        cairo_arc(m_to, 0, 0, 1, 0, 6.2832);
        cairo_restore(m_to);
        Wash(Hex(0xA9A56A), true);
        Ink(SEPIA, 0.15);
        cairo_arc(m_to, 0.05, -0.98, 0.42, -0.5, 1.5);
        Ink(Hex(0x5C5A2C, 0.75f), 0.24);
    }
    void Fir(const Sign &) {
        cairo_move_to(m_to, 0, 0.1), cairo_line_to(m_to, 0, -0.3);
        Ink(SEPIA, 0.18);
        cairo_move_to(m_to, -0.56, -0.25), cairo_line_to(m_to, 0, -1.9), cairo_line_to(m_to, 0.56, -0.25);
        cairo_close_path(m_to);
        Wash(Hex(0x8C9460), true);
        Ink(SEPIA, 0.14);
        cairo_move_to(m_to, 0.08, -1.5), cairo_line_to(m_to, 0.36, -0.38), cairo_line_to(m_to, 0.08, -0.38);
        Wash(Hex(0x4E5A30, 0.75f));
    }

    // --- the sea

    bool IsOpen(f32 x, f32 y, f32 reach) const {
        for (u32 i = 0; i < 16; ++i) {
            const f32 a = static_cast<f32>(i) * 0.39269908f;
            for (const f32 far : {0.35f, 0.7f, 1.0f})
                if (Height(x + reach * far * std::cos(a), y + reach * far * std::sin(a)) > -0.04f)
                    return false;
        }
        return ToPlace(x, y) > reach && x > reach + 80 && y > reach + 80 &&
               x < m_sheet.shown.x - reach - 80 && y < m_sheet.shown.y - reach - 80;
    }
    void Sea() {
        constexpr f32 STEP = 24;
        for (f32 reach = 170; reach > 60; reach -= 10)  // where the rose has most room
            for (f32 y = m_sheet.shown.y; y > 0; y -= STEP)
                for (f32 x = STEP; x < m_sheet.shown.x; x += STEP)
                    if (IsOpen(x, y, reach)) {
                        Rose({x, y}, std::min(reach, 130.0f));
                        Ships({x, y});
                        return;
                    }
        Ships({0, 0});
    }
    void Rose(const Coord2f & at, f32 size) {
        cairo_save(m_to);
        cairo_translate(m_to, at.x, at.y);
        cairo_scale(m_to, size, size);
        for (const f64 radius : {0.62, 0.58, 0.30})
            cairo_new_sub_path(m_to), cairo_arc(m_to, 0, 0, radius, 0, 6.2832);
        Ink(Fade(SEPIA, 0.8f), 0.012);
        for (const u32 pass : {1u, 0u})
            for (u32 i = 0; i < 8; ++i) {
                if (i % 2 != pass) continue;
                cairo_save(m_to);
                cairo_rotate(m_to, i * 0.78539816);
                const f64 length = i % 2 ? 0.58 : 0.92;
                for (const f64 side : {1.0, -1.0}) {
                    cairo_move_to(m_to, 0, 0), cairo_line_to(m_to, side * 0.11, -0.13),
                        cairo_line_to(m_to, 0, -length);
                    cairo_close_path(m_to);
                    Wash(side > 0 ? (i % 2 ? Hex(0x7A4B2A) : Hex(0x8C2E20)) : PAPER, true);
                    Ink(SEPIA, 0.014);
                }
                cairo_restore(m_to);
            }
        cairo_restore(m_to);
    }
    void Ships(const Coord2f & rose) {
        u32 count = 0;
        for (u32 i = 0; i < 400 && count < 5; ++i) {
            const f32 x = HashFraction(i, 1, 9) * m_sheet.shown.x,
                      y = HashFraction(i, 2, 9) * m_sheet.shown.y;
            if (!IsOpen(x, y, 52) || std::hypot(x - rose.x, y - rose.y) < 190) continue;
            Ship({x, y}, 30, i % 2 ? 1 : -1);
            ++count;
        }
        for (u32 i = 0; i < 900; ++i) {  // waves
            const f32 x = HashFraction(i, 3, 9) * m_sheet.shown.x,
                      y = HashFraction(i, 4, 9) * m_sheet.shown.y;
            if (Height(x, y) > -0.24f) continue;
            cairo_move_to(m_to, x - 9, y);
            cairo_curve_to(m_to, x - 6, y - 4, x - 3, y - 4, x, y);
            cairo_curve_to(m_to, x + 3, y - 4, x + 6, y - 4, x + 9, y);
            Ink(Fade(SEPIA, 0.20f), 1.3);
        }
    }
    void Ship(const Coord2f & at, f64 size, f64 side) {
        cairo_save(m_to);
        cairo_translate(m_to, at.x, at.y);
        cairo_scale(m_to, size * side, size);
        cairo_move_to(m_to, -0.9, -0.36);
        cairo_curve_to(m_to, -0.8, 0.1, -0.5, 0.16, 0, 0.16);
        cairo_curve_to(m_to, 0.6, 0.16, 0.8, 0, 1, -0.34);
        cairo_line_to(m_to, 0.6, -0.2), cairo_line_to(m_to, -0.6, -0.2);
        cairo_close_path(m_to);
        Wash(Hex(0x8A6138), true);
        Ink(SEPIA, 0.055);
        for (const f64 mast : {-0.4, 0.12, 0.56}) {
            const f64 high = mast == 0.12 ? 1.35 : 1.05;
            cairo_move_to(m_to, mast, -0.2), cairo_line_to(m_to, mast, -high);
            Ink(SEPIA, 0.05);
            cairo_move_to(m_to, mast - 0.22, -high + 0.08);
            cairo_curve_to(m_to, mast + 0.2, -high + 0.3, mast + 0.2, -0.55, mast - 0.24, -0.36);
            cairo_line_to(m_to, mast + 0.22, -0.36);
            cairo_curve_to(m_to, mast + 0.5, -0.6, mast + 0.45, -high + 0.3, mast + 0.2, -high + 0.08);
            cairo_close_path(m_to);
            Wash(Hex(0xEBDDB6), true);
            Ink(SEPIA, 0.045);
        }
        cairo_move_to(m_to, -1.1, 0.2), cairo_curve_to(m_to, -0.6, 0.32, 0.5, 0.32, 1.2, 0.18);
        Ink(Fade(SEPIA, 0.5f), 0.05);
        cairo_restore(m_to);
    }

    void Border() {
        const f64 w = m_sheet.shown.x, h = m_sheet.shown.y;
        for (const f64 in : {56.0, 70.0, 75.0}) {  // the client's map fades at its edges
            cairo_rectangle(m_to, in, in, w - 2 * in, h - 2 * in);
            Ink(Fade(SEPIA, 0.9f), in == 56 ? 3 : 1.5);
        }
        const auto ticks = [&](f64 length, auto place) {
            const u32 count = static_cast<u32>(length / 64);
            for (u32 i = 0; i < count; i += 2) place(length * i / count, length / count);
            Wash(Fade(SEPIA, 0.8f));
        };
        ticks(w - 140, [&](f64 at, f64 long1) {
            cairo_rectangle(m_to, 70 + at, 59, long1, 8), cairo_rectangle(m_to, 70 + at, h - 67, long1, 8);
        });
        ticks(h - 140, [&](f64 at, f64 long1) {
            cairo_rectangle(m_to, 59, 70 + at, 8, long1), cairo_rectangle(m_to, w - 67, 70 + at, 8, long1);
        });
    }

    const InkSheet & m_sheet;
    cairo_surface_t * m_surface;
    cairo_t * m_to;
    std::vector<Line> m_rivers;
};

}  // namespace

void InkDraw(const InkSheet & sheet) { Hand(sheet).Draw(); }
