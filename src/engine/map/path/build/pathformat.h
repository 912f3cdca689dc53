// pathformat.h - the planes of a map in its file: what PathBloat writes and PathLoad reads.
#pragma once
#include "host/types.h"

constexpr u32 PATH_FILE_MAGIC = 0xEEFE704C;
constexpr u32 PATH_FILE_VERSION = 12;
constexpr u32 PATH_FILE_UNFINISHED = ~0u;  // in the place of the sequence

enum PathChunk : u32 {
    PATH_CHUNK_STARTS = 7,
    PATH_CHUNK_PLANES = 8,
    PATH_CHUNK_PROPS = 12,
    PATH_CHUNK_OBSTACLES = 13,
    PATH_CHUNK_STATUS = 14,
};
enum PathPlaneChunk : u32 {  // within PATH_CHUNK_PLANES; each plane has all of them, in the order of PLANE_PARTS
    PATH_PLANE_COUNTS = 0,
    PATH_PLANE_VERTICES = 1,
    PATH_PLANE_TRAPEZOIDS = 2,
    PATH_PLANE_ROOT = 3,
    PATH_PLANE_LINES = 4,
    PATH_PLANE_POINTS = 5,
    PATH_PLANE_LEAVES = 6,
    PATH_PLANE_PORTALS = 9,
    PATH_PLANE_PORTAL_TRAPEZOIDS = 10,
    PATH_PLANE_STARTS = 11,
};
enum PathNodeKind : u32 {
    PATH_NODE_LINE,
    PATH_NODE_POINT,
    PATH_NODE_LEAF,
    PATH_NODE_KINDS,
};
// Nodes refer to each other by numbers that tell the kind; ~0 is none.
constexpr u32 PATH_FILE_FIRST_POINT = 0x40000000;
constexpr u32 PATH_FILE_FIRST_LEAF = 0x80000000;

constexpr u32 PATH_FILE_NO_PORTAL = 0xFFFF;
