// polyedge.h - the bridge to PolyEdge, an outside library that finds paths on meshes of its own.
//
// A map with such a mesh is asked there where the ground is and how to walk. Without the library, or without a mesh,
// the layer does nothing and the map answers from its own paths. The library stands behind the abstract classes
// below; whoever has it registers its entry before a map is loaded.
#pragma once
#include "engine/map/mapint.h"

struct PePosition {  // whole world units
    i32 x;
    i32 y;
    i32 cell;  // -1: beside the mesh
};
struct PeEdge {  // one walks to the left of it
    i32 x0;
    i32 y0;
    i32 x1;
    i32 y1;
};

class PeErrorHandler {
public:
    virtual u32 OnError(const char * type, const char * description) = 0;

protected:
    ~PeErrorHandler() = default;
};
class PePath {
public:
    virtual u32 Size() = 0;
    virtual const PePosition * Positions() = 0;  // the start is the first
    virtual void Release() = 0;

protected:
    ~PePath() = default;
};
class PeCollision {
public:
    virtual PeEdge Edge() = 0;
    virtual void Release() = 0;

protected:
    ~PeCollision() = default;
};
class PeShape;  // of who walks; known to the library alone
class PeMesh {
public:
    virtual void PrepareCollision(PeShape * shape) = 0;
    virtual void PreparePaths(PeShape * shape) = 0;
    virtual PePosition FindPosition(i32 x, i32 y, i32 range) = 0;
    virtual f32 Height(const PePosition & position) = 0;  // counts upward
    virtual PeCollision * FirstCollision(PeShape * shape, const PePosition & from, i32 x, i32 y,
                                         i32 * cell) = 0;  // null: the way is free
    virtual PePath * ShortestPath(PeShape * shape, const PePosition & from, const PePosition & to) = 0;

protected:
    ~PeMesh() = default;
};
class PeRoot {
public:
    virtual PeShape * MakeShape(u32 pointCount, const i32 * coordinates) = 0;
    virtual PeMesh * LoadMesh(const char * format, const void * data, u32 bytes) = 0;  // null: it failed
    virtual void Release() = 0;                                                        // all that it made

protected:
    ~PeRoot() = default;
};
using PeEntry = PeRoot * (*)(PeErrorHandler * errors);
void PeRegister(PeEntry entry);  // null: there is no library

PeObject * PeCreate();
PeObject * PeLoad(MsReader data);  // null: there is a mesh, and it could not be loaded
void PeDestroy(PeObject * polyEdge);
bool PeIsActive(const PeObject * polyEdge);
bool PeQueryAltitude(PeObject * polyEdge, const Coord2f & point, f32 * altitude);
void PeQueryPath(PeObject * polyEdge, const MapPos & from, const MapPos & to, u32 maxCount, u32 * count,
                 MapPos * points);
void PeQueryPathDir(PeObject * polyEdge, const MapPos & from, const Coord2f & direction, bool stops,
                    u32 maxCount, u32 * count, MapPos * points);
