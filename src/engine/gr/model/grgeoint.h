// grgeoint.h - geometry objects. Internal to the renderer.
#pragma once
#include "engine/gr/core/grobject.h"
#include "engine/gr/math/grbound.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/model/grgeo.h"

constexpr u32 GR_GEOMETRY_KEY = HandleKey("grgm");  // geosets and dynamic geometry

constexpr u32 GR_MAX_VERTICES = 65536;  // most vertices of a geometry set: the limit of 16-bit indices
constexpr u32 GR_MAX_GROUPS = 256;      // of a geometry set: vertices store the group in a byte
constexpr u32 GR_MAX_GROUP_TRANSFORMS = 4;
constexpr u32 GR_MAX_TRANSFORMS = 4096;  // most transforms of a model; protects against damaged files

// Whether each group has one to four valid transforms. Null arrays: the first transform for all.
bool GrAreGroupTransformsValid(u32 groupCount, const u32 * counts, u32 indexCount, const u32 * indices);

// The model transforms that each vertex group follows.
struct GrGroupTransforms {
    TArray<u32> counts;   // number of transforms per group
    TArray<u32> indices;  // transform indices of all groups, in order
    u32 range = 0;        // number of transforms that a model needs for them

    // Returns false if the arrays are invalid. Then all groups follow the first transform.
    bool Set(u32 groupCount, const u32 * newCounts, u32 indexCount, const u32 * newIndices);
};

// Validated: all vertex and group indices are in range.
struct GrGeosetData {
    static constexpr u32 RUN_INDICES = 96;
    // A run of triangles, and the range of vertices that they use.
    struct Run {
        u32 firstIndex;
        u16 minVertex;
        u16 maxVertex;
    };
    TArray<u16> indices;
    TArray<Run> runs;
    TArray<u8> vertices;
    TArray<u32> groupVertexCounts;
    GrGroupTransforms transforms;
    GrFvf fvf = 0;
    u32 stride = 0;
    u32 storedVertexCount = 0;
    u32 vertexCount = 0;  // number of vertices in use

    u32 GroupCount() const { return groupVertexCounts.Count(); }
};

class GrGeoset final : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_GEOSET;
    static constexpr u32 ACCESS_KEY = GR_GEOMETRY_KEY;

    static GrGeoset * Create(const GrGeosetDesc & desc, u32 flags);  // returns null if desc is invalid
    explicit GrGeoset(GrGeosetData && data) : GrIdObject(ID_TYPE), m_data(std::move(data)) {}

    const GrGeosetData & Data() const { return m_data; }
    // The device is notified.
    void SetIndices(u32 indexCount, const u16 * indices, u32 vertexCount, u32 flags);
    void CalcGroupBounds(GrBound * bounds) const;  // writes one bound per group

    // Appends the set to a combined set, and advances vertexBase and indexBase.
    void AppendTo(void * vertices, GrFvf fvf, u16 * indices, u32 * vertexBase, u32 * indexBase,
                  const GrMatrix * world, const GrMatrix & texture) const;
    // In a combined set, fills a texture set that this geometry does not have.
    void FillTexCoords(void * vertices, GrFvf fvf, const Coord2f & uv, u32 texSet) const;

    // groupMatrices: one per group. isTwoSided: also hits the back sides of triangles.
    bool Intersect(const GrMatrix * groupMatrices, const Coord3f & origin, const Coord3f & direction,
                   f32 slope, f32 * distance, bool isTwoSided) const;

private:
    GrGeosetData m_data;
};

HGrGeoset GrGeosetMakeHandle(GrGeoset * geoset);

// For the device back end (ddi.h).
bool DdiGeosetGetIndices(u32 geoset, u32 * indexCount, const u16 ** indices, u32 * vertexCount);
bool DdiGeosetGetVertices(u32 geoset, u32 * vertexCount, const void ** vertices, GrFvf * fvf);
