// grclothint.h - the cloth itself.
#pragma once
#include "engine/gr/fx/grcloth.h"
#include "engine/gr/model/grdynint.h"
#include "engine/gr/model/grmodelint.h"

struct alignas(16) GrClothPoint {  // loaded and stored as a whole
    f32 x, y, z, unused;
    GrClothPoint() = default;
    GrClothPoint(const Coord3f & p) : x(p.x), y(p.y), z(p.z), unused(0) {}
    operator Coord3f() const { return {x, y, z}; }
};

struct GrClothLevel {
    TArray<GrClothPoint> positions;  // in the world once simulated; before, as the cloth was made
    TArray<GrClothPoint> previous;   // a step earlier
    TArray<GrClothConstraint> constraints;
    TArray<u16> indices;  // of both sides
    u32 frontIndexCount = 0;
};

class GrCloth final : public GrDynamicGeometry {
public:
    static constexpr u32 LEVELS = 2;
    static constexpr f32 STEP = 1.0f / 30;  // seconds

    explicit GrCloth(const GrClothDef & def);

    u32 GetTag() const override { return m_modelTag; }
    GrFvf GetFvf() const override { return GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(m_texSets); }
    u32 GetIndexCount() const override;
    u32 GetVertexCount() const override;
    bool OutputVertices(GrDynasetOutput * out) override;

    void SetConstraints(u32 level, u32 count, const GrClothConstraint * constraints);
    void AddLod(u32 vertexCount, u32 indexCount, const u16 * indices, const GrClothLodParent * parents);
    void SetLod(u32 level);
    void SetSoftLock(u32 count, const f32 * weights);
    void Simulate(f32 seconds, u32 iterations, GrModel * model, u32 submodel, const Coord3f & acceleration,
                  f32 mass);

    const GrClothLevel & Level() const { return m_levels[m_level]; }

    TArray<GrClothCollider> colliders;

private:
    GrClothLevel & Current() { return m_levels[m_level]; }
    u32 ParticleCount() const { return m_levels[m_level].positions.Count(); }
    bool IsTwoSided() const { return m_flags & GR_CLOTH_TWO_SIDED; }
    void SetTriangles(GrClothLevel * level, u32 indexCount, const u16 * indices);

    bool Follow(const GrMatrix & anchor);
    void Place(const GrMatrix & anchor);
    void Carry(const Coord3f & way);
    void SetScale(f32 scale);
    void Move(const Coord3f & acceleration);
    void Relax();
    void Collide(const GrModel & model, const Coord3f & way);
    void Pin(const GrMatrix * groups);
    void FindNormals();
    void FindBound();

    u32 m_texSets;
    u32 m_flags;
    u32 m_numLocked;
    u32 m_modelTag = 0;
    GrClothLevel m_levels[LEVELS];
    u32 m_levelCount = 1;
    u32 m_level = 0;
    TArray<GrClothLodParent> m_lodParents;  // of the vertices that only the fine level has
    TArray<Coord3f> m_rest;                 // positions as given
    TArray<u32> m_groups;                   // of the skeleton, one a vertex
    TArray<f32> m_softLock;                 // one a free vertex, or none
    TArray<f32> m_texCoords;
    TArray<Coord3f> m_normals;
    TArray<Coord3f> m_formerNormals;

    bool m_isPlaced = false;
    TArray<GrMatrix> m_wearer;               // the skeleton's groups in this picture,
    TArray<GrMatrix> m_wearerBefore;         // and in the last one
    Coord3f m_place = {};                    // where it stands
    Coord3f m_stepPlace = {};                // the same at the last step,
    Coord3f m_stepWay = {};                  // and how far that was from the step before
    f32 m_toStep = 0;                        // seconds
    GrMatrix m_anchor = GR_MATRIX_IDENTITY;  // of the first locked vertex's group, at the last step
    GrMatrix m_formerAnchor = GR_MATRIX_IDENTITY;
    f32 m_scale = 1;
};

inline GrMatrix GrMatrixMix(const GrMatrix & a, const GrMatrix & b, f32 share) {
    GrMatrix out;
    for (u32 i = 0; i < 12; ++i)
        out.m[i / 4][i % 4] = a.m[i / 4][i % 4] + (b.m[i / 4][i % 4] - a.m[i / 4][i % 4]) * share;
    out.flags = a.flags | b.flags;
    return out;
}

extern bool g_grClothIsEnabled;
