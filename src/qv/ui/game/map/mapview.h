// mapview.h - the picture of one world, as both maps show it: its grounds, what is drawn on them, the frontier, clouds, the
// player's steps, and the mark of his quest.
//
// Who shows it tells which part is seen and how near that is, lets it live once a frame, and draws it in his own
// FrameMsgRender. Places are points of the map (gmmap.h).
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
    void DrawMarker();  // after everything that lies on the map

    void SetViewRect(const Rect2f & rect);
    void SetChunkWindow(const Rect2f & rect) { m_chunks.SetWindow(rect); }  // where details shall be at hand
    void SetBounds(const ConstRect & bounds);  // outside of them nothing is seen; at first the world's own
    void SetMapRect(const ConstRect & rect) { m_mapRect = rect; }  // of the player's map
    void SetPlayerPos(const Coord2f & point);
    void SetDetailAmount(f32 amount);  // 0: all from far above, 1: near
    void SetTransparency(f32 opacity);
    void SetMarkerScale(f32 scale) { m_markScale = scale; }
    void SetTrailVisible(bool isVisible) { m_hasTrail = isVisible; }

    // Where to go for a quest: a turning mark; and when that is another map, an arrow on this one that points there.
    void SetMarkers(u32 quest, const Coord2f & arrow, const Coord2f & mark);
    void ClearMarkers() { SetMarkers(NO_QUEST, GM_MAP_NOWHERE, GM_MAP_NOWHERE); }
    u32 MarkerQuest() const { return m_quest; }

    void RebuildFrontier() { m_frontier.Rebuild(); }
    void UpdateExplored(const Coord2f & point);  // something around it became known

private:
    static constexpr u32 NO_QUEST = ~0u;
    enum Mark : u32 {
        ARROW,
        STAR,
        MARKS
    };

    void BuildFade();
    void BuildTrail();
    void AddGround(TArray<HGrModel> * models, const MapScene & scene);

    const ConstWorld & m_world;
    GmMapGround m_ground;
    GmMapChunks m_chunks;
    GmMapFrontier m_frontier;
    MapModel m_clouds, m_shadows;  // null without
    MapModel m_grain;
    MapEdgeFade m_fade;
    Rect2f m_bounds, m_cover;  // both in the plane
    Rect2f m_view = {};

    HandleOwner<HGrDynaset> m_steps;
    MapModel m_trail;
    Coord2u m_trailCell = {~0u, 0};  // of the player, when the trail was built
    bool m_hasTrail = false;

    struct {
        Coord2f point = GM_MAP_NOWHERE;
        f32 angle = 0;
        MapModel model;
    } m_marks[MARKS];
    Mark m_shownMark = STAR;
    f32 m_markOpacity = 0;
    f32 m_markScale = 1;
    u32 m_quest = NO_QUEST;

    ConstRect m_mapRect = {};
    Coord2f m_player = {0, 0};
    f32 m_opacity = 0;
    f32 m_detail = 1;
    f32 m_clock = 0;
};
