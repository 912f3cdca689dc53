// Map layer: markers that the server has placed, with their icons and names.
#include "qv/agentview/avapi.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/controls/gmsprites.h"
#include "qv/ui/game/map/mapart.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/map/maplayers.h"
#include <map>

namespace {

// Works lazily: an event only marks the list as outdated, and the next Draw or hit test collects
// the markers again. Sprites are rebuilt separately, when the list or the zoom has changed.
class CGmMapMarkerLayer final : public CGmMapLayer {
public:
    explicit CGmMapMarkerLayer(CGmMapCamera * camera);
    bool OnMouseDown(const FrameMouse & mouse) override;
    void OnMouseMove(const FrameMouse & mouse) override;
    void OnEvent(const FrameMsg & msg) override {
        if (msg.Is<ExploredChanged>() || msg.Is<MarkerChanged>()) m_areMarkersCollected = false;
    }
    void Draw(const Rect2f & visibleRect) override;

private:
    struct Marker {
        u32 id;
        Coord2f point;
        // Points into m_icons, so the markers must be dropped whenever the icons are.
        GmSprites * sprites;
    };
    void CollectMarkers();
    void BuildSprites(f32 zoom);
    u32 FindMarkerAt(const Coord2f & pointer);  // 0: none

    using IconKey = std::pair<u32, u32>;  // file and team colour
    // Markers with the same image and colour share one sprite batch.
    std::map<IconKey, std::unique_ptr<GmSprites>> m_icons;
    std::vector<Marker> m_markers;                  // visible markers
    GmSprites m_followedGlow{MAP_ART_MARKER_GLOW};  // behind the marker that the camera follows
    u32 m_tipMarker = 0;
    f32 m_spriteZoom = 0;  // zoom for which the sprites were built; 0: they must be rebuilt
    bool m_areMarkersCollected = false;
};

}  // namespace

CGmMapMarkerLayer::CGmMapMarkerLayer(CGmMapCamera * camera) : CGmMapLayer(camera) {
    FrameSubscribe<ExploredChanged>(camera->Frame());
    FrameSubscribe<MarkerChanged>(camera->Frame());
}

void CGmMapMarkerLayer::CollectMarkers() {
    constexpr usize MAX_ICONS = 256;
    // Cleared before the icons, because the markers point to them.
    m_markers.clear();
    if (m_icons.size() > MAX_ICONS) m_icons.clear();  // removes icons that no marker uses any more
    m_areMarkersCollected = true;
    // Forces BuildSprites in the next Draw, even if the zoom stays the same.
    m_spriteZoom = 0;
    u32 cursor = 0;
    for (MapMarker marker; CharCliMarkerEnum(&cursor, &marker);) {
        const Coord2f point = Camera().WorldToMap({marker.point.x, marker.point.y});
        // A marker is left out only on maps without their own image, when its place is unexplored
        // and its flag doesn't override that.
        if (!(marker.flags & MAP_MARKER_SHOWN_UNEXPLORED) && !GmMapUsesMissionImage() &&
            !GmMapIsExplored(point))
            continue;
        // A new key creates an empty entry, which is filled below. The batch stays at the same
        // address when the map grows, so the markers can keep plain pointers.
        auto & sprites = m_icons[{marker.imageFile, marker.color}];
        if (!sprites)
            sprites = std::make_unique<GmSprites>(marker.imageFile, GR_TEXOP_BLEND_ALPHA, marker.color);
        m_markers.push_back({marker.markerId, point, sprites.get()});
    }
}

void CGmMapMarkerLayer::BuildSprites(f32 zoom) {
    constexpr f32 ICON_RADIUS = 16;
    m_spriteZoom = zoom;
    // Dividing by the zoom keeps the icons the same size on the screen: at zoom 2 the radius is 8
    // map pixels. That is why a new zoom needs new sprites.
    for (const Marker & marker : m_markers)
        marker.sprites->Add({marker.point.x, -marker.point.y}, ICON_RADIUS / zoom, UI_WHITE);
    // Includes icons that got no sprite in this pass.
    for (const auto & [key, sprites] : m_icons) sprites->UpdateModel();
}

void CGmMapMarkerLayer::Draw(const Rect2f & visibleRect) {
    constexpr f32 ICON_RADIUS = 16;
    const f32 zoom = Camera().Zoom();
    const MapScene scene(visibleRect);
    MapMarker followedMarker;
    if (!m_areMarkersCollected) CollectMarkers();
    if (zoom != m_spriteZoom) BuildSprites(zoom);
    // The glow is rebuilt in each Draw, since the followed marker can change without an event
    // here. It is drawn before the icons to lie behind them.
    if (const u32 marker = AvGetFocusMarker(); marker && CharCliMarkerGet(marker, &followedMarker)) {
        const Coord2f point = Camera().WorldToMap({followedMarker.point.x, followedMarker.point.y});
        m_followedGlow.Add({point.x, -point.y}, ICON_RADIUS / zoom, UI_WHITE);
        m_followedGlow.UpdateModel();
        scene.Draw(m_followedGlow.Model());
    }
    for (const auto & [key, sprites] : m_icons) scene.Draw(sprites->Model());
}

u32 CGmMapMarkerLayer::FindMarkerAt(const Coord2f & pointer) {
    constexpr f32 HOVER_RADIUS = 13;
    if (!m_areMarkersCollected) CollectMarkers();
    const Coord2f mapPoint = Camera().PointerToMap(pointer);
    // Starts at the hover radius and shrinks with each closer marker, so one comparison handles
    // both range and nearest. At zoom 2 the reach is 6.5 map pixels; of two equally near markers
    // the first wins.
    f32 nearestDistance = HOVER_RADIUS / Camera().Zoom();
    u32 nearestMarker = 0;
    for (const Marker & marker : m_markers) {
        const f32 distance = std::hypot(mapPoint.x - marker.point.x, mapPoint.y - marker.point.y);
        if (distance < nearestDistance) nearestDistance = distance, nearestMarker = marker.id;
    }
    return nearestMarker;
}

// A click on a marker is consumed for players too, so it doesn't start dragging the map, but only
// observers select the marker.
bool CGmMapMarkerLayer::OnMouseDown(const FrameMouse & mouse) {
    const u32 marker = FindMarkerAt(mouse.point);
    if (marker && MissionCliIsObserver()) CharCliMarkerSelect(marker);
    return marker != 0;
}

void CGmMapMarkerLayer::OnMouseMove(const FrameMouse & mouse) {
    const u32 id = FindMarkerAt(mouse.point);
    MapMarker marker;
    // The tip is touched only when the pointer reaches another marker or leaves one; id 0 removes
    // it.
    if (id == std::exchange(m_tipMarker, id)) return;
    ShowTip(mouse, id && CharCliMarkerGet(id, &marker) ? marker.name : nullptr);
}

GmMapLayerOwner GmMapCreateMarkerLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapMarkerLayer>(camera);
}
