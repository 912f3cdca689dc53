// mapdraw.h - drawing helpers for the map's layers. All geometry is in one plane: map point (x, y) is at (x, -y).
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/owner.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include "engine/gr/view/grtrans.h"
#include "qv/ui/game/map/gmmap.h"

using MapModel = HandleOwner<HGrModel>;
using MapMaterial = HandleOwner<HGrMaterial>;
using MapTexture = HandleOwner<HGrTexture>;

inline Rect2f MapRectToPlane(const Rect2f & rect) { return {rect.x0, -rect.y1, rect.x1, -rect.y0}; }
// Converts an opacity of 0 to 1 into 0 to 255.
inline u32 MapOpacityToByte(f32 opacity) {
    return static_cast<u32>(MathFloorToInt(255 * MathMin(MathMax(opacity, 0.0f), 1.0f)));
}
constexpr u32 MapWhiteWithAlpha(u32 alpha) { return alpha << 24 | 0xFFFFFF; }
// For GR_TEXOP_MODULATE_INV, where the colour controls how much a layer darkens.
constexpr u32 MapGreyColor(u32 strength) { return strength * 0x01010101; }

// While it exists, the drawing frame shows this part of the map.
class MapScene {
public:
    explicit MapScene(const Rect2f & visibleRect);
    void Draw(u32 count, const HGrModel * models) const;
    void Draw(HGrModel model) const {
        if (model) Draw(1, &model);
    }

private:
    GrSceneScope m_scope;
};
HGrModel MapCreateModel(HGrGeoset geoset, HGrMaterial material);
// Places a model of size 1 on the map. angle: counterclockwise.
void MapSetModelTransform(HGrModel model, const Coord2f & point, f32 size, f32 angle = 0);

constexpr u32 MAP_IMAGE_LEVELS = 1;  // full size only
constexpr u32 MAP_TEXFLAGS = FRAME_TEXFLAGS_TINTED | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;

// --- Shapes

struct MapVertex {
    Coord3f position;
    Coord2f texCoord;
};
constexpr u32 MAP_SUBMODEL = 0;  // index of the submodel that a transform or a new geoset is for
constexpr GrFvf MAP_FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1);

// Builds textured rectangles in the plane.
class MapQuads {
public:
    void Add(const Rect2f & rect, const Rect2f & textureRect);  // textureRect: y0 is the top
    HGrGeoset CreateGeoset() const;                             // null if it is empty

private:
    TArray<MapVertex> m_vertices;
    TArray<u16> m_indices;
};

// Tiles in rows from the top left, one material per tile. Overlapping tiles share their last row and column of texels
// with the next tile.
struct MapTileGrid {
    Rect2f rect;  // in the plane
    Coord2u tiles;
    u32 tileTexels;  // side of a tile
    bool isOverlapping;
};
HGrModel GmMapBuildTileGrid(const MapTileGrid & grid, const HGrMaterial * materials);
// A rectangle over the complete world. Its texture spans the width once.
HGrModel GmMapBuildQuad(Coord2u chunks, HGrMaterial material);

// Hides everything outside a rectangle, with a soft edge.
class MapEdgeFade {
public:
    // All in the plane. coveredRect: hides the map up to here; must include all that is visible.
    void Build(const Rect2f & rect, f32 fadeWidth, const Rect2f & coveredRect);
    HGrModel Model() const { return m_model; }

private:
    MapModel m_model;
};
