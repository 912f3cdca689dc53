/*
 * Builds the triangles that carry the surf of one shore line within one square of the map. The
 * builder adds two vertices per point, one on the line and one pushed out to its left, and joins
 * each pair with the one before it. The walk covers the whole line, even outside the square, so
 * that texture coordinates agree between squares.
 */
#include "engine/map/shore/shorestrip.h"

constexpr f32 TEXELS_PER_UNIT = 112.0f / 96;

static Coord2f Delta(const Coord2f & from, const Coord2f & to) { return {to.x - from.x, to.y - from.y}; }

// Normal to the left of the line, averaged over neighbouring segments for a smooth strip.
static Coord2f GetSmoothedNormal(const ShoreLine & line, u32 index) {
    constexpr i32 SMALL_LOOP = 8;
    const i32 count = static_cast<i32>(line.points.size()), center = static_cast<i32>(index);
    // Radius 2 averages two segments on each side of the point; small loops use one, as two would
    // reach too far around.
    const i32 radius = line.isLoop && count < SMALL_LOOP ? 1 : 2;
    Coord2f sum = {};
    for (i32 i = center - radius; i < center + radius; ++i) {
        if (!line.isLoop && (i < 0 || i + 1 >= count)) continue;
        // i can be -2, so count is added to keep the remainder from being negative.
        const u32 from = static_cast<u32>((i + count) % count),
                  to = static_cast<u32>((i + 1 + count) % count);
        const Coord2f delta = Delta(line.points[from], line.points[to]);
        // A segment (3, 0) adds (0, 3), which points left. Long segments weigh more.
        sum.x -= delta.y, sum.y += delta.x;
    }
    const f32 length = std::hypot(sum.x, sum.y);
    // Segments that cancel out give a zero normal instead of a division by 0.
    return length > 0 ? Coord2f{sum.x / length, sum.y / length} : Coord2f{};
}

namespace {

class StripBuilder {
public:
    StripBuilder(const ShoreLine & line, const Coord2u & textureDims, ShoreStrip * strip)
        : m_line(line), m_width(static_cast<f32>(textureDims.y) / TEXELS_PER_UNIT), m_strip(strip) {}

    void AddVertexPair(u32 index, f32 u) {
        const u32 last = static_cast<u32>(m_line.points.size()) - 1;
        const Coord2f position = m_line.points[index], normal = GetSmoothedNormal(m_line, index);
        const bool isEnd = !m_line.isLoop && (index == 0 || index == last);
        const u32 alpha = isEnd ? 0 : static_cast<u32>(m_line.opacity * 255);
        // At height 3 this vertex gets z 2 and the outer one 1.
        const f32 z = m_line.height - 1;
        // The outer edge is transparent.
        m_strip->vertices.Add(
            {{position.x + m_width * normal.x, position.y + m_width * normal.y, z / 2}, 0xFFFFFF, {u, 1}});
        m_strip->vertices.Add({{position.x, position.y, z}, 0xFFFFFF | alpha << 24, {u, 0}});
    }
    // Connects the last four vertices. In narrow bays the strip can overlap itself; then the far side is swapped.
    void AddSegment() {
        // Corners 0 and 2 are the outer vertices, 1 and 3 those on the line, in the order in which
        // AddVertexPair adds them.
        const u32 first = m_strip->vertices.Count() - 4;
        EnvVertex * corners = &m_strip->vertices[first];
        const auto position = [=](u32 i) { return corners[i].position; };
        const f32 winding = (position(3).x - position(2).x) * (position(0).y - position(2).y) -
                            (position(3).y - position(2).y) * (position(0).x - position(2).x);
        if (winding > 0) std::swap(corners[0], corners[2]);  // the strip overlaps itself
        for (const u32 corner : {0, 3, 1, 0, 2, 3}) m_strip->indices.Add(static_cast<u16>(first + corner));
    }

private:
    const ShoreLine & m_line;
    const f32 m_width;
    ShoreStrip * m_strip;
};

}  // namespace

void ShoreStripBuild(const ShoreLine & line, const Rect2f & cellRect, const Coord2u & textureDims,
                     ShoreStrip * strip) {
    // Indices are u16. A step adds up to four vertices, so it must start below this limit.
    constexpr u32 MAX_VERTICES = 0x10000 - 4;
    const u32 pointCount = static_cast<u32>(line.points.size());
    if (pointCount < 2) return;
    // Half open, so a point on a shared edge belongs to one square only.
    const auto isInside = [&](const Coord2f & point) {
        return point.x >= cellRect.x0 && point.x < cellRect.x1 && point.y >= cellRect.y0 &&
               point.y < cellRect.y1;
    };
    StripBuilder builder(line, textureDims, strip);
    bool isPointAdded = false;  // the previous segment already added this point
    f32 u = 0;
    const u32 segmentCount = line.isLoop ? pointCount : pointCount - 1;
    for (u32 i = 0; i < segmentCount && strip->vertices.Count() < MAX_VERTICES; ++i) {
        const u32 next = (i + 1) % pointCount;
        const Coord2f delta = Delta(line.points[i], line.points[next]);
        // In repeats of the texture: 96 units are 112 texels, or 0.875 of a width of 128.
        const f32 length = std::hypot(delta.x, delta.y) * TEXELS_PER_UNIT / static_cast<f32>(textureDims.x);
        if (isInside(line.points[i])) {
            if (!isPointAdded) builder.AddVertexPair(i, u);
            builder.AddVertexPair(next, u + length);
            builder.AddSegment();
            isPointAdded = isInside(line.points[next]);
        }
        // Also grows for skipped segments, or the texture would break at the borders of squares.
        u += length;
    }
}
