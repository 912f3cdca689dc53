// mapdraw.h - what all layers of the map are drawn with. They lie in one plane: the point (x, y) of the map at (x, -y).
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

inline Rect2f MapPlaneRect(const Rect2f & rect) { return {rect.x0, -rect.y1, rect.x1, -rect.y0}; }
inline u32 MapAlpha(f32 part) {  // 0 to 255
    return static_cast<u32>(MathFloorToInt(255 * MathMin(MathMax(part, 0.0f), 1.0f)));
}
constexpr u32 MapWhite(u32 alpha) { return alpha << 24 | 0xFFFFFF; }
constexpr u32 MapGrey(u32 part) { return part * 0x01010101; }  // for what darkens: strength is its colour

// While it lives, the frame that is drawing shows this part of the map.
class MapScene {
public:
    explicit MapScene(const Rect2f & shown);
    void Draw(u32 count, const HGrModel * models) const;
    void Draw(HGrModel model) const {
        if (model) Draw(1, &model);
    }

private:
    GrSceneScope m_scope;
};
HGrModel MapCreateModel(HGrGeoset geoset, HGrMaterial material);
// A model whose own size is 1 stands at a point of the map. angle: to the left.
void MapPlaceModel(HGrModel model, const Coord2f & point, f32 size, f32 angle = 0);

constexpr u32 MAP_TEXFLAGS = FRAME_TEXFLAGS_TINTED | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;

// --- Shapes

struct MapVertex {
    Coord3f position;
    Coord2f texture;
};
constexpr GrFvf MAP_FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1);

// Squares of {x0, y0, x1, y1} in the plane, each with a part of its texture from the top left.
class MapQuads {
public:
    void Add(const Rect2f & rect, const Rect2f & part);
    HGrGeoset Create() const;  // null without any

private:
    TArray<MapVertex> m_vertices;
    TArray<u16> m_indices;
};

// Tiles row by row from the top left, a material each; texels of the textures are square. Tiles that overlap share
// their last row and column with the next one.
struct MapTileGrid {
    Rect2f rect;  // in the plane
    Coord2u tiles;
    u32 texels;  // a side
    bool isOverlapping;
};
HGrModel GmMapBuildTileGrid(const MapTileGrid & grid, const HGrMaterial * materials);
HGrModel GmMapBuildQuad(Coord2u chunks, HGrMaterial material);  // over a whole world, its texture once across

// Hides what lies outside of a rectangle, softly.
class MapEdgeFade {
public:
    // All in the plane. cover: as far as anything is seen.
    void Build(const Rect2f & rect, f32 width, const Rect2f & cover);
    HGrModel Model() const { return m_model; }

private:
    MapModel m_model;
};
