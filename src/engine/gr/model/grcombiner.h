// grcombiner.h - from the transforms of a model to one matrix a group of vertices, and to its bounds.
//
// The game sets transforms, one a bone. Each group of vertices follows one to four of them, in equal parts.
// Both are kept apart, so that a transform that is not set anew stays what it was.
#pragma once
#include "engine/gr/math/grbound.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/model/grdynint.h"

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
    void SetTransform(u32 index, const GrMatrix & matrix, u32 tag);  // tag: for reports

    bool HasMoved() const { return m_isDirty; }  // else the matrices at least are up to date
    bool NeedsUpdate() const { return m_isDirty || !m_dynamics.IsEmpty(); }
    void Update();

    // Up to date after Update
    u32 GroupCount(u32 submodel) const { return FirstGroup(submodel + 1) - FirstGroup(submodel); }
    const GrMatrix * Matrices(u32 submodel) const { return m_combined.Data() + FirstGroup(submodel); }
    GrBound SubmodelBound(u32 submodel) const;                      // in the world
    const TArray<GrSphere> & Spheres() const { return m_spheres; }  // one a group, in the world

private:
    struct Group {
        u32 count;
        u32 transforms[GR_MAX_GROUP_TRANSFORMS];
    };
    struct Dynamic {
        const GrDynamicGeometry * geometry;
        u32 group;
    };

    u32 FirstGroup(u32 submodel) const {
        return submodel < m_firstGroup.Count() ? m_firstGroup[submodel] : m_groups.Count();
    }
    void AddGroups(const GrGroupTransforms & transforms);

    TArray<GrMatrix> m_world;  // as the game set them; may hold more than the parts use now
    u32 m_transformCount = 0;
    TArray<Group> m_groups;       // of all submodels
    TArray<GrMatrix> m_combined;  // one a group
    TArray<GrBound> m_bounds;     // one a group, before its matrix
    TArray<GrSphere> m_spheres;
    TArray<u32> m_firstGroup;    // of each submodel
    TArray<Dynamic> m_dynamics;  // their bounds change by themselves
    bool m_isDirty = true;
};
