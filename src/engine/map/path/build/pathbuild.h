// pathbuild.h - computes path planes from outlines, when a map is converted.
//
//     pathbloat       collects the outlines of a map, and writes its planes
//     pathflood       outlines of the ground that is reachable on foot
//     pathcuts        intersections and overlaps of outlines
//     pathtrapezoids  division of a plane into trapezoids
//     pathplane       reachable area, portals, and the file format
//
// Uses double precision. The result is deterministic, because maps contain a checksum of it.
#pragma once
#include "engine/map/mapint.h"

constexpr f64 PATH_TOLERANCE = 0.01;  // in units, for comparisons of positions
constexpr u32 PATH_ABSENT = ~0u;

struct Coord2d {
    f64 x;
    f64 y;
    bool operator==(const Coord2d &) const = default;
};
inline Coord2d operator+(const Coord2d & a, const Coord2d & b) { return {a.x + b.x, a.y + b.y}; }
inline Coord2d operator-(const Coord2d & a, const Coord2d & b) { return {a.x - b.x, a.y - b.y}; }
inline Coord2d operator*(const Coord2d & a, f64 t) { return {a.x * t, a.y * t}; }
inline f64 Cross(const Coord2d & a, const Coord2d & b) { return a.x * b.y - a.y * b.x; }
inline f64 Dot(const Coord2d & a, const Coord2d & b) { return a.x * b.x + a.y * b.y; }
// Points at the same height are ordered too: the right one counts as the upper one.
inline bool IsAbove(const Coord2d & a, const Coord2d & b) { return a.y > b.y || (a.y == b.y && a.x > b.x); }

struct PathSegment {  // of an outline
    Coord2d start;    // the upper end
    Coord2d end;
    Coord2d vector;
    u32 portal;  // index in PathPlaneInput::portals; PATH_ABSENT: a wall
};
inline PathSegment PathMakeSegment(const Coord2d & a, const Coord2d & b,
                                   u32 portal) {  // the points must differ
    const bool isAbove = IsAbove(a, b);
    return {isAbove ? a : b, isAbove ? b : a, isAbove ? b - a : a - b, portal};
}

// Part of a portal's flags: the only side from which it can be crossed.
constexpr u32 PATH_ONE_WAY_FROM_LEFT = 0x1;
constexpr u32 PATH_ONE_WAY_FROM_RIGHT = 0x2;
constexpr u32 PATH_ONE_WAY_MASK = 0x3;

struct PathPortalDef {
    u32 farPlane;
    u32 sharedId;  // identical on both sides of the portal
    u32 flags;
};

struct PathPlaneInput {
    u32 plane = 0;
    TArray<PathSegment> segments;
    TArray<PathPortalDef> portals;
    TArray<Coord2d> starts;
};

// Extent of a portal on the planes built so far. The second side of a portal is shortened to match the first.
struct PathPortalSpan {
    u32 key;  // plane << 16 | number
    Coord2d top;
    Coord2d bottom;
};
using PathPortalSpans = TArray<PathPortalSpan>;

// Appends the plane's chunks. Returns false and logs the position if an outline is open, or if there is free area on
// both sides of a portal to another plane.
bool PathBuildPlane(const PathPlaneInput & input, PathPortalSpans * spans, MapProgress * progress,
                    TArray<u8> * output);

// --- pathflood ---

struct PathFloodInput {
    Rect2f rect;
    Coord2u tiles;
    const TArray<f32> & heights;  // at the upper left corner of each tile, row by row
    u32 flags;                    // MAP_FLAG_...
    const TArray<Coord2f> & starts;
    const TArray<Coord2f> & portalLines;  // pairs of points: ground near these lines stays reachable
};
void PathFloodGround(const PathFloodInput & input, TArray<PathSegment> * segments);
