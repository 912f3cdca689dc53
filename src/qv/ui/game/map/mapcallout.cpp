/*
 * Draws a translucent callout from a window to an anchor point outside it, such as a place on the
 * map. The anchor is converted to the window's coordinates and compared with its visible edges.
 * Each direction in which it lies outside adds a triangle from the anchor to the nearer edge, and
 * the triangles go into the background layer as one model.
 */
#include "qv/ui/game/map/mapcallout.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "qv/ui/game/map/mapdraw.h"

static void AddTriangle(TArray<MapVertex> * vertices, const Coord2f & tip, const Coord2f & baseStart,
                        const Coord2f & baseEnd) {
    constexpr Coord2f TEXTURE_CENTRE = {0.5f, 0.5f};  // The texture has only one colour.
    for (const Coord2f & corner : {tip, baseStart, baseEnd})
        vertices->Add({.position = {corner.x, corner.y, 0}, .texCoord = TEXTURE_CENTRE});
}

void GmMapDrawCallout(FrameId frame, const FrameMsgDraw & draw, const Coord2f & anchor) {
    constexpr u32 SHADOW_COLOR = 0x60000000, NO_TEXFLAGS = 0;
    // GM_MAP_NOWHERE is not finite, so an anchor without a place on the map gets no callout.
    if (!draw.Has(FRAME_LAYER_BACKGROUND) || !GmMapIsValidPoint(anchor)) return;
    // From the parent's coordinates to those of the frame.
    const Coord2f tip = FrameMapPoint(FrameGetParent(frame), anchor, frame);
    const Rect2f & outer = draw.outerRect;
    // The visible edges of the window's skin, without its transparent borders.
    const Rect2f visibleRect = {outer.x0 + 5, outer.y0 + 4, outer.x1 - 4, outer.y1 + 3};
    TArray<MapVertex> vertices;
    // An anchor diagonal to the window meets both conditions and gets two triangles, which
    // together join it to two edges.
    if (tip.y < visibleRect.y0 || tip.y > visibleRect.y1) {
        // With outer edges at 0 and 100 the visible ones are at 4 and 103: a tip at -20 uses 4,
        // one at 120 uses 103.
        const f32 edge = tip.y < (outer.y0 + outer.y1) / 2 ? visibleRect.y0 : visibleRect.y1;
        AddTriangle(&vertices, tip, {visibleRect.x0, edge}, {visibleRect.x1, edge});
    }
    if (tip.x < visibleRect.x0 || tip.x > visibleRect.x1) {
        const f32 edge = tip.x < (outer.x0 + outer.x1) / 2 ? visibleRect.x0 : visibleRect.x1;
        AddTriangle(&vertices, tip, {edge, visibleRect.y0}, {edge, visibleRect.y1});
    }
    // The tip lies within the window, so there is nothing to point at.
    if (vertices.IsEmpty()) return;
    // Enough for the maximum of two triangles. They share no vertices, so the number of vertices,
    // 3 or 6, is also the number of indices.
    static constexpr u16 INDICES[] = {0, 1, 2, 3, 4, 5};
    const HandleOwner<HGrGeoset> geoset = GrGeosetCreate({.vertexCount = vertices.Count(),
                                                          .fvf = MAP_FVF,
                                                          .vertices = vertices.Data(),
                                                          .indexCount = vertices.Count(),
                                                          .indices = INDICES});
    const MapTexture texture = GrTextureCreateSolid(SHADOW_COLOR);
    const MapMaterial material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, NO_TEXFLAGS);
    const MapModel model = MapCreateModel(geoset, material);
    const HGrModel models[] = {model};
    FrameContentAddModels(frame, 1, models, FRAME_LAYER_BACKGROUND);
}
