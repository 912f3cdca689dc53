// grclothint.h - the cloth object. Internal to the renderer.
#pragma once
#include "engine/gr/fx/grcloth.h"
#include "engine/gr/model/grdynint.h"
#include "engine/gr/model/grmodelint.h"

// Aligned, so that SIMD can load and store it at once.
struct alignas(16) GrClothPoint {
    f32 x, y, z, unused;
    GrClothPoint() = default;
    GrClothPoint(const Coord3f & p) : x(p.x), y(p.y), z(p.z), unused(0) {}
    operator Coord3f() const { return {x, y, z}; }
};

struct GrClothLevel {
    // Vertex positions: in world space after the first simulation step, in model space before.
    TArray<GrClothPoint> positions;
    TArray<GrClothPoint> previousPositions;  // of the previous simulation step
    TArray<GrClothConstraint> constraints;
    TArray<u16> indices;  // triangles of both sides
    u32 frontIndexCount = 0;
};

// Pose of the model that wears the cloth, in world space.
struct GrClothPose {
    TArray<GrMatrix> groups;
    TArray<GrClothCollider> colliders;

    bool HasSameParts(const GrClothPose & other) const {
        return groups.Count() == other.groups.Count() && colliders.Count() == other.colliders.Count();
    }
};

class GrCloth final : public GrDynamicGeometry {
public:
    static constexpr u32 LEVELS = 2;
    static constexpr f32 STEP_SECONDS = 1.0f / 30;  // seconds per simulation step

    explicit GrCloth(const GrClothDef & def);

    u32 GetTag() const override { return m_modelTag; }
    GrFvf GetFvf() const override { return GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(m_texSets); }
    u32 GetIndexCount() const override;
    u32 GetVertexCount() const override;
    bool OutputVertices(GrDynasetOutput * out) override;
    bool IsCloth() const override { return true; }

    void SetConstraints(u32 level, u32 count, const GrClothConstraint * constraints);
    void AddLod(u32 vertexCount, u32 indexCount, const u16 * indices, const GrClothLodParent * parents);
    void SetLod(u32 level);
    void SetSoftLock(u32 count, const f32 * weights);
    void Simulate(f32 seconds, u32 iterations, GrModel * model, u32 submodel, const Coord3f & acceleration,
                  f32 mass);

    const GrClothLevel & Level() const { return m_levels[m_level]; }

    TArray<GrClothCollider> colliders;

private:
    GrClothLevel & MutableLevel() { return m_levels[m_level]; }
    u32 ParticleCount() const { return m_levels[m_level].positions.Count(); }
    bool IsTwoSided() const { return m_flags & GR_CLOTH_TWO_SIDED; }
    void SetTriangles(GrClothLevel * level, u32 indexCount, const u16 * indices);

    bool FollowAnchor(const GrMatrix & anchor);
    void PlaceAtAnchor(const GrMatrix & anchor);
    void Translate(const Coord3f & delta);
    void TurnWithModel(const GrMatrix & modelMatrix);
    void SetScale(f32 scale);
    // Returns true if the cloth was placed again instead of following the model.
    bool Step(const GrClothPose & pose, const Coord3f & modelPosition, u32 iterations,
              const Coord3f & acceleration, f32 mass);
    void Integrate(const Coord3f & acceleration);
    void RelaxConstraints();
    void UpdatePose(const GrCombiner & combiner, u32 submodel);
    void ResolveCollisions(const GrClothPose & pose);
    void PinLockedVertices(const GrClothPose & pose);
    void UpdateNormals();
    void UpdateBound();

    u32 m_texSets;
    u32 m_flags;
    u32 m_lockedVertexCount;
    u32 m_modelTag = 0;
    GrClothLevel m_levels[LEVELS];
    u32 m_levelCount = 1;
    u32 m_level = 0;
    TArray<GrClothLodParent> m_lodParents;  // parents of the vertices that only detail level 0 has
    TArray<Coord3f> m_restPositions;        // rest positions in model space
    TArray<u32> m_groups;                   // index of the transform group of each vertex
    TArray<f32> m_softLock;                 // one weight per free vertex, or empty
    TArray<f32> m_texCoords;
    TArray<Coord3f> m_normals;
    TArray<Coord3f> m_previousNormals;

    bool m_isPlaced = false;
    GrClothPose m_pose;          // in this frame
    GrClothPose m_previousPose;  // in the previous frame
    GrMatrix m_modelMatrix = GR_MATRIX_IDENTITY;
    Coord3f m_stepModelPosition = {};
    Coord3f m_stepModelDelta = {};  // the model's movement in the last step
    f32 m_secondsToNextStep = 0;
    GrMatrix m_anchor = GR_MATRIX_IDENTITY;  // matrix of vertex 0's group at the last step
    GrMatrix m_previousAnchor = GR_MATRIX_IDENTITY;
    f32 m_scale = 1;
};

inline GrMatrix GrMatrixLerp(const GrMatrix & a, const GrMatrix & b, f32 t) {
    GrMatrix out;
    for (u32 i = 0; i < 12; ++i)
        out.m[i / 4][i % 4] = a.m[i / 4][i % 4] + (b.m[i / 4][i % 4] - a.m[i / 4][i % 4]) * t;
    out.flags = a.flags | b.flags;
    return out;
}

extern bool g_grClothIsEnabled;
