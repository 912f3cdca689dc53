// grgeoint.h - what stands behind geometry handles, for the renderer's own modules.
#pragma once
#include "engine/gr/core/grobject.h"
#include "engine/gr/math/grbound.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/model/grgeo.h"

constexpr u32 GR_GEOMETRY_KEY = HandleKey("grgm");  // geosets and dynamic geometry

constexpr u32 GR_MAX_VERTICES = 65536;  // of a set: indices have 16 bits
constexpr u32 GR_MAX_GROUP_TRANSFORMS = 4;
constexpr u32 GR_MAX_TRANSFORMS = 4096;  // of a model; damaged files ask for more

// Whether each group has one to four transforms, and all of them stand in the table. Null arrays: the first one
// for all.
bool GrAreGroupTransformsValid(u32 groupCount, const u32 * counts, u32 indexCount, const u32 * indices);

struct GrGroupTransforms {  // which transforms of a model place each group of vertices
    TArray<u32> counts;     // one a group
    TArray<u32> indices;    // group behind group
    u32 range = 0;          // how many transforms a model must have for them

    // False, and the first transform places all, unless GrAreGroupTransformsValid.
    bool Set(u32 groupCount, const u32 * newCounts, u32 indexCount, const u32 * newIndices);
};

struct GrGeosetData {  // every index names a vertex in use, every stored vertex a group that is there
    static constexpr u32 RUN_INDICES = 96;
    struct Run {  // of triangles, and between which vertices they lie
        u32 firstIndex;
        u16 lowest;
        u16 highest;
    };
    TArray<u16> indices;
    TArray<Run> runs;
    TArray<u8> vertices;
    TArray<u32> groupVertexCounts;
    GrGroupTransforms transforms;
    GrFvf fvf = 0;
    u32 stride = 0;
    u32 vertexTotal = 0;  // stored
    u32 vertexCount = 0;  // in use

    u32 GroupCount() const { return groupVertexCounts.Count(); }
};

class GrGeoset final : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_GEOSET;
    static constexpr u32 ACCESS_KEY = GR_GEOMETRY_KEY;

    static GrGeoset * Create(const GrGeosetDesc & desc, u32 flags);  // null: refused
    explicit GrGeoset(GrGeosetData && data) : GrIdObject(ID_TYPE), m_data(std::move(data)) {}

    const GrGeosetData & Data() const { return m_data; }
    // Devices read it again.
    void SetIndices(u32 indexCount, const u16 * indices, u32 vertexCount, u32 flags);
    void CalcGroupBounds(GrBound * bounds) const;  // one a group

    // Adds the set to a combined one: its vertices at *vertexBase, its triangles at *indexBase.
    void Append(void * vertices, GrFvf fvf, u16 * indices, u32 * vertexBase, u32 * indexBase,
                const GrMatrix * world, const GrMatrix & texture) const;
    // Fills a texture set that the geometry lacks in its vertices of a combined set.
    void FillTexCoords(void * vertices, GrFvf fvf, const Coord2f & uv, u32 texSet) const;

    // With a matrix a group. hasBacks: it is seen from both sides, so it is hit from both.
    bool Intersect(const GrMatrix * groupMatrices, const Coord3f & origin, const Coord3f & direction,
                   f32 slope, f32 * distance, bool hasBacks) const;

private:
    GrGeosetData m_data;
};

HGrGeoset GrGeosetMakeHandle(GrGeoset * geoset);

// For the device back end (ddi.h).
bool DdiGeosetGetIndices(u32 geoset, u32 * indexCount, const u16 ** indices, u32 * vertexCount);
bool DdiGeosetGetVertices(u32 geoset, u32 * vertexCount, const void ** vertices, GrFvf * fvf);
