/*
 * Combines geosets and dynamic geometry into submodels whose groups follow one shared table of
 * transforms. Submodels are added first, which sizes that table; then the transforms are set, and
 * UpdateSubmodel averages them for each group, stores the group matrices and returns the world
 * bound. GetMatrices reads the stored matrices, so it depends on that update, whereas GetSpheres
 * averages the current transforms itself. Bad matrices are replaced by the identity on entry, so
 * later steps do not check again.
 */
#include "engine/gr/model/grcombiner.h"
#include "base/rtl/log.h"
#include <cmath>
#include <limits>
#include <smmintrin.h>

template <class T>
static void CopyArray(TArray<T> * dest, const TArray<T> & source) {
    dest->Clear();
    dest->AddArray(source.Data(), source.Count());
}

// Pointers to dynamic geometry are copied as they are, so that geometry has to outlive both
// combiners.
GrCombiner::GrCombiner(const GrCombiner & other)
    : m_transformCount(other.m_transformCount), m_hasDynamicSubmodels(other.m_hasDynamicSubmodels),
      m_hasMoved(other.m_hasMoved) {
    CopyArray(&m_transforms, other.m_transforms);
    CopyArray(&m_groups, other.m_groups);
    CopyArray(&m_groupMatrices, other.m_groupMatrices);
    CopyArray(&m_submodels, other.m_submodels);
}

// --- Layout ------------------------------------------------------------------------------------------

void GrCombiner::Clear() {
    m_groups.Clear();
    m_submodels.Clear();
    // m_transforms keeps its storage and old matrices. The valid range is given by this count, not
    // by the size of the array.
    m_transformCount = 0;
    m_hasDynamicSubmodels = false;
    m_hasMoved = true;
}

GrCombiner::Submodel & GrCombiner::AddSubmodel(const GrGroupTransforms & transforms) {
    // Has to run before the groups are added, because the current group count is the new
    // submodel's first group.
    m_submodels.Add({.firstGroup = m_groups.Count(), .firstGroupExtent = {}, .dynamicGeometry = nullptr});
    const u32 * transformIndex = transforms.indices.Data();
    for (const u32 count : transforms.counts) {
        Group group = {.sphere = {}, .count = count, .transforms = {}};
        // The indices of all groups lie in one list: counts {1, 2} with indices {4, 0, 3} make one
        // group that follows 4 and one that follows 0 and 3.
        for (u32 i = 0; i < count; ++i) group.transforms[i] = static_cast<u16>(*transformIndex++);
        m_groups.Add(group);
    }
    // Submodels share the transforms, so ranges of 3 and 5 need 5 entries, not 8.
    m_transformCount = std::max(m_transformCount, transforms.range);
    if (m_transformCount > m_transforms.Count()) m_transforms.SetCountZero(m_transformCount);
    // Group matrices are addressed by the same index as m_groups, so both arrays must have the
    // same length.
    m_groupMatrices.SetCount(m_groups.Count());
    return m_submodels.Top();
}

void GrCombiner::AddGeoset(const GrGeoset & geoset) {
    // One buffer serves all combiners, so calls must not overlap, not even for different objects.
    static TArray<GrBound> s_bounds;
    Submodel & submodel = AddSubmodel(geoset.Data().transforms);
    s_bounds.Clear();
    s_bounds.SetCountZero(m_groups.Count() - submodel.firstGroup);
    geoset.CalcGroupBounds(s_bounds.Data());
    // Only the first box is kept, because UpdateSubmodel uses a box only for submodels with a
    // single group.
    if (!s_bounds.IsEmpty()) submodel.firstGroupExtent = s_bounds[0].boxExtent;
    for (u32 i = 0; i < s_bounds.Count(); ++i)
        m_groups[submodel.firstGroup + i].sphere = {s_bounds[i].center, s_bounds[i].sphereRadius};
}

void GrCombiner::AddDynamic(const GrDynamicGeometry & geometry) {
    // Stores the address, so the geometry must stay alive as long as the submodel is in use. Its
    // bound is not read until UpdateSubmodel.
    AddSubmodel(geometry.GroupTransforms()).dynamicGeometry = &geometry;
    m_hasDynamicSubmodels = true;
}

// --- Transforms --------------------------------------------------------------------------------------

// NaN or extreme values would spoil bounds and the draw order.
static constexpr f32 MAX_COORD = 1000000;
static bool IsValid(const GrMatrix & m) {
    constexpr f32 infinity = std::numeric_limits<f32>::infinity();
    for (const auto & row : m.m) {
        // The negated comparisons are also true for NaN. A factor of 1e20 fails too, because its
        // square overflows to infinity.
        if (!(row[0] * row[0] + row[1] * row[1] + row[2] * row[2] < infinity) ||
            !(std::fabs(row[3]) < MAX_COORD))
            return false;
    }
    return true;
}

static void ReportInvalidTransform(u32 index, const GrMatrix & m, u32 tag) {
    static constexpr u32 MAX_REPORTS = 8;
    // Counts across all combiners, so a model that sends bad matrices every frame cannot flood the
    // log.
    static u32 s_reportCount;
    if (s_reportCount >= MAX_REPORTS) return;
    ++s_reportCount;
    f64 lengths[3];
    for (u32 i = 0; i < 3; ++i) {
        const auto & row = m.m[i];
        // These are squared lengths, the same sums that IsValid tests.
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
    const bool isValid = IsValid(matrix);
    if (!isValid) ReportInvalidTransform(index, matrix, tag);
    // The identity keeps the model visible at the origin and its bounds finite.
    m_transforms[index] = isValid ? matrix : GR_MATRIX_IDENTITY;
    m_hasMoved = true;
}

// Fast path: checks all matrices at once against limits that valid ones never exceed. Only if that fails, each matrix
// is checked exactly.
void GrCombiner::SetTransforms(u32 count, const GrMatrix * matrices, u32 tag) {
    constexpr f32 MAX_VALUE = 1e18f;  // its square does not overflow
    // _mm_set_ps takes the highest lane first, so MAX_COORD applies to the translation in lane 3.
    const __m128 limits = _mm_set_ps(MAX_COORD, MAX_VALUE, MAX_VALUE, MAX_VALUE), sign = _mm_set1_ps(-0.0f);
    __m128 isWithinLimits = _mm_cmpeq_ps(limits, limits);
    u32 flags = 0;
    // Surplus matrices are ignored, which also keeps the writes within m_transforms.
    count = std::min(count, m_transformCount);
    for (u32 i = 0; i < count; ++i) {
        const GrMatrix & source = matrices[i];
        GrMatrix & dest = m_transforms.Data()[i];
        for (u32 row = 0; row < 3; ++row) {
            const __m128 values = _mm_loadu_ps(source.m[row]);
            // Clearing the sign bit gives the absolute value, and the comparison is false for NaN.
            // A single failure clears its lane for good. The test is stricter than IsValid: a
            // factor of 5e18 fails here but passes there, which merely costs the slow path.
            isWithinLimits = _mm_and_ps(isWithinLimits, _mm_cmplt_ps(_mm_andnot_ps(sign, values), limits));
            _mm_storeu_ps(dest.m[row], values);
        }
        // Stores the flags and collects them, so that one test after the loop finds a shear in any
        // matrix.
        flags |= dest.flags = source.flags;
    }
    m_hasMoved = true;
    // A shear takes the slow path as well, since SetTransform does the check for it. That path
    // overwrites whatever was copied above.
    if (_mm_movemask_ps(isWithinLimits) == 0xF && !(flags & GR_MATRIX_SHEAR)) return;
    for (u32 i = 0; i < count; ++i) SetTransform(i, matrices[i], tag);
}

// Averages the transforms that the group follows.
GrCombiner::Rows GrCombiner::AverageTransforms(const Group & group) const {
    const GrMatrix * transforms = m_transforms.Data();
    const auto loadRows = [](const GrMatrix & m) {
        return Rows{_mm_loadu_ps(m.m[0]), _mm_loadu_ps(m.m[1]), _mm_loadu_ps(m.m[2]), m.flags};
    };
    // The group must follow at least one transform. With exactly one, the matrix is returned
    // without any rounding.
    Rows sum = loadRows(transforms[group.transforms[0]]);
    if (group.count == 1) return sum;
    for (u32 i = 1; i < group.count; ++i) {
        const Rows rows = loadRows(transforms[group.transforms[i]]);
        // A flag counts if any of the transforms has it, as the average may then differ from the
        // identity in that term.
        sum = {_mm_add_ps(sum.x, rows.x), _mm_add_ps(sum.y, rows.y), _mm_add_ps(sum.z, rows.z),
               sum.flags | rows.flags};
    }
    const __m128 weight = _mm_set1_ps(1.0f / static_cast<f32>(group.count));
    return {_mm_mul_ps(sum.x, weight), _mm_mul_ps(sum.y, weight), _mm_mul_ps(sum.z, weight), sum.flags};
}

void GrCombiner::GetMatrices(u32 submodel, TArray<GrMatrix> * matrices) const {
    matrices->Clear();
    for (u32 i = FirstGroup(submodel); i < FirstGroup(submodel + 1); ++i) {
        GrMatrix & matrix = *matrices->AddUninit();
        MemCopy(matrix.m, m_groupMatrices.Data()[i].m, sizeof(matrix.m));
        // The stored matrices have no flags, so these are derived again from the current
        // transforms. They match the rows only if UpdateSubmodel ran after the last change.
        matrix.flags = AverageTransforms(m_groups.Data()[i]).flags;
    }
}

// --- Bounds ------------------------------------------------------------------------------------------

// Ignores the translation.
static f32 LengthSq(__m128 row) {
    const __m128 squares = _mm_mul_ps(row, row);
    // Lane 0 collects x, y and then z; the square of the translation in lane 3 is never added.
    const __m128 partialSum = _mm_add_ss(squares, _mm_shuffle_ps(squares, squares, 1));
    return _mm_cvtss_f32(_mm_add_ss(partialSum, _mm_movehl_ps(squares, squares)));
}

template <class R>
static f32 GetMaxScale(const R & m) {
    // Call only with GR_MATRIX_SCALE set. Without the non-uniform flag, the first row stands for
    // all three.
    f32 maxLengthSq = LengthSq(m.x);
    if (m.flags & GR_MATRIX_NON_UNIFORM_SCALE)
        maxLengthSq = std::fmax(maxLengthSq, std::fmax(LengthSq(m.y), LengthSq(m.z)));
    return MathFastSqrt(maxLengthSq);
}

template <class R>
[[gnu::always_inline]] static inline __m128 TransformSphere(const R & m, const GrSphere & sphere) {
    // Loads centre and radius together, then puts 1 in place of the radius so that the products
    // include the translation.
    const __m128 center = _mm_blend_ps(_mm_loadu_ps(&sphere.center.x), _mm_set1_ps(1), 8);
    __m128 x = _mm_mul_ps(m.x, center), y = _mm_mul_ps(m.y, center), z = _mm_mul_ps(m.z, center);
    __m128 radius = _mm_set_ss(m.flags & GR_MATRIX_SCALE ? sphere.radius * GetMaxScale(m) : sphere.radius);
    // After the transposition, each register holds one term of all three rows, and the radius is
    // in lane 3 of the first. The additions thus give the new centre and the radius at once.
    _MM_TRANSPOSE4_PS(x, y, z, radius);
    return _mm_add_ps(_mm_add_ps(_mm_add_ps(x, y), z), radius);
}

void GrCombiner::GetSpheres(TArray<GrSphere> * spheres) const {
    // Spheres of dynamic submodels are those of their last UpdateSubmodel, and empty before the
    // first.
    spheres->Clear();
    for (const Group & group : m_groups)
        _mm_storeu_ps(&spheres->AddUninit()->center.x,
                      TransformSphere(AverageTransforms(group), group.sphere));
}

GrBound GrCombiner::UpdateSubmodel(u32 index) {
    Submodel & submodel = m_submodels.Data()[index];
    const u32 endGroup = FirstGroup(index + 1);
    if (submodel.firstGroup == endGroup) return {};
    if (submodel.dynamicGeometry) {
        const GrBound & bound = submodel.dynamicGeometry->Bound();
        submodel.firstGroupExtent = bound.boxExtent;
        // The geometry has only one bound for everything, so each group gets all of it.
        for (u32 i = submodel.firstGroup; i < endGroup; ++i)
            m_groups.Data()[i].sphere = {bound.center, bound.sphereRadius};
    }
    GrSphereBox box;
    for (u32 i = submodel.firstGroup; i < endGroup; ++i) {
        const Group & group = m_groups.Data()[i];
        const Rows rows = AverageTransforms(group);
        GrMatrix3x4 & out = m_groupMatrices.Data()[i];
        // Stored before the early return below, so that a single group has its matrix too.
        _mm_storeu_ps(out.m[0], rows.x);
        _mm_storeu_ps(out.m[1], rows.y);
        _mm_storeu_ps(out.m[2], rows.z);
        const __m128 sphere = TransformSphere(rows, group.sphere);
        box.Add(sphere);
        // A single group that is only translated keeps its box.
        if (endGroup != submodel.firstGroup + 1 || rows.flags & (GR_MATRIX_ROTATION | GR_MATRIX_SCALE))
            continue;
        GrSphere worldSphere;
        _mm_storeu_ps(&worldSphere.center.x, sphere);
        // The sphere box would be looser: a flat box with extent (5, 5, 0) would become a cube
        // around its sphere.
        return {worldSphere.center, worldSphere.radius, submodel.firstGroupExtent};
    }
    return box.GetBound();
}
