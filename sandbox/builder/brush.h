// brush.h - paints sprites of the interface with shapes in a common style.
//
//     SpriteWrite(SKIN_CLOSE, [](const Brush & brush, u32 cell) {
//         brush.DrawPanel(brush.Bounds(), {.face = cell == SKIN_CLOSE_PRESSED ? PRESSED_FACE : RAISED_FACE});
//     });
//
// Coordinates are texels from the top left, y down. Edges at whole numbers are sharp. Shapes are clipped to the cell.
#pragma once
#include "qv/const/constskin.h"
#include "sandbox/builder/image.h"
#include "sandbox/builder/palette.h"
#include <initializer_list>

struct Point {
    f64 x;
    f64 y;
};

struct Box {
    f64 x;
    f64 y;
    f64 w;
    f64 h;

    constexpr Box Inset(f64 texels) const { return {x + texels, y + texels, w - 2 * texels, h - 2 * texels}; }
    constexpr Box Inset(f64 left, f64 top, f64 right, f64 bottom) const {
        return {x + left, y + top, w - left - right, h - top - bottom};
    }
    constexpr f64 Right() const { return x + w; }
    constexpr f64 Bottom() const { return y + h; }
    constexpr Point Middle() const { return {x + w / 2, y + h / 2}; }
};

// A raised or sunken panel: a dark outline, a thin metal border, and a face.
struct PanelStyle {
    Gradient face;
    Gradient rim = BRONZE_RIM;
    f64 cornerRadius = 3;
    // opacity of the bright line at the top; negative: an inner shadow instead, for sunken panels
    f64 highlight = 0.10;
    bool isOpenTop = false;
    bool isOpenBottom = false;
};

enum LineEnds : u32 {
    OPEN_LINE,
    CLOSED_LINE
};

class Brush {
public:
    Brush(cairo_t * target, const Box & bounds) : m_cairo(target), m_bounds(bounds) {}

    const Box & Bounds() const { return m_bounds; }
    cairo_t * Cairo() const { return m_cairo; }

    void FillRect(const Box & box, const Gradient & gradient, f64 cornerRadius = 0) const;
    // inside the box
    void StrokeRect(const Box & box, const Gradient & gradient, f64 cornerRadius = 0, f64 width = 1) const;
    // around the box
    void Shadow(const Box & box, f64 radius, f64 opacity, f64 cornerRadius = 3, f64 drop = 1) const;
    void Glow(const Box & box, const Color & color, f64 radius,
              f64 cornerRadius = 3) const;  // around the box
    void InnerGlow(const Box & box, const Color & color, f64 radius, f64 cornerRadius = 3) const;
    // cast by the upper edge
    void InnerShadow(const Box & box, f64 radius, f64 opacity, f64 cornerRadius = 2) const;
    void DrawPanel(const Box & box, const PanelStyle & style) const;

    void FillPolygon(std::initializer_list<Point> corners, const Gradient & gradient) const;
    void StrokeLine(std::initializer_list<Point> points, const Color & color, f64 width,
                    LineEnds ends = OPEN_LINE) const;
    void FillCircle(const Point & centre, f64 radius, const Gradient & gradient) const;
    void StrokeCircle(const Point & centre, f64 radius, const Gradient & gradient, f64 width = 1) const;
    // fades out towards the radius
    void FillGlow(const Point & centre, f64 radius, const Color & color) const;

private:
    void AddRectPath(const Box & box, f64 cornerRadius) const;
    void SetGradient(const Gradient & gradient, f64 top, f64 bottom) const;

    cairo_t * m_cairo;
    Box m_bounds;
};

// Paints each cell of a sprite, and writes the image file.
//
// When a quad shows a cell, its last column and row are hardly visible. So each cell is painted one texel smaller, and
// its last visible column and row are repeated.
using SpritePainter = std::function<void(const Brush & brush, u32 cell)>;
Image SpritePaint(const SkinArt & art, const SpritePainter & paint);
void SpriteWrite(const SkinArt & art, const SpritePainter & paint,
                 const SourceLocation & location = SourceLocation::current());
