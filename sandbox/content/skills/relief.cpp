#include "sandbox/content/skills/relief.h"
#include "sandbox/builder/model/vec.h"
#include <algorithm>
#include <cmath>
#include <span>

namespace {

constexpr u32 SAMPLES_PER_TEXEL = 4;                  // along each side
constexpr f32 BEVEL_SAMPLES = 5 * SAMPLES_PER_TEXEL;  // samples from an edge to the full height

f32 GetChannel(u32 argb, u32 shift) { return static_cast<f32>(argb >> shift & 0xFF) / 255; }

// A sudden change of colour is an edge between two parts of the drawing. Gradients are not.
bool IsEdgeBetween(u32 argbA, u32 argbB) {
    constexpr f32 MIN_DIFFERENCE = 0.1f;
    for (const u32 shift : {0u, 8u, 16u, 24u})
        if (std::fabs(GetChannel(argbA, shift) - GetChannel(argbB, shift)) > MIN_DIFFERENCE) return true;
    return false;
}

// Returns each sample's distance from the closest edge, clamped to BEVEL_SAMPLES.
std::vector<f32> MeasureEdgeDistances(std::span<const u32> argb, usize width) {
    constexpr usize EDGE_WIDTH = 2;  // width of antialiased edges, samples
    constexpr f32 DIAGONAL = 1.41421356f;
    std::vector<f32> distances(argb.size(), BEVEL_SAMPLES);
    for (usize i = 0; i + EDGE_WIDTH * width < argb.size(); ++i)
        if (IsEdgeBetween(argb[i], argb[i + EDGE_WIDTH]) ||
            IsEdgeBetween(argb[i], argb[i + EDGE_WIDTH * width]))
            distances[i + EDGE_WIDTH / 2 * (width + 1)] = 0;
    const auto updateDistance = [&](usize to, usize from, f32 step) {
        distances[to] = std::min(distances[to], distances[from] + step);
    };
    for (usize i = width + 1; i < argb.size(); ++i) {
        updateDistance(i, i - 1, 1), updateDistance(i, i - width, 1);
        updateDistance(i, i - width - 1, DIAGONAL), updateDistance(i, i - width + 1, DIAGONAL);
    }
    for (usize i = argb.size() - width - 1; i--;) {
        updateDistance(i, i + 1, 1), updateDistance(i, i + width, 1);
        updateDistance(i, i + width + 1, DIAGONAL), updateDistance(i, i + width - 1, DIAGONAL);
    }
    return distances;
}

// Each part is rounded, and highest where it is farthest from its edges.
std::vector<f32> MakeHeights(std::span<const u32> argb, usize width) {  // in samples
    constexpr f32 MAX_HEIGHT = 0.6f * BEVEL_SAMPLES;
    std::vector<f32> heights = MeasureEdgeDistances(argb, width);
    for (f32 & height : heights) {
        const f32 distanceFromTop = 1 - height / BEVEL_SAMPLES;
        height = MAX_HEIGHT * std::sqrt(1 - distanceFromTop * distanceFromTop);
    }
    // Blurs along rows, then along columns, to smooth the creases between distances.
    constexpr usize BLUR_RADIUS = 2;
    for (const usize step : {usize{1}, width}) {
        const std::vector<f32> unsmoothed = heights;
        for (usize i = BLUR_RADIUS * step; i + BLUR_RADIUS * step < heights.size(); ++i)
            heights[i] = (unsmoothed[i - 2 * step] + unsmoothed[i - step] + unsmoothed[i] +
                          unsmoothed[i + step] + unsmoothed[i + 2 * step]) /
                         (2 * BLUR_RADIUS + 1);
    }
    for (usize i = 0; i < heights.size(); ++i) {  // adds irregularities, as if made by hand
        const f32 x = static_cast<f32>(i % width), y = static_cast<f32>(i / width);
        heights[i] += Noise(x / 12, y / 12, 64, 1) + 0.35f * Noise(x / 4, y / 4, 64, 2);
    }
    return heights;
}

// Lights the drawing. Surfaces that face the viewer keep their colour. Colours are premultiplied by alpha.
void ApplyLighting(std::span<u32> argb, usize width) {
    const std::vector<f32> heights = MakeHeights(argb, width);
    const Coord3f toLight = Normalize({-0.5f, -0.62f, 0.6f}),
                  toHighlight = Normalize(toLight + Coord3f{0, 0, 1});
    for (usize i = 0; i + width < argb.size(); ++i) {
        const Coord3f normal = Normalize({heights[i] - heights[i + 1], heights[i] - heights[i + width], 1});
        const f32 alpha = GetChannel(argb[i], 24),
                  brightness = 0.45f + 0.55f * std::max(0.0f, MathDot3(normal, toLight)) / toLight.z,
                  highlight = 0.5f * std::pow(std::max(0.0f, MathDot3(normal, toHighlight)), 40.0f) *
                              SmoothStep(1, 0.9f, normal.z);
        u32 lit = argb[i] & 0xFF000000;
        for (const u32 shift : {0u, 8u, 16u}) {
            const f32 color = GetChannel(argb[i], shift) * brightness + highlight * alpha;
            lit |= static_cast<u32>(std::min(color, alpha) * 255) << shift;
        }
        argb[i] = lit;
    }
}

}  // namespace

void SkillsPaintRelief(const Brush & brush, const std::function<void(const Brush &)> & draw) {
    const Canvas canvas(static_cast<u32>(brush.Bounds().w) * SAMPLES_PER_TEXEL,
                        static_cast<u32>(brush.Bounds().h) * SAMPLES_PER_TEXEL);
    cairo_scale(canvas, SAMPLES_PER_TEXEL, SAMPLES_PER_TEXEL);
    draw(Brush(canvas, brush.Bounds()));
    cairo_surface_t * const surface = cairo_get_target(canvas);
    cairo_surface_flush(surface);
    ApplyLighting({reinterpret_cast<u32 *>(cairo_image_surface_get_data(surface)),
                   usize{canvas.Width()} * canvas.Height()},
                  canvas.Width());
    cairo_surface_mark_dirty(surface);

    // the first two form an outline
    constexpr Point SHADOWS[] = {{-0.7, -0.7}, {0.7, 0}, {1.2, 1.5}, {1.8, 2.8}};
    cairo_t * const cairo = brush.Cairo();
    cairo_save(cairo);
    cairo_scale(cairo, 1.0 / SAMPLES_PER_TEXEL, 1.0 / SAMPLES_PER_TEXEL);
    cairo_set_source_rgba(cairo, 0, 0, 0, 0.3);
    for (const auto & [x, y] : SHADOWS)
        cairo_mask_surface(cairo, surface, x * SAMPLES_PER_TEXEL, y * SAMPLES_PER_TEXEL);
    cairo_set_source_surface(cairo, surface, 0, 0);
    cairo_paint(cairo);
    cairo_restore(cairo);
}
