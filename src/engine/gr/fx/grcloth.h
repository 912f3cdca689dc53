// grcloth.h - simulates cloth: capes, banners, skirts.
//
// A cloth is part of a model's geometry. Its vertices are particles that constraints keep at fixed distances. The
// first ones are locked to the model's skeleton; the others hang from them, are moved by wind, pushed out of
// colliders, and lag behind when the model moves. They turn with it. The simulation runs in world space, in steps of
// 1/30 s. The drawn vertices are interpolated between the last two steps, then moved with the model's current pose. A
// coarse level of detail can be added for distant cloth; model files have none.
//
// Only for the rendering thread. The data comes from model files: contradictory parts are ignored.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr u32 GR_CLOTH_TWO_SIDED = 0x1;
constexpr u32 GR_CLOTH_UNIT_NORMALS = 0x2;
constexpr u32 GR_CLOTH_SOFT_LOCK = 0x4;  // free vertices can partly follow the skeleton

struct GrClothDef {
    u32 texSets;  // number of texture coordinate sets, 1 to 4
    u32 vertexCount;
    const void * vertices;  // a position and texSets pairs of texture coordinates per vertex
    u32 indexCount;
    const u16 * indices;
    u32 lockedVertexCount;  // the first vertices are locked to the skeleton
    // Transform group per locked vertex (with SOFT_LOCK: per vertex); null: the first one.
    const u32 * groups;
    // Groups and their transforms, as in GrGeosetDesc
    u32 groupCount;
    const u32 * groupTransformCounts;
    u32 transformIndexCount;
    const u32 * transformIndices;
    u32 flags;
};
HGrCloth GrClothCreate(const GrClothDef & def);  // returns null if an index is out of range

struct GrClothConstraint {
    u32 a;
    u32 b;
    f32 length;
};
void GrClothSetConstraints(HGrCloth cloth, u32 level, u32 count, const GrClothConstraint * constraints);

// Level 1 consists of the first vertexCount vertices. Each remaining vertex of level 0 is interpolated from three of
// them.
struct GrClothLodParent {
    f32 weights[3];
    u16 vertices[3];
};
void GrClothAddLod(HGrCloth cloth, u32 vertexCount, u32 indexCount, const u16 * indices,
                   const GrClothLodParent * parents);
void GrClothSetLod(HGrCloth cloth, u32 level);

enum GrClothColliderType : u32 {
    GR_CLOTH_CYLINDER,  // starts at position and is infinitely long
    GR_CLOTH_PLANE,     // plane through `position` with the normal `direction`
    GR_CLOTH_SPHERE,
    GR_CLOTH_COLLIDERS,
};
struct GrClothCollider {
    GrClothColliderType type;
    u32 transform;  // transform of the model that moves it
    Coord3f position;
    Coord3f direction;
    f32 radius;
};
void GrClothAddCollider(HGrCloth cloth, const GrClothCollider & collider);
// Per free vertex: how much it follows the skeleton, from 0 (not at all) to 1 (completely).
void GrClothSetSoftLock(HGrCloth cloth, u32 count, const f32 * weights);
// Applies to all cloth; disabled cloth is neither simulated nor drawn.
void GrClothSetEnabled(bool isEnabled);

// Call once per frame. iterations: 1 to 31; more make the cloth stiffer. model, submodel: where the cloth is drawn.
void GrClothSimulate(HGrCloth cloth, f32 seconds, u32 iterations, HGrModel model, u32 submodel,
                     const Coord3f & acceleration, f32 mass);
