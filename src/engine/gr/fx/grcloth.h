// grcloth.h - cloth: capes, banners, skirts.
//
// A cloth is a piece of a model's geometry whose vertices are particles, held at their distances by
// constraints. The first ones are locked to the model's skeleton; the others hang from them, blown by wind,
// kept out of collision shapes, and left behind when the model turns. The simulation takes steps of 1/30 s in
// the world; what is drawn lies between the last two, moved with the model's current pose. Whoever
// adds a coarse level may let it stand in from far away; model files have none.
//
// One thread, the one that draws. The data comes from model files: what contradicts itself is left out.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr u32 GR_CLOTH_TWO_SIDED = 0x1;
constexpr u32 GR_CLOTH_UNIT_NORMALS = 0x2;
constexpr u32 GR_CLOTH_SOFT_LOCK = 0x4;  // free vertices may follow the skeleton in part

struct GrClothDef {
    u32 texSets;  // 1 to 4
    u32 vertexCount;
    const void * vertices;  // a position and texSets pairs of coordinates each
    u32 indexCount;
    const u16 * indices;
    u32 numLocked;       // the first vertices
    const u32 * groups;  // of the locked ones, with SOFT_LOCK of all; null: the first
    // Groups and their transforms, as for a geometry set
    u32 groupCount;
    const u32 * groupTransformCounts;
    u32 transformIndexCount;
    const u32 * transformIndices;
    u32 flags;
};
HGrCloth GrClothCreate(const GrClothDef & def);  // null when indices lead outside

struct GrClothConstraint {
    u32 a;
    u32 b;
    f32 length;
};
void GrClothSetConstraints(HGrCloth cloth, u32 level, u32 count, const GrClothConstraint * constraints);

// Level 1 has the first vertexCount vertices. Each of the others lies between three of them.
struct GrClothLodParent {
    f32 weight[3];
    u16 parent[3];
};
void GrClothAddLod(HGrCloth cloth, u32 vertexCount, u32 indexCount, const u16 * indices,
                   const GrClothLodParent * parents);
void GrClothSetLod(HGrCloth cloth, u32 level);

enum GrClothColliderType : u32 {
    GR_CLOTH_CYLINDER,  // from position on, without end
    GR_CLOTH_PLANE,     // through position; the direction points out
    GR_CLOTH_SPHERE,
    GR_CLOTH_COLLIDERS,
};
struct GrClothCollider {
    GrClothColliderType type;
    u32 transform;  // of the model: moves with it
    Coord3f position;
    Coord3f direction;
    f32 radius;
};
void GrClothAddCollider(HGrCloth cloth, const GrClothCollider & collider);
// For each free vertex, how far it follows the skeleton: 0 not at all, 1 wholly.
void GrClothSetSoftLock(HGrCloth cloth, u32 count, const f32 * weights);
void GrClothSetEnabled(bool isEnabled);  // all cloth: off, none is simulated or drawn

// Once a frame. iterations: 1 to 31, how stiff it is. The model is the one that wears it.
void GrClothSimulate(HGrCloth cloth, f32 seconds, u32 iterations, HGrModel model, u32 submodel,
                     const Coord3f & acceleration, f32 mass);
