// Places with a name and a sign, as the server tells them.
#include "qv/agentview/avapi.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/controls/gmsprites.h"
#include "qv/ui/game/map/mapart.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/map/maplayers.h"
#include <map>

namespace {

class CGmMapMarkerLayer final : public CGmMapLayer {
public:
    explicit CGmMapMarkerLayer(CGmMapCamera * camera);
    bool OnMouseDown(const FrameMouse & mouse) override;
    void OnMouseMove(const FrameMouse & mouse) override;
    void OnEvent(const FrameMsg & msg) override {
        if (msg.Is<ExploredChanged>() || msg.Is<MarkerChanged>()) m_isKnown = false;
    }
    void Draw(const Rect2f & seen) override;

private:
    struct Marker {
        u32 id;
        Coord2f point;
        GmSprites * sprites;
    };
    void Collect();
    void Build(f32 zoom);
    u32 Find(const Coord2f & pointer);  // or 0

    using Picture = std::pair<u32, u32>;                       // a file, and the colour of a team
    std::map<Picture, std::unique_ptr<GmSprites>> m_pictures;  // each is read once
    std::vector<Marker> m_markers;                             // those that are seen
    GmSprites m_glow{MAP_ART_MARKER_GLOW};                     // of the one that is followed
    u32 m_tip = 0;
    f32 m_zoom = 0;  // for which they were built
    bool m_isKnown = false;
};

}  // namespace

CGmMapMarkerLayer::CGmMapMarkerLayer(CGmMapCamera * camera) : CGmMapLayer(camera) {
    FrameSubscribe<ExploredChanged>(camera->Frame());
    FrameSubscribe<MarkerChanged>(camera->Frame());
}

void CGmMapMarkerLayer::Collect() {
    constexpr usize MOST_PICTURES = 256;
    m_markers.clear();
    if (m_pictures.size() > MOST_PICTURES) m_pictures.clear();  // those of markers that are long gone
    m_isKnown = true;
    m_zoom = 0;
    u32 cursor = 0;
    for (MapMarker marker; CharCliMarkerEnum(&cursor, &marker);) {
        const Coord2f point = Camera().WorldToMap({marker.point.x, marker.point.y});
        if (!(marker.flags & MAP_MARKER_SHOWN_UNEXPLORED) && !GmMapUsesMissionImage() &&
            !GmMapIsExplored(point))
            continue;
        auto & sprites = m_pictures[{marker.image, marker.color}];
        if (!sprites) sprites = std::make_unique<GmSprites>(marker.image, GR_TEXOP_BLEND_ALPHA, marker.color);
        m_markers.push_back({marker.marker, point, sprites.get()});
    }
}

void CGmMapMarkerLayer::Build(f32 zoom) {
    constexpr f32 HALF = 16;
    constexpr u32 WHITE = 0xFFFFFFFF;
    m_zoom = zoom;
    for (const Marker & marker : m_markers)
        marker.sprites->Add({marker.point.x, -marker.point.y}, HALF / zoom, WHITE);
    for (const auto & [picture, sprites] : m_pictures) sprites->UpdateModel();
}

void CGmMapMarkerLayer::Draw(const Rect2f & seen) {
    constexpr f32 HALF = 16;
    const f32 zoom = Camera().Zoom();
    const MapScene scene(seen);
    MapMarker followed;
    if (!m_isKnown) Collect();
    if (zoom != m_zoom) Build(zoom);
    if (const u32 marker = AvGetFocusMarker(); marker && CharCliMarkerGet(marker, &followed)) {
        const Coord2f point = Camera().WorldToMap({followed.point.x, followed.point.y});
        m_glow.Add({point.x, -point.y}, HALF / zoom, 0xFFFFFFFF);
        m_glow.UpdateModel();
        scene.Draw(m_glow.Model());
    }
    for (const auto & [picture, sprites] : m_pictures) scene.Draw(sprites->Model());
}

u32 CGmMapMarkerLayer::Find(const Coord2f & pointer) {
    constexpr f32 REACH = 13;
    if (!m_isKnown) Collect();
    const Coord2f at = Camera().PointerToMap(pointer);
    f32 nearest = REACH / Camera().Zoom();
    u32 found = 0;
    for (const Marker & marker : m_markers) {
        const f32 far = std::hypot(at.x - marker.point.x, at.y - marker.point.y);
        if (far < nearest) nearest = far, found = marker.id;
    }
    return found;
}

bool CGmMapMarkerLayer::OnMouseDown(const FrameMouse & mouse) {
    const u32 marker = Find(mouse.point);
    if (marker && MissionCliIsObserver()) CharCliMarkerSelect(marker);
    return marker != 0;
}

void CGmMapMarkerLayer::OnMouseMove(const FrameMouse & mouse) {
    const u32 id = Find(mouse.point);
    MapMarker marker;
    if (id == std::exchange(m_tip, id)) return;
    ShowTip(mouse, id && CharCliMarkerGet(id, &marker) ? marker.name : nullptr);
}

GmMapLayerOwner GmMapCreateMarkerLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapMarkerLayer>(camera);
}
