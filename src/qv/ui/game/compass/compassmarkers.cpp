#include "qv/ui/game/compass/compassmarkers.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/map/gmmap.h"
#include <algorithm>

void CompassMarkers::AddContent(FrameId frame) const {
    for (const auto & [image, sprites] : m_sprites) {
        const HGrModel model = sprites->Model();
        FrameContentAddModels(frame, 1, &model, FRAME_LAYER_TOP);
    }
}

// --- visible markers

static bool IsVisible(const MapMarker & marker) {
    if (!(marker.flags & MAP_MARKER_SHOWN)) return false;
    if (marker.flags & MAP_MARKER_SHOWN_UNEXPLORED || GmMapUsesMissionImage()) return true;
    const ConstRect rect = GmMapGetMissionRect(MissionCliGetMapId());
    return GmMapIsExplored(GmMapWorldToMapPoint(rect, {marker.point.x, marker.point.y}));
}

void CompassMarkers::CollectVisibleMarkers() {
    m_markers.clear();
    m_areMarkersCollected = true;
    u32 cursor = 0;
    for (MapMarker marker; CharCliMarkerEnum(&cursor, &marker);) {
        if (!IsVisible(marker)) continue;
        auto & sprites = m_sprites[{marker.imageFile, marker.color}];
        if (!sprites)
            sprites = std::make_unique<GmSprites>(marker.imageFile, GR_TEXOP_BLEND_ALPHA, marker.color);
        m_markers.push_back({marker.markerId, {marker.point.x, marker.point.y}, sprites.get(), {}});
    }
}

// --- updates

static u32 CalcAlpha(f32 distance) {
    constexpr f32 FADE_DISTANCE = 0.1015625f, RIM_START = 0.328125f, DEFAULT_ALPHA = 158.1f, RIM_ALPHA = 191;
    if (distance > COMPASS_RADIUS) return static_cast<u32>(RIM_ALPHA);
    if (distance > RIM_START)
        return static_cast<u32>(DEFAULT_ALPHA + (distance - RIM_START) / (COMPASS_RADIUS - RIM_START) *
                                                    (RIM_ALPHA - DEFAULT_ALPHA));
    return static_cast<u32>(distance < FADE_DISTANCE ? distance * DEFAULT_ALPHA / FADE_DISTANCE
                                                     : DEFAULT_ALPHA);
}

bool CompassMarkers::Update(const CompassView & view) {
    constexpr f32 HALF_SIZE = 16;
    constexpr u32 WHITE_RGB = 0xFFFFFF;
    constexpr usize MAX_IMAGES = 256;
    const bool isCacheFull = !m_areMarkersCollected && m_sprites.size() > MAX_IMAGES;
    if (isCacheFull) m_sprites.clear();  // frees images of old markers
    const usize imageCount = m_sprites.size();
    if (!m_areMarkersCollected) CollectVisibleMarkers();
    for (Marker & marker : m_markers) {
        const Coord2f offset = view.WorldToOffset(marker.position);
        const u32 alpha = marker.id == m_hoveredMarker ? 255 : CalcAlpha(std::hypot(offset.x, offset.y));
        marker.offset = CompassClampOffset(offset, COMPASS_RADIUS);
        marker.sprites->Add(view.OffsetToFrame(marker.offset), view.ToFrameSize(HALF_SIZE),
                            WHITE_RGB | alpha << 24);
    }
    for (const auto & [image, sprites] : m_sprites) sprites->UpdateModel();
    const bool needsRedraw = isCacheFull || m_sprites.size() != imageCount;
    return needsRedraw;
}

// --- hit tests

constexpr f32 HIT_RADIUS = 0.046875f;  // fraction of the disc's size

u32 CompassMarkers::FindAtFramePoint(const CompassView & view, const Coord2f & point) const {
    const Coord2f offset = view.FrameToOffset(point);
    f32 nearestDistance = HIT_RADIUS;
    u32 nearestMarker = 0;
    for (const Marker & marker : m_markers) {
        const f32 distance = std::hypot(marker.offset.x - offset.x, marker.offset.y - offset.y);
        if (distance < nearestDistance) nearestDistance = distance, nearestMarker = marker.id;
    }
    return nearestMarker;
}

u32 CompassMarkers::FindAtPosition(const Coord2f & position) const {
    f32 nearestDistance = HIT_RADIUS * COMPASS_WORLD_RADIUS / COMPASS_RADIUS;
    u32 nearestMarker = 0;
    for (const Marker & marker : m_markers) {
        const f32 distance = std::hypot(marker.position.x - position.x, marker.position.y - position.y);
        if (distance <= nearestDistance) nearestDistance = distance, nearestMarker = marker.id;
    }
    return nearestMarker;
}
