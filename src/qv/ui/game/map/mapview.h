// mapview.h - draws the map image of one world, for the map window and the world map: terrain, frontier, clouds, the
// player's trail, and the quest marker.
//
// The window that owns it sets the visible rectangle and the level of detail, calls Update once per frame, and Draw
// in its FrameMsgRender. Positions are map points (gmmap.h).
#pragma once
#include "engine/gr/model/grdyn.h"
#include "qv/ui/game/map/mapchunks.h"
#include "qv/ui/game/map/mapfrontier.h"
#include "qv/ui/game/map/mapground.h"

class CGmMapView {
public:
    enum Clouds : bool {
        WITHOUT_CLOUDS,
        WITH_CLOUDS
    };
    explicit CGmMapView(u32 world, Clouds clouds = WITHOUT_CLOUDS);

    void Update(f32 seconds);
    void Draw();
    void DrawMarker();  // call it after all map layers are drawn, so that the quest marker is on top

    void SetViewRect(const Rect2f & rect);
    void SetChunkWindow(const Rect2f & rect) { m_chunks.SetWindow(rect); }  // loads the detailed images there
    // fades out everything outside; default: the bounds of the world
    void SetBounds(const ConstRect & bounds);
    void SetMapRect(const ConstRect & rect) { m_mapRect = rect; }  // area of the player's map
    void SetPlayerPoint(const Coord2f & point);
    void SetDetailAmount(f32 amount);  // 0: satellite image only; 1: detailed images only
    void SetOpacity(f32 opacity);
    void SetMarkerScale(f32 scale) { m_markerScale = scale; }
    void SetTrailVisible(bool isVisible) { m_isTrailVisible = isVisible; }

    // The quest marker is a rotating star at the quest's location. If that is on another map, an arrow on the current
    // map points there.
    void SetMarkers(u32 quest, const Coord2f & arrow, const Coord2f & star);
    void ClearMarkers() { SetMarkers(NO_QUEST, GM_MAP_NOWHERE, GM_MAP_NOWHERE); }
    u32 MarkerQuest() const { return m_quest; }

    void RebuildFrontier() { m_frontier.Rebuild(); }
    // must be called when the character explores the surroundings of point
    void UpdateExplored(const Coord2f & point);

private:
    static constexpr u32 NO_QUEST = ~0u;
    enum Marker : u32 {
        ARROW,
        STAR,
        MARKERS
    };

    void BuildEdgeFade();
    void BuildTrail();
    void DrawTerrain(TArray<HGrModel> * models, const MapScene & scene);

    const ConstWorld & m_world;
    GmMapGround m_ground;
    GmMapChunks m_chunks;
    GmMapFrontier m_frontier;
    MapModel m_clouds, m_cloudShadows;  // null without clouds
    MapModel m_grain;
    MapEdgeFade m_edgeFade;
    Rect2f m_bounds, m_fadedRect;  // in the plane of mapdraw.h
    Rect2f m_viewRect = {};

    HandleOwner<HGrDynaset> m_trailGeometry;
    MapModel m_trail;
    Coord2u m_trailCell = {~0u, 0};  // cell that the player was in when the trail was built
    bool m_isTrailVisible = false;

    struct {
        Coord2f point = GM_MAP_NOWHERE;
        f32 angle = 0;
        MapModel model;
    } m_markers[MARKERS];
    Marker m_visibleMarker = STAR;
    f32 m_markerOpacity = 0;
    f32 m_markerScale = 1;
    u32 m_quest = NO_QUEST;

    ConstRect m_mapRect = {};
    Coord2f m_playerPoint = {0, 0};
    f32 m_opacity = 0;
    f32 m_detailAmount = 1;
    f32 m_clockSeconds = 0;
};
