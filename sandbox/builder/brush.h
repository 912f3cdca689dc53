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

struct Spot {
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
    constexpr Spot Middle() const { return {x + w / 2, y + h / 2}; }
};

// A raised or sunken slab: an outline, a thin rim of metal inside it, and its face.
struct Plate {
    Ramp face;
    Ramp rim = BRONZE_RIM;
    f64 corner = 3;
    f64 shine = 0.10;  // of the line where light meets the face's upper edge; below 0 it lies in shadow
    bool isOpenTop = false;
    bool isOpenBottom = false;
};

class Brush {
public:
    Brush(cairo_t * target, const Box & all) : m_to(target), m_all(all) {}

    const Box & All() const { return m_all; }
    cairo_t * Cairo() const { return m_to; }

    void Fill(const Box & box, const Ramp & ramp, f64 corner = 0) const;
    void Rim(const Box & box, const Ramp & ramp, f64 corner = 0, f64 width = 1) const;  // inside the box
    void Shadow(const Box & box, f64 reach, f64 strength, f64 corner = 3, f64 drop = 1) const;  // around it
    void Glow(const Box & box, const Paint & colour, f64 reach, f64 corner = 3) const;          // around it
    void InnerGlow(const Box & box, const Paint & colour, f64 reach, f64 corner = 3) const;
    void InnerShadow(const Box & box, f64 reach, f64 strength, f64 corner = 2) const;  // from above
    void Slab(const Box & box, const Plate & plate) const;

    void Shape(std::initializer_list<Spot> corners, const Ramp & ramp) const;
    void Stroke(std::initializer_list<Spot> points, const Paint & colour, f64 width,
                bool isClosed = false) const;
    void Disc(const Spot & middle, f64 radius, const Ramp & ramp) const;
    void Ring(const Spot & middle, f64 radius, const Ramp & ramp, f64 width = 1) const;
    void Light(const Spot & middle, f64 radius, const Paint & colour) const;  // fades to nothing

private:
    void Path(const Box & box, f64 corner) const;
    void SetRamp(const Ramp & ramp, f64 top, f64 bottom) const;

    cairo_t * m_to;
    Box m_all;
};

// Paints each cell of a picture, or its only one, and writes the file.
//
// A quad spreads the texels' distances over its width, so that the last column and row of what it shows are all but
// unseen. Each cell is therefore painted one texel smaller, and its edge repeated there.
using BrushPaint = std::function<void(const Brush & brush, u32 cell)>;
Picture ArtPaint(const SkinArt & art, const BrushPaint & paint);
void ArtWrite(const SkinArt & art, const BrushPaint & paint,
              const SourceLocation & place = SourceLocation::current());
