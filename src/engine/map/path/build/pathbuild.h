// pathbuild.h - makes planes out of outlines, while a map is prepared.
//
//     pathbloat       gathers the outlines of a map, and writes its planes
//     pathflood       the outline of the ground that one reaches on foot
//     pathcuts        where outlines cross, and where they lie on each other
//     pathtrapezoids  cuts a plane at its outlines
//     pathplane       keeps of it what can be reached, finds the portals, writes the result
//
// Everything is computed in double precision, and comes out the same each time: a map carries a checksum of it.
#pragma once
#include "engine/map/mapint.h"

constexpr f64 PATH_TOLERANCE = 0.01;  // of heights, and of a place beside a line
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
// Points on a level line are in order too: the right one is the upper one.
inline bool IsAbove(const Coord2d & a, const Coord2d & b) { return a.y > b.y || (a.y == b.y && a.x > b.x); }

struct PathSegment {  // of an outline
    Coord2d start;    // the upper end
    Coord2d end;
    Coord2d vector;
    u32 portal;  // of the plane's; PATH_ABSENT: a wall
};
inline PathSegment PathMakeSegment(const Coord2d & a, const Coord2d & b,
                                   u32 portal) {  // not from a point to itself
    const bool isAbove = IsAbove(a, b);
    return {isAbove ? a : b, isAbove ? b : a, isAbove ? b - a : a - b, portal};
}

// Of a portal's flags: one of the two sides it can be walked through from.
constexpr u32 PATH_MARK_ONE_WAY = 0x3;

struct PathPortalDef {
    u32 farPlane;
    u32 number;  // the same on both sides
    u32 flags;
};

struct PathPlaneInput {
    u32 plane = 0;
    TArray<PathSegment> segments;
    TArray<PathPortalDef> portals;
    TArray<Coord2d> starts;
};

// Where the portals of the planes built so far begin and end: the later side of a portal is cut to fit the first.
struct PathSpan {
    u32 key;  // plane << 16 | number
    Coord2d top;
    Coord2d bottom;
};
using PathSpans = TArray<PathSpan>;

// Appends the plane's chunks. False: an outline is open, or a portal has free ground on both sides; the log tells where.
bool PathBuildPlane(const PathPlaneInput & input, PathSpans * spans, MapProgress * progress,
                    TArray<u8> * output);

// --- pathflood ---

struct PathFloodInput {
    Rect2f rect;
    Coord2u tiles;
    const TArray<f32> & heights;  // one a tile, row by row, at its upper left corner
    u32 flags;                    // MAP_FLAG_...
    const TArray<Coord2f> & starts;
    const TArray<Coord2f> & cuts;  // pairs: lines that an outline must not cut short
};
void PathFloodGround(const PathFloodInput & input, TArray<PathSegment> * segments);
