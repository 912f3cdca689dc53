// gmsprites.h - a model of many small squares with the same texture, rebuilt for each frame. For markers on maps.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/owner.h"
#include "engine/gr/model/grdyn.h"
#include "qv/const/constskin.h"

class GmSprites {
public:
    struct Vertex {
        Coord3f position;
        u32 color;
        Coord2f texCoord;
    };
    // op: GR_TEXOP_...; team: colours the texture; textureFlags: GR_TEXTURE_...
    explicit GmSprites(u32 file, GrTexOp op = GR_TEXOP_BLEND_ALPHA, u32 teamColor = 0, u32 textureFlags = 0);
    explicit GmSprites(const SkinArt & art, GrTexOp op = GR_TEXOP_BLEND_ALPHA, u32 textureFlags = 0)
        : GmSprites(art.file, op, 0, textureFlags) {}

    HGrModel Model() const { return m_model; }

    // angle: radians, anticlockwise. uvRect: the used part of the texture, from its top left corner, 0 to 1.
    void Add(const Coord2f & position, f32 halfSize, u32 color, const Rect2f & uvRect = {0, 0, 1, 1},
             f32 angle = 0);
    void AddVertex(const Coord2f & position, u32 color, const Coord2f & texCoord);
    void AddTriangle(u32 a, u32 b, u32 c);
    u32 VertexCount() const { return m_vertices.Count(); }
    void UpdateModel();  // replaces the model's vertices with those added since the last call

private:
    TArray<Vertex> m_vertices;
    TArray<u16> m_indices;
    HandleOwner<HGrDynaset> m_dynaset;
    HandleOwner<HGrModel> m_model;
};
