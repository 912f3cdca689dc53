// grgeoint.h - what stands behind geometry handles, for the renderer's own modules.
#pragma once
#include "engine/gr/grbound.h"
#include "engine/gr/grgeo.h"
#include "engine/gr/grint.h"
#include "engine/gr/grmatrix.h"
#include <memory>

constexpr u32 GR_GEOMETRY_KEY = HandleKey("grgm");  // geosets and dynamic geometry

struct GrGroupTransforms {
    const u32 * counts;   // one a group
    const u32 * indices;  // group behind group
};

// Whether each group has a transform, and all of them stand in the table. Null arrays: the first one for all.
bool GrAreGroupsPlaced(u32 groupCount, const u32 * counts, u32 indexCount, const u32 * indices);

struct GrGeosetData {  // written while it is built, then only read
    static constexpr u32 RUN_INDICES = 96;
    struct Run {  // of triangles, and between which vertices they lie
        u32 firstIndex;
        u16 lowest;
        u16 highest;
    };
    TArray<u16> indices;
    TArray<Run> runs;
    TArray<u8>  vertices;
    TArray<u32> groupVertexCounts;
    TArray<u32> groupTransformCounts;
    TArray<u32> transformIndices;
    GrFvf       fvf = 0;
    u32         stride = 0;
    u32         vertexTotal = 0;     // stored
    u32         vertexCount = 0;     // in use
    u32         transformCount = 0;  // how many transforms a model must have for it

    u32 GroupCount() const { return groupVertexCounts.Count(); }
};

class GrGeoset final : public GrIdObject {
public:
    static constexpr u32 ID_TYPE = DDI_ID_GEOSET;
    static constexpr u32 ACCESS_KEY = GR_GEOMETRY_KEY;

    static GrGeoset * Create(const GrGeosetDesc & desc, u32 flags);  // null: refused
    explicit GrGeoset(std::unique_ptr<GrGeosetData> data) : GrIdObject(ID_TYPE), m_data(std::move(data)) {}

    const GrGeosetData & Data() const { return *m_data; }
    void                 SetData(std::unique_ptr<GrGeosetData> data);  // devices read it again
    GrGroupTransforms    GroupTransforms() const {
           return {m_data->groupTransformCounts.Data(), m_data->transformIndices.Data()};
    }
    void CalcGroupBounds(GrBound * bounds) const;  // one a group

    // Adds the set to a combined one: its vertices at *vertexBase, its triangles at *indexBase.
    void Append(void * vertices, GrFvf fvf, u16 * indices, u32 * vertexBase, u32 * indexBase,
                const GrMatrix * world, const GrMatrix & texture) const;
    // Fills a texture set that the geometry lacks in its vertices of a combined set.
    void FillTexCoords(void * vertices, GrFvf fvf, const Coord2f & uv, u32 texSet) const;

    // With a matrix a group.
    bool Intersect(const GrMatrix * groupMatrices, const Coord3f & origin, const Coord3f & direction,
                   f32 slope, f32 * distance) const;

private:
    std::unique_ptr<GrGeosetData> m_data;
};

HGrGeoset GrGeosetMakeHandle(GrGeoset * geoset);

// For the device back end (ddi.h).
bool DdiGeosetGetIndices(u32 geoset, u32 * indexCount, const u16 ** indices, u32 * vertexCount);
bool DdiGeosetGetVertices(u32 geoset, u32 * vertexCount, const void ** vertices, GrFvf * fvf);
