/*
 * Stores the particles, constraints and triangles of a cloth, switches between its two levels of
 * detail, and writes the vertices to draw. GrClothCreate checks the definition before the
 * constructor copies it; the other functions resolve a handle and pass the call on to the object.
 * Level 0 has all particles and level 1 the first ones of the same list, so switching copies the
 * shared part and interpolates the rest. Each level keeps the positions of the last two steps, and
 * OutputVertices blends them. AddLod must come before constraints are set for level 1, since they
 * are checked against that level's particles.
 */
#include "engine/gr/fx/grcloth.h"
#include "base/rtl/prop.h"
#include "engine/gr/fx/grclothint.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/math/grsort.h"
#include <cmath>

// While this is false, the vertex and index counts are 0. It must not change between asking for
// the counts and calling OutputVertices, which would then refuse the buffers.
bool g_grClothIsEnabled = true;

static constexpr u32 MAX_TEX_SETS = 4;

// --- Creation ----------------------------------------------------------------------------------------

static bool AreIndicesBelow(const u16 * indices, u32 count, u32 limit) {
    return std::all_of(indices, indices + count, [=](u16 index) { return index < limit; });
}

GrCloth::GrCloth(const GrClothDef & def)
    : GrDynamicGeometry(def.groupCount, def.groupTransformCounts, def.transformIndexCount,
                        def.transformIndices),
      m_texSets(def.texSets), m_flags(def.flags), m_lockedVertexCount(def.lockedVertexCount) {
    const u32 stride = GrFvfGetStride(GR_FVF_POSITION | GR_FVF_TEXCOORDS(m_texSets));
    const u8 * vertex = static_cast<const u8 *>(def.vertices);
    // Without GR_CLOTH_SOFT_LOCK, the groups array covers just the locked vertices and must not be
    // read beyond them. Free vertices then use group 0.
    const u32 groupedVertexCount = m_flags & GR_CLOTH_SOFT_LOCK ? def.vertexCount : m_lockedVertexCount;
    for (u32 i = 0; i < def.vertexCount; ++i, vertex += stride) {
        const auto position = MemLoad<Coord3f>(vertex);
        // A group that does not exist falls back to 0 when it is added below, so m_groups can
        // index the group matrices without further checks.
        const u32 group = def.groups && i < groupedVertexCount ? def.groups[i] : 0;
        m_restPositions.Add(position);
        m_levels[0].positions.Add(position);
        m_levels[0].previousPositions.Add(position);
        m_groups.Add(group < GroupCount() ? group : 0);
        // Texture coordinates are stored flat, with 2 * m_texSets floats per vertex, and are
        // shared by both levels and both sides.
        MemCopy(m_texCoords.AddUninit(m_texSets * 2), vertex + sizeof(Coord3f), m_texSets * sizeof(Coord2f));
    }
    m_normals.SetCountZero(def.vertexCount);
    m_previousNormals.SetCountZero(def.vertexCount);
    SetTriangles(&m_levels[0], def.indexCount, def.indices);
}

// The back side has its own vertices, stored after those of the front, with reversed winding order.
void GrCloth::SetTriangles(GrClothLevel * level, u32 indexCount, const u16 * indices) {
    const u32 vertexCount = level->positions.Count();
    indexCount -= indexCount % 3;  // an incomplete triangle would shift the corners of all back triangles
    level->frontIndexCount = indexCount;
    level->indices.Clear();
    level->indices.AddArray(indices, indexCount);
    for (u32 i = 0; IsTwoSided() && i < indexCount; i += 3) {
        for (const u32 cornerIndex : {2u, 1u, 0u})
            level->indices.Add(static_cast<u16>(indices[i + cornerIndex] + vertexCount));
    }
}

// Sorts constraints by their particles, then groups them into rounds without shared particles. Constraints of a round
// are independent of each other, so the CPU can process them in parallel, with the same result.
static void SortIntoRounds(TArray<GrClothConstraint> * constraints, u32 particleCount) {
    std::sort(constraints->begin(), constraints->end(),
              [](const GrClothConstraint & first, const GrClothConstraint & second) {
                  return first.a != second.a ? first.a < second.a : first.b < second.b;
              });
    struct Entry {
        u32 key;  // index of the round in which the constraint is applied
        GrClothConstraint constraint;
    };
    TArray<Entry> entries, scratch;
    TArray<u32> nextRounds;  // for each particle, the first round that does not use it yet
    nextRounds.SetCountZero(particleCount);
    for (const GrClothConstraint & constraint : *constraints) {
        // A constraint goes into the first round after those that use either of its particles.
        // (0,1), (0,2), (1,3), (2,3) get the rounds 0, 1, 1, 2: the middle two share no particle,
        // but each shares one with the first and the last.
        const u32 round = std::max(nextRounds[constraint.a], nextRounds[constraint.b]);
        nextRounds[constraint.a] = nextRounds[constraint.b] = round + 1;
        entries.Add({round, constraint});
    }
    GrSortByKey(entries.Data(), entries.Count(), &scratch);
    for (u32 i = 0; i < entries.Count(); ++i) (*constraints)[i] = entries[i].constraint;
}

// Replaces the level's constraints. Those with an unknown particle, two equal particles, or a
// length that is not positive and finite are dropped. Level 1 has no particles before AddLod, so
// until then all of its constraints would be dropped.
void GrCloth::SetConstraints(u32 levelIndex, u32 count, const GrClothConstraint * constraints) {
    if (!VERIFY(levelIndex < LEVELS)) return;
    GrClothLevel & level = m_levels[levelIndex];
    level.constraints.Clear();
    for (u32 i = 0; i < count; ++i) {
        const GrClothConstraint & constraint = constraints[i];
        const u32 particleCount = level.positions.Count();
        const bool hasLength = constraint.length > 0 && std::isfinite(constraint.length);
        if (constraint.a < particleCount && constraint.b < particleCount && constraint.a != constraint.b &&
            hasLength)
            level.constraints.Add(constraint);
    }
    SortIntoRounds(&level.constraints, level.positions.Count());
}

// --- Levels of detail --------------------------------------------------------------------------------

void GrCloth::AddLod(u32 vertexCount, u32 indexCount, const u16 * indices, const GrClothLodParent * parents) {
    const u32 fineVertexCount = m_restPositions.Count();
    // The coarse level has to include all locked vertices. Everything is checked before the first
    // change, so a rejected call leaves the cloth as it was.
    if (!VERIFY(m_levelCount == 1) || vertexCount < m_lockedVertexCount || vertexCount > fineVertexCount ||
        !AreIndicesBelow(indices, indexCount, vertexCount))
        return;
    for (u32 i = 0; i < fineVertexCount - vertexCount; ++i) {
        if (!AreIndicesBelow(parents[i].vertices, 3, vertexCount)) return;
    }
    GrClothLevel & coarse = m_levels[1];
    // Positions come before SetTriangles, which derives the back side's offset from their count.
    // Current and previous positions start equal, so the new level begins at rest.
    coarse.positions.AddArray(m_levels[0].positions.Data(), vertexCount);
    coarse.previousPositions.AddArray(m_levels[0].positions.Data(), vertexCount);
    SetTriangles(&coarse, indexCount, indices);
    m_lodParents.AddArray(parents, fineVertexCount - vertexCount);
    m_levelCount = LEVELS;
}

void GrCloth::SetLod(u32 levelIndex) {
    // Without a coarse level, a request for level 1 selects level 0.
    levelIndex = std::min(levelIndex, m_levelCount - 1);
    if (levelIndex == m_level) return;
    const GrClothLevel & source = Level();
    GrClothLevel & dest = m_levels[levelIndex];
    const u32 sharedCount = std::min(source.positions.Count(), dest.positions.Count());
    MemCopy(dest.positions.Data(), source.positions.Data(), sharedCount * sizeof(GrClothPoint));
    MemCopy(dest.previousPositions.Data(), source.previousPositions.Data(),
            sharedCount * sizeof(GrClothPoint));
    // When growing, the first normals must survive, because the loop below interpolates from them.
    // Parents are all below sharedCount, so it never overwrites a normal that it still has to
    // read.
    m_normals.SetCount(dest.positions.Count());
    m_previousNormals.SetCount(dest.positions.Count());
    // Runs only from coarse to fine. With 100 fine and 30 coarse particles, particle 30 uses
    // m_lodParents[0]. In the other direction sharedCount is already the full count.
    for (u32 i = sharedCount; i < dest.positions.Count(); ++i) {
        const GrClothLodParent & parent = m_lodParents[i - sharedCount];
        Coord3f position = {}, normal = {};
        for (u32 corner = 0; corner < 3; ++corner) {
            position = position + Coord3f(source.positions[parent.vertices[corner]]) * parent.weights[corner];
            normal = normal + m_normals[parent.vertices[corner]] * parent.weights[corner];
        }
        dest.positions[i] = dest.previousPositions[i] = position;
        m_normals[i] = m_previousNormals[i] = normal;
    }
    m_level = levelIndex;
    // Makes the step fraction in OutputVertices 1, so the copied current positions are drawn at
    // once.
    m_secondsToNextStep = 0;
}

void GrCloth::SetSoftLock(u32 count, const f32 * weights) {
    // There must be exactly one weight per free vertex of level 0, because OutputVertices looks
    // them up at i - m_lockedVertexCount. The coarse level uses the first ones of the same array.
    if (!VERIFY(count == m_restPositions.Count() - m_lockedVertexCount)) return;
    m_softLock.Clear();
    m_softLock.AddArray(weights, count);
}

// --- Vertices ----------------------------------------------------------------------------------------

u32 GrCloth::GetIndexCount() const { return g_grClothIsEnabled ? Level().indices.Count() : 0; }
u32 GrCloth::GetVertexCount() const {
    return g_grClothIsEnabled ? ParticleCount() * (IsTwoSided() ? 2 : 1) : 0;
}

static Coord3f Lerp(const Coord3f & a, const Coord3f & b, f32 t) { return a + (b - a) * t; }

bool GrCloth::OutputVertices(GrDynasetOutput * out) {
    // Kept between calls to avoid allocating for each cloth and frame; the function is therefore
    // not reentrant.
    static TArray<Coord3f> s_positions;
    static TArray<Coord3f> s_normals;
    if (!VERIFY(out->fvf == GetFvf()) || !VERIFY(out->indexCount == GetIndexCount()) ||
        !VERIFY(out->vertexCount == GetVertexCount()))
        return false;
    if (!out->vertexCount) return true;  // cloth is disabled
    const GrClothLevel & level = Level();
    const u32 count = ParticleCount();
    const GrMatrix * groups = out->groupMatrices;
    // Fraction of the time between the last two steps.
    const f32 stepFraction = 1 - m_secondsToNextStep / STEP_SECONDS;
    // Moves the cloth from the model's pose at that time to the current one.
    const GrMatrix modelDelta = GrMatrixMultiply(
        groups[m_groups[0]], GrMatrixInvert(GrMatrixLerp(m_previousAnchor, m_anchor, stepFraction)));

    s_positions.SetCount(count);
    s_normals.SetCount(count);
    for (u32 i = 0; i < count; ++i) {
        const bool isLocked = i < m_lockedVertexCount;
        const f32 lockWeight = isLocked               ? 1
                               : m_softLock.IsEmpty() ? 0
                                                      : m_softLock.Data()[i - m_lockedVertexCount];
        // Stays zero for locked vertices. With weight 1, the blend below then gives exactly the
        // skeleton's position. Free vertices without a weight skip the blend.
        Coord3f position = {};
        if (!isLocked)
            position = GrMatrixTransformPoint(
                modelDelta, Lerp(level.previousPositions.Data()[i], level.positions.Data()[i], stepFraction));
        if (lockWeight)
            position =
                Lerp(position, GrMatrixTransformPoint(groups[m_groups.Data()[i]], m_restPositions.Data()[i]),
                     lockWeight);
        // The coarse level takes the latest normals without blending.
        const Coord3f normal = m_level ? m_normals.Data()[i]
                                       : Lerp(m_previousNormals.Data()[i], m_normals.Data()[i], stepFraction);
        s_positions.Data()[i] = position;
        s_normals.Data()[i] = GrMatrixTransformVector(modelDelta, normal);
    }
    u8 * vertices = static_cast<u8 *>(out->vertices);
    // The front vertices come first, then as many back vertices, in the layout that SetTriangles
    // assumed for the indices.
    GrVertexPack(vertices, s_positions.Data(), s_normals.Data(), m_texCoords.Data(), m_texSets, GR_FRONT_FACE,
                 count);
    if (IsTwoSided())
        GrVertexPack(vertices + usize{count} * GrFvfGetStride(GetFvf()), s_positions.Data(), s_normals.Data(),
                     m_texCoords.Data(), m_texSets, GR_BACK_FACE, count);
    MemCopy(out->indices, level.indices.Data(), usize{level.indices.Count()} * sizeof(u16));
    // The group matrices are already applied, so the vertices must not be transformed again.
    out->isWorldSpace = true;
    return true;
}

// --- Interface ---------------------------------------------------------------------------------------

static GrCloth * ClothFromHandle(HGrCloth handle) {
    // The cast does not check the type, so it relies on such handles referring to GrCloth objects,
    // as GrClothCreate makes them.
    return static_cast<GrCloth *>(GrIdDeref<GrDynamicGeometry>(handle));
}

HGrCloth GrClothCreate(const GrClothDef & def) {
    VERIFY(PropIsInteractive());
    // A two-sided cloth draws each vertex twice and may therefore have only half of
    // GR_MAX_VERTICES. The constructor and SetTriangles use the counts and indices without
    // checking them again.
    if (!VERIFY(def.texSets >= 1 && def.texSets <= MAX_TEX_SETS) || !def.vertexCount ||
        def.lockedVertexCount > def.vertexCount ||
        def.vertexCount > GR_MAX_VERTICES / (def.flags & GR_CLOTH_TWO_SIDED ? 2 : 1) ||
        !AreIndicesBelow(def.indices, def.indexCount, def.vertexCount) ||
        !GrAreGroupTransformsValid(std::max(def.groupCount, 1u), def.groupTransformCounts,
                                   def.transformIndexCount, def.transformIndices))
        return nullptr;
    return HandleCreate<HGrCloth>(new GrCloth(def), GrCloth::ACCESS_KEY);
}

void GrClothSetConstraints(HGrCloth handle, u32 level, u32 count, const GrClothConstraint * constraints) {
    if (GrCloth * cloth = ClothFromHandle(handle)) cloth->SetConstraints(level, count, constraints);
}
void GrClothAddLod(HGrCloth handle, u32 vertexCount, u32 indexCount, const u16 * indices,
                   const GrClothLodParent * parents) {
    if (GrCloth * cloth = ClothFromHandle(handle)) cloth->AddLod(vertexCount, indexCount, indices, parents);
}
void GrClothSetLod(HGrCloth handle, u32 level) {
    if (GrCloth * cloth = ClothFromHandle(handle)) cloth->SetLod(level);
}
void GrClothAddCollider(HGrCloth handle, const GrClothCollider & collider) {
    GrCloth * cloth = ClothFromHandle(handle);
    // GR_CLOTH_COLLIDERS is the number of types, so this drops colliders of an unknown type.
    if (cloth && collider.type < GR_CLOTH_COLLIDERS) cloth->colliders.Add(collider);
}
void GrClothSetSoftLock(HGrCloth handle, u32 count, const f32 * weights) {
    if (GrCloth * cloth = ClothFromHandle(handle)) cloth->SetSoftLock(count, weights);
}
void GrClothSetEnabled(bool isEnabled) { g_grClothIsEnabled = isEnabled; }

void GrClothSimulate(HGrCloth handle, f32 seconds, u32 iterations, HGrModel modelHandle, u32 submodel,
                     const Coord3f & acceleration, f32 mass) {
    GrCloth * cloth = ClothFromHandle(handle);
    // The model is looked up only if the cloth exists, and nothing is simulated unless both do.
    GrModel * model = cloth ? GrModelFromHandle(modelHandle) : nullptr;
    if (model) cloth->Simulate(seconds, iterations, model, submodel, acceleration, mass);
}
