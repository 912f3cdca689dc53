// compassview.h - the coordinate systems of the compass, shared by its layers.
//
// A world position becomes an offset from the compass's centre, in fractions of the disc's size and rotated with the
// camera. Distant offsets are then clamped to a circle. Finally, an offset becomes a point in the frame.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/controls/gmsprites.h"
#include <cmath>

constexpr f32 COMPASS_RADIUS = 0.40625f;    // of the map, as a fraction of the disc's size
constexpr f32 COMPASS_WORLD_RADIUS = 4500;  // of the visible area, in world units
constexpr f32 COMPASS_ART_SIZE = 256;       // disc size for which the art is drawn

struct CompassView {
    Rect2f disc = {};  // in frame coordinates
    Coord2f centre = {};
    Coord2f topDirection = {0, 1};  // the world direction at the top; unit vector

    f32 Size() const { return MathMin(disc.x1 - disc.x0, disc.y1 - disc.y0); }
    f32 ToFrameSize(f32 texels) const { return Size() * texels / COMPASS_ART_SIZE; }
    Coord2f WorldToOffset(const Coord2f & position) const {
        constexpr f32 SCALE = COMPASS_RADIUS / COMPASS_WORLD_RADIUS;
        const f32 x = (position.x - centre.x) * SCALE, y = (position.y - centre.y) * SCALE;
        return {topDirection.y * x - topDirection.x * y, topDirection.x * x + topDirection.y * y};
    }
    Coord2f OffsetToFrame(const Coord2f & offset) const {
        return {disc.x0 + (offset.x + 0.5f) * (disc.x1 - disc.x0),
                disc.y0 + (offset.y + 0.5f) * (disc.y1 - disc.y0)};
    }
    Coord2f FrameToOffset(const Coord2f & point) const {
        return {(point.x - disc.x0) / (disc.x1 - disc.x0) - 0.5f,
                (point.y - disc.y0) / (disc.y1 - disc.y0) - 0.5f};
    }
    Coord2f FrameToWorld(const Coord2f & point) const {
        constexpr f32 SCALE = COMPASS_WORLD_RADIUS / COMPASS_RADIUS;
        const Coord2f offset = FrameToOffset(point);
        return {centre.x + SCALE * (topDirection.y * offset.x + topDirection.x * offset.y),
                centre.y + SCALE * (topDirection.y * offset.y - topDirection.x * offset.x)};
    }
    bool Contains(const Coord2f & point) const {
        const Coord2f offset = FrameToOffset(point);
        return std::hypot(offset.x, offset.y) < COMPASS_RADIUS;
    }
};
inline Coord2f CompassClampOffset(const Coord2f & offset, f32 radius) {
    const f32 length = std::hypot(offset.x, offset.y);
    return length > radius ? Coord2f{offset.x * radius / length, offset.y * radius / length} : offset;
}
