/*
 * Collects textured squares and draws them as one model. The constructor sets up texture,
 * material, vertex set and model once; Add then appends vertices and indices to two arrays, and
 * UpdateModel copies these to the vertex set and empties them. Each update therefore replaces the
 * sprites of the one before.
 */
#include "qv/ui/game/controls/gmsprites.h"
#include "base/archive/filepath.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/const/constcolor.h"
#include "qv/ui/uiart.h"
#include <cmath>

constexpr GrFvf VERTEX_FORMAT = GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1);
// Indices are stored as u16. With four vertices each, 16383 sprites fit, using 65532 vertices.
constexpr u32 MAX_VERTICES = 0xFFFF;

GmSprites::GmSprites(u32 file, GrTexOp op, u32 teamColor, u32 textureFlags)
    : m_dynaset(GrDynasetCreate(VERTEX_FORMAT)) {
    const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(
        FilePath(file), textureFlags | (teamColor ? GR_TEXTURE_ENABLE_MODIFICATION : 0));
    if (teamColor) GrTextureAdjustColor(texture, ConstColorGetTeamShift(teamColor));
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, op,
                            GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR | GR_TEXFLAG_VERTEX_ALPHA |
                                GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V);
    m_model = GrModelCreate(m_dynaset.Get(), material);
    GrModelResetTransform(m_model);
    // Without vertices yet, this starts the model off empty, with bounds of zero.
    UpdateModel();
}

void GmSprites::AddVertex(const Coord2f & position, u32 color, const Coord2f & texCoord) {
    m_vertices.Add({{position.x, position.y, 0}, color, texCoord});
}
void GmSprites::AddTriangle(u32 a, u32 b, u32 c) {
    for (const u32 index : {a, b, c}) m_indices.Add(static_cast<u16>(index));
}

void GmSprites::Add(const Coord2f & position, f32 halfSize, u32 color, const Rect2f & uvRect, f32 angle) {
    constexpr u32 VERTICES_PER_SPRITE = 4;
    const u32 firstVertex = m_vertices.Count();
    // A sprite that doesn't fit is left out whole, so no triangle refers to a missing corner.
    if (firstVertex + VERTICES_PER_SPRITE > MAX_VERTICES) return;
    // This is the sprite's right axis, halfSize long; its up axis is the same turned by 90
    // degrees, (-rightY, rightX). With halfSize 2, the corner (-1, 1) lies at (-2, 2) from the
    // position for angle 0, and at (-2, -2) for a quarter turn.
    const f32 rightX = halfSize * std::cos(angle), rightY = halfSize * std::sin(angle);
    const auto addCorner = [&](f32 right, f32 up, f32 u, f32 v) {
        AddVertex({position.x + right * rightX - up * rightY, position.y + right * rightY + up * rightX},
                  color, {u, v});
    };
    addCorner(-1, 1, uvRect.x0, uvRect.y0), addCorner(1, 1, uvRect.x1, uvRect.y0);
    addCorner(-1, -1, uvRect.x0, uvRect.y1), addCorner(1, -1, uvRect.x1, uvRect.y1);
    // Both triangles share the diagonal between the second and third corner and run in the same
    // direction.
    AddTriangle(firstVertex, firstVertex + 1, firstVertex + 2),
        AddTriangle(firstVertex + 2, firstVertex + 1, firstVertex + 3);
}

void GmSprites::UpdateModel() {
    Coord3f min = {}, max = {};
    // Starting at a real vertex keeps the origin out of the bounds when all sprites lie away from
    // it.
    if (!m_vertices.IsEmpty()) min = max = m_vertices[0].position;
    for (const Vertex & vertex : m_vertices) {
        min = {MathMin(min.x, vertex.position.x), MathMin(min.y, vertex.position.y), 0};
        max = {MathMax(max.x, vertex.position.x), MathMax(max.y, vertex.position.y), 0};
    }
    void * const lockedVertices = GrDynasetLockVertices(m_dynaset, m_vertices.Count());
    if (lockedVertices)
        MemCopy(lockedVertices, m_vertices.Data(), usize{m_vertices.Count()} * sizeof(Vertex));
    GrDynasetUnlockVertices(m_dynaset, min, max);
    GrDynasetSetIndices(m_dynaset, m_indices.Count(), m_indices.Data());
    m_vertices.Clear(), m_indices.Clear();  // all sprites are added again before the next update
}
