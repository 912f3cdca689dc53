// polyedge.h - adapter for PolyEdge, an external path-finding library with its own meshes.
//
// Maps with such a mesh use it for altitudes and paths. Without the library, or without a mesh, the layer is
// inactive, and the map uses its own path planes. The library is accessed through the abstract classes below. Its
// entry point must be registered before a map is loaded.
#pragma once
#include "engine/map/mapint.h"

constexpr i32 PE_NO_CELL = -1;  // position outside the mesh

struct PePosition {  // whole world units
    i32 x;
    i32 y;
    i32 cell;  // or PE_NO_CELL
};
struct PeEdge {  // the walkable side is on its left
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
    virtual const PePosition * Positions() = 0;  // the first one is the start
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
class PeShape;  // outline of the walking agent; opaque
class PeMesh {
public:
    virtual void PrepareCollision(PeShape * shape) = 0;
    virtual void PreparePaths(PeShape * shape) = 0;
    virtual PePosition FindPosition(i32 x, i32 y, i32 range) = 0;
    virtual f32 Height(const PePosition & position) = 0;  // upward
    virtual PeCollision * FirstCollision(PeShape * shape, const PePosition & from, i32 x, i32 y,
                                         i32 * cell) = 0;  // null: no obstacle
    virtual PePath * ShortestPath(PeShape * shape, const PePosition & from, const PePosition & to) = 0;

protected:
    ~PeMesh() = default;
};
class PeRoot {
public:
    virtual PeShape * MakeShape(u32 pointCount, const i32 * coordinates) = 0;
    virtual PeMesh * LoadMesh(const char * format, const void * data, u32 bytes) = 0;  // null: failed
    virtual void Release() = 0;  // also destroys everything that the root has created

protected:
    ~PeRoot() = default;
};
using PeEntry = PeRoot * (*)(PeErrorHandler * errors);
void PeRegister(PeEntry entry);  // null: no library

PeObject * PeCreate();
PeObject * PeLoad(MsReader data);  // null: the map's mesh could not be loaded
void PeDestroy(PeObject * polyEdge);
bool PeIsActive(const PeObject * polyEdge);
bool PeQueryAltitude(PeObject * polyEdge, const Coord2f & point, f32 * altitude);
void PeQueryPath(PeObject * polyEdge, const MapPos & from, const MapPos & to, u32 maxCount, u32 * count,
                 MapPos * points);
void PeQueryPathDir(PeObject * polyEdge, const MapPos & from, const Coord2f & direction, MapWallMode wallMode,
                    u32 maxCount, u32 * count, MapPos * points);
