// brush.h - paints the flat pictures of the interface, with the shapes that all of them share.
//
//     ArtWrite(SKIN_CLOSE, [](const Brush & b, u32 cell) {
//         b.Slab(b.All(), {.face = cell == SKIN_CLOSE_PRESSED ? PRESSED : RAISED});
//     });
//
// Places are in texels from the top left corner, y downward. An edge at a whole number is sharp. What lies outside
// the picture is cut.
#pragma once
#include "qv/const/constskin.h"
#include "sandbox/builder/palette.h"
#include "sandbox/builder/picture.h"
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

    constexpr Box Inset(f64 by) const { return {x + by, y + by, w - 2 * by, h - 2 * by}; }
    constexpr Box Inset(f64 left, f64 top, f64 right, f64 bottom) const {
        return {x + left, y + top, w - left - right, h - top - bottom};
    }
    constexpr f64 Right() const { return x + w; }
    constexpr f64 Bottom() const { return y + h; }
    constexpr Point Middle() const { return {x + w / 2, y + h / 2}; }
};

// A raised or sunken slab: an outline, a thin rim of metal inside it, and its face.
struct SlabStyle {
    Gradient face;
    Gradient rim = BRONZE_RIM;
    f64 cornerRadius = 3;
    f64 highlight = 0.10;  // of the line where light meets the face's upper edge; below 0 it lies in shadow
    bool isOpenTop = false;
    bool isOpenBottom = false;
};

class Brush {
public:
    Brush(cairo_t * target, const Box & all) : m_to(target), m_all(all) {}

    const Box & Bounds() const { return m_all; }
    cairo_t * Cairo() const { return m_to; }

    void FillRect(const Box & box, const Gradient & ramp, f64 corner = 0) const;
    void StrokeRect(const Box & box, const Gradient & ramp, f64 corner = 0, f64 width = 1) const;  // inside the box
    void Shadow(const Box & box, f64 reach, f64 strength, f64 corner = 3, f64 drop = 1) const;  // around it
    void Glow(const Box & box, const Color & colour, f64 reach, f64 corner = 3) const;          // around it
    void InnerGlow(const Box & box, const Color & colour, f64 reach, f64 corner = 3) const;
    void InnerShadow(const Box & box, f64 reach, f64 strength, f64 corner = 2) const;  // from above
    void Slab(const Box & box, const SlabStyle & plate) const;

    void FillPolygon(std::initializer_list<Point> corners, const Gradient & ramp) const;
    void StrokeLine(std::initializer_list<Point> points, const Color & colour, f64 width,
                bool isClosed = false) const;
    void FillCircle(const Point & middle, f64 radius, const Gradient & ramp) const;
    void StrokeCircle(const Point & middle, f64 radius, const Gradient & ramp, f64 width = 1) const;
    void FillGlow(const Point & middle, f64 radius, const Color & colour) const;  // fades to nothing

private:
    void Path(const Box & box, f64 corner) const;
    void SetGradient(const Gradient & ramp, f64 top, f64 bottom) const;

    cairo_t * m_to;
    Box m_all;
};

// Paints each cell of a picture, or its only one, and writes the file.
//
// A quad spreads the texels' distances over its width, so that the last column and row of what it shows are all but
// unseen. Each cell is therefore painted one texel smaller, and its edge repeated there.
using SpritePainter = std::function<void(const Brush & brush, u32 cell)>;
Image SpritePaint(const SkinArt & art, const SpritePainter & paint);
void SpriteWrite(const SkinArt & art, const SpritePainter & paint,
              const SourceLocation & place = SourceLocation::current());
