#include "qv/ui/game/compass/compassmarkers.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/map/gmmap.h"
#include <algorithm>

void CompassMarkers::AddContent(FrameId frame) const {
    for (const auto & [picture, sprites] : m_pictures) {
        const HGrModel model = sprites->Model();
        FrameContentAddModels(frame, 1, &model, FRAME_LAYER_TOP);
    }
}

// --- Which are seen ---------------------------------------------------------------------------------

static bool IsSeen(const MapMarker & marker) {
    if (!(marker.flags & MAP_MARKER_SHOWN)) return false;
    if (marker.flags & MAP_MARKER_SHOWN_UNEXPLORED || GmMapUsesMissionImage()) return true;
    const ConstRect rect = GmMapGetMissionRect(MissionCliGetMapId());
    return GmMapIsExplored(GmMapWorldToMapPoint(rect, {marker.point.x, marker.point.y}));
}

void CompassMarkers::Collect() {
    m_markers.clear();
    m_isKnown = true;
    u32 cursor = 0;
    for (MapMarker marker; CharCliMarkerEnum(&cursor, &marker);) {
        if (!IsSeen(marker)) continue;
        auto & sprites = m_pictures[{marker.image, marker.color}];
        if (!sprites) sprites = std::make_unique<GmSprites>(marker.image, GR_TEXOP_BLEND_ALPHA, marker.color);
        m_markers.push_back({marker.marker, {marker.point.x, marker.point.y}, sprites.get(), {}});
    }
}

// --- A frame ----------------------------------------------------------------------------------------

static u32 AlphaAt(f32 length) {
    constexpr f32 NEAR = 0.1015625f, EDGE = 0.328125f, USUAL = 158.1f, ON_RIM = 191;
    if (length > COMPASS_RADIUS) return static_cast<u32>(ON_RIM);
    if (length > EDGE)
        return static_cast<u32>(USUAL + (length - EDGE) / (COMPASS_RADIUS - EDGE) * (ON_RIM - USUAL));
    return static_cast<u32>(length < NEAR ? length * USUAL / NEAR : USUAL);
}

bool CompassMarkers::Update(const CompassView & view) {
    constexpr f32 HALF = 16;
    constexpr usize MOST_PICTURES = 256;
    const bool isFull = !m_isKnown && m_pictures.size() > MOST_PICTURES;
    if (isFull) m_pictures.clear();  // those of markers that are long gone
    const usize pictures = m_pictures.size();
    if (!m_isKnown) Collect();
    for (Marker & marker : m_markers) {
        const Coord2f offset = view.Offset(marker.place);
        const u32 alpha = marker.id == m_hovered ? 255 : AlphaAt(std::hypot(offset.x, offset.y));
        marker.offset = CompassPullIn(offset, COMPASS_RADIUS);
        marker.sprites->Add(view.Point(marker.offset), view.Pixels(HALF), 0xFFFFFF | alpha << 24);
    }
    for (const auto & [picture, sprites] : m_pictures) sprites->Show();
    return isFull || m_pictures.size() != pictures;
}

// --- Which one is meant -----------------------------------------------------------------------------

constexpr f32 TOUCH = 0.046875f;  // parts of the disc

u32 CompassMarkers::FindAt(const CompassView & view, const Coord2f & point) const {
    const Coord2f at = view.OffsetOf(point);
    f32 nearest = TOUCH;
    u32 found = 0;
    for (const Marker & marker : m_markers) {
        const f32 far = std::hypot(marker.offset.x - at.x, marker.offset.y - at.y);
        if (far < nearest) nearest = far, found = marker.id;
    }
    return found;
}

u32 CompassMarkers::FindNear(const Coord2f & place) const {
    f32 nearest = TOUCH * COMPASS_REACH / COMPASS_RADIUS;
    u32 found = 0;
    for (const Marker & marker : m_markers) {
        const f32 far = std::hypot(marker.place.x - place.x, marker.place.y - place.y);
        if (far <= nearest) nearest = far, found = marker.id;
    }
    return found;
}
