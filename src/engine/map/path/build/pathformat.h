// pathformat.h - file format of path planes, written by PathBloat and read by PathLoad.
#pragma once
#include "host/types.h"

constexpr u32 PATH_FILE_MAGIC = 0xEEFE704C;
constexpr u32 PATH_FILE_VERSION = 12;
constexpr u32 PATH_FILE_UNFINISHED = ~0u;  // stored instead of the sequence number

enum PathChunk : u32 {
    PATH_CHUNK_STARTS = 7,
    PATH_CHUNK_PLANES = 8,
    PATH_CHUNK_PROPS = 12,
    PATH_CHUNK_OBSTACLES = 13,
    PATH_CHUNK_STATUS = 14,
};
// Within PATH_CHUNK_PLANES; each plane has all of them, in the order that PlaneReader::Read expects.
enum PathPlaneChunk : u32 {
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
// References to nodes encode the kind of the node; ~0: none.
constexpr u32 PATH_FILE_FIRST_POINT = 0x40000000;
constexpr u32 PATH_FILE_FIRST_LEAF = 0x80000000;

constexpr u32 PATH_FILE_NO_PORTAL = 0xFFFF;
