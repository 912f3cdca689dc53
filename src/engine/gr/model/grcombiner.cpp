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
    : m_transformCount(other.m_transformCount), m_changesItself(other.m_changesItself),
      m_hasMoved(other.m_hasMoved) {
    Copy(&m_world, other.m_world);
    Copy(&m_groups, other.m_groups);
    Copy(&m_combined, other.m_combined);
    Copy(&m_parts, other.m_parts);
}

// --- Layout ------------------------------------------------------------------------------------------

void GrCombiner::Begin() {
    m_groups.Clear();
    m_parts.Clear();
    m_transformCount = 0;
    m_changesItself = false;
    m_hasMoved = true;
}

GrCombiner::Part & GrCombiner::AddPart(const GrGroupTransforms & transforms) {
    m_parts.Add({m_groups.Count(), {}, nullptr});
    const u32 * at = transforms.indices.Data();
    for (const u32 count : transforms.counts) {
        Group group = {{}, count, {}};
        for (u32 i = 0; i < count; ++i) group.transforms[i] = static_cast<u16>(*at++);
        m_groups.Add(group);
    }
    m_transformCount = std::max(m_transformCount, transforms.range);
    if (m_transformCount > m_world.Count()) m_world.SetCountZero(m_transformCount);
    m_combined.SetCount(m_groups.Count());
    return m_parts.Top();
}

void GrCombiner::AddGeoset(const GrGeoset & geoset) {
    static TArray<GrBound> s_bounds;
    Part & part = AddPart(geoset.Data().transforms);
    s_bounds.Clear();
    s_bounds.SetCountZero(m_groups.Count() - part.firstGroup);
    geoset.CalcGroupBounds(s_bounds.Data());
    if (!s_bounds.IsEmpty()) part.extent = s_bounds[0].boxExtent;
    for (u32 i = 0; i < s_bounds.Count(); ++i)
        m_groups[part.firstGroup + i].sphere = {s_bounds[i].center, s_bounds[i].sphereRadius};
}

void GrCombiner::AddDynamic(const GrDynamicGeometry & geometry) {
    AddPart(geometry.GroupTransforms()).dynamic = &geometry;
    m_changesItself = true;
}

// --- Transforms --------------------------------------------------------------------------------------

// What is no number, or far outside any map, would spread to bounds and to the order of drawing.
static constexpr f32 FARTHEST = 1000000;
static bool IsSound(const GrMatrix & m) {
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
    m_hasMoved = true;
}

// Nearly all are sound: their terms are told at a glance to be far from what is not.
void GrCombiner::SetTransforms(u32 count, const GrMatrix * matrices, u32 tag) {
    constexpr f32 SMALL = 1e18f;  // its square is a number
    const __m128 limits = _mm_set_ps(FARTHEST, SMALL, SMALL, SMALL), sign = _mm_set1_ps(-0.0f);
    __m128 isSmall = _mm_cmpeq_ps(limits, limits);
    u32 flags = 0;
    count = std::min(count, m_transformCount);
    for (u32 i = 0; i < count; ++i) {
        const GrMatrix & from = matrices[i];
        GrMatrix & to = m_world.Data()[i];
        for (u32 row = 0; row < 3; ++row) {
            const __m128 values = _mm_loadu_ps(from.m[row]);
            isSmall = _mm_and_ps(isSmall, _mm_cmplt_ps(_mm_andnot_ps(sign, values), limits));
            _mm_storeu_ps(to.m[row], values);
        }
        flags |= to.flags = from.flags;
    }
    m_hasMoved = true;
    if (_mm_movemask_ps(isSmall) == 0xF && !(flags & GR_MATRIX_SHEAR)) return;
    for (u32 i = 0; i < count; ++i) SetTransform(i, matrices[i], tag);
}

// The mean of those that the group follows
GrCombiner::Rows GrCombiner::RowsOf(const Group & group) const {
    const GrMatrix * world = m_world.Data();
    const auto rowsOf = [](const GrMatrix & m) {
        return Rows{_mm_loadu_ps(m.m[0]), _mm_loadu_ps(m.m[1]), _mm_loadu_ps(m.m[2]), m.flags};
    };
    Rows sum = rowsOf(world[group.transforms[0]]);
    if (group.count == 1) return sum;
    for (u32 i = 1; i < group.count; ++i) {
        const Rows each = rowsOf(world[group.transforms[i]]);
        sum = {_mm_add_ps(sum.x, each.x), _mm_add_ps(sum.y, each.y), _mm_add_ps(sum.z, each.z),
               sum.flags | each.flags};
    }
    const __m128 share = _mm_set1_ps(1.0f / static_cast<f32>(group.count));
    return {_mm_mul_ps(sum.x, share), _mm_mul_ps(sum.y, share), _mm_mul_ps(sum.z, share), sum.flags};
}

void GrCombiner::GetMatrices(u32 submodel, TArray<GrMatrix> * matrices) const {
    matrices->Clear();
    for (u32 i = FirstGroup(submodel); i < FirstGroup(submodel + 1); ++i) {
        GrMatrix & matrix = *matrices->AddUninit();
        MemCopy(matrix.m, m_combined.Data()[i].m, sizeof(matrix.m));
        matrix.flags = RowsOf(m_groups.Data()[i]).flags;
    }
}

// --- Bounds ------------------------------------------------------------------------------------------

static f32 LengthSq(__m128 row) {  // without the translation
    const __m128 squares = _mm_mul_ps(row, row);
    const __m128 two = _mm_add_ss(squares, _mm_shuffle_ps(squares, squares, 1));
    return _mm_cvtss_f32(_mm_add_ss(two, _mm_movehl_ps(squares, squares)));
}

template <class R>
static f32 MaxScale(const R & m) {
    f32 largest = LengthSq(m.x);
    if (m.flags & GR_MATRIX_NON_UNIFORM_SCALE)
        largest = std::fmax(largest, std::fmax(LengthSq(m.y), LengthSq(m.z)));
    return MathFastSqrt(largest);
}

template <class R>
[[gnu::always_inline]] static inline __m128 PlaceSphere(const R & m, const GrSphere & sphere) {
    const __m128 center = _mm_blend_ps(_mm_loadu_ps(&sphere.center.x), _mm_set1_ps(1), 8);
    __m128 x = _mm_mul_ps(m.x, center), y = _mm_mul_ps(m.y, center), z = _mm_mul_ps(m.z, center);
    __m128 radius = _mm_set_ss(m.flags & GR_MATRIX_SCALE ? sphere.radius * MaxScale(m) : sphere.radius);
    _MM_TRANSPOSE4_PS(x, y, z, radius);
    return _mm_add_ps(_mm_add_ps(_mm_add_ps(x, y), z), radius);
}

void GrCombiner::GetSpheres(TArray<GrSphere> * spheres) const {
    spheres->Clear();
    for (const Group & group : m_groups)
        _mm_storeu_ps(&spheres->AddUninit()->center.x, PlaceSphere(RowsOf(group), group.sphere));
}

GrBound GrCombiner::PlaceGroups(u32 submodel) {
    Part & part = m_parts.Data()[submodel];
    const u32 end = FirstGroup(submodel + 1);
    if (part.firstGroup == end) return {};
    if (part.dynamic) {
        const GrBound & bound = part.dynamic->Bound();
        part.extent = bound.boxExtent;
        for (u32 i = part.firstGroup; i < end; ++i)
            m_groups.Data()[i].sphere = {bound.center, bound.sphereRadius};
    }
    GrSphereBox box;
    for (u32 i = part.firstGroup; i < end; ++i) {
        const Group & group = m_groups.Data()[i];
        const Rows m = RowsOf(group);
        GrMatrix3x4 & out = m_combined.Data()[i];
        _mm_storeu_ps(out.m[0], m.x);
        _mm_storeu_ps(out.m[1], m.y);
        _mm_storeu_ps(out.m[2], m.z);
        const __m128 sphere = PlaceSphere(m, group.sphere);
        box.Add(sphere);
        // A single one that only moves keeps its box.
        if (end != part.firstGroup + 1 || m.flags & (GR_MATRIX_ROTATION | GR_MATRIX_SCALE)) continue;
        GrSphere moved;
        _mm_storeu_ps(&moved.center.x, sphere);
        return {moved.center, moved.radius, part.extent};
    }
    return box.Bound();
}
