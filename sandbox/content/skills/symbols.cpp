// Curves in the symbols of skill icons.
#include "sandbox/content/skills/symbols.h"

void FillCurve(const Brush & brush, const std::vector<Point> & points, const Gradient & gradient) {
    // Wraps past the end, so the last segment returns to points[0]. points must not be empty.
    const auto point = [&](usize i) { return points[i % points.size()]; };
    cairo_t * const cairo = brush.Cairo();
    cairo_new_path(cairo);
    cairo_move_to(cairo, points[0].x, points[0].y);
    for (usize i = 0; i < points.size(); ++i) {
        // Adding the size before subtracting 1 keeps the unsigned index from dropping below 0:
        // with 5 points, i = 0 gives 4.
        const Point previous = point(i + points.size() - 1), from = point(i), end = point(i + 1),
                    next = point(i + 2);
        // The tangent at a point is half the vector between its neighbours, and a Bezier control
        // lies a third of it away, hence / 6.
        cairo_curve_to(cairo, from.x + (end.x - previous.x) / 6, from.y + (end.y - previous.y) / 6,
                       end.x - (next.x - from.x) / 6, end.y - (next.y - from.y) / 6, end.x, end.y);
    }
    // Curves can bulge past their points, so the gradient spans the path's extents.
    f64 left, top, right, bottom;
    cairo_path_extents(cairo, &left, &top, &right, &bottom);
    cairo_pattern_t * const gradientPattern = cairo_pattern_create_linear(0, top, 0, bottom);
    cairo_pattern_add_color_stop_rgba(gradientPattern, 0, gradient.top.r, gradient.top.g, gradient.top.b,
                                      gradient.top.a);
    cairo_pattern_add_color_stop_rgba(gradientPattern, 1, gradient.bottom.r, gradient.bottom.g,
                                      gradient.bottom.b, gradient.bottom.a);
    cairo_set_source(cairo, gradientPattern);
    // The context holds its own reference.
    cairo_pattern_destroy(gradientPattern);
    cairo_fill(cairo);
}

void StrokeArc(const Brush & brush, const Point & centre, f64 radius, f64 fromAngle, f64 toAngle,
               const Color & color, f64 width) {
    cairo_t * const cairo = brush.Cairo();
    // Without this, cairo_arc would first add a line from the old current point.
    cairo_new_path(cairo);
    cairo_arc(cairo, centre.x, centre.y, radius, fromAngle, toAngle);
    cairo_set_source_rgba(cairo, color.r, color.g, color.b, color.a);
    cairo_set_line_width(cairo, width);
    cairo_stroke(cairo);
}
