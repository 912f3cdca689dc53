/*
 * Paints the shapes of the skin's images with Cairo and writes the finished images. Rectangles get
 * their outline from AddRectPath and their colours from SetGradient, and glows, shadows and panels
 * are layers of such rectangles. SpriteWrite lets SpritePaint call the painter once per cell,
 * checks the stretched columns, and only then writes the image. The brush's methods are const but
 * change the state of the Cairo context. Those that set a clip, a fill rule or an operator save
 * and restore the state, while the source and the line width stay as last set.
 */
#include "sandbox/builder/brush.h"
#include <algorithm>
#include <cmath>

static constexpr f64 PI = 3.14159265358979;

static void SetColor(cairo_t * cairo, const Color & color) {
    cairo_set_source_rgba(cairo, color.r, color.g, color.b, color.a);
}

static void AddStop(cairo_pattern_t * pattern, f64 offset, const Color & color) {
    cairo_pattern_add_color_stop_rgba(pattern, offset, color.r, color.g, color.b, color.a);
}

// The gradient runs straight down from top to bottom in the current coordinates. Beyond both ends
// Cairo continues the end colours.
void Brush::SetGradient(const Gradient & gradient, f64 top, f64 bottom) const {
    cairo_pattern_t * pattern = cairo_pattern_create_linear(0, top, 0, bottom);
    AddStop(pattern, 0, gradient.top);
    AddStop(pattern, 1, gradient.bottom);
    cairo_set_source(m_cairo, pattern);
    // The context holds its own reference to the pattern, so this one can be given up at once.
    cairo_pattern_destroy(pattern);
}

void Brush::AddRectPath(const Box & box, f64 cornerRadius) const {
    // A radius above half the shorter side would make the arcs overlap: 8 in a box of 40 by 10
    // becomes 5. The inner maximum keeps the upper limit from going below 0, as clamp requires.
    const f64 r = std::clamp(cornerRadius, 0.0, std::max(0.0, std::min(box.w, box.h) / 2));
    // Starts a sub-path and keeps the earlier ones, because StrokeRect puts two outlines into one
    // path. It also prevents a line from the previous point to the first arc.
    cairo_new_sub_path(m_cairo);
    if (r == 0) {
        cairo_rectangle(m_cairo, box.x, box.y, box.w, box.h);
        return;
    }
    // The corners follow clockwise from the top right, and Cairo joins each arc to the one before
    // with a straight edge.
    cairo_arc(m_cairo, box.Right() - r, box.y + r, r, -PI / 2, 0);
    cairo_arc(m_cairo, box.Right() - r, box.Bottom() - r, r, 0, PI / 2);
    cairo_arc(m_cairo, box.x + r, box.Bottom() - r, r, PI / 2, PI);
    cairo_arc(m_cairo, box.x + r, box.y + r, r, PI, PI * 3 / 2);
    cairo_close_path(m_cairo);
}

void Brush::FillRect(const Box & box, const Gradient & gradient, f64 cornerRadius) const {
    if (box.w <= 0 || box.h <= 0) return;
    AddRectPath(box, cornerRadius);
    SetGradient(gradient, box.y, box.Bottom());
    cairo_fill(m_cairo);
}

// Fills the area between the box and a smaller one, so the whole width lies inside the box. With
// the even-odd rule the inner outline cuts a hole. Its radius shrinks by the width, which keeps
// both curves around the same centre.
void Brush::StrokeRect(const Box & box, const Gradient & gradient, f64 cornerRadius, f64 width) const {
    cairo_save(m_cairo);
    cairo_set_fill_rule(m_cairo, CAIRO_FILL_RULE_EVEN_ODD);
    AddRectPath(box, cornerRadius);
    AddRectPath(box.Inset(width), cornerRadius - width);
    SetGradient(gradient, box.y, box.Bottom());
    cairo_fill(m_cairo);
    cairo_restore(m_cairo);
}

// Draws rings of one texel, fading outwards.
void Brush::Glow(const Box & box, const Color & color, f64 radius, f64 cornerRadius) const {
    // The opacity is the square of the distance left at the middle of the ring. With a radius of
    // 4, the first ring has 0.875² = 0.77 of the colour's opacity and the last 0.125² = 0.02.
    for (f64 ring = 1; ring <= radius; ++ring) {
        const f64 fraction = 1 - (ring - 0.5) / radius;
        StrokeRect(box.Inset(-ring), Fade(color, fraction * fraction), cornerRadius + ring);
    }
}

void Brush::InnerGlow(const Box & box, const Color & color, f64 radius, f64 cornerRadius) const {
    // Like Glow, but ring 0 lies on the box's own edge and the rest go inwards, so the corner
    // radius shrinks until it is 0.
    for (f64 ring = 0; ring < radius; ++ring) {
        const f64 fraction = 1 - (ring + 0.5) / radius;
        StrokeRect(box.Inset(ring), Fade(color, fraction * fraction), std::max(0.0, cornerRadius - ring));
    }
}

void Brush::Shadow(const Box & box, f64 radius, f64 opacity, f64 cornerRadius, f64 drop) const {
    Glow({box.x, box.y + drop, box.w, box.h}, Fade(BLACK, opacity), radius, cornerRadius);
}

// Darkens the top and the sides only. Each outline reaches beyond the bottom by at least the
// radius, where the clip removes it. At the sides, row 0 falls one texel outside the box, so the
// shadow there is a texel thinner than at the top.
void Brush::InnerShadow(const Box & box, f64 radius, f64 opacity, f64 cornerRadius) const {
    cairo_save(m_cairo);
    AddRectPath(box, cornerRadius);
    cairo_clip(m_cairo);
    for (f64 row = 0; row < radius; ++row) {
        const f64 fraction = 1 - row / radius;
        StrokeRect({box.x + row - 1, box.y + row, box.w - 2 * row + 2, box.h + radius},
                   Fade(BLACK, opacity * fraction * fraction), std::max(0.0, cornerRadius - row));
    }
    cairo_restore(m_cairo);
}

void Brush::DrawPanel(const Box & box, const PanelStyle & style) const {
    // An open side extends beyond the box, and is clipped.
    const f64 extraTop = style.isOpenTop ? 8 : 0, extraBottom = style.isOpenBottom ? 8 : 0;
    // Three nested boxes: the outline and the rim each show one texel, and the face takes the
    // rest.
    const Box outline = box.Inset(0, -extraTop, 0, -extraBottom), rim = outline.Inset(1),
              face = outline.Inset(2);
    const f64 cornerRadius = style.cornerRadius;
    cairo_save(m_cairo);
    cairo_rectangle(m_cairo, box.x, box.y, box.w, box.h);
    cairo_clip(m_cairo);
    FillRect(outline, OUTLINE, cornerRadius);
    StrokeRect(rim, style.rim, cornerRadius - 1);
    // The outline's colour also fills the area under the face. SOURCE replaces it, where OVER
    // would let it show through a translucent face.
    cairo_set_operator(m_cairo, CAIRO_OPERATOR_SOURCE);
    FillRect(face, style.face, cornerRadius - 2);
    cairo_set_operator(m_cairo, CAIRO_OPERATOR_OVER);
    // The sign chooses the look. At 0.1 the face gets a white line of opacity 0.1 at the top and a
    // black one of 0.2 at the bottom. At -0.1 it gets an inner shadow of 4 texels, and at 0
    // neither.
    if (style.highlight > 0) {
        FillRect({face.x + 1, face.y, face.w - 2, 1}, Fade(WHITE, style.highlight));
        FillRect({face.x + 1, face.Bottom() - 1, face.w - 2, 1}, Fade(BLACK, style.highlight * 2));
    } else if (style.highlight < 0) {
        InnerShadow(face, 4, -style.highlight, cornerRadius - 2);
    }
    cairo_restore(m_cairo);
}

void Brush::FillPolygon(std::initializer_list<Point> corners, const Gradient & gradient) const {
    // Reads the first corner, so the list must not be empty. The gradient then spans the polygon's
    // own height.
    f64 top = corners.begin()->y, bottom = top;
    cairo_new_path(m_cairo);
    for (const Point & point : corners) {
        cairo_line_to(m_cairo, point.x, point.y);
        top = std::min(top, point.y);
        bottom = std::max(bottom, point.y);
    }
    cairo_close_path(m_cairo);
    SetGradient(gradient, top, bottom);
    cairo_fill(m_cairo);
}

void Brush::StrokeLine(std::initializer_list<Point> points, const Color & color, f64 width,
                       LineEnds ends) const {
    cairo_new_path(m_cairo);
    for (const Point & point : points) cairo_line_to(m_cairo, point.x, point.y);
    if (ends == CLOSED_LINE) cairo_close_path(m_cairo);
    SetColor(m_cairo, color);
    cairo_set_line_width(m_cairo, width);
    cairo_set_line_cap(m_cairo, CAIRO_LINE_CAP_ROUND);
    cairo_set_line_join(m_cairo, CAIRO_LINE_JOIN_ROUND);
    cairo_stroke(m_cairo);
}

void Brush::FillCircle(const Point & centre, f64 radius, const Gradient & gradient) const {
    cairo_new_path(m_cairo);
    cairo_arc(m_cairo, centre.x, centre.y, radius, 0, 2 * PI);
    SetGradient(gradient, centre.y - radius, centre.y + radius);
    cairo_fill(m_cairo);
}

void Brush::StrokeCircle(const Point & centre, f64 radius, const Gradient & gradient, f64 width) const {
    cairo_new_path(m_cairo);
    // Cairo centres a stroke on its path. Radius 10 with width 2 puts the path at 9, so the line
    // covers 8 to 10 and stays within the radius.
    cairo_arc(m_cairo, centre.x, centre.y, radius - width / 2, 0, 2 * PI);
    SetGradient(gradient, centre.y - radius, centre.y + radius);
    cairo_set_line_width(m_cairo, width);
    cairo_stroke(m_cairo);
}

void Brush::FillGlow(const Point & centre, f64 radius, const Color & color) const {
    cairo_pattern_t * pattern =
        cairo_pattern_create_radial(centre.x, centre.y, 0, centre.x, centre.y, radius);
    // Cairo blends linearly between stops, so five of them approximate a quadratic fade: 1, 0.56,
    // 0.25, 0.06 and 0 of the colour's opacity.
    for (const f64 offset : {0.0, 0.25, 0.5, 0.75, 1.0})
        AddStop(pattern, offset, Fade(color, (1 - offset) * (1 - offset)));
    cairo_new_path(m_cairo);
    cairo_arc(m_cairo, centre.x, centre.y, radius, 0, 2 * PI);
    cairo_set_source(m_cairo, pattern);
    cairo_fill(m_cairo);
    cairo_pattern_destroy(pattern);
}

// --- files

static void RepeatEdges(Image * image, Coord2u topLeft, Coord2u dims) {
    u32 * const firstTexel = image->argb.data() + topLeft.y * image->width + topLeft.x;
    // Columns come first and the last row is left out, because the copy below fills it, corner
    // included. In a cell of 8 by 8, column 6 goes to column 7, then row 6 to row 7. A cell needs
    // at least two texels each way.
    for (u32 y = 0; y + 1 < dims.y; ++y) {
        u32 * const row = firstTexel + y * image->width;
        row[dims.x - 1] = row[dims.x - 2];
    }
    std::copy_n(firstTexel + (dims.y - 2) * image->width, dims.x, firstTexel + (dims.y - 1) * image->width);
}

Image SpritePaint(const SkinArt & art, const SpritePainter & paint) {
    const Coord2u cellDims = art.CellDims();
    // Except for custom cuts, the last column and row of a cell are kept from the painter and
    // filled by RepeatEdges afterwards.
    const u32 hiddenTexels = art.cut == SkinCut::CUSTOM ? 0 : 1;
    Canvas canvas(art.dims.x, art.dims.y);
    for (u32 i = 0; i < art.cells; ++i) {
        const CanvasCell clip(&canvas, i, cellDims.x, cellDims.y);
        const Box bounds = {0, 0, static_cast<f64>(cellDims.x - hiddenTexels),
                            static_cast<f64>(cellDims.y - hiddenTexels)};
        cairo_rectangle(canvas, bounds.x, bounds.y, bounds.w, bounds.h);
        // Keeps a painter that draws past its bounds, for example with a glow, out of the hidden
        // texels.
        cairo_clip(canvas);
        paint(Brush(canvas, bounds), i);
    }
    Image image = canvas;
    // Cells run row by row. With four columns, cell 5 is in column 1 of row 1.
    const u32 columns = art.dims.x / cellDims.x;
    for (u32 i = 0; hiddenTexels && i < art.cells; ++i)
        RepeatEdges(&image, {i % columns * cellDims.x, i / columns * cellDims.y}, cellDims);
    return image;
}

// The columns between the borders are stretched to any width. Unless they are equal, they would smear.
static bool IsStretchable(const SkinArt & art, const Image & image) {
    if (art.cut != SkinCut::SLICED_THIRDS && art.cut != SkinCut::SLICED_BORDERS) return true;
    const u32 lastColumn = art.dims.x - 1;
    // With a width of 64, thirds give the columns 21 to 42. Borders with parts 16 wide give 16 *
    // 63 / 64 = 15, so the columns 15 to 48.
    const u32 firstStretched =
        art.cut == SkinCut::SLICED_THIRDS ? lastColumn / 3 : art.partDims.x * lastColumn / art.dims.x;
    const u32 lastStretched = lastColumn - firstStretched;
    for (u32 y = 0; y < art.dims.y; ++y) {
        const u32 * const row = image.argb.data() + y * art.dims.x;
        // Compares one channel of a texel with the first stretched column of the same row. A
        // difference of up to 2 of 255 passes, which leaves room for rounding.
        const auto differsFromFirst = [&](u32 x, u32 shift) {
            return std::abs(static_cast<i32>(row[x] >> shift & 255) -
                            static_cast<i32>(row[firstStretched] >> shift & 255)) > 2;
        };
        for (u32 x = firstStretched; x <= lastStretched; ++x) {
            if (differsFromFirst(x, 24)) return false;
            // A texel with alpha 0 shows no colour, so its colour channels are not compared.
            if (row[x] >> 24 && (differsFromFirst(x, 16) || differsFromFirst(x, 8) || differsFromFirst(x, 0)))
                return false;
        }
    }
    return true;
}

void SpriteWrite(const SkinArt & art, const SpritePainter & paint, const SourceLocation & location) {
    const Image image = SpritePaint(art, paint);
    // Checks the finished image, with its edges already repeated, and reports the place in the
    // source that the caller passed.
    if (!IsStretchable(art, image))
        ContentFail(location.file, location.line, "image %u is not uniform where it is stretched", art.file);
    ImageWrite(art.file, image, IMAGE_SINGLE_LEVEL, location);
}
