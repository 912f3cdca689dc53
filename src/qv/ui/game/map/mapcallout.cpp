#include "qv/ui/game/map/mapcallout.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "qv/ui/game/map/mapdraw.h"

static void AddWedge(TArray<MapVertex> * to, const Coord2f & tip, const Coord2f & a, const Coord2f & b) {
    for (const Coord2f & corner : {tip, a, b}) to->Add({{corner.x, corner.y, 0}, {0.5f, 0.5f}});
}

void GmMapDrawCallout(FrameId frame, const FrameMsgDraw & draw, const Coord2f & anchor) {
    constexpr u32 SHADE = 0x60000000;
    if (!draw.Has(FRAME_LAYER_BACKGROUND) || !GmMapIsValidPoint(anchor)) return;
    const Coord2f tip = FrameMapPoint(FrameGetParent(frame), anchor, frame);
    const Rect2f & all = draw.outer;
    const Rect2f rect = {all.x0 + 5, all.y0 + 4, all.x1 - 4, all.y1 + 3};  // of what is seen of it
    TArray<MapVertex> vertices;
    if (tip.y < rect.y0 || tip.y > rect.y1) {
        const f32 edge = tip.y < (all.y0 + all.y1) / 2 ? rect.y0 : rect.y1;
        AddWedge(&vertices, tip, {rect.x0, edge}, {rect.x1, edge});
    }
    if (tip.x < rect.x0 || tip.x > rect.x1) {
        const f32 edge = tip.x < (all.x0 + all.x1) / 2 ? rect.x0 : rect.x1;
        AddWedge(&vertices, tip, {edge, rect.y0}, {edge, rect.y1});
    }
    if (vertices.IsEmpty()) return;
    static constexpr u16 INDICES[] = {0, 1, 2, 3, 4, 5};
    const HandleOwner<HGrGeoset> geoset =
        GrGeosetCreate({vertices.Count(), MAP_FVF, vertices.Data(), vertices.Count(), INDICES}, 0);
    const MapTexture texture = GrTextureCreateSolid(SHADE);
    const MapMaterial material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, 0);
    const MapModel model = MapCreateModel(geoset, material);
    const HGrModel models[] = {model};
    FrameContentAddModels(frame, 1, models, FRAME_LAYER_BACKGROUND);
}
