// compassview.h - what all layers of the compass share: where the world lies on its disc, and how they draw on it.
//
// A place goes three steps: from the world to an offset from the middle, in parts of the disc's size, turned with the
// camera; then, if it is too far away, onto a circle; then to a point of the frame.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/controls/gmsprites.h"
#include <cmath>

constexpr f32 COMPASS_RADIUS = 0.40625f;  // of the map, in parts of the disc
constexpr f32 COMPASS_REACH = 4500;       // and in the world
constexpr f32 COMPASS_ART_SIZE = 256;     // the disc for which its pictures are painted

struct CompassView {
    Rect2f disc = {};  // in the frame
    Coord2f centre = {};
    Coord2f direction = {0, 1};  // what is up; of length 1

    f32 Size() const { return MathMin(disc.x1 - disc.x0, disc.y1 - disc.y0); }
    f32 Pixels(f32 texels) const { return Size() * texels / COMPASS_ART_SIZE; }
    Coord2f Offset(const Coord2f & place) const {
        constexpr f32 SCALE = COMPASS_RADIUS / COMPASS_REACH;
        const f32 x = (place.x - centre.x) * SCALE, y = (place.y - centre.y) * SCALE;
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
