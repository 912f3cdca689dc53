// grcombiner.h - from the transforms of a model to one matrix a group of vertices, and to its bounds.
//
// The game sets transforms, one a bone. Each group of vertices follows one to four of them, in equal parts.
// Both are kept apart, so that a transform that is not set anew stays what it was.
#pragma once
#include "engine/gr/math/grbound.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/model/grdynint.h"
#include <utility>

class GrCombiner {
public:
    GrCombiner() = default;
    GrCombiner(const GrCombiner & other);

    // One call a submodel, in order; transforms that were set keep their values.
    void Begin();
    void AddGeoset(const GrGeoset & geoset);
    void AddDynamic(const GrDynamicGeometry & geometry);

    u32 TransformCount() const { return m_transformCount; }
    const GrMatrix & Transform(u32 index) const { return m_world[index]; }
    void SetTransform(u32 index, const GrMatrix & matrix, u32 tag);     // tag: for reports
    void SetTransforms(u32 count, const GrMatrix * matrices, u32 tag);  // the first ones

    bool HasMoved() const { return m_hasMoved; }  // else the matrices at least are up to date
    bool NeedsUpdate() const { return m_hasMoved || m_changesItself; }
    // Gives the new bounds of those submodels that have moved, or change by themselves.
    template <class F>
    void Update(const F & setBound) {
        const bool hasMoved = std::exchange(m_hasMoved, false);
        for (u32 i = 0; i < m_parts.Count(); ++i)
            if (hasMoved || m_parts.Data()[i].dynamic) setBound(i, PlaceGroups(i));
    }

    // Up to date after Update
    u32 GroupCount(u32 submodel) const { return FirstGroup(submodel + 1) - FirstGroup(submodel); }
    const GrMatrix3x4 * Matrices(u32 submodel) const { return m_combined.Data() + FirstGroup(submodel); }
    void GetMatrices(u32 submodel, TArray<GrMatrix> * matrices) const;  // the same, with their flags
    void GetSpheres(TArray<GrSphere> * spheres) const;                  // one a group, in the world

private:
    struct Group {        // small: there are many of them, and all are read
        GrSphere sphere;  // before its matrix
        u32 count;
        u16 transforms[GR_MAX_GROUP_TRANSFORMS];
    };
    struct Part {  // a submodel
        u32 firstGroup;
        Coord3f extent;                     // of the box around its first group
        const GrDynamicGeometry * dynamic;  // its bound changes by itself; or null
    };
    struct Rows {  // of a group's matrix
        __m128 x, y, z;
        u32 flags;
    };

    u32 FirstGroup(u32 submodel) const {
        return submodel < m_parts.Count() ? m_parts.Data()[submodel].firstGroup : m_groups.Count();
    }
    Part & AddPart(const GrGroupTransforms & transforms);
    [[gnu::always_inline]] inline Rows RowsOf(const Group & group) const;
    GrBound PlaceGroups(u32 submodel);

    TArray<GrMatrix> m_world;  // as the game set them; may hold more than the parts use now
    u32 m_transformCount = 0;
    TArray<Group> m_groups;          // of all submodels
    TArray<GrMatrix3x4> m_combined;  // one a group, side by side as devices read them
    TArray<Part> m_parts;
    bool m_changesItself = false;  // some part does
    bool m_hasMoved = true;
};
