#include "sandbox/builder/brush.h"
#include <algorithm>
#include <cmath>

static constexpr f64 PI = 3.14159265358979;

static void SetColour(cairo_t * to, const Color & c) { cairo_set_source_rgba(to, c.r, c.g, c.b, c.a); }

static void AddStop(cairo_pattern_t * pattern, f64 at, const Color & c) {
    cairo_pattern_add_color_stop_rgba(pattern, at, c.r, c.g, c.b, c.a);
}

void Brush::SetGradient(const Gradient & ramp, f64 top, f64 bottom) const {
    cairo_pattern_t * pattern = cairo_pattern_create_linear(0, top, 0, bottom);
    AddStop(pattern, 0, ramp.top);
    AddStop(pattern, 1, ramp.bottom);
    cairo_set_source(m_to, pattern);
    cairo_pattern_destroy(pattern);
}

void Brush::Path(const Box & box, f64 corner) const {
    const f64 r = std::clamp(corner, 0.0, std::max(0.0, std::min(box.w, box.h) / 2));
    cairo_new_sub_path(m_to);
    if (r == 0) {
        cairo_rectangle(m_to, box.x, box.y, box.w, box.h);
        return;
    }
    cairo_arc(m_to, box.Right() - r, box.y + r, r, -PI / 2, 0);
    cairo_arc(m_to, box.Right() - r, box.Bottom() - r, r, 0, PI / 2);
    cairo_arc(m_to, box.x + r, box.Bottom() - r, r, PI / 2, PI);
    cairo_arc(m_to, box.x + r, box.y + r, r, PI, PI * 3 / 2);
    cairo_close_path(m_to);
}

void Brush::FillRect(const Box & box, const Gradient & ramp, f64 corner) const {
    if (box.w <= 0 || box.h <= 0) return;
    Path(box, corner);
    SetGradient(ramp, box.y, box.Bottom());
    cairo_fill(m_to);
}

void Brush::StrokeRect(const Box & box, const Gradient & ramp, f64 corner, f64 width) const {
    cairo_save(m_to);
    cairo_set_fill_rule(m_to, CAIRO_FILL_RULE_EVEN_ODD);
    Path(box, corner);
    Path(box.Inset(width), corner - width);
    SetGradient(ramp, box.y, box.Bottom());
    cairo_fill(m_to);
    cairo_restore(m_to);
}

// Rings of one texel, each fainter than the one inside it.
void Brush::Glow(const Box & box, const Color & colour, f64 reach, f64 corner) const {
    for (f64 ring = 1; ring <= reach; ++ring) {
        const f64 share = 1 - (ring - 0.5) / reach;
        StrokeRect(box.Inset(-ring), Fade(colour, share * share), corner + ring);
    }
}

void Brush::InnerGlow(const Box & box, const Color & colour, f64 reach, f64 corner) const {
    for (f64 ring = 0; ring < reach; ++ring) {
        const f64 share = 1 - (ring + 0.5) / reach;
        StrokeRect(box.Inset(ring), Fade(colour, share * share), std::max(0.0, corner - ring));
    }
}

void Brush::Shadow(const Box & box, f64 reach, f64 strength, f64 corner, f64 drop) const {
    Glow({box.x, box.y + drop, box.w, box.h}, Fade(BLACK, strength), reach, corner);
}

void Brush::InnerShadow(const Box & box, f64 reach, f64 strength, f64 corner) const {
    cairo_save(m_to);
    Path(box, corner);
    cairo_clip(m_to);
    for (f64 row = 0; row < reach; ++row) {
        const f64 share = 1 - row / reach;
        StrokeRect({box.x + row - 1, box.y + row, box.w - 2 * row + 2, box.h + reach},
            Fade(BLACK, strength * share * share), std::max(0.0, corner - row));
    }
    cairo_restore(m_to);
}

void Brush::Slab(const Box & box, const SlabStyle & plate) const {
    // What is open goes on beyond the picture's edge, where it is cut.
    const f64 above = plate.isOpenTop ? 8 : 0, below = plate.isOpenBottom ? 8 : 0;
    const Box all = box.Inset(0, -above, 0, -below), rim = all.Inset(1), face = all.Inset(2);
    const f64 corner = plate.cornerRadius;
    cairo_save(m_to);
    cairo_rectangle(m_to, box.x, box.y, box.w, box.h);
    cairo_clip(m_to);
    FillRect(all, OUTLINE, corner);
    StrokeRect(rim, plate.rim, corner - 1);
    cairo_set_operator(m_to, CAIRO_OPERATOR_SOURCE);
    FillRect(face, plate.face, corner - 2);
    cairo_set_operator(m_to, CAIRO_OPERATOR_OVER);
    if (plate.highlight > 0) {
        FillRect({face.x + 1, face.y, face.w - 2, 1}, Fade(WHITE, plate.highlight));
        FillRect({face.x + 1, face.Bottom() - 1, face.w - 2, 1}, Fade(BLACK, plate.highlight * 2));
    } else if (plate.highlight < 0) {
        InnerShadow(face, 4, -plate.highlight, corner - 2);
    }
    cairo_restore(m_to);
}

void Brush::FillPolygon(std::initializer_list<Point> corners, const Gradient & ramp) const {
    f64 top = corners.begin()->y, bottom = top;
    cairo_new_path(m_to);
    for (const Point & spot : corners) {
        cairo_line_to(m_to, spot.x, spot.y);
        top = std::min(top, spot.y);
        bottom = std::max(bottom, spot.y);
    }
    cairo_close_path(m_to);
    SetGradient(ramp, top, bottom);
    cairo_fill(m_to);
}

void Brush::StrokeLine(std::initializer_list<Point> points, const Color & colour, f64 width, bool isClosed) const {
    cairo_new_path(m_to);
    for (const Point & spot : points) cairo_line_to(m_to, spot.x, spot.y);
    if (isClosed) cairo_close_path(m_to);
    SetColour(m_to, colour);
    cairo_set_line_width(m_to, width);
    cairo_set_line_cap(m_to, CAIRO_LINE_CAP_ROUND);
    cairo_set_line_join(m_to, CAIRO_LINE_JOIN_ROUND);
    cairo_stroke(m_to);
}

void Brush::FillCircle(const Point & middle, f64 radius, const Gradient & ramp) const {
    cairo_new_path(m_to);
    cairo_arc(m_to, middle.x, middle.y, radius, 0, 2 * PI);
    SetGradient(ramp, middle.y - radius, middle.y + radius);
    cairo_fill(m_to);
}

void Brush::StrokeCircle(const Point & middle, f64 radius, const Gradient & ramp, f64 width) const {
    cairo_new_path(m_to);
    cairo_arc(m_to, middle.x, middle.y, radius - width / 2, 0, 2 * PI);
    SetGradient(ramp, middle.y - radius, middle.y + radius);
    cairo_set_line_width(m_to, width);
    cairo_stroke(m_to);
}

void Brush::FillGlow(const Point & middle, f64 radius, const Color & colour) const {
    cairo_pattern_t * pattern =
        cairo_pattern_create_radial(middle.x, middle.y, 0, middle.x, middle.y, radius);
    for (const f64 at : {0.0, 0.25, 0.5, 0.75, 1.0}) AddStop(pattern, at, Fade(colour, (1 - at) * (1 - at)));
    cairo_new_path(m_to);
    cairo_arc(m_to, middle.x, middle.y, radius, 0, 2 * PI);
    cairo_set_source(m_to, pattern);
    cairo_fill(m_to);
    cairo_pattern_destroy(pattern);
}

// --- files

static void RepeatEdges(Image * picture, Coord2u at, Coord2u dims) {
    u32 * const first = picture->argb.data() + at.y * picture->width + at.x;
    for (u32 y = 0; y + 1 < dims.y; ++y) {
        u32 * const row = first + y * picture->width;
        row[dims.x - 1] = row[dims.x - 2];
    }
    std::copy_n(first + (dims.y - 2) * picture->width, dims.x, first + (dims.y - 1) * picture->width);
}

Image SpritePaint(const SkinArt & art, const SpritePainter & paint) {
    const Coord2u cell = art.CellDims();
    const u32 unseen = art.cut == SkinCut::CUSTOM ? 0 : 1;
    Canvas canvas(art.dims.x, art.dims.y);
    for (u32 i = 0; i < art.cells; ++i) {
        const CanvasCell clip(&canvas, i, cell.x, cell.y);
        const Box all = {0, 0, static_cast<f64>(cell.x - unseen), static_cast<f64>(cell.y - unseen)};
        cairo_rectangle(canvas, all.x, all.y, all.w, all.h);
        cairo_clip(canvas);
        paint(Brush(canvas, all), i);
    }
    Image picture = canvas;
    const u32 columns = art.dims.x / cell.x;
    for (u32 i = 0; unseen && i < art.cells; ++i)
        RepeatEdges(&picture, {i % columns * cell.x, i / columns * cell.y}, cell);
    return picture;
}

// The columns between the borders are drawn out to any width: what differs among them would smear.
static bool IsStretchEven(const SkinArt & art, const Image & picture) {
    if (art.cut != SkinCut::SLICED_THIRDS && art.cut != SkinCut::SLICED_BORDERS) return true;
    const u32 end = art.dims.x - 1;
    const u32 first = art.cut == SkinCut::SLICED_THIRDS ? end / 3 : art.part.x * end / art.dims.x;
    const u32 last = end - first;
    for (u32 y = 0; y < art.dims.y; ++y) {
        const u32 * const row = picture.argb.data() + y * art.dims.x;
        const auto differs = [&](u32 x, u32 shift) {
            return std::abs(static_cast<i32>(row[x] >> shift & 255) -
                            static_cast<i32>(row[first] >> shift & 255)) > 2;
        };
        for (u32 x = first; x <= last; ++x) {
            if (differs(x, 24)) return false;
            if (row[x] >> 24 && (differs(x, 16) || differs(x, 8) || differs(x, 0))) return false;
        }
    }
    return true;
}

void SpriteWrite(const SkinArt & art, const SpritePainter & paint, const SourceLocation & place) {
    const Image picture = SpritePaint(art, paint);
    if (!IsStretchEven(art, picture))
        ContentFail(place.file, place.line, "picture %u is uneven where it is stretched", art.file);
    ImageWrite(art.file, picture, IMAGE_SINGLE_LEVEL, place);
}
