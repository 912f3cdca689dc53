#include "engine/gr/model/grcombiner.h"
#include "base/rtl/log.h"
#include <cmath>
#include <limits>
#include <smmintrin.h>

template <class T>
static void Copy(TArray<T> * dest, const TArray<T> & source) {
    dest->Clear();
    dest->AddArray(source.Data(), source.Count());
}

GrCombiner::GrCombiner(const GrCombiner & other)
    : m_transformCount(other.m_transformCount), m_isDirty(other.m_isDirty) {
    Copy(&m_world, other.m_world);
    Copy(&m_groups, other.m_groups);
    Copy(&m_combined, other.m_combined);
    Copy(&m_bounds, other.m_bounds);
    Copy(&m_spheres, other.m_spheres);
    Copy(&m_firstGroup, other.m_firstGroup);
    Copy(&m_dynamics, other.m_dynamics);
}

// --- Layout ---------------------------------------------------------------------------------------

void GrCombiner::Begin() {
    m_groups.Clear();
    m_bounds.Clear();
    m_firstGroup.Clear();
    m_dynamics.Clear();
    m_transformCount = 0;
    m_isDirty = true;
}

void GrCombiner::AddGroups(const GrGroupTransforms & transforms) {
    m_firstGroup.Add(m_groups.Count());
    const u32 * at = transforms.indices.Data();
    for (const u32 count : transforms.counts) {
        Group group = {count, {}};
        std::copy_n(at, count, group.transforms);
        m_groups.Add(group);
        at += count;
    }
    m_transformCount = std::max(m_transformCount, transforms.range);
    if (m_transformCount > m_world.Count()) m_world.SetCountZero(m_transformCount);
    m_bounds.SetCountZero(m_groups.Count());
    m_combined.SetCount(m_groups.Count());
    m_spheres.SetCount(m_groups.Count());
}

void GrCombiner::AddGeoset(const GrGeoset & geoset) {
    AddGroups(geoset.Data().transforms);
    geoset.CalcGroupBounds(m_bounds.Data() + m_firstGroup.Top());
}

void GrCombiner::AddDynamic(const GrDynamicGeometry & geometry) {
    AddGroups(geometry.GroupTransforms());
    m_dynamics.Add({&geometry, m_firstGroup.Top()});
}

// --- Transforms -----------------------------------------------------------------------------------

// What is no number, or far outside any map, would spread to bounds and to the order of drawing.
static bool IsSound(const GrMatrix & m) {
    static constexpr f32 FARTHEST = 1000000;
    constexpr f32 infinity = std::numeric_limits<f32>::infinity();
    for (const auto & row : m.m) {
        if (!(row[0] * row[0] + row[1] * row[1] + row[2] * row[2] < infinity) ||
            !(std::fabs(row[3]) < FARTHEST))
            return false;
    }
    return true;
}

static void Report(u32 index, const GrMatrix & m, u32 tag) {
    static constexpr u32 MAX_REPORTS = 8;
    static u32 s_reports;
    if (s_reports >= MAX_REPORTS) return;
    ++s_reports;
    f64 lengths[3];
    for (u32 i = 0; i < 3; ++i) {
        const auto & row = m.m[i];
        lengths[i] = std::fabs(row[0] * row[0] + row[1] * row[1] + row[2] * row[2]);
    }
    LogMsg(LOG_ERROR, "Bad transform (index %d) set on model 0x%x. (%f, %f, %f)", index, tag, lengths[0],
           lengths[1], lengths[2]);
    for (const auto & row : m.m)
        LogMsg(LOG_ERROR, "(%f, %f, %f, %f)", f64{row[0]}, f64{row[1]}, f64{row[2]}, f64{row[3]});
}

void GrCombiner::SetTransform(u32 index, const GrMatrix & matrix, u32 tag) {
    VERIFY(!(matrix.flags & GR_MATRIX_SHEAR));
    if (!VERIFY(index < m_transformCount)) return;
    const bool isSound = IsSound(matrix);
    if (!isSound) Report(index, matrix, tag);
    m_world[index] = isSound ? matrix : GR_MATRIX_IDENTITY;
    m_isDirty = true;
}

static GrMatrix Average(const GrMatrix * world, u32 count, const u32 * transforms) {
    __m128 rows[3] = {_mm_setzero_ps(), _mm_setzero_ps(), _mm_setzero_ps()};
    u32 flags = 0;
    for (u32 i = 0; i < count; ++i) {
        const GrMatrix & source = world[transforms[i]];
        for (u32 row = 0; row < 3; ++row) rows[row] = _mm_add_ps(rows[row], _mm_loadu_ps(source.m[row]));
        flags |= source.flags;
    }
    const __m128 share = _mm_set1_ps(1.0f / static_cast<f32>(count));
    GrMatrix out;
    for (u32 row = 0; row < 3; ++row) _mm_storeu_ps(out.m[row], _mm_mul_ps(rows[row], share));
    out.flags = flags;
    return out;
}

// --- Bounds ---------------------------------------------------------------------------------------

static bool IsMoveAlone(const GrMatrix & m) { return !(m.flags & (GR_MATRIX_ROTATION | GR_MATRIX_SCALE)); }

void GrCombiner::Update() {
    for (const Dynamic & dynamic : m_dynamics) {
        for (u32 i = 0; i < dynamic.geometry->GroupCount(); ++i)
            m_bounds.Data()[dynamic.group + i] = dynamic.geometry->Bound();
    }
    const bool hasMoved = std::exchange(m_isDirty, false);
    const GrMatrix * world = m_world.Data();
    const GrBound * bound = m_bounds.Data();
    GrMatrix * combined = m_combined.Data();
    GrSphere * sphere = m_spheres.Data();
    for (const Group & group : m_groups) {
        GrMatrix & m = *combined++;
        const GrBound & local = *bound++;
        if (hasMoved)
            m = group.count == 1 ? world[group.transforms[0]] : Average(world, group.count, group.transforms);
        *sphere++ = IsMoveAlone(m)
                        ? GrSphere{local.center + GrMatrixTranslation(m), local.sphereRadius}
                        : GrSphere{GrMatrixPoint(m, local.center), local.sphereRadius * GrMatrixMaxScale(m)};
    }
}

GrBound GrCombiner::SubmodelBound(u32 submodel) const {
    const u32 first = FirstGroup(submodel);
    const u32 count = GroupCount(submodel);
    if (!count) return {};
    if (count == 1 && IsMoveAlone(m_combined.Data()[first])) {
        GrBound bound = m_bounds.Data()[first];
        bound.center = m_spheres.Data()[first].center;
        return bound;
    }
    return GrBoundFromSpheres(count, m_spheres.Data() + first);
}
