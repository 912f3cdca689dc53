/*
 * Creates the renderer's cloths from the records of a model file and advances them while they are
 * drawn. The vertices, indices, constraints and colliders of all cloths lie in shared arrays,
 * which MdlClothsCreate walks in step with the records. MdlClothSimulate then converts wind and
 * weight to accelerations in world units.
 */
#include "engine/model/mdlcloth.h"

static constexpr f32 UNITS_PER_METRE = 40;  // a person is 72 units high
// 9.8 * 40 = 392 units per second squared.
static constexpr f32 GRAVITY = 9.8f * UNITS_PER_METRE;

// One vertex group per bone that holds locked vertices.
struct ClothGroups {
    TArray<u32> bones;
    TArray<u32> vertexGroups;

    // Gives each distinct bone a group in order of appearance. Vertices on bones 5, 7, 5 result in
    // bones 5, 7 and vertex groups 0, 1, 0.
    explicit ClothGroups(const MdlClothVertex * vertices, u32 count) {
        for (u32 i = 0; i < count; ++i) {
            const u32 * knownBone = std::find(bones.begin(), bones.end(), vertices[i].bone);
            if (knownBone == bones.end()) {
                vertexGroups.Add(bones.Add(vertices[i].bone));
            } else {
                vertexGroups.Add(static_cast<u32>(knownBone - bones.begin()));
            }
        }
    }
};

static HGrCloth CreateCloth(const MdlCloth & cloth, const MdlClothVertex * vertices, const u16 * indices) {
    struct Vertex {
        Coord3f position;
        Coord2f texCoords;
    };
    TArray<Vertex> clothVertices;
    for (u32 i = 0; i < cloth.vertexCount; ++i)
        clothVertices.Add({vertices[i].position, vertices[i].texCoords});
    // Only the first vertices are attached to bones.
    const ClothGroups groups(vertices, cloth.lockedCount);
    GrClothDef def = {};
    def.texSets = 1;
    def.vertexCount = cloth.vertexCount;
    def.vertices = clothVertices.Data();
    def.indexCount = cloth.indexCount;
    def.indices = indices;
    def.lockedVertexCount = cloth.lockedCount;
    def.groups = groups.vertexGroups.Data();
    def.groupCount = groups.bones.Count();
    // Each group follows exactly one bone, so there are as many transforms as groups.
    def.transformIndexCount = groups.bones.Count();
    def.transformIndices = groups.bones.Data();
    def.flags = cloth.flags;
    return GrClothCreate(def);
}

void MdlClothsCreate(const ModelData & data, TArray<HGrCloth> * cloths) {
    constexpr u32 FULL_DETAIL_LEVEL = 0;
    const MdlFile & file = data.File();
    const MdlClothVertex * vertices = file.clothVertices.Data();
    const u16 * indices = file.clothIndices.Data();
    const GrClothConstraint * constraints = file.constraints.Data();
    const GrClothCollider * collider = file.colliders.Data();
    for (const MdlCloth & cloth : file.cloths) {
        const HGrCloth handle = CreateCloth(cloth, vertices, indices);
        // Null is added too, because MdlBody uses the same index for the handle and for the record
        // in the file.
        cloths->Add(handle);
        if (handle) GrClothSetConstraints(handle, FULL_DETAIL_LEVEL, cloth.constraintCount, constraints);
        // The collider advances even without a handle; otherwise the next cloth would get the
        // colliders of this one.
        for (u32 i = 0; i < cloth.colliderCount; ++i, ++collider) {
            if (handle) GrClothAddCollider(handle, *collider);
        }
        vertices += cloth.vertexCount;
        indices += cloth.indexCount;
        constraints += cloth.constraintCount;
    }
}

void MdlClothSimulate(const MdlCloth & cloth, HGrCloth handle, f32 seconds, HGrModel model, u32 submodel,
                      const Coord3f & wind) {
    // Wind is a force, so it is divided by the mass: a wind of 1 on a mass of 2 accelerates by 20
    // units. Gravity is independent of the mass.
    GrClothSimulate(handle, seconds, cloth.iterations, model, submodel,
                    wind * (UNITS_PER_METRE / cloth.mass) + Coord3f{0, 0, GRAVITY}, cloth.mass);
}
