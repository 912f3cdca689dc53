// compassview.h - what all layers of the compass share: where the world lies on its disc, and how they draw on it.
//
// A place goes three steps: from the world to an offset from the middle, in parts of the disc's size, turned with the
// camera; then, if it is too far away, onto a circle; then to a point of the frame.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/owner.h"
#include "engine/frame/frame.h"
#include "engine/gr/model/grdyn.h"
#include "qv/const/constskin.h"
#include <cmath>

constexpr f32 COMPASS_RADIUS = 0.40625f;  // of the map, in parts of the disc
constexpr f32 COMPASS_REACH = 4500;       // and in the world
constexpr f32 COMPASS_ART_SIZE = 256;     // the disc for which its pictures are painted

struct CompassView {
    Rect2f  disc = {};  // in the frame
    Coord2f centre = {};
    Coord2f direction = {0, 1};  // what is up; of length 1

    f32     Size() const { return MathMin(disc.x1 - disc.x0, disc.y1 - disc.y0); }
    f32     Pixels(f32 texels) const { return Size() * texels / COMPASS_ART_SIZE; }
    Coord2f Offset(const Coord2f & place) const {
        constexpr f32 SCALE = COMPASS_RADIUS / COMPASS_REACH;
        const f32     x = (place.x - centre.x) * SCALE, y = (place.y - centre.y) * SCALE;
        return {direction.y * x - direction.x * y, direction.x * x + direction.y * y};
    }
    Coord2f Point(const Coord2f & offset) const {
        return {disc.x0 + (offset.x + 0.5f) * (disc.x1 - disc.x0),
                disc.y0 + (offset.y + 0.5f) * (disc.y1 - disc.y0)};
    }
    Coord2f OffsetOf(const Coord2f & point) const {
        return {(point.x - disc.x0) / (disc.x1 - disc.x0) - 0.5f,
                (point.y - disc.y0) / (disc.y1 - disc.y0) - 0.5f};
    }
    Coord2f Place(const Coord2f & point) const {  // in the world
        constexpr f32 SCALE = COMPASS_REACH / COMPASS_RADIUS;
        const Coord2f at = OffsetOf(point);
        return {centre.x + SCALE * (direction.y * at.x + direction.x * at.y),
                centre.y + SCALE * (direction.y * at.y - direction.x * at.x)};
    }
    bool Contains(const Coord2f & point) const {
        const Coord2f at = OffsetOf(point);
        return std::hypot(at.x, at.y) < COMPASS_RADIUS;
    }
};
inline Coord2f CompassPullIn(const Coord2f & offset, f32 radius) {  // what lies outside comes onto the circle
    const f32 length = std::hypot(offset.x, offset.y);
    return length > radius ? Coord2f{offset.x * radius / length, offset.y * radius / length} : offset;
}

// Many small squares of one picture, made anew each time.
class CompassSprites {
public:
    struct Vertex {
        Coord3f position;
        u32     color;
        Coord2f texture;
    };
    // op: GR_TEXOP_...; color: of a team.
    explicit CompassSprites(u32 file, u32 op = GR_TEXOP_BLEND_ALPHA, u32 team = 0);
    explicit CompassSprites(const SkinArt & art, u32 op = GR_TEXOP_BLEND_ALPHA)
        : CompassSprites(art.file, op) {}

    HGrModel Model() const { return m_model; }

    // angle: radians, to the left. part: of the picture, from its top left corner, 0 to 1.
    void Add(const Coord2f & at, f32 half, u32 color, const Rect2f & part = {0, 0, 1, 1}, f32 angle = 0);
    void AddVertex(const Coord2f & at, u32 color, const Coord2f & texture);
    void AddTriangle(u32 a, u32 b, u32 c);
    u32  VertexCount() const { return m_vertices.Count(); }
    void Show();  // what was added since the last time

private:
    TArray<Vertex>          m_vertices;
    TArray<u16>             m_indices;
    HandleOwner<HGrDynaset> m_set;
    HandleOwner<HGrModel>   m_model;
};
