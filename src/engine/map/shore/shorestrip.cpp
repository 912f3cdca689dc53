#include "engine/map/shore/shorestrip.h"

constexpr f32 TEXELS_PER_UNIT = 112.0f / 96;

static Coord2f Way(const Coord2f & from, const Coord2f & to) { return {to.x - from.x, to.y - from.y}; }

// To the left of the line, over its nearest pieces, so that the strip bends softly.
static Coord2f NormalAt(const ShoreLine & line, u32 index) {
    constexpr i32 FEW_POINTS = 8;
    const i32 count = static_cast<i32>(line.points.size()), at = static_cast<i32>(index);
    const i32 reach = line.isLoop && count < FEW_POINTS ? 1 : 2;
    Coord2f sum = {};
    for (i32 i = at - reach; i < at + reach; ++i) {
        if (!line.isLoop && (i < 0 || i + 1 >= count)) continue;
        const u32 from = static_cast<u32>((i + count) % count),
                  to = static_cast<u32>((i + 1 + count) % count);
        const Coord2f way = Way(line.points[from], line.points[to]);
        sum.x -= way.y, sum.y += way.x;
    }
    const f32 length = std::hypot(sum.x, sum.y);
    return length > 0 ? Coord2f{sum.x / length, sum.y / length} : Coord2f{};
}

namespace {

class Strip {
public:
    Strip(const ShoreLine & line, const Coord2u & dims, ShoreStrip * out)
        : m_line(line), m_width(static_cast<f32>(dims.y) / TEXELS_PER_UNIT), m_out(out) {}

    void AddPoint(u32 index, f32 u) {
        const u32 last = static_cast<u32>(m_line.points.size()) - 1;
        const Coord2f at = m_line.points[index], normal = NormalAt(m_line, index);
        const bool isEnd = !m_line.isLoop && (index == 0 || index == last);
        const u32 alpha = isEnd ? 0 : static_cast<u32>(m_line.opacity * 255);
        const f32 z = m_line.height - 1;
        m_out->vertices.Add(
            {{at.x + m_width * normal.x, at.y + m_width * normal.y, z / 2}, 0xFFFFFF, {u, 1}});
        m_out->vertices.Add({{at.x, at.y, z}, 0xFFFFFF | alpha << 24, {u, 0}});
    }
    // Between the last four vertices. In a narrow bay the strip may fold over itself: its far side is turned then.
    void AddPiece() {
        const u32 first = m_out->vertices.Count() - 4;
        EnvVertex * corners = &m_out->vertices[first];
        const auto place = [=](u32 i) { return corners[i].position; };
        const f32 turn = (place(3).x - place(2).x) * (place(0).y - place(2).y) -
                         (place(3).y - place(2).y) * (place(0).x - place(2).x);
        if (turn > 0) std::swap(corners[0], corners[2]);
        for (const u32 corner : {0, 3, 1, 0, 2, 3}) m_out->indices.Add(static_cast<u16>(first + corner));
    }

private:
    const ShoreLine & m_line;
    const f32 m_width;
    ShoreStrip * m_out;
};

}  // namespace

void ShoreStripBuild(const ShoreLine & line, const Rect2f & square, const Coord2u & dims, ShoreStrip * out) {
    constexpr u32 MOST_VERTICES = 0x10000 - 4;
    const u32 points = static_cast<u32>(line.points.size());
    if (points < 2) return;
    const auto isInside = [&](const Coord2f & point) {
        return point.x >= square.x0 && point.x < square.x1 && point.y >= square.y0 && point.y < square.y1;
    };
    Strip strip(line, dims, out);
    bool isOpen = false;  // the last point's vertices are there already
    f32 u = 0;
    const u32 pieces = line.isLoop ? points : points - 1;
    for (u32 i = 0; i < pieces && out->vertices.Count() < MOST_VERTICES; ++i) {
        const u32 next = (i + 1) % points;
        const Coord2f way = Way(line.points[i], line.points[next]);
        const f32 length = std::hypot(way.x, way.y) * TEXELS_PER_UNIT / static_cast<f32>(dims.x);
        if (isInside(line.points[i])) {
            if (!isOpen) strip.AddPoint(i, u);
            strip.AddPoint(next, u + length);
            strip.AddPiece();
            isOpen = isInside(line.points[next]);
        }
        u += length;
    }
}
