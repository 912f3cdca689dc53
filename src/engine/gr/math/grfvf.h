// grfvf.h - converts vertex arrays between formats.
//
// A GrFvf lists the attributes of a vertex (grtypes.h). Attributes that only the destination has become zero; those
// that only the source has are dropped. A packed tangent frame is built from normal, tangent and bitangent, but never
// unpacked. Positions and vectors can be transformed on the way: by the matrix of the vertex's group if the source
// has groups, else by the first matrix. If the destination has no groups but the source does, they are always
// transformed. Transformed directions are not normalised again.
//
// Common format pairs have specialised loops with identical results. All functions are pure.
#pragma once
#include "engine/gr/grtypes.h"
#include "engine/gr/math/grmatrix.h"

constexpr u32 GR_FVF_GROUP_OFFSET = 12;  // bytes: the group follows the position

enum GrVertexSpace : bool {
    GR_KEEP_VERTEX_SPACE,  // only transforms vertices that lose their groups
    GR_APPLY_MATRICES,
};

// destFirst: index of the first vertex to write. matrices: only read if the vertices are transformed.
void ConvertFvf(void * dest, u32 destFirst, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                const GrMatrix * matrices, GrVertexSpace space);

// Interleaves positions, normals and texture coordinates. texCoords: texSets pairs per vertex.
enum GrFace : bool {
    GR_FRONT_FACE,
    GR_BACK_FACE,  // negates the normals
};
void GrVertexPack(void * dest, const Coord3f * positions, const Coord3f * normals, const f32 * texCoords,
                  u32 texSets, GrFace face, u32 count);

GrFvf GrFvfFromCounts(bool hasNormals, u32 texSets, u32 groupCount);
u32 GrFvfTexCoordOffset(GrFvf fvf, u32 texSet);  // returns bytes from the start of the vertex
// Packs components from -1 to 1 into a byte each, as in packed tangent frames.
u32 GrVectorPack(const Coord3f & v);

// Transforms one texture set of some vertices by the first two rows of a matrix.
void GrFvfTransformTexCoords(void * vertices, u32 first, GrFvf fvf, u32 texSet, u32 count,
                             const GrMatrix & matrix);

// For the device back end (ddi.h).
void DdiConvertVertices(void * dest, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                        const GrMatrix * matrices);
void DdiVertexPlaneDistances(f32 * out, const void * vertices, GrFvf fvf, u32 count, const GrFloat4 * planes);
