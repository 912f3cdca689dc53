// grdynint.h - base class of dynamic geometry. Internal to the renderer.
#pragma once
#include "engine/gr/model/grdyn.h"
#include "engine/gr/model/grgeoint.h"

// Where to write vertices and indices. Their numbers must be exactly as given.
struct GrDynasetOutput {
    u32 vertexCount;
    void * vertices;
    GrFvf fvf;
    u32 indexCount;
    u16 * indices;
    const GrMatrix * groupMatrices;  // group matrices of the drawn model
    const GrMatrix * view;           // view matrix of its transform state
    u32 drawFlags;
    bool isWorldSpace;  // out: the vertices are already in world space
};

class GrDynamicGeometry : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_DYNASET;
    static constexpr u32 ACCESS_KEY = GR_GEOMETRY_KEY;

    virtual u32 GetTag() const { return 0; }  // tag of the model to name in error messages
    virtual GrFvf GetFvf() const = 0;
    virtual u32 GetIndexCount() const { return 0; }
    virtual u32 GetVertexCount() const = 0;
    virtual bool OutputVertices(GrDynasetOutput * out) = 0;  // returns false if nothing was written
    virtual bool IsCloth() const { return false; }

    const GrBound & Bound() const { return m_bound; }
    void SetBound(const Coord3f & min, const Coord3f & max);  // extremely large boxes count as unknown
    void ClearBound() { m_bound = {}; }
    u32 GroupCount() const { return m_transforms.counts.Count(); }
    const GrGroupTransforms & GroupTransforms() const { return m_transforms; }

protected:
    explicit GrDynamicGeometry(u32 transform);  // creates one group that follows one transform
    // Groups as in GrGeosetDesc. null: the first transform for all.
    GrDynamicGeometry(u32 groupCount, const u32 * transformCounts, u32 indexCount, const u32 * indices);

private:
    GrBound m_bound = {};
    GrGroupTransforms m_transforms;
};

class GrDynaset final : public GrDynamicGeometry {
public:
    GrDynaset(GrFvf fvf, u32 transform);

    GrFvf GetFvf() const override { return m_fvf; }
    u32 GetIndexCount() const override { return m_indices.Count(); }
    u32 GetVertexCount() const override { return m_vertexCount; }
    bool OutputVertices(GrDynasetOutput * out) override;

    void * LockVertices(u32 vertexCount);
    void UnlockVertices(const Coord3f & min, const Coord3f & max);
    u16 * LockIndices(u32 indexCount);
    void UnlockIndices();
    void SetIndices(u32 indexCount, const u16 * indices);

private:
    GrFvf m_fvf;
    u32 m_vertexCount = 0;
    TArray<u8> m_vertices;
    TArray<u16> m_indices;
    bool m_verticesLocked = false;
    bool m_indicesLocked = false;
};

// For the device back end (ddi.h).
GrFvf DdiDynasetGetFvf(u32 dynaset);
u32 DdiDynasetGetIndexCount(u32 dynaset);
u32 DdiDynasetGetVertexCount(u32 dynaset);
bool DdiDynasetOutputVertices(u32 vertexCount, void * vertices, GrFvf fvf, u32 indexCount, u16 * indices,
                              u32 dynaset, u32 transformId, const GrMatrix * groupMatrices,
                              bool * isWorldSpace, u32 drawFlags);
