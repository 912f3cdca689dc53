// grcombiner.h - combines a model's transforms to one matrix per vertex group, and calculates its bounds.
//
// The game sets the transforms, one per bone. Each vertex group follows one to four of them, with equal weights.
// Transforms that are not set again keep their values.
#pragma once
#include "engine/gr/math/grbound.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/model/grdynint.h"
#include <utility>

class GrCombiner {
public:
    GrCombiner() = default;
    GrCombiner(const GrCombiner & other);

    // Call Clear, then one Add function per submodel, in order. Transforms keep their values.
    void Clear();
    void AddGeoset(const GrGeoset & geoset);
    void AddDynamic(const GrDynamicGeometry & geometry);

    u32 TransformCount() const { return m_transformCount; }
    const GrMatrix & Transform(u32 index) const { return m_transforms[index]; }
    void SetTransform(u32 index, const GrMatrix & matrix, u32 tag);  // tag: model to name in error messages
    void SetTransforms(u32 count, const GrMatrix * matrices, u32 tag);  // sets the first `count` transforms

    // If false, the matrices are up to date, but dynamic bounds may not be.
    bool HasMoved() const { return m_hasMoved; }
    bool NeedsUpdate() const { return m_hasMoved || m_hasDynamicSubmodels; }
    // Updates matrices, and calls setBound(submodel, bound) for each submodel that has moved or is dynamic.
    template <class F>
    void Update(const F & setBound) {
        const bool hasMoved = std::exchange(m_hasMoved, false);
        for (u32 i = 0; i < m_submodels.Count(); ++i)
            if (hasMoved || m_submodels.Data()[i].dynamicGeometry) setBound(i, UpdateSubmodel(i));
    }

    // Valid after Update.
    u32 GroupCount(u32 submodel) const { return FirstGroup(submodel + 1) - FirstGroup(submodel); }
    const GrMatrix3x4 * Matrices(u32 submodel) const { return m_groupMatrices.Data() + FirstGroup(submodel); }
    // Returns the group matrices with their flags.
    void GetMatrices(u32 submodel, TArray<GrMatrix> * matrices) const;
    void GetSpheres(TArray<GrSphere> * spheres) const;  // returns one sphere per group, in world space

private:
    // Kept small, because all groups of a model are read each frame.
    struct Group {
        GrSphere sphere;  // bounding sphere in the space of its vertices
        u32 count;
        u16 transforms[GR_MAX_GROUP_TRANSFORMS];
    };
    struct Submodel {  // data of one submodel
        u32 firstGroup;
        Coord3f firstGroupExtent;                   // half size of the first group's box
        const GrDynamicGeometry * dynamicGeometry;  // dynamic geometry, or null for a geometry set
    };
    // The matrix of a group.
    struct Rows {
        __m128 x, y, z;
        u32 flags;
    };

    u32 FirstGroup(u32 submodel) const {
        return submodel < m_submodels.Count() ? m_submodels.Data()[submodel].firstGroup : m_groups.Count();
    }
    Submodel & AddSubmodel(const GrGroupTransforms & transforms);
    [[gnu::always_inline]] inline Rows AverageTransforms(const Group & group) const;
    GrBound UpdateSubmodel(u32 index);

    TArray<GrMatrix> m_transforms;  // as set by the game; may have more entries than m_transformCount
    u32 m_transformCount = 0;
    TArray<Group> m_groups;               // groups of all submodels
    TArray<GrMatrix3x4> m_groupMatrices;  // one matrix per group, contiguous, as devices read them
    TArray<Submodel> m_submodels;
    bool m_hasDynamicSubmodels = false;  // any submodel has dynamic geometry
    bool m_hasMoved = true;
};
