// grfvf.h - vertex arrays of any layout, converted into any other.
//
// A GrFvf says what a vertex holds (grtypes.h). What only the destination has is zero, what only the source
// has is dropped; a packed tangent frame is made from the three vectors, never taken apart. Positions and
// vectors can go through a matrix on the way: the one of the vertex's group when the source has groups,
// else the first. Leaving groups behind always does that. Directions are turned, not normalised again.
//
// Common pairs have a loop of their own; all give the same bytes. Functions of their arguments alone.
#pragma once
#include "engine/gr/grtypes.h"
#include "engine/gr/math/grmatrix.h"

// destFirst: the vertex of dest to begin with. The matrices are read only when something goes through them.
void ConvertFvf(void * dest, u32 destFirst, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                const GrMatrix * matrices, bool transform);

// Position, normal and as many texture sets, from separate arrays; the sets of a vertex lie together.
void GrVertexPack(void * dest, const Coord3f * positions, const Coord3f * normals, const f32 * texCoords,
                  u32 texSets, bool backFace, u32 count);

GrFvf GrFvfFromCounts(bool hasNormals, u32 texSets, u32 groupCount);
u32 GrFvfTexCoordOffset(GrFvf fvf, u32 texSet);  // bytes from the start of a vertex
u32 GrVectorPack(const Coord3f & v);             // -1..1 in a byte each, as tangent frames hold them

// Texture set texSet of some vertices through the first two rows of a matrix.
void GrFvfTransformTexCoords(void * vertices, u32 first, GrFvf fvf, u32 texSet, u32 count,
                             const GrMatrix & matrix);

// For the device back end (ddi.h).
void DdiConvertVertices(void * dest, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                        const GrMatrix * matrices);
void DdiVertexPlaneDistances(f32 * out, const void * vertices, GrFvf fvf, u32 count, const GrFloat4 * planes);
